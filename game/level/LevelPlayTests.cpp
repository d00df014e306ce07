// Whole levels, played as a player would.
#include "app/startup/InitializeManager.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/flow/GameManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

namespace {
// Ends adds a word for each end event, so a second report would show as "won won ".
// LevelManager::instance must exist when it is built, hence it comes after StartLevel in the
// tests.
struct Ends : Living {                          // what the end screens hear
    Ends() { LevelManager::instance->endGameEvent.Add(this, &Ends::OnEnd); }
    void OnEnd(bool won) { text += won ? "won " : "lost "; }
    std::string text;
};
}

TEST_CASE("tapped buckets jump into the slots, fill, go, and the level is won") {
    TestGame game;
    StartLevel(game, R"(
        R G
        B .
        belt Oval R20 G20 B20)");
    Ends ends;
    // Both values are taken before the win changes them, so the checks at the end compare against
    // this game's own start.
    const int coins = GameManager::instance->money, level = GameManager::instance->level;
    CHECK(game.Is("free 0 0"));
    CHECK(game.Is("not free 1 0"));
    CHECK(game.Is("cell 1 1 wall"));
    game.Do("tap 0 0");
    CHECK(game.Is("cell 0 0 empty"));           // the board reacts at the launch …
    CHECK(game.Is("slot 0 red"));
    CHECK(game.Is("free 1 0"));                 // … so the one behind has its way at once
    game.Do("tap 1 0");
    game.Do("tap 0 1");
    CHECK(game.Is("slot 1 blue"));
    CHECK(game.Is("slot 2 green"));
    CHECK(game.RunUntil("won", 60));
    game.Wait(5);
    CHECK(game.Is("buckets 0"));
    CHECK(ends.text == "won ");
    CHECK(GameManager::instance->money == coins + InitializeManager::instance->levelRewards.rewardEasy);
    CHECK(GameManager::instance->level == level + 1);
    CHECK(game.Errors() == "");
}

// The belt carries nothing for what stands in the slots.
static constexpr const char* hopeless = "R G B Y O\nbelt Oval O40";
// Taps four of the five buckets and leaves the orange one in column 4. It is the only one the belt
// could serve, and with the slots full it can't get in.
static void FillSlots(TestGame& game) {
    for (const char* tap : {"tap 0 0", "tap 0 1", "tap 0 2", "tap 0 3"}) game.Do(tap);
}

TEST_CASE("a board on which nothing can go on is lost, but only after a second look") {
    TestGame game;
    StartLevel(game, hopeless);
    Ends ends;
    FillSlots(game);
    // "lost" holds as soon as the loss is pending, while the end event is still to come.
    CHECK(game.RunUntil("lost", 1));
    CHECK(ends.text == "");                     // taps wait already …
    game.Do("tap 0 4");
    CHECK(game.Is("cell 0 4 orange"));
    game.Wait(2.1f);
    CHECK(ends.text == "lost ");                // … until it is sure
    // The longer wait shows that the loss is reported once; a second report would make the text
    // "lost lost ".
    game.Wait(5);
    CHECK(ends.text == "lost ");
}

TEST_CASE("help that comes in time takes a loss back") {
    TestGame game;
    StartLevel(game, hopeless);
    Ends ends;
    FillSlots(game);
    REQUIRE(game.RunUntil("lost", 1));
    Area* slot = BucketAreas::instance->waitingAreas[0]->Get<Area>();
    // An empty slot gives the orange bucket a way in, so the second look must drop the pending
    // loss without an end event.
    slot->ClearBucket();
    game.Wait(2.5f);
    CHECK(game.Is("not lost"));
    CHECK(ends.text == "");
    game.Do("tap 0 4");
    CHECK(game.Is("slot 0 orange"));
}

TEST_CASE("a board that is cleared while a loss is pending is won") {
    TestGame game;
    StartLevel(game, hopeless);
    Ends ends;
    FillSlots(game);
    REQUIRE(game.RunUntil("lost", 1));
    // The exchange empties the level's list first and the loop runs over the old contents, so
    // nothing done while destroying can disturb it. CheckWin then finds no bucket left.
    for (Bucket* bucket : std::exchange(LevelBase::instance->buckets, {})) bucket->object->DestroyNow();
    LevelBase::instance->CheckWin();
    game.Wait(5);
    CHECK(ends.text == "won ");
    CHECK(game.Is("not lost"));
}

TEST_CASE("a board whose last buckets can't be tapped is lost, too") {
    TestGame game;
    StartLevel(game, "R G\nbelt Oval O40");
    Ends ends;
    game.Do("tap 0 0");
    // The slots are not full here. Red waits for balls that the belt lacks and the lock makes
    // MayLeave refuse green, so no move is left.
    LevelBase::instance->GridAt(0, 1)->bucket()->lockObj.isLock = true;
    LevelBase::instance->GridAt(0, 1)->bucket()->SetClickabe(false);
    game.Wait(4);
    CHECK(ends.text == "lost ");
}

TEST_CASE("the same seed plays the same level twice") {
    const auto play = [] {
        TestGame game({.seed = 5});
        StartLevel(game, "R G\nbelt Oval R20 G20");
        game.Do("tap 0 1");
        game.Wait(4);
        return game.Hash();
    };
    CHECK(play() == play());
}

TEST_CASE("players are praised from level 10 on, one word at a time") {
    // 9 and 10 are the two sides of the threshold.
    for (int level : {9, 10}) {
        TestGame game;
        StartLevel(game, "R\nbelt Oval R20");
        GameManager::instance->level = level;
        const WorldText& word = *LevelManager::instance->affirmText;
        LevelManager::instance->ShowAffirmationText();
        game.Wait(0.5f);
        CHECK(word.color.a == (level < 10 ? 0.0f : 1.0f));
        const std::string first = word.text;
        // A call while the first word still shows must not replace it. At 0.5 + 0.6 = 1.1 after
        // the first call the word is gone, so the second call has not prolonged it either.
        LevelManager::instance->ShowAffirmationText();
        CHECK(word.text == first);
        game.Wait(0.6f);
        CHECK(word.color.a == 0);
    }
}
