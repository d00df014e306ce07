/*
 * Plays small levels drawn as text and checks what the boosters do to board, stock and coins.
 * BoosterGame chooses the remote settings, hands out three of each booster and starts the level; a
 * test then presses, taps and waits as a player would. Many cases run under both old and new
 * settings, since the bar and its save keys depend on them. Where a case ends with a solve, it
 * also shows that the booster left a level that can still be won. The shuffle's choice of colours
 * is tested by itself, with plain numbers.
 */
#include "app/startup/InitializeManager.h"
#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiTest.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include "tests/play/BoosterWords.h"
#include <doctest/doctest.h>

using enum BoosterTypes;

namespace {
// A level played by somebody who has three of each booster in that bar.
struct BoosterGame : TestGame {
    // The settings come before the stock, because the catalogue decides which save key a booster
    // is counted under.
    BoosterGame(const std::string& remote, std::string_view level) {
        Do("remote " + remote);
        Do("boosters 3");
        StartLevel(*this, level);
        Wait(0.5f);
    }
    // Any logged error fails the test that caused it. It has to be a CHECK: a failed REQUIRE
    // throws, and a throw out of a destructor ends the program.
    ~BoosterGame() { CHECK(Errors() == ""); }
    void Press(BoosterTypes type) { PressBooster(*this, type); }
    // Includes half a second of play. A test that must look right after the tap uses Do instead.
    void Tap(const char* what) {
        Do(std::string("tap ") + what);
        Wait(0.5f);
    }
};

// Asks the grid, not a bucket, so after a move the same cell may give another bucket or none. The
// cell itself must exist.
Bucket* At(int row, int column) { return LevelBase::instance->GridAt(row, column)->bucket(); }
int Count(BoosterTypes type) { return BoosterManager::instance->GetBoosterCount(type); }

constexpr const char* OldAndNew[] = {"built_in", "new_boosters"};

// The belt is full of red and blue, which wait behind four others whose balls wait on the arm.
constexpr const char* Jammed = R"(
    G Y P O
    R B R B
    belt OvalRightArm R40 B40
    right G20 Y20 P20 O20
)";
// Four taps bring four colours into the four slots while the full belt keeps their balls on the
// arm, so none of the four can clear.
void Jam(BoosterGame& game) {
    for (const char* cell : {"0 0", "0 1", "0 2", "0 3"}) game.Tap(cell);
    REQUIRE(game.RunUntil("lost", 3));
}
}

// ---- another slot

TEST_CASE("a slot booster saves a level that is about to be lost, and costs one however often it is pressed") {
    BoosterGame game("built_in", Jammed);
    Jam(game);
    game.Press(ExtraSlot);
    // This press comes while the first slot is still arriving, and the third one after it has
    // come. Neither may add a slot or take a booster, so 4 slots become 5 and 3 boosters become 2.
    game.Press(ExtraSlot);
    game.Wait(3);
    game.Press(ExtraSlot);
    CHECK(game.Is("slots 5"));
    CHECK(Count(ExtraSlot) == 2);
    game.Do("solve within 120");
}

TEST_CASE("a slot for one bucket goes with it, and can be had again") {
    BoosterGame game("built_in", Jammed);
    InitializeManager::instance->boosterValues.oneTimeAddSpace = true;
    Jam(game);
    for (const char* cell : {"1 0", "1 2"}) {
        game.Press(ExtraSlot);
        game.Wait(1.1f);
        game.Tap(cell);
        CHECK(game.Is("slot 4 red"));
        // The fifth slot leaves once its red bucket has cleared, which brings the row back to four
        // and lets the second round ask again. Two rounds leave 3 - 2 = 1 booster.
        REQUIRE(game.RunUntil("slots 4", 30));
    }
    CHECK(Count(ExtraSlot) == 1);
}

TEST_CASE("a slot that can't be added costs nothing") {
    TestGame game;
    game.Do("boosters 3");
    StartLevel(game, Jammed);
    // With no slots in the row there is nothing to add another one to, so the effect fails. The
    // stock and the mark for this level must then stay as they were.
    BucketAreas::instance->waitingAreas.clear();
    CHECK_FALSE(BoosterManager::instance->UseBooster(ExtraSlot));
    CHECK(Count(ExtraSlot) == 3);
    CHECK_FALSE(BoosterManager::instance->isExtraSlotUsedThisLevel);
}

TEST_CASE("the button in the row takes a booster first, then coins at a rising price, twice in a level") {
    const char* press = "press \"WaitArea_Add(Clone)\"";
    BoosterGame game("new_boosters", Jammed);
    // Leaves one booster of the three, so the first press spends it and the second has to ask for
    // coins.
    BoosterManager::instance->AddBooster(ExtraSlot, -2);
    game.Do(press);
    game.Wait(1.6f);
    CHECK(Count(ExtraSlot) == 0);
    game.Do(press);                             // 500 coins aren't enough
    CHECK(game.Is("slots 5"));
    CHECK(game.Is("coins 500"));

    GameManager::instance->AddMoney(5000, true);
    StartLevel(game, Jammed);
    // 5500 coins less 900 make 4600, and less 1900 make 2700.
    for (const char* left : {"coins 4600", "coins 2700"}) {
        game.Wait(1.6f);
        game.Do(press);
        CHECK(game.Is(left));
    }
    game.Wait(1.6f);
    CHECK(game.Is("slots 6"));
    // After two purchases the row has 4 + 2 slots and the button is gone.
    CHECK_FALSE(FindObject("WaitArea_Add(Clone)"));
    StartLevel(game, Jammed);                   // the next level begins with the first price
    game.Wait(1.6f);
    game.Do(press);
    // 2700 less 900 again: the dearer second price doesn't carry over into a new level.
    CHECK(game.Is("coins 1800"));
}

TEST_CASE("a finger that goes on tapping where the button in the row was buys one slot") {
    BoosterGame game("new_boosters", Jammed);
    BoosterManager::instance->AddBooster(ExtraSlot, -3);
    GameManager::instance->AddMoney(5000, true);
    game.Wait(1.6f);
    // The screen place is taken while the button still stands there. The taps go on hitting this
    // spot whatever has become of the button.
    const Vector2 place(Camera::Main()->WorldToScreen(FindObject("WaitArea_Add(Clone)")->Position()));
    // Thirty taps at a tenth of a second last 3 seconds, long enough to go on well after the new
    // slot has come.
    for (int taps = 0; taps < 30; taps++) {
        UiTest::Tap(place);
        game.Wait(0.1f);
    }
    CHECK(game.Is("slots 5"));
    // One price of 900 has been paid; a second purchase would have left 2700.
    CHECK(game.Is("coins 4600"));
}

TEST_CASE("the button in the row takes no booster of another kind") {
    BoosterGame game("other_boosters", Jammed);  // its first place holds shuffles
    InitializeManager::instance->remoteNewAddSlot.isGroupB = true;
    // Together with the 500 coins of a new player this is 900, the exact price of the first slot,
    // so the purchase must leave 0.
    GameManager::instance->AddMoney(400, true);
    StartLevel(game, Jammed);
    game.Wait(1.6f);
    const int shuffles = Count(Shuffle);
    game.Do("press \"WaitArea_Add(Clone)\"");
    CHECK(Count(Shuffle) == shuffles);
    CHECK(game.Is("coins 0"));
    CHECK(game.Is("errors 0"));
}

// ---- a loss that is due

TEST_CASE("a loss waits while a target is chosen, and comes when no booster has helped") {
    for (BoosterTypes type : {MoveBlockedBucket, FillABucket}) {
        BoosterGame game("built_in", Jammed);
        Jam(game);
        game.Press(type);
        // Longer than the 3 seconds within which Jam expects the loss, so it is the open choice
        // that holds it back.
        game.Wait(5);
        CHECK(game.Is("not lost"));
        game.Do(type == FillABucket ? "press FillBanner/Close" : "press MoveBanner/Close");
        // Closing the banner without a target gives the loss free again, and the booster is still
        // in stock.
        CHECK(game.RunUntil("lost", 1));
        CHECK(Count(type) == 3);
    }
    BoosterGame game("other_boosters", Jammed);
    Jam(game);
    game.Press(Shuffle);                        // refused: nothing is blocked
    game.Wait(4);
    CHECK(game.Is("lost"));
    CHECK(Count(Shuffle) == 3);
}

// ---- moving a blocked bucket

TEST_CASE("a blocked bucket is moved for one booster, and lets go of what it carries") {
    for (const char* remote : OldAndNew) {
        CAPTURE(remote);
        BoosterGame game(remote, R"(
            R R R R
            G Y P O
            B B B B
            belt OvalRightArm R80
            right G20 Y20 P20 O20 B80
            bucket 1 0 { "isBomb": true, "bombCount": 5, "isKey": true, "keyColor": "Red" }
            bucket 1 2 { "isIce": true, "iceCount": 500 }
            bucket 2 1 { "isHidden": true }
            bucket 2 3 { "isLock": true, "lockColor": "Red" }
        )");
        const Vector3 camera = Camera::Main()->Position();
        // Held by reference, because At would no longer find the taken bucket in its cell after
        // the move.
        const Ref<Bucket> taken = At(1, 0), tied = At(1, 1);
        // The rope is tied by hand and needs both ends, since each bucket keeps its own link to
        // the other.
        taken->rope.connectedBucket = tied;
        tied->rope.connectedBucket = taken;

        game.Press(MoveBlockedBucket);
        // The marks show what may be chosen: the bucket with bomb and key is offered, the one in
        // ice isn't.
        CHECK(taken->clickableBoosterParticle->IsActive());
        CHECK_FALSE(At(1, 2)->clickableBoosterParticle->IsActive());
        InputSource::PointerDown(1, Display::Size() * Vector2(0.5f, 0.15f));    // a thumb that rests beside the board
        game.Tap("1 2");                        // ice can't be taken: the choice goes on
        CHECK(Count(MoveBlockedBucket) == 3);
        game.Tap("1 0");
        // The first valid tap has ended the choice, so this one must neither move a bucket nor
        // spend a booster.
        game.Tap("2 2");                        // no second one for the same booster
        REQUIRE(game.RunUntil("input", 5));
        game.Wait(2);
        CHECK(Count(MoveBlockedBucket) == 2);
        CHECK(SlotBuckets() == std::vector<Bucket*>{taken});
        CHECK(taken->isOnArea);
        CHECK(taken->squash->LocalPosition().y == 0);           // it was lifted while it could be chosen
        CHECK_FALSE(taken->bomb.isBomb);
        // The bucket left behind must not stay tied to one that has gone to the slots.
        CHECK_FALSE(tied->rope.connectedBucket);
        CHECK_FALSE(tied->clickableBoosterParticle->IsActive());
        // The hidden bucket stands diagonally next to the emptied cell and is revealed by the
        // move.
        CHECK_FALSE(At(2, 1)->hidden.isHidden);
        // The red key that the moved bucket carried opens the red lock two rows away.
        CHECK_FALSE(At(2, 3)->lockObj.isLock);
        CHECK(Camera::Main()->Position() == camera);
    }
}

TEST_CASE("a tunnel refills the cell of a moved bucket, and a moved half joins its other half") {
    for (const char* remote : OldAndNew) {
        CAPTURE(remote);
        BoosterGame game(remote, R"(
            G R
            R G
            . .
            belt OvalRightArm B20 R40 Y20
            right G20
            bucket 0 0 { "isHalf": true }
            bucket 1 1 { "isHalf": true, "halfValue": true }
            bucket 2 1 { "tunnelDirection": "Forward", "nestedBallTypes": ["Blue", "Yellow"] }
        )");
        game.Tap("0 0");
        game.Press(MoveBlockedBucket);
        game.Tap("1 1");
        REQUIRE(game.RunUntil("input", 5));
        // The tunnel below the emptied cell puts out the first of its nested buckets, blue before
        // yellow.
        CHECK(game.Is("cell 1 1 blue"));
        // The two green halves share a single slot and make one whole bucket, which is why isHalf
        // is off.
        REQUIRE(SlotBuckets().size() == 1);
        CHECK_FALSE(SlotBuckets()[0]->halfBox.isHalf);
        game.Do("solve within 120");
    }
}

// ---- filling

TEST_CASE("a fill takes balls from belt and arms, promises no place twice, and costs only when a ball moves") {
    for (const char* remote : OldAndNew) {
        CAPTURE(remote);
        BoosterGame game(remote, R"(
            R G Y
            B B B
            G . .
            belt OvalRightArm B60 R10 Y10
            right Y10 *R10 G20
            bucket 0 1 { "isLittle": true }
            bucket 2 0 { "isLittle": true }
        )");
        const UnitWatch units;
        const Ref<Bucket> red = At(0, 0), little = At(0, 1);
        game.Tap("0 1");
        // The first press fills the little bucket to its 50 and costs one booster. The second
        // finds no room, so two are left.
        for (int press = 0; press < 2; press++) {               // the second time it is full
            game.Press(FillABucket);
            game.Tap("slot 0");
            game.Wait(4);
        }
        CHECK(little->percent == 50);
        CHECK(little->GetBalls().size() == 50);
        CHECK(Count(FillABucket) == 2);

        game.Tap("0 0");
        // fakePercent runs ahead of percent while balls are on their way. Pressing at this moment
        // tests that the booster leaves out the places already promised to the belt.
        REQUIRE(game.RunUntil([&] { return red->fakePercent > red->percent; }, 30));   // the belt is at it too
        game.Press(FillABucket);
        game.Do("tap slot 1");
        // Checked without any wait: all places are promised at once, and exactly 100 shows that
        // none was promised twice.
        CHECK(red->fakePercent == 100);
        CHECK(game.RunUntil([&] { return !red; }, 6));
        CHECK(game.RunUntil("input", 1));
        CHECK(Count(FillABucket) == 1);
        units.ExpectNoneLost();
        game.Do("solve within 120");
    }
}

TEST_CASE("a booster that finds no ball for the boxes in the slots says so, and costs nothing") {
    for (const char* remote : {"built_in", "new_boosters", "other_boosters"}) {
        CAPTURE(remote);
        BoosterGame game(remote, "R G\nB B\nbelt Oval G40 B40");
        game.Tap("0 0");
        // A negative index means that the bar doesn't hold mania; the fill is tested there
        // instead. The fill needs a tap on its target, mania does not.
        const BoosterTypes type = BoosterManager::Catalogue().GetBoosterIndex(Mania) < 0 ? FillABucket : Mania;
        game.Press(type);
        if (type == FillABucket) game.Tap("slot 0");
        CHECK(game.Print("text Notices/Notice") == "No matching balls!");
        CHECK(game.Is("heard FullArea 1"));
        CHECK(Count(type) == 3);
    }
}

TEST_CASE("the choice of a box to fill ends when the last one clears, and the button fades") {
    BoosterGame game("built_in", "R G\nbelt Oval R20 G20");
    game.Tap("0 0");
    game.Press(FillABucket);
    CHECK(UIManager::Hud()->isFillABucketPanelOpen);
    // The belt goes on running while a box is being chosen, so its red balls fill the only
    // candidate and take it out of the slots.
    REQUIRE(game.RunUntil("slot 0 empty", 30));
    game.Wait(0.3f);
    CHECK_FALSE(UIManager::Hud()->isFillABucketPanelOpen);
    CHECK(UIManager::BoosterBar()->GetButton(FillABucket)->fadeGroup->alpha < 1);
}

TEST_CASE("a multi box is filled from the inside, and a continue or a rocket fills for free") {
    for (const char* remote : OldAndNew) {
        CAPTURE(remote);
        BoosterGame game(remote, R"(
            G B B
            B P B
            belt OvalRightArm B80
            right Y20 G20 P20
            bucket 0 0 { "isMultibox": true, "multiboxColor": "Yellow" }
        )");
        Bucket* best;
        // Buckets on the board don't count as fillable here; nothing stands in a slot yet.
        CHECK_FALSE(FillABucketManager::TryGetBestFillableBucket(best));
        const Ref<Bucket> hit = At(1, 1);
        // FillBucketByRocket expects this mark on a bucket that is still on the board, so the test
        // sets it in place of the rocket.
        hit->isOnArea = true;
        BoosterManager::instance->FillBucketByRocket(hit);
        CHECK(game.RunUntil([&] { return !hit; }, 3));
        game.Tap("0 0");
        // The inner yellow box comes first and the green one around it second, each with a fill of
        // its own.
        for (BallTypes colour : {BallTypes::Yellow, BallTypes::Green}) {
            REQUIRE(FillABucketManager::TryGetBestFillableBucket(best));
            CHECK(best->FillBallType() == colour);
            BoosterManager::instance->FillABucket(best, false);
            game.Wait(5);
        }
        CHECK(game.Is("slot 0 empty"));
        // Two continues and a rocket have filled boxes, yet the stock is untouched.
        CHECK(Count(FillABucket) == 3);
        game.Do("solve within 120");
    }
}

TEST_CASE(
    "a continue fills the bucket that frees its slot for any other, not a multi box, a little or a painting one") {
    BoosterGame game("new_boosters", R"(
        G B P R
        belt OvalRightArm O80
        right Y20 G20 B10 P20 R20
        bucket 0 0 { "isMultibox": true, "multiboxColor": "Yellow" }
        bucket 0 1 { "isLittle": true }
        bucket 0 2 { "isPaint": true, "paintCount": 2 }
    )");
    // Red goes in last, so it can't be chosen for standing in the first slot; the other three are
    // ruled out by their kind.
    for (const char* cell : {"0 1", "0 0", "0 2", "0 3"}) game.Tap(cell);
    Bucket* best;
    REQUIRE(FillABucketManager::TryGetBestFillableBucket(best));
    CHECK(best->ballType == BallTypes::Red);
}

TEST_CASE("mania fills all buckets in the slots, and is refused when none would get a ball") {
    BoosterGame game("other_boosters", Jammed);
    // The slots are still empty, so there is nothing to fill.
    CHECK_FALSE(BoosterManager::instance->UseBooster(Mania));
    const UnitWatch units;
    Jam(game);
    game.Press(Mania);
    CHECK(game.Is("not input"));
    // The first show is still running, and a second start is refused rather than queued.
    CHECK_FALSE(BoosterManager::instance->UseBooster(Mania));
    CHECK(game.RunUntil("input", 6));
    // Eight buckets less the four that stood in the slots; one booster has paid for all of them.
    CHECK(game.RunUntil("buckets 4", 2));
    CHECK(Count(Mania) == 2);
    units.ExpectNoneLost();
    game.Do("solve within 120");
}

TEST_CASE("the input comes back when the level goes in the middle of a show") {
    BoosterGame game("other_boosters", Jammed);
    game.Tap("0 0");
    game.Press(Mania);
    REQUIRE(game.Is("not input"));
    Scenes::Load("MainMenu");
    // One frame after the change of scene has to be enough. The show never reaches its own end, so
    // the hold must go with the level.
    game.Frame();
    CHECK(game.Is("input"));
}

// ---- the stash

TEST_CASE("the stash makes room on the belt and hands its balls out as buckets come") {
    BoosterGame game("other_boosters", R"(
        G R R
        R B Y
        belt OvalRightArm R60 B20
        right G20 Y20
    )");
    const UnitWatch units;
    game.Tap("0 0");
    game.Press(Stash);
    // Only one stash at a time: a second is refused while the first is at work.
    CHECK_FALSE(BoosterManager::instance->UseBooster(Stash));
    CHECK(game.RunUntil([] { return StashBooster::UnitsHeld() == 300; }, 1));
    CHECK(game.RunUntil("slot 0 empty", 40));
    game.Tap("0 1");
    // The new red bucket has taken the 100 units it needs out of the 300.
    CHECK(StashBooster::UnitsHeld() == 200);
    CHECK(Count(Stash) == 2);
    game.Do("solve within 120");
    units.ExpectNoneLost();
    // Once the level is solved the stash has run empty, closed itself and given its button back.
    CHECK_FALSE(StashBooster::IsActive());
    CHECK(UIManager::BoosterBar()->GetButton(Stash)->IsInteractable());
}

TEST_CASE("a rocket fills a box from the stash, too, and leaves one alone that nothing could fill") {
    BoosterGame game("other_boosters", R"(
        G R R
        R R Y
        belt OvalRightArm R70 B10
        right G20 R10
    )");
    const UnitWatch units;
    game.Press(Stash);
    REQUIRE(game.RunUntil([] { return StashBooster::UnitsHeld() == 350; }, 2));
    const Ref<Bucket> red = At(1, 1), yellow = At(1, 2);
    for (Bucket* bucket : {red.Get(), yellow.Get()}) {
        bucket->isOnArea = true;                // as the rocket does
        BoosterManager::instance->FillBucketByRocket(bucket);
    }
    CHECK(game.RunUntil([&] { return !red; }, 3));
    // No yellow ball is on the belt, on the arm or in the stash, so the rocket must leave this
    // bucket standing.
    CHECK(At(1, 2) == yellow);
    // The stash gave 350 - 300 = 50 of the 100 units that the red bucket needed.
    CHECK(StashBooster::UnitsHeld() == 300);    // the arm had the other half of them
    units.ExpectNoneLost();
}

TEST_CASE("the stash stands beside the slots and within the display, however many slots there are") {
    BoosterGame game("other_boosters", "R G\nbelt Oval B20 Y20");
    game.Press(Stash);
    for (int more = 0; more < 2; more++) {
        // Called directly, so the slots come without a press and without touching the stock.
        REQUIRE(BoosterManager::instance->ApplyExtraSlotEffect(false));
        game.Wait(2);
    }
    const Object* first = BucketAreas::instance->waitingAreas[0];
    CHECK(FindFirst<StashBooster>()->Position().x < first->Position().x - 1.4f);
    // A viewport x above 0 lies right of the display's left edge, so the place of the stash can
    // still be seen after the row has grown.
    CHECK(Camera::Main()->WorldToViewport(first->Position() - Vector3(1.5f, 0, 0)).x > 0);
}

// ---- the shuffle

TEST_CASE("a shuffle wants the colours that fill most buckets") {
    using enum BallTypes;
    using Colours = std::vector<BallTypes>;
    const auto wanted = [](int red, int blue, const Colours& buckets) {
        // The list has a place for each colour, because WantedColours uses the colour as an index.
        std::vector<int> units(BallTypesCount);
        units[size_t(Red)] = red;
        units[size_t(Blue)] = blue;
        return BoosterManager::WantedColours(units, buckets);
    };
    // Two full hundreds of red and one of blue already make three, so the remaining 50 and 20 are
    // not looked at.
    CHECK(wanted(250, 120, {}) == Colours{Red, Red, Blue});
    // Red fills all four places before blue has its turn.
    CHECK(wanted(500, 120, {}) == Colours{Red, Red, Red, Red});
    // No colour has a full hundred; red leads with 80 + 2 against 40 + 1 and takes all three
    // places.
    CHECK(wanted(80, 40, {Blue, Red, Red}) == Colours{Red, Red, Red});
    // Red's hundred is used up, so the one green bucket decides the rest with 1 against 0.
    CHECK(wanted(100, 0, {Green}) == Colours{Red, Green, Green});
    // Neither units nor buckets: the list stays empty, and the booster is refused.
    CHECK(wanted(0, 0, {}).empty());
}

TEST_CASE("a shuffle trades all free buckets for wanted ones, or tells why not and costs nothing") {
    BoosterGame game("other_boosters", Jammed);
    game.Press(Shuffle);
    // Pressed again during the show, which must not start a second trade or cost a second booster.
    game.Press(Shuffle);
    // Four pairs need about 1.4 seconds, so 2 are enough.
    CHECK(game.RunUntil("input", 2));
    for (const char* fact : {"cell 0 0 red", "cell 0 1 blue", "cell 1 0 green", "free 0 0", "not free 1 0"})
        CHECK(game.Is(fact));
    CHECK(At(0, 3)->Position() == At(0, 3)->grid->Position());
    // The front now holds only red and blue, and no colour behind it is wanted, so there are
    // buckets to give but none to take.
    game.Press(Shuffle);
    CHECK(game.Print("text Notices/Notice") == "Already in perfect state!");
    // With a single row every bucket is free, which leads to the other message. Neither refusal
    // costs anything, so two boosters are left.
    StartLevel(game, "R B\nbelt Oval R20 B20");
    game.Wait(0.5f);
    game.Press(Shuffle);
    CHECK(game.Print("text Notices/Notice") == "There aren't any blocked box!");
    CHECK(Count(Shuffle) == 2);
}
