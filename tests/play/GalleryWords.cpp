// Every screen in every language and on every shape of phone, from one play that brings it up once.
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Content.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/platform/Files.h"
#include "engine/render/Picture.h"
#include "engine/ui/Label.h"
#include "engine/ui/Popup.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiTest.h"
#include "game/end_of_level/EGPController.h"
#include "tests/play/PlayWords.h"
#include <algorithm>
#include <cstdlib>
#include <map>

namespace {
struct Shape {
    const char* name;
    int width, height;
};
constexpr Shape shapes[]{{"9x16", 540, 960}, {"9x19", 540, 1170}, {"3x4", 720, 960}};
constexpr int reduction = 2;                    // of the pictures on a sheet
constexpr int gap = 10;

// The texts of one language, by file and key; kept for the process.
using LanguageTexts = std::map<std::string, std::string>;
const LanguageTexts& TextsOf(const std::string& language) {
    static std::map<std::string, LanguageTexts> known;
    LanguageTexts& texts = known[language];
    if (!texts.empty()) return texts;
    for (const std::string& path : Content::List("text/" + language, ".json")) {
        std::string bytes;
        if (!Content::Read(path, bytes)) continue;
        const std::string file = path.substr(path.rfind('/'));
        const JsonValue json = JsonValue::Parse(bytes);
        for (const JsonMember& entry : json.Members()) texts[file + ":" + entry.key] = entry.value.AsText();
    }
    return texts;
}

// What code has written on a label once doesn't follow a later choice of language. Who starts the game in that
// language finds it there, so it is looked up backwards: "Level 5" is the text "Level {0}" with a 5.
class Translator {
public:
    Translator(const std::string& from, const std::string& to) : from(TextsOf(from)), to(TextsOf(to)) {}

    std::string Translate(const std::string& text) const {
        for (const bool withNumbers : {false, true})
            for (const auto& [key, pattern] : from)
                if (std::vector<std::string> values; Matches(text, pattern, withNumbers, values)) {
                    const auto translated = to.find(key);
                    return translated == to.end() ? text : Fill(translated->second, values);
                }
        return TranslateUnits(text);
    }

    // Whether it has words in Latin letters that no text of the language uses: "Tap to play" in Japanese, but not
    // "Glimra".
    bool LacksWordsOf(const std::string& text) const {
        std::string word;
        for (const char letter : text + " ") {
            if ((letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z')) {
                word += letter;
                continue;
            }
            const auto has = [&](const auto& entry) { return Contains(entry.second, word); };
            if (word.size() > 2 && std::ranges::none_of(to, has)) return true;
            word.clear();
        }
        return false;
    }

private:
    // "2d 7h", "30 min": what follows a number and is a text by itself.
    std::string TranslateUnits(const std::string& text) const {
        std::string translated, unit;
        bool isAfterNumber = false;
        for (const char letter : text + " ") {
            const bool endsUnit = letter == ' ' || (letter >= '0' && letter <= '9');
            if (!endsUnit) {
                unit += letter;
                continue;
            }
            for (const auto& [key, word] : from)
                if (const auto other = to.find(key); isAfterNumber && word == unit && other != to.end()) {
                    unit = other->second;
                    break;
                }
            isAfterNumber = letter != ' ' || (isAfterNumber && unit.empty());
            translated += std::exchange(unit, "") + letter;
        }
        translated.pop_back();
        return translated;
    }

    // The texts between the places, and these: "{0}", "{amount}".
    static std::vector<std::string> Parts(const std::string& pattern) {
        std::vector<std::string> parts{""};
        for (const char letter : pattern) {
            if (letter == '{') parts.emplace_back();
            parts.back() += letter;
            if (letter == '}') parts.emplace_back();
        }
        return parts;
    }

    static bool Matches(
        const std::string& text, const std::string& pattern, bool withNumbers, std::vector<std::string>& values) {
        if (!withNumbers) return text == pattern;
        if (!Contains(pattern, "{")) return false;
        const std::vector<std::string> parts = Parts(pattern);
        size_t letters = 0, at = parts[0].size();
        for (size_t i = 0; i < parts.size(); i += 2) letters += parts[i].size();
        if (letters < 3 || !text.starts_with(parts[0])) return false;
        for (size_t i = 2; i < parts.size(); i += 2) {
            const size_t end = parts[i].empty() ? text.size() : text.find(parts[i], at);
            if (end == text.npos) return false;
            values.push_back(text.substr(at, end - at));
            at = end + parts[i].size();
        }
        return at == text.size();
    }

    static std::string Fill(const std::string& pattern, const std::vector<std::string>& values) {
        std::string text;
        size_t place = 0;
        for (const std::string& part : Parts(pattern))
            text += part.starts_with('{') ? values[std::min(place++, values.size() - 1)] : part;
        return text;
    }

    const LanguageTexts &from, &to;
};

// Of players, products and languages: they stay as they are.
bool IsName(const Object* label) {
    const std::vector<std::string>& languages = Texts::Languages();
    return label->name.ends_with("Name") || label->name == "Product" ||
           std::ranges::find(languages, label->name) != languages.end();
}

// "15m", "2d 7h"
bool HasLatinUnit(const std::string& text) {
    for (size_t i = 1; i < text.size(); i++)
        if (Contains("dhms", text.substr(i, 1)) && text[i - 1] >= '0' && text[i - 1] <= '9' &&
            (i + 1 == text.size() || text[i + 1] == ' '))
            return true;
    return false;
}

// The present screen in other languages; afterwards all is as it was.
class Languages {
public:
    Languages() : before(Texts::Selected()) {
        for (Label* label : FindAll<Label>()) texts.push_back({label, label->text, label->text});
    }
    ~Languages() {
        Choose(before);
        for (const Text& text : texts)
            if (text.label) text.label->text = text.before;
    }
    Languages(const Languages&) = delete;

    void Select(const std::string& language) {
        Choose(language);
        const Translator translator(before, language);
        for (Text& text : texts)
            if (text.label && text.label->text == text.shown && !IsName(text.label->object))
                text.label->text = text.shown = translator.Translate(text.before);
    }

    std::vector<std::string> Problems(bool mayCut) const {
        std::vector<std::string> problems = UiTest::TextProblems();
        const std::string& language = Texts::Selected();
        if (language == "de" && !mayCut)        // it needs most room
            for (std::string& problem : UiTest::CutTexts()) problems.push_back(std::move(problem));
        if (language != "ja" && language != "ko") return problems;
        const Translator translator(before, language);
        for (const Text& text : texts)
            if (text.label && !IsName(text.label->object) &&
                (translator.LacksWordsOf(text.label->ShownText()) || HasLatinUnit(text.label->ShownText())) &&
                UiTest::IsVisible(text.label->object->Path()))
                problems.push_back(
                    text.label->object->Path() + " \"" + text.label->ShownText() + "\": isn't translated");
        return problems;
    }

private:
    struct Text {
        Ref<Label> label;
        std::string before, shown;              // shown: as long as nobody else writes on it
    };

    static void Choose(const std::string& language) {
        if (const Ref<LocalizationManager> manager = *LocalizationManager::Instance)
            manager->ApplyRecoveredLanguage(language);
        Texts::Select(language);
        Texts::FinishLoading();
    }

    std::string before;
    std::vector<Text> texts;
};

// All pictures of a screen, reduced: a block for each language, with the phones side by side.
class Sheet {
public:
    void Add(const Pixels& photo) {
        const int width = photo.width / reduction, height = photo.height / reduction;
        if (x + width + gap > sheet.width) {
            x = gap;
            y += shapes[1].height / reduction + gap;
        }
        for (int row = 0; row < height; row++)
            for (int column = 0; column < width; column++)
                for (int channel = 0; channel < 4; channel++)
                    sheet.rgba[Index(sheet, x + column, y + row, channel)] = Mean(photo, column, row, channel);
        x += width + gap;
    }
    bool Save(const std::string& file) const { return SavePicture(file, sheet); }

private:
    static size_t Index(const Pixels& picture, int column, int row, int channel) {
        return size_t(row * picture.width + column) * 4 + size_t(channel);
    }
    // Of the pixels that become this one.
    static std::uint8_t Mean(const Pixels& photo, int column, int row, int channel) {
        int sum = 0;
        for (int down = 0; down < reduction; down++)
            for (int right = 0; right < reduction; right++)
                sum += photo.rgba[Index(photo, column * reduction + right, row * reduction + down, channel)];
        return std::uint8_t(sum / (reduction * reduction));
    }

    static constexpr int wide = 2 * (2 * 540 + 720) / reduction + 7 * gap;
    static constexpr int high = 3 * (1170 / reduction + gap) + gap;
    Pixels sheet{wide, high, std::vector<std::uint8_t>(size_t(high) * wide * 4, 255)};
    int x = gap, y = gap;
};
}

// The player chooses it; before the game starts, it was chosen earlier.
PLAY_SETTING(language, "CODE # the player chooses a language") {
    const std::string code = words.Text();
    if (std::ranges::find(Texts::Languages(), code) == Texts::Languages().end())
        throw WrongWords("the game speaks " + Join(Texts::Languages(), ", ") + " only");
    if (game.IsRunning() && LocalizationManager::Instance) return LocalizationManager::Instance->SetLanguage(code);
    game.Do("set Language \"" + code + "\"");
    game.Do("set Zubrik.LanguageExplicitlyChosen 1");
}

// Looks at the texts of this screen in six languages. With a folder in $ZUBRIK_GALLERY it also photographs them on
// three phones, and puts all on one sheet: NAME.png, and NAME/de.9x16.png and so on. Nothing may cut a text, but for a
// bubble that goes by itself.
PLAY_WORD(gallery, "NAME [bubble] # checks the texts of this screen in six languages") {
    const std::string name = words.Text();
    const bool hasBubble = words.Accept("bubble");
    const char* folder = std::getenv("ZUBRIK_GALLERY");
    const std::string path = folder ? std::string(folder) + "/" + name : "";
    if (folder) Files::MakeFolder(path);
    const Vector2 size = Display::Size();
    const auto arrange = [&] {
        for (int frame = 0; frame < 2; frame++) game.TheRun().Frame(0);
    };
    std::string problems;
    Sheet sheet;
    {
        Languages languages;
        for (const std::string& language : Texts::Languages()) {
            languages.Select(language);
            for (const Shape& shape : shapes) {
                if (!folder && &shape != shapes) break;  // a text has the same room on all of them
                Display::SetSize(shape.width, shape.height);
                arrange();
                for (const std::string& problem : languages.Problems(hasBubble))
                    if (&shape == shapes) problems += "\n" + name + ", " + language + ": " + problem;
                if (!folder) continue;
                const Pixels photo = Photograph();
                if (!SavePicture(path + "/" + language + "." + shape.name + ".png", photo))
                    throw PlayFailure("can't write to " + path);
                sheet.Add(photo);
            }
        }
    }
    Display::SetSize(int(size.x), int(size.y));
    arrange();
    if (folder && !sheet.Save(path + ".png")) throw PlayFailure("can't write " + path + ".png");
    if (!problems.empty()) throw UnmetExpectation(problems);
}

// A card that the play itself doesn't lead to, opened as the game opens it.
PLAY_WORD(card, "\"NAME\" # opens a card that nothing in the play leads to") {
    const std::string name = words.Text();
    Object* object = UiTest::Find(name);
    if (!object) throw PlayFailure("there is none of that name");
    EGPController* losing = *EGPController::Instance;
    for (int id = 0; losing && id <= int(EGPPopupId::CoreStreakPopup); id++)
        if (const EGPPopupView* view = losing->GetPopupView(EGPPopupId(id)); view && view->object == object)
            return losing->OpenPopup(EGPPopupId(id));
    for (Object* above = object->Parent(); above; above = above->Parent()) above->SetActive(true);
    if (auto* popup = object->Get<Popup>()) popup->Open();
    else object->SetActive(true);
}
