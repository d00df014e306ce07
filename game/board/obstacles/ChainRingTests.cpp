/*
 * Plays a small board with two rings that share a neighbour and checks what holds and frees their
 * buckets. The first case breaks the links by tapping neighbours away and plays on to the win, the
 * second takes the chains off directly, and the third shakes a held bucket and watches a link
 * swing. Each case starts its own game from the same level text.
 */
#include "engine/scene/Object.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ChainLinkMotion.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

static LevelBase& Board() { return **LevelBase::instance; }
static bool HasHook(int row, int column) {
    return Board().GridAt(row, column)->bucket()->object->GetInChildren<ChainLinkAddon>(true);
}

// Ring (1, 1) holds P and is tied to R and G; ring (0, 2) holds B and is tied to G only. One
// position of each ring is out of reach.
static const char* twoRings = R"(
    R G B
    Y P O
    belt OvalRightArm R20 G20 B20 Y20
    right P20 O20
    chainBoxes { "ringRow": 1, "ringColumn": 1, "linkedPositions": [{ "x": 0, "y": 0 }, { "x": 0, "y": 1 }, { "x": 3, "y": 1 }] }
    chainBoxes { "ringRow": 0, "ringColumn": 2, "linkedPositions": [{ "x": 0, "y": 1 }, { "x": 0, "y": 0 }] })";  // the last one is too far away

TEST_CASE("a ring holds its bucket until the last neighbour that it is tied to has left") {
    TestGame game;
    StartLevel(game, twoRings);
    // Two links of the first ring and one of the second.
    CHECK(Board().chainBoxLinks.size() == 3);
    CHECK(game.Is("not free 0 2"));
    CHECK(game.Is("free 0 0"));  // neighbours go as they like
    game.Do("tap 0 0");
    CHECK(Board().chainBoxRings.size() == 2);  // each has a link left
    CHECK(game.Is("not free 1 1"));
    CHECK(HasHook(0, 1));  // one for both rings
    // Taken before the tap, because afterwards the cell no longer leads to this bucket.
    const Bucket& second = *Board().GridAt(0, 1)->bucket();
    // G is the last neighbour of both rings, so this one tap frees both.
    game.Do("tap 0 1");
    CHECK_FALSE(second.object->GetInChildren<ChainLinkAddon>(true));
    CHECK(game.Is("free 1 1"));
    CHECK(game.Is("free 0 2"));
    CHECK(Board().chainBoxLinks.empty());
    CHECK(Board().chainBoxRings.empty());
    for (const char* tap : {"tap 0 2", "tap 1 0"}) game.Do(tap);
    CHECK(game.RunUntil("slot 0 empty", 30));
    game.Do("tap 1 1");
    CHECK(game.RunUntil("slot 1 empty", 30));
    game.Do("tap 1 2");
    CHECK(game.RunUntil("won", 60));
    CHECK(game.Errors() == "");
}

TEST_CASE("rings can be taken off the board with all their links") {
    TestGame game;
    StartLevel(game, twoRings);
    // The exchange empties the level's list first, so the loop runs over a list that nothing else
    // changes.
    for (ChainRing* ring : std::exchange(Board().chainBoxRings, {})) {
        ring->ReleaseBlockImmediate();
        ring->object->Destroy();
    }
    for (ChainLink* link : std::exchange(Board().chainBoxLinks, {})) link->object->Destroy();
    // Links that are destroyed without BreakChain leave their addons behind, so these are removed
    // separately.
    ChainLinkAddon::DestroyAllUnderBuckets(Board().buckets);
    Board().UpdateAllBucketsAroundCheck();
    game.Frame();
    CHECK(game.Is("free 0 2"));
    CHECK_FALSE(HasHook(0, 0));
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    CHECK(game.Is("free 1 1"));
    CHECK(game.Errors() == "");
}

TEST_CASE("a refused bucket rattles the chain that holds it") {
    TestGame game;
    StartLevel(game, twoRings);
    const auto* motion = Board().chainBoxLinks[0]->Get<ChainLinkIdleMotion>();
    // The first link leads from (1, 1) to (0, 0), so its diagonal model is the one that shows.
    Object* piece = motion->object->Find("ModelHolder/Diagonal/ChainLink_1");
    const Quaternion before = piece->LocalRotation();
    game.Wait(0.1f);
    CHECK(piece->LocalRotation() != before);  // they are never quite still
    CHECK(motion->SwingImpulse() == 0);
    Board().GridAt(1, 1)->bucket()->PlayInvalidClickShakeFeedback();
    game.Wait(0.05f);
    const float swing = motion->SwingImpulse();
    // The default impulse is 1.85: the swing has to have begun and to be fading already.
    CHECK(swing > 1);
    CHECK(swing < 1.85f);
    game.Wait(2);
    CHECK(motion->SwingImpulse() < 0.02f);
}
