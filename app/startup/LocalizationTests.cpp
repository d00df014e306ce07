/*
 * Checks which language the game announces and shows, over several runs on one save folder. Each
 * Start is one run: it sets the device's language, listens for announcements and lets the manager
 * settle. The tests compare the announced codes, each followed by a space. Because the folder
 * outlives a Start, a language picked in one run counts in the next.
 */
#include "app/startup/BusSystem.h"
#include "app/startup/LocalizationManager.h"
#include "engine/async/Worker.h"
#include "engine/base/Content.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"

#include <doctest/doctest.h>

namespace {
std::string announced;
void Announce(std::string code) { announced += code + " "; }

// One start of the game on a device that speaks that language; what was announced since.
struct Start : Run {
    // The comma operator adds the test content before the base class Run is built; only the
    // options on its right are passed on.
    Start(const std::string& folder, const char* deviceLanguage) : Run((Content::AddFolder("tests/content"), RunOptions{.firstScene = "", .saveFolder = folder, .isHeadless = true})) {
        Device::SetLanguage(deviceLanguage);
        announced.clear();
        BusSystem::OnLocalizationChange->Add(&Announce);
        manager = Object::Create("Localization")->AddComponent<LocalizationManager>();
        // Several frames, each followed by a wait for the workers, so that what is loaded in the
        // background can be taken up in a later frame.
        for (int i = 0; i < 5; i++) {
            Frame(0.02f);
            Worker::WaitUntilIdle(5);
        }
    }
    LocalizationManager* manager;
};
}

TEST_CASE("the game speaks the device's language until the player picks one") {
    TestFolder folder;
    const auto language = [&](const char* device) {
        Start start(folder.path, device);
        return announced;
    };
    // Portuguese is expected to end in English.
    CHECK(language("pt") == "en ");
    CHECK(language("fr") == "fr ");
    CHECK(language("de") == "de ");
    {
        Start start(folder.path, "de");
        // An unknown code changes and announces nothing.
        start.manager->SetLanguage("xx");
        CHECK(announced == "de ");
        start.manager->SetLanguage("ja");
        CHECK(announced == "de ja ");
        CHECK(start.manager->CurrentLanguage() == "ja");
    }
    // The saved pick wins over the device's French.
    CHECK(language("fr") == "ja ");
    {
        Start start(folder.path, "fr");
        Preferences::SetText("Language", "klingon");
        Preferences::Save();
    }
    // An unknown saved language leads to English, not to the device's language.
    CHECK(language("fr") == "en ");
}

TEST_CASE("a bound text follows the language, and a look-up never waits") {
    TestFolder folder;
    Start start(folder.path, "en");
    Object* object = Object::Create("Lives", Object::Create("Canvas")->AddComponent<Canvas>()->object);
    auto* label = object->AddComponent<Label>();
    auto* text = object->AddComponent<LocalizedText>();
    text->SetKey("Test", "Lives");
    text->SetVariable(3);
    CHECK(label->text == "3 lives");
    start.manager->SetLanguage("fr");
    CHECK(label->text == "3 vies");
    text->SetKey("Test", "Broken");             // a translator's slip
    CHECK(label->text == "Broken");
    CHECK(LocalizationManager::GetLocalizedString("Test", "Unknown", "as said") == "as said");
    CHECK(LocalizationManager::GetLocalizedString("", "Lives") == "");
    // Korean has only just been selected, so the look-up has to answer with the fallback at once.
    Texts::Select("ko");
    CHECK(LocalizationManager::GetLocalizedString("Test", "Lives", "wait") == "wait");
}
