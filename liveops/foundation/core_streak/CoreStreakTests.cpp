// The win streak and its rockets.
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/ui/CanvasGroup.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/level/LevelBase.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/foundation/core_streak/CoreStreakInGame.h"
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"
#include "tests/play/BoardWords.h"
#include "tests/play/DailyGame.h"
#include <doctest/doctest.h>

// A reference to the config in use, so what a test writes through it changes the rules that the
// game then plays by. The pointer isn't checked, which is why each test makes its DailyGame first.
static CoreStreakConfig& Streak() { return *CoreStreakConfig::InUse(); }
static bool IsFiring() { return FindFirst<CoreStreakInGame>()->IsFiring(); }
// std::stoi throws if the printed text doesn't begin with a number, so a wrong answer ends the
// test instead of counting as zero.
static int Buckets(TestGame& game) { return std::stoi(game.Print("buckets")); }

TEST_CASE("the streak begins at its level, climbs to the top with each win and falls with a loss") {
    // The gift changes only where the climb begins: the win that unlocks the streak leaves it at 1
    // with the gift and at 0 without.
    for (const bool hasGift : {false, true}) {
        DailyGame game;
        Streak().unlockLevel = 32;
        Streak().enableEndowment = hasGift;
        Streak().isEGPDiscountEnabled = true;
        Streak().egpDiscountAmount = 50;
        game.EndLevel(true);
        CHECK(Streak().GetRocketCount(7) == 0);
        game.EndLevel(true);
        CHECK(Streak().Progress() == int(hasGift));
        std::string rockets;
        // The rocket count is noted after each win until the top, and the discount has to stay at
        // 0 up to the last of them.
        while (!Streak().IsOnFire()) {
            CHECK(Streak().EGPDiscount() == 0);
            game.EndLevel(true);
            rockets += std::to_string(Streak().GetRocketCount(Streak().Progress()));
        }
        // One digit for each win. Without the gift the wins reach steps 1 to 7 and give 0, 0, 1,
        // 1, 2, 2, 3; with it they start at step 2, so the first 0 is missing.
        CHECK(rockets == (hasGift ? "011223" : "0011223"));
        CHECK(Streak().EGPDiscount() == 50);
        // A win at the top leaves the streak at 7. The loss after it takes all seven steps at
        // once, yet the highest step reached stays on record.
        game.EndLevel(true);
        CHECK(game.Is("streak 7"));
        game.EndLevel(false);
        CHECK(game.Is("streak 0"));
        CHECK(Streak().MaxReachedProgress() == 7);
    }
}

TEST_CASE("a level that is killed in the background costs the streak; one that the player comes back to doesn't") {
    for (const bool comesBack : {true, false}) {
        DailyGame game;
        Streak().SetProgress(2, true);
        game.Do("level Level_10");
        game.Do("pause");
        // The two passes differ in this line alone. Killed while still paused, the level counts as
        // lost and the 2 becomes 0; once resumed, the same kill leaves the 2 as it was.
        if (comesBack) game.Do("resume");
        game.Kill();
        game.OpenMenu();
        CHECK(Streak().Progress() == (comesBack ? 2 : 0));
        CHECK(!Streak().IsPaused());
    }
}

TEST_CASE("back from a level the plate plays what has changed, and bears any number of steps") {
    DailyGame game(R"({ "RemoteEnableQuest": { "QuestID": 0 } })");
    Streak().SetProgress(6, true);
    // The passes build on each other: the win takes the streak from 6 to 7 and lights the flame,
    // then the loss starts from that lit flame and puts it out.
    for (const bool isWon : {true, false}) {
        game.Do("scene SampleScene");
        game.EndLevel(isWon);
        game.Do("scene MainMenu");
        // Right after the menu opens, the plate still shows how things stood before the level, so
        // the flame is the opposite of the result. Only after the wait does it agree.
        CHECK(game.Is("visible PlayButton/Flame") == !isWon);
        game.Wait(4.5f);
        CHECK(game.Is("visible PlayButton/Flame") == isWon);
        CHECK(game.Is("visible Streak/Open/Rockets/Count") == isWon);
    }
    game.Do("scene SampleScene");               // and left by the restart arrow
    game.Do("scene MainMenu");
    CHECK(!game.Is("visible PlayButton/Flame"));
    // One step, none, a negative number and a million, with rocket steps that lie below, at and
    // above them. Nothing is asked of the look here; the plate must only get through without an
    // error being logged.
    for (const int steps : {1, 0, -4, 1000000}) {
        Streak().completeStep = steps;
        Streak().rocketsPerStep = {-1, 0, 1, 99};
        game.EndLevel(true);
        game.Do("scene MainMenu");
        FindFirst<CoreStreakMainMenu>()->AnimateProgress(0);
        game.Wait(1);
    }
    CHECK(game.Errors() == "");
}

TEST_CASE("a streak that the player has left locked is seen opening") {
    DailyGame game(R"({ "RemoteEnableQuest": { "QuestID": 0 } })");
    Streak().unlockLevel = 31;
    // The first pass sees the menu with the lock on and then wins the level that opens the streak.
    // In the second the opening has been seen already, so no lock may show and the gate stays
    // inactive.
    for (const bool isNew : {true, false}) {
        game.Do("scene MainMenu");
        game.Do("scene SampleScene");
        game.EndLevel(true);
        game.Do("scene MainMenu");
        game.Wait(0.3f);
        CHECK(game.Is("visible Streak/Locked/Level") == isNew);
        game.Wait(0.9f);                        // the next level has come, and the lock is on its way
        // While the lock springs off, the gate is active, and it must not be when there is nothing
        // to play.
        CHECK(MainMenuPopupCollision::IsAutoOfferMainMenuSequentialGateActive() == isNew);
        CHECK(game.RunUntil("visible Streak/Open/Tag", 2));
        CHECK_FALSE(game.Is("visible Streak/Locked/Level"));
    }
}

TEST_CASE("a streak whose end was seen after the loss doesn't end once more in the menu") {
    DailyGame game(R"({ "RemoteEnableQuest": { "QuestID": 0 } })");
    Streak().SetProgress(7, true);
    game.Do("scene SampleScene");
    game.EndLevel(false);
    // This card carries the plate too, and five seconds are enough for it to play the fall from 7
    // to 0.
    game.Do("card LevelFailed");
    game.Wait(5);
    game.Do("scene MainMenu");
    // Checked without a wait: if the loss were played once more, the flame would still be burning
    // at this moment.
    CHECK(!game.Is("visible PlayButton/Flame"));
}

TEST_CASE("the plate plays its change where the player sees it") {
    DailyGame game(R"({ "RemoteEnableQuest": { "QuestID": 0 } })");
    Streak().SetProgress(6, true);
    game.Do("scene SampleScene");
    game.EndLevel(true);
    // The modal covers the menu before the plate appears. The 4.5 seconds that are enough in an
    // open menu must then pass without the flame, and the change starts once the modal is popped.
    MainMenuPopupCollision::PushTransientModal("test");
    game.Do("scene MainMenu");
    game.Wait(4.5f);
    CHECK(!game.Is("visible PlayButton/Flame"));
    MainMenuPopupCollision::PopTransientModal();
    game.Wait(2.5f);
    CHECK(game.Is("visible PlayButton/Flame"));
}

TEST_CASE("an element's lesson comes before the rockets, which could use it up, and costs none") {
    DailyGame game;
    Streak().rocketsPerStep = {1, 1, 1};
    Streak().SetProgress(1, true);
    game.Do("level Planks_1");                  // three boxes beside the crate open it
    REQUIRE(game.RunUntil("tutorial", 1));
    game.Wait(5);
    CHECK(!IsFiring());
    game.Do("follow");
    CHECK(!IsFiring());                         // first the player sees what the tap has done
    // Open settings hold the rockets back as well. Five seconds pass without one, and they fire
    // only after the card is closed.
    game.Do("press SettingsButton");
    CHECK(!game.RunUntil([] { return IsFiring(); }, 5));
    game.Do("press Settings/Card/Close");
    REQUIRE(game.RunUntil([] { return IsFiring(); }, 5));
    game.Do("solve within 200");
}

TEST_CASE("rockets cost no level with a compass: its needle turns on where it would free nobody any more") {
    DailyGame game;
    // One entry for each rocket, holding the step that brings it. With the streak at 1, these
    // three all fly in this level.
    Streak().rocketsPerStep = {1, 1, 1};
    Streak().SetProgress(1, true);
    StartLevel(game, R"(
        R G R
        Y . B
        G O P
        belt Oval R40 G20 Y20 B20 O20 G20 P20
        compasses { "row": 1, "column": 1, "direction": "Forward" })");
    REQUIRE(game.RunUntil([] { return IsFiring(); }, 1));
    REQUIRE(game.RunUntil([] { return !InputHold::IsHeld(); }, 20));
    // The two corners of the last row are gone while the box between them still stands, so the
    // compass now has empty cells around it to deal with.
    CHECK((game.Is("cell 2 0 empty") && game.Is("cell 2 2 empty") && game.Is("not cell 2 1 empty")));
    for (const std::string cell : {"0 1", "0 0", "0 2", "1 0"}) {  // then it points where nobody is
        CAPTURE(cell);
        // Each box is tapped only once it is free. A needle that stayed on an emptied cell would
        // let this run out after 20 seconds.
        REQUIRE(game.RunUntil("free " + cell, 20));
        game.Wait(1);
        game.Do("tap " + cell);
        REQUIRE(game.RunUntil("cell " + cell + " empty", 2));
    }
    game.Do("solve within 200");
}

TEST_CASE("rockets cost no level with zips or barriers: these go on by themselves where nothing would open them") {
    for (const char* board : {R"(
            R G B
            P . .
            belt Oval R20 G20 B20 P20
            bucket 0 1 { "isToggle": true }
            bucket 0 2 { "isToggle": true })",
             R"(
            R . .
            P . G
            belt Oval R20 G20 P20
            barriers { "row": 0, "column": 2 })"}) {
        CAPTURE(board);
        DailyGame game;
        InitializeManager::instance->removeBlocker.canRemoveSwitchBox = true;  // else the last zips open in any case
        Streak().rocketsPerStep = {1};
        Streak().SetProgress(1, true);
        StartLevel(game, board);
        REQUIRE(game.RunUntil([] { return IsFiring(); }, 1));
        REQUIRE(game.RunUntil([] { return !InputHold::IsHeld(); }, 20));
        // With a single rocket, the box at row 1, column 0 is the one taken on both boards.
        REQUIRE(game.RunUntil("cell 1 0 empty", 5));
        game.Do("tap 0 0");  // the next move would have been that of the box which the rocket took
        // A level that can't be solved is reported as a failed check, so the second board is still
        // tried after a failure on the first.
        CHECK_NOTHROW(game.Do("solve within 100"));
    }
}

TEST_CASE("rockets take as many buckets as they can, and leave a level that can be won") {
    struct Case {
        const char* level;
        int rockets;
    };
    // Level_10 comes twice, with three rockets and with forty, to show that a surplus of rockets
    // doesn't spoil the level either.
    for (const Case& c : {Case{"Level_10", 3}, Case{"Level_10", 40}, Case{"Movers_3", 3}, Case{"Holders_4", 3}}) {
        CAPTURE(c.level);
        CAPTURE(c.rockets);
        DailyGame game;
        Streak().rocketsPerStep.assign(size_t(c.rockets), 1);
        Streak().SetProgress(1, true);
        game.Do(std::string("level ") + c.level);
        REQUIRE(game.RunUntil([] { return IsFiring(); }, 1));
        CHECK(InputHold::IsHeld());
        // Counted when the firing begins, before a rocket has landed, so the difference later is
        // what the rockets took.
        const int before = Buckets(game);
        REQUIRE(game.RunUntil([] { return !InputHold::IsHeld(); }, 20));
        game.Wait(4);
        // The exact count is asked only of Level_10 with three rockets; elsewhere it is enough
        // that some bucket went. The std::string makes this compare the text and not two pointers.
        if (c.level == std::string("Level_10") && c.rockets == 3) CHECK(Buckets(game) == before - 3);
        else CHECK(Buckets(game) < before);
        for (const Bucket* bucket : LevelBase::instance->buckets) CHECK((!bucket || !bucket->isOnArea));
        game.Do("solve within 200");
        CHECK(game.Errors() == "");
    }
}

TEST_CASE(
    "a bucket that became free while its rocket flew can still be tapped; without any target the level just begins") {
    DailyGame game;
    Streak().SetProgress(7, true);
    game.Do("level Level_10");
    REQUIRE(game.RunUntil([] { return IsFiring(); }, 1));
    const int before = Buckets(game);
    // Every bucket is made tappable again in each frame of the firing, so whichever one a rocket
    // was sent to is free by the time it arrives. No bucket may vanish, and no move may be
    // counted.
    while (IsFiring()) {
        for (Bucket* bucket : LevelBase::instance->buckets) bucket->SetClickabe(true);
        game.Frame();
    }
    game.Wait(3);
    CHECK(Buckets(game) == before);
    CHECK(PuzzleAnalytics::Instance->movesUsed == 0);
    for (const Bucket* bucket : LevelBase::instance->buckets) CHECK(!bucket->isOnArea);

    game.Do("scene SampleScene");
    // With all buckets hidden there is no target, so the firing must not begin and the hold on
    // input must be gone after 0.2 seconds.
    for (Bucket* bucket : LevelBase::instance->buckets) bucket->hidden.isHidden = true;
    game.Wait(0.2f);
    CHECK(!IsFiring());
    CHECK(!InputHold::IsHeld());
}

TEST_CASE("rockets wait until the speed button has been learnt") {
    DailyGame game(R"({"RemoteConveyor": {"useLevel": 1}})");
    Streak().SetProgress(7, true);
    game.Do("level Level_10");
    CHECK_FALSE(game.RunUntil([] { return IsFiring(); }, 2));
    // The rockets are expected only after both presses; the two seconds before them have shown
    // that waiting alone doesn't start them.
    game.Do("press Buttons/Toggle");
    game.Do("press Buttons/Toggle");
    CHECK(game.RunUntil([] { return IsFiring(); }, 1));
    game.Wait(0.4f);
    CHECK_FALSE(game.Is("visible SettingsButton"));  // under the banner
    CHECK(game.RunUntil("visible SettingsButton", 3));
    CHECK(FindFirst<CoreStreakInGame>()->group->object->IsActive());  // it fades, and catches no tap any more
}
