// Who gets the menu when: the start sequence and the arbiter, with features whose wishes are scripted.
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Text.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace {

using Arbiter = MainMenuPopupCollision;
using enum MenuFeature;

class ScriptedFeature : public Component, public IMainMenuFeature {
public:
    MenuFeature Feature() const override { return feature; }
    bool IsShowingOnMainMenu() const override { return isShowing; }
    bool WantsToOpenOnMainMenu() const override { return wants; }
    void CheckOnMainMenu() override {
        *turns += name + std::string(" ");
        checkedInFrame = Time::FrameCount();
        if (opensInItsTurn) isShowing = std::exchange(wants, false);
    }
    bool ShouldBlockMainMenuPlay() const override { return blocksPlay; }
    bool HasPendingLevelResultPresentation() const override { return hasResult; }
    bool TryPresentPendingLevelResultImmediate() override {
        if (hasResult) *turns += "result ";
        return hasResult;
    }

    MenuFeature feature = DailyBonus;
    const char* name = "";
    std::string* turns = nullptr;
    bool isShowing = false, wants = false, opensInItsTurn = true, blocksPlay = false, hasResult = false;
    int checkedInFrame = 0;
};

// The real menu, in which every feature is a scripted one.
struct ScriptedMenu {
    ScriptedMenu() {
        REQUIRE(game.RunUntil([] { return Scenes::ActiveName() == "MainMenu" && MainMenu::instance; }, 5));
        game.Wait(0.5f);
        const char* names[] = {"bonus", "offers", "missions", "pass", "race", "journey", "bar", "weekly", "rush"};
        for (int i = 0; i < MenuFeatureCount; i++) {
            auto* scripted = features[i] = Object::Create(names[i])->AddComponent<ScriptedFeature>();
            scripted->feature = MenuFeature(i);
            scripted->name = names[i];
            scripted->turns = &turns;
            Arbiter::Register(scripted);
        }
    }
    ScriptedFeature& operator[](MenuFeature feature) { return *features[int(feature)]; }
    void Open() {
        MainMenu::instance->SetEnabled(false);
        MainMenu::instance->SetEnabled(true);
    }
    std::string Turns() {
        game.Wait(1);
        return std::exchange(turns, "");
    }

    std::string turns;
    TestGame game;
    ScriptedFeature* features[MenuFeatureCount];
};

}

TEST_CASE("the menu greets with one thing at a time: bonus, offer, missions, pass, then the events") {
    ScriptedMenu menu;
    for (MenuFeature feature : {DailyBonus, Offers, Missions, Pass}) menu[feature].wants = true;
    menu.Open();
    menu.Open();                                // the later start replaces the earlier
    CHECK(menu.Turns() == "");
    CHECK(Arbiter::IsAutoOfferMainMenuSequentialGateActive());
    menu[DailyBonus].wants = false;
    CHECK(menu.Turns() == "offers ");
    CHECK(!Arbiter::IsAutoOfferMainMenuSequentialGateActive());
    menu[Offers].isShowing = false;
    menu[MenuFeature::CollectionBar].isShowing = true;      // a gift that came by itself meanwhile
    CHECK(menu.Turns() == "");
    menu[MenuFeature::CollectionBar].isShowing = false;
    CHECK(menu.Turns() == "missions ");
    menu[Missions].isShowing = false;
    CHECK(menu.Turns() == "pass ");
    menu[Pass].isShowing = false;
    CHECK(menu.Turns() == "race journey bar weekly rush ");
}

TEST_CASE("the result of a journey level comes before the pass and takes the journey's turn") {
    ScriptedMenu menu;
    menu[Journey].hasResult = true;
    menu.Open();
    CHECK(menu.Turns() == "offers missions result race bar weekly rush ");
    menu[Race].wants = true;
    menu.Open();
    CHECK(menu.Turns() == "offers missions pass race journey bar weekly rush ");
}

TEST_CASE("an offer waits 48 frames at most, and the events ten minutes for the pass") {
    ScriptedMenu menu;
    menu[Rush].isShowing = menu[Pass].wants = true;
    menu[Pass].opensInItsTurn = false;
    const int opened = Time::FrameCount();
    menu.Open();
    CHECK(menu.Turns() == "offers missions pass ");
    CHECK(menu[Offers].checkedInFrame - opened == 48);
    menu.game.Wait(597);
    CHECK(menu.Turns() == "");
    menu.game.Wait(2);
    CHECK(menu.Turns() == "race journey bar weekly rush ");
}

TEST_CASE("the start gate opens when the player leaves the menu before the sequence is over") {
    ScriptedMenu menu;
    menu[DailyBonus].wants = true;
    menu.Open();
    menu.game.Do("press PlayButton");
    REQUIRE(menu.game.RunUntil("scene SampleScene", 3));
    CHECK(!Arbiter::IsAutoOfferMainMenuSequentialGateActive());
    CHECK(Arbiter::TryGetPresentationBlockReasonForLiveOps(nullptr) == "");
}

TEST_CASE("each feature waits for those that go before it") {
    ScriptedMenu menu;
    const auto waiting = [] {
        const std::pair<const char*, bool> askers[] = {
            {"pass ", Arbiter::ShouldDeferBattlePassAndOtherMainMenuPopups()},
            {"race ", Arbiter::ShouldDeferGlimraRaceOnMainMenu()},
            {"journey ", Arbiter::ShouldDeferGlimraJourneyOnMainMenu()},
            {"rush ", Arbiter::ShouldDeferGlimraRushOnMainMenu()},
            {"blocker ", Arbiter::HasActiveGlimraRushPopupBlocker()},
            {"tokens ", Arbiter::ShouldDeferTokenGainFlyAnimationsOnMainMenu()},
            {"bonus ", Arbiter::ShouldDeferDailyBonusOnMainMenu()}};
        std::string names;
        for (const auto& [name, waits] : askers) names += waits ? name : "";
        return names + "| " + Arbiter::TryGetPresentationBlockReasonForLiveOps(Arbiter::GetOfferCfg());
    };
    struct Case {
        MenuFeature feature;
        const char *whileShowing, *whileWanting;
    };
    const Case cases[] = {{DailyBonus, "pass race journey rush blocker bonus | DailyBonus(active)",
                              "pass race journey rush blocker | DailyBonus(pending)"},
        {Offers, "pass race journey rush blocker bonus | OfferCanvas(panel active)", "| "},
        {Missions, "rush blocker bonus | WeeklyMissions(active)", "| "},
        {Pass, "race journey rush blocker bonus | PassCanvas(active)", "race journey rush | "},
        {Race, "journey rush blocker tokens bonus | GlimraRace(active)", "journey rush tokens | "},
        {Journey, "rush blocker tokens bonus | GlimraJourney(active)", "rush tokens | "},
        {MenuFeature::CollectionBar, "rush blocker bonus | CollectionBar(active)", "rush blocker | "},
        {MenuFeature::WeeklyObjectives, "rush blocker bonus | WeeklyObjectives(active)", "| "},
        {Rush, "race bonus | GlimraRush(active)", "| "}};
    for (const Case& c : cases) {
        menu[c.feature].isShowing = true;
        CHECK(waiting() == c.whileShowing);
        std::swap(menu[c.feature].isShowing, menu[c.feature].wants);
        CHECK(waiting() == c.whileWanting);
        menu[c.feature].wants = false;
    }

    Arbiter::SetAutoOfferMainMenuSequentialGateActive(true);
    CHECK(waiting() == "pass race journey rush blocker | ");
    Arbiter::SetAutoOfferMainMenuSequentialGateActive(false);
    Arbiter::PushTransientModal("");
    CHECK(waiting() == "bonus | TransientModal:unnamed");
    Arbiter::PopTransientModal();
    InitializeManager::instance->offerPopupConfig->blockWhenPassCanvasVisible = false;
    menu[Pass].wants = true;
    CHECK(waiting() == "journey rush | ");
}

TEST_CASE("Play waits while an event explains itself, and the menu is whole again if that begins on the way") {
    ScriptedMenu menu;
    menu[Rush].blocksPlay = true;
    MainMenu::instance->RefreshPlayButtonInteractable();
    CHECK(!MainMenu::instance->playButton->CanBePressed());
    menu[Rush].blocksPlay = false;
    MainMenu::instance->RefreshPlayButtonInteractable();

    menu.game.Do("press PlayButton");
    menu[MenuFeature::CollectionBar].blocksPlay = true;
    CHECK(!menu.game.RunUntil("scene SampleScene", 2));
    menu[MenuFeature::CollectionBar].blocksPlay = false;
    menu.game.Do("press PlayButton");
    menu[Rush].blocksPlay = true;               // not asked again
    CHECK(menu.game.RunUntil("scene SampleScene", 2));
}
