/*
 * Plays the whole game through the debugger pages, typing and pressing as a tester would, and
 * checks both the texts shown and the managers behind them. Tester starts a game and waits for the
 * main menu, so a case begins from there. Kill followed by a new wait for the menu shows what
 * outlives a restart. Some cases change the loaded configuration in memory to reach states that
 * the normal one does not give.
 */
#include "app/startup/InitializeManager.h"
#include "engine/ui/Sprite.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "qa/pages/CustomDebuggerIcons.h"
#include "sdk/debugger/Debugger.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace {
struct Tester : TestGame {
    Tester() {
        RunUntil("scene MainMenu", 5);
        Wait(0.1f);                             // its first coins
    }
    // REQUIRE ends the case at once when the field cannot be used, since the checks after it would
    // say nothing.
    static void Type(const std::string& label, const std::string& text) {
        REQUIRE(Debugger::Type("Zubrik/" + label, text));
    }
    // Shows the page first, because some buttons exist only in certain states, such as those for
    // winning and losing.
    static void Press(const std::string& label) {
        Debugger::Show("Zubrik");
        REQUIRE(Debugger::Press(label));
    }
    // The space after the colon is part of the row's label and has to match.
    std::string Status() { return Print("debug \"Zubrik/QA Replay: \""); }
    void Play() {
        GameManager::instance->OpenScene("SampleScene");
        REQUIRE(RunUntil("playing", 10));
    }
};
}

TEST_CASE("testers raise the level anywhere, and lower it only in the menu") {
    Tester game;
    // Spaces around the number are accepted.
    game.Type("Level", " 25 ");
    CHECK(GameManager::instance->level == 25);
    // Uncut, so the main list must have at least 24 levels.
    CHECK(DataManager::instance->nonLoopLevel == 25);
    // In turn: a number below 1, a word, no text, and a number too large for an int.
    for (const char* nonsense : {"0", "ten", "", "99999999999"}) {
        game.Type("Level", nonsense);
        CHECK(game.Status() == "Inactive | Enter a valid level number (1 or higher).");
    }
    game.Play();
    // 7 is below the 25 reached, so this takes the path that only the menu allows.
    game.Type("Level", "7");
    CHECK(game.Status() == "Inactive | Lower-level progression reset is available from Main Menu only.");

    game.Kill();
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    // The refused 7 has not reached the stored progress.
    CHECK(game.Is("level 25"));
    game.Type("Level", "7");
    CHECK(game.Is("level 7"));
    game.Frame();
    // Builds the page again; the feedback has to survive that.
    Debugger::Show("Zubrik");
    CHECK(game.Status() == "Inactive | Progression reset to level 7. Main Menu is refreshing.");
    // Cut to one past the main list, which is what the COMPLETED row stands for.
    game.Type("NonLoop Level", "100000");
    Debugger::Show("Zubrik");
    CHECK(Debugger::Shown()->Find("Current non-loop level: COMPLETED"));
    game.Kill();
    // This time the lower level was stored, so it holds after the restart.
    CHECK(game.Is("level 7"));
}

TEST_CASE("a replay plays a finished level again, and stores and reports nothing") {
    Tester game;
    game.Type("Level", "12");
    const std::string coins = game.Print("coins");
    // At level 12 the player has finished 1 to 11, so 12 itself cannot be replayed yet.
    game.Type("Replay Level", "12");
    CHECK(game.Status() == "Inactive | Enter a completed progression rank (1 to 11).");
    game.Press("Replay Again");
    CHECK(game.Status() == "Inactive | Replay Again is unavailable while the level is loading or inactive.");

    game.Type("Replay Level", "3");
    REQUIRE(game.RunUntil("playing", 10));
    // Ranks count from 1 and the list from 0, so rank 3 is entry 2.
    CHECK(LevelManager::instance->selectedLevel->name ==
          InitializeManager::instance->remoteLevelsList.levels[2].levelName);
    // A second start is refused and leaves the running replay of 3 untouched.
    game.Type("Replay Level", "4");
    CHECK(
        game.Status() ==
        "Active — requested 3, layout 3, authored remote / MainLevels (In Progress) | A QA replay is already active.");
    game.Press("Level Win");
    // The level is already won, so the later loss must not replace the outcome.
    game.Press("Level Lose");
    CHECK(GameManager::instance->QaReplayOutcome() == "Won");

    CHECK(GameManager::instance->RestartQaReplay());
    CHECK_FALSE(GameManager::instance->RestartQaReplay());      // while that one loads
    game.Wait(2);
    game.Press("Level Lose");
    CHECK(game.RunUntil([] { return GameManager::instance->QaReplayOutcome() == "Lost"; }, 5));
    game.Press("Exit Replay");
    game.Wait(0.2f);
    CHECK(game.Status() == "Inactive");
    // One win and one loss have been replayed by now, yet coins, level and lives are as before and
    // no game start was sent.
    for (const std::string& unchanged :
        {"coins " + coins, std::string("level 12"), std::string("lives 5"), std::string("sent game_start 0")})
        CHECK(game.Is(unchanged));

    // An ordinary game this time, from which no replay may start.
    game.Play();
    game.Type("Replay Level", "3");
    CHECK(game.Status() == "Inactive | QA replay can only start from MainMenu.");
    // Refusals are logged as warnings, so the error log stays empty.
    CHECK(game.Errors() == "");
}

TEST_CASE("a replay beyond the main list goes by the loop table, and says what that lacks") {
    Tester game;
    InitializeManager& hub = *InitializeManager::instance.Get();
    GameManager& manager = *GameManager::instance.Get();
    // The first rank past the main list. The level is then set one higher, so that this rank
    // counts as finished.
    const int rank = int(hub.remoteLevelsList.levels.size()) + 1;
    game.Type("Level", std::to_string(rank + 1));
    hub.remoteRandomLevel.enableRandomLevels = true;
    // Puts a single entry in the loop table and tries the rank again. The former replay is ended
    // first, or the new one would be refused as already active. Gives the status on success and
    // the error otherwise.
    const auto start = [&](const char* entry) {
        hub.randomLevel = {"one", {entry}};
        manager.ExitQaReplay();
        std::string error;
        return manager.TryStartQaReplay(rank, error) ? manager.QaReplayStatus() : error;
    };
    CHECK(start("2").ends_with(", layout 2 (loop), remote loop table one / LevelConfig MainLevels (In Progress)"));
    // An empty entry still starts a replay or fails with a text, but neither may mention the loop
    // table.
    CHECK(start("").find("remote loop table") == std::string::npos);
    CHECK(start("a9999") ==
          "Loop table selected extra layout a9999, but the active LevelConfig has no matching extra level.");
    CHECK(start("99999") == "Resolved authored loop rank 99999 is missing remotely.");
    // Entry 1 is layout 2, so the table entry that worked above now meets data that cannot be
    // read.
    hub.remoteLevelsList.levels[1].data = "{broken";
    CHECK(start("2").starts_with("Remote level data could not be loaded: "));
    CHECK_FALSE(manager.IsQaReplayActive());
}

TEST_CASE("testers' gifts reach the player and the analytics; nonsense changes nothing") {
    Tester game;
    const int coins = GameManager::instance->money;
    // Not a whole number in plain digits, so the coins stay as they are.
    game.Type("Add Coin", "1e3");
    CHECK(GameManager::instance->money == coins);
    game.Type("Add Coin", "-5");
    // A negative gift is allowed and takes coins away.
    CHECK(GameManager::instance->money == coins - 5);
    CHECK(game.Is("reported item_transaction placement debugger_coins"));

    RemoteBoosterConfig& bar = *InitializeManager::instance->remoteBoosterConfig;
    // Leaves one booster in the bar, so the gift goes to the first place alone. InitBoosters has
    // to follow, as it fills the list read below.
    bar.activeBoosters = {RemoteBoosterConfig::STASH};
    bar.InitBoosters();
    const int before = BoosterManager::instance->GetBoosterCount(bar.boosters[0]);
    game.Type("Add Booster", "4");
    CHECK(BoosterManager::instance->GetBoosterCount(bar.boosters[0]) == before + 4);
    CHECK(game.Is("reported item_transaction placement debugger_booster_1"));
}

TEST_CASE("each icon of the debugger has its picture, and an unknown one leaves the tint") {
    Screen screen;
    for (const char* key : {"glimra_journey", "glimra_rush", "collection_bar", "glimra_pass", "glimra_race",
             "weekly_objectives", "offer_popups", "zubrik", "qa_bug_tests"}) {
        CustomDebuggerIcons::Apply(screen, key);
        CHECK(screen.image);
    }
    // The screen still holds the last picture here, so the check shows that an unknown key clears
    // it.
    CustomDebuggerIcons::Apply(screen, "unknown");
    CHECK_FALSE(screen.image);
    CHECK(screen.imageColor.g == 0.4f);
}

TEST_CASE("one switch lets testers move the clock of all events, also over a restart") {
    Tester game;
    // The switch must be off at first, or the press below would turn it off instead of on.
    REQUIRE_FALSE(OfferPopupTime::CanUseLiveOpsQaTime());
    const DateTime before = OfferPopupTime::OfferUtcNow();
    game.Do("servertime");
    game.Press("Debugger Active");
    // 86400 seconds are 24 hours; the checks ask for 23.9, which leaves room for small differences
    // between the readings.
    OfferPopupTime::DebugAddOffsetSeconds(86400);
    CHECK((OfferPopupTime::OfferUtcNow() - before).TotalHours() >= 23.9);
    // Nothing is pressed after this restart: the offset is still there, and the startup hook turns
    // the switch on because of it.
    game.Kill();
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    game.Do("servertime");
    CHECK((OfferPopupTime::OfferUtcNow() - before).TotalHours() >= 23.9);
    // Turning the switch off also takes the offset away, so the clock is back within an hour of
    // the first reading.
    game.Press("Debugger Active");
    CHECK((OfferPopupTime::UtcNow() - before).TotalHours() < 1);
}
