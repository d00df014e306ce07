// What buckets carry, seen from a player's taps.
#include "app/startup/InitializeManager.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Object.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/MetaLevel.h"
#include "tests/play/BoardWords.h"
#include "tests/play/BoosterWords.h"
#include <doctest/doctest.h>

// The cell must hold a bucket, as nothing is checked here. Tests that follow a bucket after its
// tap therefore take the reference before it leaves.
static Bucket& BucketAt(int row, int column) { return *LevelBase::instance->GridAt(row, column)->bucket(); }
static bool IsShown(const Ref<Object>& part) { return part && part->IsActive(); }

TEST_CASE("every ball wears ice down, every launch knocks on crates, every tap brings bombs nearer") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y P
        belt Oval R20 W20
        bucket 0 1 { "isIce": true, "iceCount": 100, "isHidden": true }
        bucket 0 4 { "isIce": true, "iceCount": 100, "isHidden": true }
        bucket 0 2 { "isCrate": true, "crateCount": 2 }
        bucket 0 3 { "isBomb": true, "bombCount": 4 })");
    Bucket &ice = BucketAt(0, 1), &crate = BucketAt(0, 2), &bomb = BucketAt(0, 3);
    CHECK(IsShown(ice.ice.iceRenderer));
    CHECK_FALSE(IsShown(ice.hidden.hiddenRenderer));        // until the ice has broken
    CHECK(IsShown(crate.crate.crateMeshes[0]));
    CHECK(game.Is("not free 0 1"));
    CHECK(game.Is("not free 0 2"));
    CHECK(game.Is("free 0 3"));
    game.Do("tap 0 0");
    CHECK_FALSE(ice.hidden.isHidden);           // its neighbour has left
    // Red stood two cells away from the crate, so a launch counts wherever it happens: 2 becomes
    // 1.
    CHECK(crate.crate.crateCount == 1);
    CHECK(IsShown(crate.crate.crateMeshes[2]));
    CHECK(bomb.bomb.bombCountText->text == "3");
    CHECK(game.RunUntil([&] { return !ice.ice.isIce; }, 40));
    CHECK(ice.ice.iceCount == 0);
    // The bomb in 0 3 still stands beside this bucket, so no neighbour has left it: the broken ice
    // uncovers the question mark, not the colour.
    CHECK(IsShown(BucketAt(0, 4).hidden.hiddenRenderer));
    CHECK(game.Is("buckets 5"));                // the same hundred balls fill the red bucket
    game.Do("tap 0 3");
    CHECK(bomb.isMoving);
    CHECK_FALSE(bomb.bomb.isBomb);              // carried away in time
    // The second launch takes the crate from 1 to 0. The bomb that left with it had gone from 4 to
    // 3 and no further.
    CHECK(game.Is("free 0 2"));
}

TEST_CASE("ice and crates of a published level whose counts are below none give way at once") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        belt Oval R20
        bucket 0 1 { "isIce": true, "iceCount": -2147483648 }
        bucket 0 2 { "isCrate": true, "crateCount": -2147483648 })");
    game.Do("tap 0 0");
    // The crate gives way with the launch itself; the ice has to wait until a first ball lands,
    // hence the wait below.
    CHECK_FALSE(BucketAt(0, 2).crate.isCrate);
    CHECK(game.RunUntil([] { return !BucketAt(0, 1).ice.isIce; }, 10));
}

TEST_CASE("a bomb that nobody carries away ends the level") {
    TestGame game;
    StartLevel(game, "R G\nB Y\nbelt Oval R20 G20 B20 Y20\nbucket 1 1 { \"isBomb\": true, \"bombCount\": 1 }");
    game.Do("tap 0 0");
    // The first tap brought the bomb from 1 to 0. The loss is declared only later, and this tap
    // falls in between: green has to stay in its cell.
    game.Do("tap 0 1");                         // taps do nothing any more
    CHECK(game.Is("cell 0 1 green"));
    CHECK(game.RunUntil("lost", 3));
}

TEST_CASE("a bucket that trembles from a tap as a bomb goes off comes down upright") {
    TestGame game;
    StartLevel(game, "R G\nB Y\nP W\nbelt Oval R20 G20 B20 Y20\nbucket 1 1 { \"isBomb\": true, \"bombCount\": 1 }");
    game.Do("tap 0 0");
    game.Wait(0.45f);
    // White stands behind the bomb and beside purple, so it has no way out and the tap merely
    // makes it tremble. The wait before it places the tap shortly before the blast.
    game.Do("tap 2 1");
    CHECK(game.RunUntil("lost", 3));
    game.Wait(1);
    // Rotation is a quaternion whose w is the cosine of half the angle, so 0.999 allows a tilt of
    // about 5 degrees. The sign is dropped because q and -q are the same rotation.
    CHECK(std::abs(BucketAt(2, 1).object->Rotation().w) > 0.999f);
}

TEST_CASE("a bomb's blast throws no bucket back into the tunnel that it is coming out of") {
    TestGame game;
    StartLevel(game, R"(
        R G
        . B
        belt Oval R20 G20 B20 P20
        bucket 1 0 { "tunnelDirection": "Forward", "nestedBallTypes": ["Purple"] }
        bucket 1 1 { "isBomb": true, "bombCount": 1 })");
    Grid& exit = *LevelBase::instance->GridAt(0, 0);
    // A box above the exit makes it count as taken, which holds the purple bucket back although
    // red has left the cell.
    exit.boxesAbove = 1;                        // the tunnel waits until shortly before the blast
    game.Do("tap 0 0");
    game.Wait(0.4f);
    exit.boxesAbove = 0;
    // The checks below need the purple bucket in cell 0 0, so the test stops here if no exit was
    // served.
    REQUIRE(Tunnel::ServeOpenExits());
    // Green above height 1 shows that the blast is at work at this very moment; only then does it
    // mean something that the bucket at the exit is still down.
    CHECK(game.RunUntil([] { return BucketAt(0, 1).Position().y > 1; }, 1));
    CHECK(BucketAt(0, 0).Position().y < 0.1f);
}

TEST_CASE("two buckets on a rope leave together, and not at all while one of them is locked") {
    TestGame game;
    // No bucket is white, so the balls of this belt fill nothing and the slots stay as the taps
    // left them. Other boards here use a white belt in the same way.
    StartLevel(game, R"(
        R G
        B Y
        belt Oval W20
        bucket 1 0 { "isBomb": true, "bombCount": 9 }
        bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 1, "toColumn": 1 })");
    // Set directly, without a key or the look of a lock: the flag alone has to hold both buckets.
    BucketAt(1, 1).lockObj.isLock = true;
    // The tapped bucket itself is free; it is the lock at the other end of the rope that refuses
    // the move.
    game.Do("tap 0 0");
    game.Wait(1);
    CHECK(game.Is("cell 0 0 red"));
    CHECK(game.Is("cell 1 1 yellow"));
    BucketAt(1, 1).lockObj.isLock = false;
    game.Do("tap 0 0");
    CHECK(game.Is("cell 0 0 empty"));
    CHECK(game.Is("cell 1 1 empty"));
    game.Wait(1);
    CHECK(game.Is("slot 0 red"));
    CHECK(game.Is("slot 1 yellow"));
    // The bomb started at 9. The refused tap took nothing off, and the two buckets that left
    // together took off one, not two.
    CHECK(BucketAt(1, 0).bomb.bombCount == 8);  // that was one move
}

TEST_CASE("two bombs that are due together explode once; the tapped one never counts itself down") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        belt Oval W20
        bucket 0 1 { "isBomb": true, "bombCount": 1 }
        bucket 0 2 { "isBomb": true, "bombCount": 2 }
        bucket 0 3 { "isBomb": true, "bombCount": 2 })");
    Bucket& carried = BucketAt(0, 1);
    game.Do("tap 0 1");
    CHECK(carried.isMoving);
    // Counted down, it would have reached 0 and gone off. The other two bombs go from 2 to 1 with
    // this launch, and to 0 with the next.
    CHECK(carried.bomb.bombCount == 1);
    CHECK(game.Is("not lost"));
    game.Do("tap 0 0");
    CHECK(BucketAt(0, 2).bomb.bombCount == 0);
    CHECK(BucketAt(0, 3).bomb.bombCount == 0);
    CHECK(game.RunUntil("lost", 3));
    // Both flags are gone after the blast, which is what lets yellow be tapped further down.
    CHECK_FALSE(BucketAt(0, 2).bomb.isBomb);
    CHECK_FALSE(BucketAt(0, 3).bomb.isBomb);
    CHECK(game.RunUntil("not lost", 3));        // both could still have gone: without the bombs, play goes on
    game.Do("tap 0 3");
    CHECK(game.Is("cell 0 3 empty"));
    CHECK(game.Errors() == "");
}

// ---- locks

TEST_CASE("keys that fly at the same time open a lock each") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        P P O .
        belt Oval W20
        bucket 0 0 { "isKey": true, "keyColor": "Red" }
        bucket 0 1 { "isKey": true, "keyColor": "Red" }
        bucket 0 2 { "isKey": true, "keyColor": "Pink" }
        bucket 0 3 { "isLock": true, "lockColor": "Green" }
        bucket 1 0 { "isLock": true, "lockColor": "Red" }
        bucket 1 1 { "isLock": true, "lockColor": "Red" })");
    Bucket &first = BucketAt(1, 0), &second = BucketAt(1, 1), &keeps = BucketAt(0, 2);
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    game.Do("tap 0 2");
    // Its key is still in the air, so this tap must not launch the bucket; the reference and the
    // cell stay good for the checks below.
    game.Do("tap 1 0");
    CHECK(first.lockObj.isLock);                // until the key has turned
    // A flight that opens a lock takes 1.2 seconds in Key::HandleNormalLockLogic, so both are over
    // by now.
    game.Wait(1.5f);
    CHECK_FALSE(first.lockObj.isLock);
    CHECK_FALSE(second.lockObj.isLock);
    CHECK(game.Is("free 1 0"));
    CHECK(game.Is("free 1 1"));
    // The search for a pink lock gives null, so no flight starts and EndFlight never clears the
    // flag. The green lock in 0 3 doesn't count.
    CHECK(keeps.key.isKey);                     // there is no lock for it
    game.Do("tap 1 1");
    CHECK(second.isMoving);
}

TEST_CASE("a lock stays in its place while the key of a box that a booster lifts flies to it") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y O P
        belt Oval W20
        bucket 1 0 { "isKey": true, "keyColor": "Red" }
        bucket 0 2 { "isLock": true, "lockColor": "Red" })");
    const Object* lock = BucketAt(0, 2).lockObj.lockRenderer;
    const Vector3 place = lock->LocalPosition();
    BoosterManager::instance->MoveBlockedBucketToWaitingArea(&BucketAt(1, 0));
    // Less than the 1.2 seconds of a flight, so the lock is read before it can have been hidden.
    // The key hangs on it as a child and may move only itself.
    game.Wait(0.5f);
    CHECK(lock->LocalPosition() == place);
}

TEST_CASE("a counted lock takes all its keys, and further ones go to the next lock") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        P O .
        belt Oval W20
        bucket 0 0 { "isKey": true, "keyColor": "Red" }
        bucket 0 1 { "isKey": true, "keyColor": "Red" }
        bucket 0 2 { "isKey": true, "keyColor": "Red" }
        bucket 1 0 { "isMultipleLock": true, "multipleLockColor": "Red", "multipleLockCount": 2 }
        bucket 1 1 { "isLock": true, "lockColor": "Red" })");
    Bucket &counted = BucketAt(1, 0), &single = BucketAt(1, 1);
    game.Do("tap 0 0");
    game.Wait(1.5f);
    // The first key lowered the count from 2 to 1, so the lock stays shut and the label says so.
    CHECK(counted.lockObj.isLock);
    CHECK(counted.lockObj.counterText->text == "1");
    game.Do("tap 0 1");
    // The second key brings the count to 0 and marks the lock as opening while it still flies. The
    // third therefore passes it by and takes the single lock in 1 1.
    game.Do("tap 0 2");
    game.Wait(1.5f);
    CHECK_FALSE(counted.lockObj.isLock);
    CHECK_FALSE(single.lockObj.isLock);
}

TEST_CASE("a key also frees the bucket that is tied to the locked one, even while that one hides") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        belt Oval W20
        bucket 0 0 { "isHidden": true, "isLock": true, "lockColor": "Red" }
        bucket 0 2 { "isKey": true, "keyColor": "Red" }
        bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })");
    // Bucket 0 1 has no lock of its own; the one on 0 0 holds it through the rope.
    CHECK(game.Is("not free 0 1"));
    game.Do("tap 0 2");
    game.Wait(1.5f);
    // EndFlight refreshes the partner on the rope as well as the bucket whose lock it opened.
    CHECK(game.Is("free 0 1"));
}

// ---- what changes with every move

TEST_CASE("zips open and close with each move, once for two buckets on a rope") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y P
        . . O . .
        belt Oval W20
        bucket 0 0 { "isToggle": true, "switchState": true }
        bucket 1 2 { "isToggle": true, "switchState": true }
        bucketConnections { "fromRow": 0, "fromColumn": 3, "toRow": 0, "toColumn": 4 })");
    CHECK(game.Is("not free 0 0"));
    // The zip is closed, so nothing leaves and the tap is no move: the zips must not change
    // either.
    game.Do("tap 0 0");
    CHECK(game.Is("cell 0 0 red"));
    game.Do("tap 0 1");
    CHECK(game.Is("free 0 0"));
    // Blue in 0 2 stands in front of it until the tap further down.
    CHECK(game.Is("not free 1 2"));             // its zip is open, its way isn't
    game.Do("tap 0 3");
    // Two buckets left with that tap. Had each of them counted, the zip would have closed and
    // opened again and 0 0 would still be free.
    CHECK(game.Is("not free 0 0"));
    game.Do("tap 0 2");
    CHECK(game.Is("free 0 0"));
    game.Wait(0.5f);
    CHECK(game.Is("free 1 2"));
}

TEST_CASE("a bucket sinks under its closing zip, also when the last tap on it has only closed a booster's panel") {
    TestGame game;
    game.Do("boosters 2");
    StartLevel(game, R"(
        R G B Y P
        belt Oval W20
        bucket 0 0 { "isToggle": true })");
    game.Wait(1);
    PressBooster(game, BoosterTypes::MoveBlockedBucket);
    game.Wait(1);
    // With the booster's panel open, this tap closes the panel and launches nothing, so the bucket
    // stays in its cell for the move that follows.
    game.Do("tap 0 0");
    game.Wait(1);
    game.Do("tap 0 1");
    game.Wait(1);
    CHECK(game.Is("not free 0 0"));
    // Being barred isn't enough: the box has to have gone down as well, for an earlier tap could
    // have left it raised.
    CHECK(BucketAt(0, 0).mainBox->LocalPosition().y < -0.2f);
}

TEST_CASE("an open zip in the first row can be tapped, also before the button that adds a slot") {
    TestGame game;
    game.Do("remote new_boosters");
    game.Do("boosters 1");
    StartLevel(game, R"(
        R G B Y P R
        R G B Y P R
        belt Oval W20
        bucket 0 4 { "isToggle": true })");
    game.Wait(2);
    // Without the button on the board the last check would prove nothing about standing in front
    // of it.
    REQUIRE(FindObject("WaitArea_Add(Clone)"));
    CHECK(game.Is("free 0 4"));
}

TEST_CASE("zips that nothing could open any more stay open, unless a continue is there to remove them") {
    TestGame game;
    const char* board = R"(
        R G B
        belt Oval R20 G20 B20
        bucket 0 0 { "isToggle": true, "switchState": false }
        bucket 0 1 { "isToggle": true, "switchState": false })";
    StartLevel(game, board);
    InitializeManager::instance->removeBlocker.canRemoveSwitchBox = true;
    // Green was the only bucket without a zip. Once it has gone, no move is left that could open
    // the other two.
    game.Do("tap 0 2");
    // The blockers can be removed by a continue here, so the zips do close and the level is lost.
    CHECK(game.RunUntil("lost", 20));
    StartLevel(game, board);
    InitializeManager::instance->removeBlocker.canRemoveSwitchBox = false;
    game.Do("tap 0 2");
    game.Wait(0.5f);
    // The same move as before, but with nothing to remove the zips they stay open, and both
    // buckets can still be played.
    CHECK(game.Is("free 0 0"));
    game.Do("tap 0 0");
    game.Wait(0.5f);
    game.Do("tap 0 1");
    CHECK(game.RunUntil("won", 60));
    // The setting is still false here. After red has left, green could open yellow's zip by
    // moving, until the cage takes that way from it.
    StartLevel(game, R"(
        R . Y
        G . .
        belt Oval R20 G20 Y20
        bucket 0 2 { "isToggle": true }
        cages { "row": 0, "column": 2, "path": [{ "x": 0, "y": 0 }] })");
    game.Do("tap 0 0");                         // the cage bars the last way a little later
    // Green may still be able to move right after the tap, so the zip may be closed at first; the
    // test waits for it to open.
    CHECK(game.RunUntil("free 0 2", 20));
    game.Do("tap 0 2");
    game.Do("tap 1 0");
    CHECK(game.RunUntil("won", 60));
}

TEST_CASE("two buckets swap colours with every move of another one, until one of them leaves") {
    TestGame game;
    StartLevel(game, R"(
        R G B Y
        belt Oval W20
        bucket 0 0 { "isSwitchColor": true, "switchColorID": 4 }
        bucket 0 1 { "isSwitchColor": true, "switchColorID": 7 }
        bucket 0 3 { "isSwitchColor": true, "switchColorID": 4 })");
    // Its ID 7 occurs once, while the two buckets with ID 4 have each other.
    CHECK_FALSE(BucketAt(0, 1).switchColor.isSwitchColor);  // nobody to swap with
    game.Do("tap 0 1");
    CHECK(game.Is("cell 0 0 yellow"));
    CHECK(game.Is("cell 0 3 red"));
    // The red that was yellow leaves in the colour it wears now. This launch swaps nothing, or 0 0
    // would be red again.
    game.Do("tap 0 3");
    CHECK(game.Is("slot 1 red"));
    CHECK(game.Is("cell 0 0 yellow"));
    game.Do("tap 0 2");
    // The partner is in a slot by now, so a further move leaves the colour alone.
    CHECK(game.Is("cell 0 0 yellow"));
}

// ---- what a bucket holds

TEST_CASE("two halves become one bucket; a third one needs a slot of its own") {
    TestGame game;
    StartLevel(game, R"(
        R R R B
        belt Oval R20
        bucket 0 0 { "isHalf": true, "halfValue": false }
        bucket 0 1 { "isHalf": true, "halfValue": false }
        bucket 0 2 { "isHalf": true, "halfValue": true }
        bucket 0 3 { "isHalf": true, "halfValue": true })");
    game.Do("tap 0 0");
    game.Do("tap 0 1");                         // the same side
    game.Do("tap 0 3");                         // another colour
    game.Wait(3);
    CHECK(game.Is("slot 1 red"));
    CHECK(game.Is("slot 2 blue"));
    game.Do("tap 0 2");
    game.Wait(0.5f);
    // Both red halves in slots 0 and 1 would fit this one. It joins the first and takes no slot of
    // its own.
    CHECK(game.Is("slot 3 empty"));
    // Four buckets began and two have become one, which leaves three.
    CHECK(game.Is("buckets 3"));
    CHECK(game.RunUntil("slot 0 empty", 30));   // full
    // The lone half has collected nothing, although red balls went round all the while.
    CHECK(game.Is("slot 1 red"));
}

TEST_CASE("a secret box that is revealed wears its own colour, also as a half, and when two swap theirs") {
    for (const std::string secret : {R"(bucket 1 0 { "isHidden": true, "isHalf": true })",
             R"(bucket 1 0 { "isHidden": true, "isSwitchColor": true }
               bucket 1 1 { "isSwitchColor": true })"}) {
        CAPTURE(secret);
        TestGame game;
        StartLevel(game, "R G\nB Y\nbelt Oval W20\n" + secret);
        const Bucket& bucket = BucketAt(1, 0);
        // The same choice as in BodyOf, made before the tap, so the check looks at the very
        // renderer that the fade works on.
        const Ref<MeshRenderer> seen = bucket.halfBox.isHalf
                                           ? bucket.halfBox.ActiveHalf()->GetInChildren<MeshRenderer>(true)
                                           : bucket.mainBoxRenderers[0].Get();
        game.Do("tap 0 0");
        // The fade lasts 0.3 seconds, so the body has its final colour by then.
        game.Wait(1);
        CHECK_FALSE(bucket.hidden.isHidden);
        // In the second round the tap also swaps blue and yellow, so the expected colour is taken
        // from what the bucket is now, not from what it was at the start.
        CHECK(seen->SharedMaterial()->color == MetaLevel::InUse()->BucketMaterial(bucket.ballType)->color);
    }
}

TEST_CASE("a little box waits half full for its partner") {
    TestGame game;
    StartLevel(game, R"(
        R R
        B B
        belt Oval R20 B20
        bucket 0 0 { "isLittle": true }
        bucket 0 1 { "isLittle": true }
        bucket 1 0 { "isLittle": true }
        bucket 1 1 { "isLittle": true })");
    const Bucket& little = BucketAt(0, 0);
    game.Do("tap 0 0");
    CHECK(game.RunUntil([&] { return little.percent == 50; }, 20));
    // The belt has red for a whole bucket, so half of it is still going round; the box must not
    // take more, however long that lasts.
    game.Wait(5);
    CHECK(little.fakePercent == 50);
    game.Do("tap 1 0");                         // of another colour
    game.Do("tap 0 1");
    game.Wait(0.5f);
    CHECK(game.Is("slot 1 blue"));
    // Blue took slot 1, but the second red box went into slot 0 with the first.
    CHECK(game.Is("slot 2 empty"));
    CHECK(game.RunUntil("slot 0 empty", 20));
    // The second blue box joins its partner in the same way, and the two full buckets end the
    // level.
    game.Do("tap 1 1");
    CHECK(game.RunUntil("won", 20));
}

TEST_CASE("a multi box fills its inner bucket, then itself, in one slot") {
    TestGame game;
    StartLevel(game, "R\nbelt Oval R20 B20\nbucket 0 0 { \"isMultibox\": true, \"multiboxColor\": \"Blue\" }");
    const Bucket& outer = BucketAt(0, 0);
    game.Do("tap 0 0");
    // The label counts both boxes together: the inner one full and the outer one empty make 50%,
    // which is why the outer percent is still 0 below.
    CHECK(game.RunUntil([&] { return outer.percentText->text == "50%"; }, 20));
    CHECK(outer.percent == 0);
    CHECK(game.RunUntil([&] { return outer.percent > 0; }, 20));
    // Once the inner blue bucket is done, the box asks for its own colour.
    CHECK(outer.FillBallType() == BallTypes::Red);
    CHECK(game.Is("slot 0 red"));
    CHECK(game.RunUntil("won", 30));
    CHECK(game.Errors() == "");
}

TEST_CASE("a painted slot takes only its colour, until enough buckets have gone or none of the colour is left") {
    for (const char* lastRow : {"R", "O"}) {    // enough have gone, or none is left
        TestGame game;
        // With R the count of 3 is reached while a red bucket still stands in 1 0. With O the
        // count of 9 is out of reach, but the second red bucket is the last of its colour.
        StartLevel(
            game, std::string("R R B Y\n") + lastRow + " . . .\nbelt Oval R40 B20 Y20 " + lastRow +
                      "20\nbucket 0 0 { \"isPaint\": true, \"paintCount\": " + (*lastRow == 'R' ? "3 }" : "9 }"));
        game.Do("tap 0 0");
        CHECK(game.RunUntil("buckets 4", 20));  // one bucket has gone, two more are to go
        game.Do("tap 0 2");
        CHECK(game.Is("slot 0 empty"));
        // Slot 0 is empty but painted red, so blue has to pass it by.
        CHECK(game.Is("slot 1 blue"));
        game.Do("tap 0 1");
        CHECK(game.Is("slot 0 red"));
        // Five buckets began; two red ones and a blue one have gone, which is the third departure
        // that the first round waits for.
        CHECK(game.RunUntil("buckets 2", 40));
        game.Do("tap 0 3");
        CHECK(game.Is("slot 0 yellow"));        // clean again
    }
}

TEST_CASE("available boxes leave by themselves, one after the other, and take what is tied to them along") {
    TestGame game;
    StartLevel(game, R"(
        R G B
        Y P .
        O O .
        belt Oval R20 W20
        bucket 1 0 { "isAvailableBox": true }
        bucket 1 1 { "isAvailableBox": true }
        bucket 2 0 { "isAvailableBox": true }
        bucketConnections { "fromRow": 2, "fromColumn": 0, "toRow": 2, "toColumn": 1 })");
    game.Wait(2);
    // Red, green and blue close the whole first row, so an available box stays where it is instead
    // of looking for a slot.
    CHECK(game.Is("cell 1 0 yellow"));          // no way yet
    game.Do("tap 0 0");
    game.Wait(1);
    CHECK(game.Is("slot 1 yellow"));
    // Purple could only follow through the cells that red and yellow had left.
    CHECK(game.Is("slot 2 purple"));
    // Red, yellow and purple hold three slots, and the rope lets the two orange buckets go only
    // together.
    CHECK(game.Is("cell 2 0 orange"));          // one slot isn't enough for two
    CHECK(game.RunUntil("cell 2 0 empty", 20)); // red has gone
    CHECK(game.Is("cell 2 1 empty"));
    CHECK(game.Errors() == "");
}
