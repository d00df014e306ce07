// A week on the menu of a player for whom every feature is on.
#include "app/startup/InitializeManager.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/ui/Button.h"
#include "engine/ui/UiTest.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "tests/play/DailyGame.h"
#include "tests/play/EventTest.h"
#include <set>

namespace {
// The names must stand in the order of MenuFeature, as the loop's index serves for both. A feature
// without a name here would leave a null pointer in the list, of which no string can be made.
std::vector<std::string> Showing() {
    constexpr const char* names[MenuFeatureCount] = {
        "bonus", "offer", "missions", "pass", "race", "journey", "collection", "weekly", "tournament"};
    std::vector<std::string> showing;
    for (int i = 0; i < MenuFeatureCount; i++)
        if (MainMenuPopupCollision::IsShowing(MenuFeature(i))) showing.push_back(names[i]);
    return showing;
}

// The collection bar also shows something while it only fills.
size_t CountPopups() {
    // A true isFilling counts as 1: a bar that fills beside the open missions gives 2 - 1 = 1,
    // which Watch lets pass. With a popup of its own open the bar counts like the others.
    const bool isFilling = MainMenuPopupCollision::IsShowing(MenuFeature::CollectionBar) &&
                           !CollectionBar::CollectionBarCanvasController::Find()->IsAnyPopupOpen();
    return Showing().size() - isFilling;
}

// A player who takes what is given, buys nothing and otherwise looks for the way out.
struct FullWeek : EventTest {
    FullWeek() : EventTest("everything_on", 130) {}

    // Ends early, and fails the test, as soon as two popups are up at once. What shows in the
    // meantime is gathered in seen, which the test asks at the end of the week.
    void Watch(float seconds) {
        const bool overlaps = RunUntil(
            [&] {
                const std::vector<std::string> showing = Showing();
                seen.insert(showing.begin(), showing.end());
                return CountPopups() > 1;
            },
            seconds);
        REQUIRE_MESSAGE(!overlaps, Join(Showing(), " and "));
    }

    // The words are beginnings of names. The order of the buttons decides, not that of the words,
    // and after one tap it is over, so the next step looks at the menu afresh.
    bool PressAny(std::initializer_list<const char*> words) {
        for (const Button* button : FindAll<Button>())
            for (const char* word : words)
                if (Vector2 point{0}; button->object->name.starts_with(word) && button->CanBePressed() &&
                                      UiTest::PointOf(button->object, point)) {
                    UiTest::Tap(point);
                    return true;
                }
        return false;
    }

    static bool CanPressPlay() {
        Vector2 point{0};
        return UiTest::PointOf(MainMenu::instance->playButton->object, point);
    }

    // With whatever is open; the game is still there a quarter of an hour later.
    void PutPhoneAway() {
        Do("pause");
        // One single frame of 900 seconds, not many short ones.
        TheRun().Frame(900);
        Do("resume");
        Watch(2);
    }

    // Until nothing has come for three seconds.
    void LeaveAllGreetings() {
        // A step watches for 1.5 seconds, so two quiet ones in a row make the three; whatever
        // shows up in between sets the count back to 0.
        for (int steps = 0, quiet = 0; quiet < 2; steps++) {
            REQUIRE_MESSAGE(steps < 100, Join(Showing(), ""), " can't be left");
            Watch(1.5f);
            // The exchange compares with the step before and stores the new list, so the phone
            // goes away once for each change, also when the last popup has gone, and not at every
            // step.
            if (putsPhoneAway && Showing() != std::exchange(left, Showing())) PutPhoneAway();
            quiet = Showing().empty() ? quiet + 1 : 0;
            // The first that applies ends the step. Claims come before closing, or a gift would be
            // left behind; only when nothing could be pressed does the tap below follow.
            if (quiet > 0 || CanPressPlay() || PressAny({"Claim", "Box", "Card"}) || PressAny({"Close", "close_btn"}) ||
                PressAny({"Continue"}))
                continue;
            UiTest::Tap(Display::Size() * Vector2(0.5f, chance.Range(0.2f, 0.8f)));
        }
        REQUIRE(CanPressPlay());
        REQUIRE_FALSE(MainMenu::IsPlayBlocked());
    }

    void PlayALevel(bool isWon) {
        EnterLevel();
        Do(isWon ? "outcome win" : "outcome loss");
        Wait(3);
        ReturnToMenu();
    }

    bool putsPhoneAway = false;
    std::vector<std::string> left;
    std::set<std::string> seen;
    // A fixed seed, so a failing week can be played again with the same taps.
    RandomStream chance{1};
};
}

TEST_CASE("with everything on the menu greets with one thing at a time all week, and then lets the player play") {
    FullWeek game;
    for (int day = 5; day < 12; day++) {
        CAPTURE(day);
        const std::string morning = Format("2026-01-{0:D2}T09:00:00Z", day);
        game.Do("now " + morning);
        if (day % 2 == 0) game.Reopen();
        // The 5th, 7th, 9th and 11th have the second look.
        InitializeManager::instance->remotePolishUI.isGroupB = day % 2 == 1;    // both looks in turn
        game.Do("servertime " + morning);
        game.Wait(1.1f);
        // On the 5th, 8th and 11th.
        game.putsPhoneAway = day % 3 == 2;
        game.ReturnToMenu();
        game.LeaveAllGreetings();

        GlimraRush::GlimraRushManager::instance->JoinEvent();
        GlimraRace::GlimraRaceManager::instance->StartRace();
        GlimraJourney::Journey().OptIn();
        for (int level = 0; level < 3; level++) {
            CAPTURE(level);
            // The first two levels are won; the third is lost on the 6th and the 9th.
            game.PlayALevel(level < 2 || day % 3 != 0);
            game.LeaveAllGreetings();
        }
    }
    // Without this the week would also pass if nothing ever came up.
    for (const char* name : {"bonus", "offer", "missions", "race", "journey", "collection", "tournament"})
        CHECK_MESSAGE(game.seen.contains(name), std::string(name));
    CHECK(game.Errors() == "");
}

TEST_CASE("the events that look at the menu by themselves wait until the missions are closed") {
    for (const std::string event : {"tournament", "pass"}) {
        CAPTURE(event);
        DailyGame game(R"({ "RemoteGlimraRushAB": { "isGroupB": true } })");
        // The mark is 0 only in the pass's round, and 1 in the tournament's.
        game.Do(Format("set GlimraPass_SeasonStartOnboardingDone_0 {0}", int(event != "pass")));
        game.Do("set level 90");
        game.Restart();
        game.OpenMenu();
        if (event == "tournament") GlimraRush::GlimraRushManager::instance->JoinEvent();
        game.EndLevel(true);
        game.Do("scene MainMenu");
        // Long enough for the event to come up by itself: that only the missions show afterwards
        // proves that it waits.
        game.Wait(15);
        CHECK(Join(Showing(), " and ") == "missions");
        game.Do("press Missions/Card/Close");
        game.Wait(3);
        CHECK(Join(Showing(), " and ") == event);
    }
}
