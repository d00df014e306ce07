/*
 * Plays the endless offer on screen, from tap to reward, and then checks the belt's arrows and the
 * lock's mesh on their own. ChainScreen opens the offer and offers helpers by slot; its TakeStep
 * carries one step through claim or payment and the whole slide. The cases then disturb that path
 * with early taps, a jump in the chain, closing in mid-slide and payments that fail or answer
 * late. Most compare tiles, coins or the chain's cursor before and after.
 */
#include "engine/base/Text.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/UiTest.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/endless/EndlessOfferBelt.h"
#include "liveops/offers/endless/EndlessOfferConveyorMotion.h"
#include "liveops/offers/endless/EndlessOfferPanel.h"
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include "liveops/offers/endless/EndlessOfferUnlockGraphic.h"
#include "tests/play/OfferTest.h"

using Chain = EndlessOfferStateStore;
using doctest::Approx;

namespace {
// With the endless offer open. Steps 0 and 1 are free, step 2 is paid.
struct ChainScreen : OfferTest {
    ChainScreen() {
        GoTo("05");
        Open();
    }
    void Open() {
        Press("EndlessOffer");
        Wait(0.4f);
    }
    static EndlessOfferPanel& Panel() { return *FindFirst<EndlessOfferPanel>(true); }
    static EndlessOfferTileView& Tile(size_t slot) { return *Panel()._tiles[slot]; }
    static int Cursor() { return Chain::Peek()->nextStepIndex; }
    // The tile is looked up by slot at each tap, because a slide turns the list and another object
    // then stands in that slot.
    void Tap(size_t slot) { Do("press \"" + Tile(slot).object->name + "/Take\""); }
    // Waits first for the chain to advance, which for a paid step takes the store's answer, then
    // for the slide to end. The slide must have begun by the time the cursor moves.
    void TakeStep() {
        const int step = Cursor();
        Tap(0);
        REQUIRE(RunUntil([=] { return Cursor() == step + 1; }, 5));
        REQUIRE(Panel().IsSliding());
        REQUIRE(RunUntil([] { return !Panel().IsSliding(); }, 2.1f));
        Frame();
    }
};
}

TEST_CASE("endless offer: all 26 steps are taken on the belt, then it celebrates and closes by itself") {
    ChainScreen game;
    const Vector3 first = game.Tile(0).Position(), last = game.Tile(5).Position();
    // Added up before the first step is taken: the present coins plus the coins of every step, to
    // be compared at the end.
    int owed = game.Coins();
    for (const EndlessOfferStep& step : Chain::Peek()->definition.steps) owed += step.reward.coins;
    for (int step = 0; step < EndlessOfferDefinition::StepCount; step++) {
        CAPTURE(step);
        // The two distances are summed, so both end tiles must be back in their places after each
        // slide although the objects have changed slots.
        CHECK(glm::distance(game.Tile(0).Position(), first) + glm::distance(game.Tile(5).Position(), last) < 0.01f);
        // Slot 5 shows step + 5. At step 20 that is step 25, the last one; at step 21 it would be
        // 26, so the tile is hidden.
        CHECK(game.Tile(5).object->IsActive() == (step + 5 < EndlessOfferDefinition::StepCount));
        CHECK(game.Is("texts fine"));
        game.TakeStep();
    }
    CHECK(game.Coins() == owed);
    game.Wait(2.3f);
    CHECK(game.Sees("Endless/Done"));
    // One opening sends one impression, however many steps are taken in it.
    CHECK(game.Is("sent Endless_Offer_Impression 1"));
    CHECK(game.Sees("PlayButton", 1));
    CHECK_FALSE(game.Sees("EndlessOffer"));
    CHECK(game.Errors() == "");
}

TEST_CASE("endless offer: only the first tile takes taps, none during a slide, and a jump of two is shown at once") {
    ChainScreen game;
    game.Panel().HandleTileSelected(1);
    CHECK(game.Cursor() == 0);
    CHECK_FALSE(game.Tile(1)._actionButton->interactable);
    const Vector3 home = game.Tile(0).Position();
    game.Tap(0);
    game.Wait(1);
    // The chain already stands at step 1, so the index would be accepted; only the running slide
    // turns this call away.
    game.Panel().HandleTileSelected(1);
    CHECK(game.Cursor() == 1);
    CHECK(game.Panel().IsSliding());

    // Claimed past the panel while it still slides to step 1. The chain now stands at 2, which
    // isn't the slide's target, so the slide is dropped and step 2 drawn.
    REQUIRE(IAPManager::Instance->TryClaimEndlessFreeStep(Chain::Peek()->eventId, 1));
    CHECK_FALSE(game.Panel().IsSliding());
    CHECK(glm::distance(game.Tile(0).Position(), home) < 0.01f);
    // The escape takes exactly four hex digits, so the text is 1, a no-break space and 000.
    CHECK(game.Tile(0)._singleRewardAmount->text == "1\u00A0000");
    CHECK(game.Tile(0)._singleRewardAmount->Rect()->IsInsideOfRectUI(game.Tile(0)._rewardContent));
}

TEST_CASE("endless offer: closed in mid-slide it opens in order, and a failed payment can be tried again") {
    ChainScreen game;
    // One second after the tap the slide is still running, so closing has to cancel it.
    game.Tap(0);
    game.Wait(1);
    game.Press("Endless/Close");
    game.Open();
    game.TakeStep();
    game.Do("payment cancel");
    game.Tap(0);
    game.Press("NotBought/Card/Continue");
    game.Do("payment pay");
    // A failed payment leaves the panel closed, so this is the third opening; the impressions
    // counted below are 3 for that reason.
    game.Open();
    const int before = game.Coins();
    game.TakeStep();
    CHECK(game.Coins() == before + 1000);
    CHECK(game.Is("sent Endless_Offer_Impression 3"));
}

// doctest runs the case from the top for each SUBCASE, so both start with the timed-out purchase
// and both end in the shared coin check.
TEST_CASE("endless offer: opened again for a purchase that timed out, it follows the store's late answer") {
    ChainScreen game;
    game.TakeStep();
    game.TakeStep();
    const int before = game.Coins();
    // The store gives no answer, so the failure notice comes only from the time-out, hence the
    // long wait of up to 26 seconds.
    game.Do("payment silent");
    game.Tap(0);
    REQUIRE(game.Sees("NotBought/Card/Continue", 26));
    game.Press("NotBought/Card/Continue");

    SUBCASE("cancelled: the step is for sale again") {
        game.Open();
        CHECK_FALSE(game.Tile(0)._actionButton->interactable);
        CHECK(game.Sees("A payment is still pending."));
        StandIns::Store().onFailed(OfferIapIds::Endless1, MavrinPurchaseFailureReason::UserCancelled, "");
        // The late refusal raises no event for the panel. Its check once a second finds it, so 1.1
        // seconds are enough.
        REQUIRE(game.RunUntil([&] { return game.Tile(0)._actionButton->interactable; }, 1.1f));
        game.TakeStep();
    }
    SUBCASE("paid after the chain has ended: it stays open until then") {
        game.Wait(1);
        // With the configuration emptied, the panel can only show the chain from its saved state.
        game.Config().endlessOffer = {};
        game.GoTo("09");
        REQUIRE(OfferPopupManager::Instance->Show(
            OfferPopupKind::Endless, &game.Config(), OfferPopupShowSource::ManualMainMenu));
        game.Wait(1);
        CHECK(game.Sees("Endless/Close"));
        CHECK_FALSE(game.Tile(0)._actionButton->interactable);
        StandIns::Store().Buy(OfferIapIds::Endless1);
        CHECK(game.Sees("PlayButton", 3));
    }
    CHECK(game.Coins() == before + 1000);
    CHECK(game.Errors() == "");
}

TEST_CASE("endless offer: each arrow rides to the place of the next, the last one out of sight and in again") {
    ChainScreen game;
    EndlessOfferConveyorMotion& belt = *game.Panel()._conveyorMotion;
    REQUIRE(belt.PreparePathForSampling());
    const Vector4 view = BoundsIn(belt._pathRoot, belt._viewport);
    // The length grows with the viewport's width. The rest is fixed: 200 + 260 + 260 + 340 = 1060
    // of straight way and about 880 of arcs.
    CHECK(belt.GetPathLength() == Approx(view.z - view.x + 200 + 260 + 2 * 130 + 2 * 170 + 2 * Pi * 140));

    std::vector<Vector3> rest;
    for (const Object* arrow : belt._arrows) rest.push_back(arrow->LocalPosition());
    game.Tap(0);
    float lastX = rest[0].x;
    REQUIRE(game.RunUntil(
        [&] {
            // The exchange stores the new x and returns the old one, so this waits for a frame in
            // which the arrow moves right by more than 1.
            return std::exchange(lastX, belt._arrows[0]->LocalPosition().x) < belt._arrows[0]->LocalPosition().x - 1;
        },
        2));
    // That move has to end beyond the right edge of the view, where it can't be seen.
    CHECK(lastX > view.z);
    // At full progress each arrow stands where its successor rested, so the picture equals the one
    // at rest.
    belt.ApplyArrowProgress(1);
    for (size_t i = 0; i < rest.size(); i++)
        CHECK(glm::distance(belt._arrows[i]->LocalPosition(), rest[belt.GetNextArrowIndex(i)]) < 0.1f);
    // Once the slide is over, the arrows are back at their own places, ready for the next one.
    game.Wait(2);
    for (size_t i = 0; i < rest.size(); i++) CHECK(glm::distance(belt._arrows[i]->LocalPosition(), rest[i]) < 0.1f);
}

TEST_CASE("endless offer: the lock fades from closed to open to fragments to nothing") {
    ChainScreen game;
    EndlessOfferUnlockGraphic& lock = *game.Tile(1)._unlockGraphic;
    const struct {
        float open, broken;
        // The closed lock is 1 quad and the open one 18, so half-way there are 19, each at half
        // alpha. An open progress of 1.7 gives the same as fully open. Early in the breaking, 18
        // open quads and 18 fragments make 36.
        size_t quads;
        float firstAlpha, lastAlpha;
    } cases[] = {{0, 0, 1, 1, 1}, {0.5f, 0, 19, 0.5f, 0.5f}, {1.7f, 0, 18, 1, 1}, {1, 0.03f, 36, 0.5f, 0.9f},
        {1, 0.86f, 18, 0.5f, 0.5f}, {1, 1, 0, 0, 0}};
    for (const auto& each : cases) {
        lock.SetOpenProgress(each.open);
        lock.SetBreakProgress(each.broken);
        EndlessOfferMeshGraphic::Quads mesh;
        lock.BuildMesh({176, 205}, mesh);
        // Four vertices make a quad.
        REQUIRE(mesh.size() == 4 * each.quads);
        if (mesh.empty()) continue;
        CHECK(mesh.front().color.a == Approx(each.firstAlpha));
        CHECK(mesh.back().color.a == Approx(each.lastAlpha));
    }
}
