// Every screen in every language and on every shape of phone, from one play that brings it up once.
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Content.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/platform/Files.h"
#include "engine/render/Picture.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiTest.h"
#include "tests/play/PlayWords.h"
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

// What code has written on a label once doesn't follow a later choice of language. Who starts the game in that
// language finds it there, so it is looked up backwards: "Level 5" is the text "Level {0}" with a 5.
class Translator {
public:
    explicit Translator(const std::string& from) : from(TextsOf(from)) {}

    void Select(const std::string& language) { to = TextsOf(language); }

    std::string Translate(const std::string& text) const {
        for (const bool withNumbers : {false, true})
            for (const auto& [key, pattern] : from)
                if (std::vector<std::string> values; Matches(text, pattern, withNumbers, values)) {
                    const auto translated = to.find(key);
                    return translated == to.end() ? text : Fill(translated->second, values);
                }
        return text;
    }

private:
    using Texts = std::map<std::string, std::string>;

    static Texts TextsOf(const std::string& language) {
        Texts texts;
        for (const std::string& path : Content::List("text/" + language, ".json")) {
            std::string bytes;
            if (!Content::Read(path, bytes)) continue;
            const std::string file = path.substr(path.rfind('/'));
            const JsonValue json = JsonValue::Parse(bytes);
            for (const JsonMember& entry : json.Members()) texts[file + ":" + entry.key] = entry.value.AsText();
        }
        return texts;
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
        const std::vector<std::string> parts = Parts(pattern);
        if (parts.size() < 3) return false;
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

    Texts from, to;
};

// The present screen in other languages; afterwards all is as it was.
class Languages {
public:
    Languages() : before(Texts::Selected()), translator(before) {
        for (Label* label : FindAll<Label>()) texts.emplace_back(label, label->text);
    }
    ~Languages() {
        Choose(before);
        for (const auto& [label, text] : texts)
            if (label) label->text = text;
    }
    Languages(const Languages&) = delete;

    void Select(const std::string& language) {
        Choose(language);
        translator.Select(language);
        for (const auto& [label, text] : texts)
            if (label && label->text == text) label->text = translator.Translate(text);
    }

private:
    static void Choose(const std::string& language) {
        if (const Ref<LocalizationManager> manager = *LocalizationManager::Instance)
            manager->ApplyRecoveredLanguage(language);
        Texts::Select(language);
        Texts::FinishLoading();
    }

    std::string before;
    Translator translator;
    std::vector<std::pair<Ref<Label>, std::string>> texts;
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
                for (int channel = 0; channel < 4; channel++) {
                    int sum = 0;
                    for (int i = 0; i < reduction * reduction; i++)
                        sum += photo.rgba[size_t((row * reduction + i / reduction) * photo.width + column * reduction +
                                                 i % reduction) *
                                              4 +
                                          size_t(channel)];
                    sheet.rgba[size_t((y + row) * sheet.width + x + column) * 4 + size_t(channel)] =
                        std::uint8_t(sum / (reduction * reduction));
                }
        x += width + gap;
    }
    bool Save(const std::string& file) const { return SavePicture(file, sheet); }

private:
    static constexpr int wide = 2 * (2 * 540 + 720) / reduction + 7 * gap;
    static constexpr int high = 3 * (1170 / reduction + gap) + gap;
    Pixels sheet{wide, high, std::vector<std::uint8_t>(size_t(wide* high) * 4, 255)};
    int x = gap, y = gap;
};
}

// Looks at the texts of this screen in six languages on three phones. With a folder in $ZUBRIK_GALLERY it also
// photographs them all, and puts them on one sheet: NAME.png, and NAME/de.9x16.png and so on.
PLAY_WORD(gallery, "NAME") {
    const std::string name = words.Text();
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
                Display::SetSize(shape.width, shape.height);
                arrange();
                for (const std::string& problem : UiTest::TextProblems())
                    problems += "\n" + name + ", " + language + ", " + shape.name + ": " + problem;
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
