// Send boxes: what their lids hold, and the targets that they send.
#include "engine/render/MeshRenderer.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/buckets/SendBoxVisual.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <algorithm>
#include <doctest/doctest.h>

// Looks the level up anew on each call, so after another StartLevel it finds the new level's
// bucket. Call it just for cells that hold one, as the pointer is dereferenced unchecked.
static Bucket& BucketAt(int row, int column) { return *LevelBase::instance->GridAt(row, column)->bucket(); }

// The lid of 0 0 runs right over two cells, 0 1 and 0 2, while 0 3 lies past its end. Two buckets
// carry target id 3, and the one at 1 1 is taken. It is also roped to 1 2, so the test covers a
// target that has to leave a connection behind.
TEST_CASE("a hand that leaves frees what lies under its lid and sends its target") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y O
        P K R G O
        belt Oval W20
        bucket 0 0 { "isSendBox": true, "sendBoxId": 3, "sendBoxDirection": "Right" }
        bucket 1 1 { "isSendBoxTarget": true, "sendBoxTargetId": 3 }
        bucket 1 3 { "isSendBoxTarget": true, "sendBoxTargetId": 3 }
        bucket 1 4 { "isToggle": true, "switchState": true }
        bucketConnections { "fromRow": 1, "fromColumn": 1, "toRow": 1, "toColumn": 2 })");
    Bucket &target = BucketAt(1, 1), &toggle = BucketAt(1, 4);
    CHECK(game.Is("not free 0 1"));
    CHECK(game.Is("not free 0 2"));
    CHECK(game.Is("free 0 3"));
    CHECK_FALSE(BucketAt(1, 3).isBlocedFromAFeature());     // one target for each hand
    CHECK_FALSE(target.canMovedByBooster());
    // One tap makes two moves, that of the sender and that of its target. A toggle that flips on
    // both ends where it began, so a single flip would show up here as a change.
    const bool wasClosed = toggle.toggle.isToggleActive;
    game.Do("tap 0 0");
    CHECK(toggle.toggle.isToggleActive == wasClosed);       // flipped by both moves
    CHECK(game.Is("cell 1 1 empty"));
    // With the default durations the lid is flat at 0.36 + 0.06 for flight and press, then 0.05 +
    // 0.25 for delay and shrinking, 0.72 in all. The checks at 0.65 and 0.75 stand on either side
    // of that.
    game.Wait(0.65f);
    CHECK(game.Is("not free 0 1"));
    game.Wait(0.1f);                            // the lid is gone
    CHECK(game.Is("free 0 1"));
    CHECK(game.Is("free 0 2"));
    CHECK(game.RunUntil("slot 1 pink", 1));
    CHECK(game.Is("slot 0 red"));
    for (const char* tap : {"tap 0 2", "tap 1 2"}) game.Do(tap);
    CHECK(game.Is("cell 1 2 empty"));           // no rope holds it to the one that was sent
    CHECK(FindAll<SendBoxVisual>().empty());
    CHECK(game.Errors() == "");
}

// From 0 0 the lid could go back over 1 0 and 2 0, but 2 0 holds nothing, so it covers one cell.
// From 0 1 both 1 1 and 2 1 are there, so it covers two. From 1 3 to the right, 1 4 is the last
// column, so again one.
TEST_CASE("the lid of a hand ends where the board does") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y O
        P K R G O
        . B . Y O
        belt Oval W20
        bucket 0 0 { "isSendBox": true, "sendBoxDirection": "Back" }
        bucket 0 1 { "isSendBox": true, "sendBoxDirection": "Back" }
        bucket 1 3 { "isSendBox": true, "sendBoxDirection": "Right" })");
    std::vector<float> lengths;
    // Setup hands each button root, with its lid, to the bucket parent, so the lids turn up among
    // its children and not under their buckets. Mesh length times scale gives the length that
    // FitCoverBox made.
    for (Object* child : LevelBase::instance->bucketParent->Children())
        if (Object* lid = child->Find("Lid"); lid && lid->Get<MeshRenderer>())
            lengths.push_back(lid->Get<MeshRenderer>()->LocalBounds().Size().z * lid->LocalScale().z);
    REQUIRE(lengths.size() == 3);
    CHECK(lengths[0] < 1.1f);
    CHECK(lengths[1] > 1.6f);
    CHECK(lengths[2] < 1.1f);
}

// The id is -1 on both sides, so a negative id has to tie a hand to its target like any other.
TEST_CASE("a target for which there is no slot goes as soon as one is free") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        P K . .
        belt Oval R20 W20
        bucket 0 3 { "isSendBox": true, "sendBoxId": -1, "sendBoxDirection": "Back" }
        bucket 1 1 { "isSendBoxTarget": true, "sendBoxTargetId": -1, "isHidden": true })");
    // Taken while the bucket still stands on its cell; the reference is needed after it has left
    // for a slot.
    const Bucket& target = BucketAt(1, 1);
    // The red bucket goes third and so takes slot 2. Yellow, the sender, goes last, and its target
    // finds no slot left.
    for (const char* tap : {"tap 0 1", "tap 0 2", "tap 0 0", "tap 0 3"}) game.Do(tap);
    game.Wait(2);
    // While it waits, the target stays on its cell and stays blocked, so that a tap can't move it
    // before its turn.
    CHECK(game.Is("cell 1 1 pink"));
    CHECK(target.isBlocedFromAFeature());
    CHECK(game.RunUntil([&] { return target.isOnArea; }, 30));
    CHECK_FALSE(target.hidden.isHidden);
    CHECK(game.Is("slot 2 pink"));              // where the red one has been

    game.Do("level Level_1");                   // nothing of it is left in the next level
    for (Bucket* bucket : LevelBase::instance->buckets) CHECK_FALSE(bucket->isBlocedFromAFeature());
    CHECK(game.Errors() == "");
}

// No bucket here is a target, so the lid also has to open for a hand that has nothing to send.
TEST_CASE("the lid of a hand's box goes, too, when the box joins its other half on the way") {
    TestGame game;
    StartLevel(game, R"(
        R R B Y
        P K G O
        belt Oval W20
        bucket 0 0 { "isHalf": true, "halfValue": false }
        bucket 0 1 { "isHalf": true, "halfValue": true, "isSendBox": true, "sendBoxDirection": "Right" })");
    game.Do("tap 0 0");
    game.Wait(1);
    // Shows that the button is there before its box leaves; without this, its absence at the end
    // would prove nothing.
    REQUIRE(FindObject("Cover/Button"));
    game.Do("tap 0 1");
    game.Wait(2);
    CHECK(game.Is("free 0 2"));
    CHECK_FALSE(FindObject("Cover/Button"));
    CHECK(game.Errors() == "");
}

// Each case starts two levels: one with the element on the sending bucket itself, one with it on
// the cell next to a hand. The two answers are independent: a multiple lock can send but can't be
// covered, an available box the other way round.
TEST_CASE("some buckets can't have a hand, and some can't lie under a lid") {
    struct Case {
        const char* element;                    // for the bucket on the cell, or an element on it
        bool canSend, canBeCovered;
    };
    const Case cases[] = {
        {"", true, true},
        {R"(bucket 1 # { "isHidden": true })", true, true},
        {R"(bucket 1 # { "isIce": true, "iceCount": 30 })", true, true},
        {R"(bucket 1 # { "isAvailableBox": true })", false, true},
        {R"(bucket 1 # { "isPaint": true, "paintCount": 2 })", false, true},
        {R"(bucket 1 # { "isMultipleLock": true, "multipleLockCount": 2, "multipleLockColor": "Red" })", true, false},
        {R"(bucket 1 # { "isLock": true, "lockColor": "Red" })", false, false},
        {R"(bucket 1 # { "isKey": true, "keyColor": "Red" })", false, false},
        {R"(bucket 1 # { "isToggle": true })", false, false},
        {R"(bucket 1 # { "isCrate": true, "crateCount": 2 })", false, false},
        {R"(bucket 1 # { "isPinBucket": true, "pinBucketDirection": "Back" })", false, false},
        {R"(bucketConnections { "fromRow": 1, "fromColumn": #, "toRow": 3, "toColumn": # })", false, false},
        {R"(curtains { "positions": [{ "x": 1, "y": # }], "count": 2 })", false, false},
        {R"(chains { "positions": [{ "x": 1, "y": # }, { "x": 2, "y": # }], "groupBallType": "Red", "chainSpacing": 0.57 })",
            false, false},
        {R"(carriers { "row": 1, "column": #, "direction": "Back" })", false, false},
        {R"(cages { "row": 1, "column": #, "path": [{ "x": 2, "y": # }] })", false, false},
        {R"(lights { "row": 1, "column": #, "groupId": 1, "watchMask": 1 })", false, false},
        {R"(arrowBoxes { "row": 1, "column": #, "direction": "Right" })", true, true},
    };
    TestGame game;
    for (const Case& each : cases) {
        INFO(std::string(each.element));
        const auto start = [&](const char* column, const char* sender) {
            std::string element = each.element;
            // Puts the column in for each #, as some elements name it more than once. The loop
            // ends because the column text has no # of its own.
            for (size_t place; (place = element.find('#')) != element.npos;) element.replace(place, 1, column);
            StartLevel(game, "R G B Y\nP K O R\nG B Y O\nR G B Y\nbelt Oval W20\n" + element + "\n" + sender);
        };
        start("0", R"(bucket 1 0 { "isSendBox": true })");
        CHECK(BucketAt(1, 0).sendBox.isSendBox == each.canSend);
        // The hand at 1 3 points left, so the first cell under its lid is 1 2, where the element
        // has been put.
        start("2", R"(bucket 1 3 { "isSendBox": true, "sendBoxDirection": "Left" })");
        const auto& holders = BucketAt(1, 2).BlockedByFeatures();
        // The count is compared with a bool, so a covered bucket must list the send box exactly
        // once, and one that can't be covered not at all.
        CHECK(std::count(holders.begin(), holders.end(), &BucketAt(1, 3).sendBox) == each.canBeCovered);
        CHECK(game.Errors() == "");
    }
}

TEST_CASE("hand, button and target wear one colour for each number") {
    CHECK(SendBoxPalette::Index(0) == SendBoxPalette::Index(5));
    CHECK(SendBoxPalette::Index(-1) == 4);
}
