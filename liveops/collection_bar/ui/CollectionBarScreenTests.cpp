/*
 * Plays the collection bar's screens through the menu, levels and taps, and checks what is on
 * screen against the bar's data and the coins. ScreenTest adds the gestures and waits that the
 * cases share, while OtherEvent plays a rival for the menu. Each sub-case reruns its test from the
 * top with a new game, so code before and after the sub-cases is common to every path. REQUIRE
 * guards the situation a test needs, and CHECK holds the actual expectations.
 */
#include "app/startup/InitializeManager.h"
#include "engine/ui/Label.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Texts.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/collection_bar/CollectionBarTest.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include "liveops/collection_bar/ui/CollectionBarProgressRewards.h"
#include "liveops/collection_bar/ui/CollectionBarRewardPopup.h"
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "liveops/collection_bar/ui/CollectionTokenGainFlyAnimation.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "tests/play/TimeServer.h"

namespace CollectionBar {
namespace {

using Arbiter = MainMenuPopupCollision;
using Flight = CollectionTokenGainFlyAnimation;

CollectionBarCanvasController& Controller() { return *CollectionBarCanvasController::Find(); }

// Another event, whose screen is up until it is told otherwise.
class OtherEvent : public Component, public IMainMenuFeature {
public:
    // The feature is set before registering, so the arbiter doesn't meet this one under its
    // default.
    static OtherEvent* Show(MenuFeature feature) {
        auto* other = Object::Create()->AddComponent<OtherEvent>();
        other->feature = feature;
        Arbiter::Register(other);
        return other;
    }
    MenuFeature Feature() const override { return feature; }
    bool IsShowingOnMainMenu() const override { return isShowing; }

    MenuFeature feature = MenuFeature::Pass;
    bool isShowing = true;
};

struct ScreenTest : BarTest {
    // Hides the namespace's BarText(key) inside the tests: this one reads the progress written on
    // the bar, such as "6/10".
    std::string BarText() { return TextOf("fill_bg/Text"); }
    // Needs the explanation to be on screen already. Each of the four steps gets 1.3 seconds
    // before its tap.
    void TapThroughOnboarding() {
        for (int step = 0; step < 4; step++) {
            Wait(1.3f);
            Press("TreasureSteps/Tap");
        }
    }
    // Waits until the popup is open and its box accepts a tap, or gives up after the given
    // seconds. The open check comes first, so a closed popup's box isn't asked.
    bool CanClaim(float within) {
        return RunUntil(
            [] {
                return Controller().IsRewardPopupOpen() &&
                       Controller().rewardPopupController->Get<GiftBox>()->CanBeClaimed();
            },
            within);
    }
    void Claim() {
        REQUIRE(CanClaim(10));
        Press("TreasureGift/Tap");
    }
    // Both conditions are needed, since the fill may still be moving when the controller no longer
    // counts as busy.
    bool ComesToRest() {
        return RunUntil(
            [] { return !Controller().IsUiBusy() && !CollectionBarWidget::IsAnyFillAnimationPlaying(); }, 3);
    }
};

}

TEST_CASE("the collection bar blocks Play while it explains itself, and frees it on every way out") {
    ScreenTest game;
    REQUIRE(game.Sees("TreasureStart/Card", 1));
    CHECK_FALSE(FindFirst<CollectionBarWidget>());
    CHECK_FALSE(game.CanPlay());
    game.Wait(0.4f);
    game.Press("TreasureStart/Card/Close");
    CHECK(game.Data().isJoined);
    CHECK_FALSE(game.CanPlay());

    // An empty sub-case is a run of its own: it goes straight on to the common ending.
    SUBCASE("to its end") {}
    SUBCASE("switched off half-way, and then with a milestone that waits for it") {
        // The lost level interrupts the explanation and Play is free. The won one then earns
        // tokens, and their gift must stay back until the explanation has been tapped through.
        game.Lose();
        CHECK(game.CanPlay());
        game.EnterLevel();
        game.Win();
        game.ReturnToMenu();
        game.Wait(4);
        CHECK_FALSE(game.Sees("TreasureGift"));
    }
    SUBCASE("killed half-way") { game.Reopen(); }
    game.TapThroughOnboarding();
    CHECK(game.CanPlay());
    // The gift is expected exactly on the path that has won tokens.
    CHECK(game.Sees("TreasureGift", 4) == (game.Data().tokens > 0));
    // Once tapped through, the explanation must not come back after a restart.
    game.Reopen();
    CHECK_FALSE(game.Sees("TreasureSteps", 0.5f));
    CHECK(game.CanPlay());
}

TEST_CASE("nobody joins a run of the collection bar that ended behind its first popup") {
    ScreenTest game;
    REQUIRE(game.Sees("TreasureStart/Card/Start", 2));
    // Ends the run while its start popup is still up, so the tap on Start comes too late.
    game.Bar().config.fixedDurationDays = 0;
    game.Wait(1.5f);
    game.Press("TreasureStart/Card/Start");
    CHECK_FALSE(game.Data().isJoined);
    CHECK(game.CanPlay());
}

TEST_CASE("the collection bar shows nothing below its level") {
    ScreenTest game;
    // Joined first, so that it is the level alone which hides the bar. It must not count as busy
    // either, or other events would wait for something nobody sees.
    game.Join();
    game.Bar().config.unlockLevel = 16;
    game.ReturnToMenu();
    CHECK_FALSE(game.Sees("Group1/CollectionBar", 0.5f));
    CHECK_FALSE(Arbiter::IsCollectionBarMainMenuUiBusy());
}

TEST_CASE("the collection bar comes up as soon as the true time says that it runs") {
    ScreenTest game;
    std::string awaited = "TreasureStart/Card/Start";
    SUBCASE("for the first time") {}
    SUBCASE("for one who has joined") {
        game.Join();
        awaited = "Group1/CollectionBar";
    }
    const TimeServer server("Tue, 06 Jan 2026 09:00:00 GMT", 150);
    game.Skip(8 * 24 * 60, false);
    game.Reopen();
    // Nothing may show before the time has been confirmed; without this check the next one would
    // also pass for a bar that didn't wait.
    REQUIRE_FALSE(game.Sees(awaited, 0.5f));
    CHECK(game.Sees(awaited, 4));
}

TEST_CASE("the collection bar's popups wait for other events, but ten minutes at most") {
    ScreenTest game;
    game.Join();
    SUBCASE("a claim waits for the pass") {
        OtherEvent* pass = OtherEvent::Show(MenuFeature::Pass);
        game.Bar().DEBUG_SetTokens(4);
        // Without a pending gain no keys have to fly, and the claim for the first milestone, at 4
        // tokens, is all that waits.
        game.Bar().ClearPendingTokenGain();
        Controller().CheckCollectionBar();
        game.TheRun().Pause(true);
        // Far more than the 600 seconds of the limit, but spent paused, so the claim must still be
        // waiting afterwards.
        game.TheRun().Frame(3600);              // away from the game is no wait
        game.TheRun().Pause(false);
        CHECK_FALSE(game.Sees("TreasureGift", 1));
        SUBCASE("until it closes") { pass->isShowing = false; }
        // Together with the second already spent waiting, this passes the limit while the pass is
        // still showing.
        SUBCASE("until the time is up") { game.TheRun().Frame(600); }
        CHECK(game.Sees("TreasureGift", 0.2f));
    }
    SUBCASE("keys fly where they are seen") {
        // Set by whichever of the two sub-cases runs, so it isn't null further down.
        OtherEvent* other = nullptr;
        SUBCASE("once the race has gone") { other = OtherEvent::Show(MenuFeature::Race); }
        SUBCASE("once an offer has gone") { other = OtherEvent::Show(MenuFeature::Offers); }
        game.Win();
        Controller().CheckCollectionBar();
        game.Wait(3);
        // The win has counted already, but the bar must not run ahead of keys that haven't flown.
        CHECK(game.BarText() == "0/4");
        other->isShowing = false;
        CHECK(game.Sees("TreasureGift", 4));
    }
    SUBCASE("leaving the menu ends the wait") {
        OtherEvent::Show(MenuFeature::DailyBonus);
        game.Skip(4 * 24 * 60);
        CHECK_FALSE(game.Sees("TreasureStart"));
        // Nothing tells the other event to close; the trip through a level alone has to bring the
        // popup up.
        game.EnterLevel();
        game.ReturnToMenu();
        CHECK(game.Sees("TreasureStart", 0.2f));
    }
    CHECK(game.Errors().empty());
}

TEST_CASE("keys walk the collection bar over its milestones, which are then offered at once") {
    // The texts are those on return to the menu, after the walk, and after a claim if there is
    // one. From 10 to 22, for instance, the bar starts in the segment from 4 to 14 with 6/10,
    // passes 14 and 19, and ends in the one from 19 to 25 with 3/6.
    const struct {
        int from, to;
        const char *before, *after, *claimed;
    } cases[] = {{10, 13, "6/10", "9/10", "9/10"}, {10, 14, "6/10", "10/10", "0/5"}, {10, 22, "6/10", "3/6", "3/6"},
        {2050, 2070, "291/300", "1/1", "2070/2070"}};
    for (const auto& each : cases) {
        INFO(each.to);
        ScreenTest game;
        game.Join();
        game.StandAt(each.from);
        game.EnterLevel();
        // Set inside a level, so the bar still shows the old count when the menu returns.
        game.Bar().DEBUG_SetTokens(each.to);
        game.ReturnToMenu();
        CHECK(game.BarText() == each.before);
        const bool isOffered = game.Sees("TreasureGift", 6);
        CHECK(game.BarText() == each.after);
        // The case that passes both 14 and 19 gets a single claim, which must settle both or a
        // reward would still be pending below.
        if (isOffered) game.Claim();
        CHECK(game.ComesToRest());
        CHECK(game.BarText() == each.claimed);
        CHECK_FALSE(game.Bar().HasPendingReward());
    }
}

TEST_CASE("the reward at the end of the collection bar speaks a newly chosen language at once") {
    ScreenTest game;
    game.Join();
    CHECK(game.TextOf("life_item/Amount") == "5m");
    Texts::Select("ja");
    // Checked right after loading, with no wait in between, which is what "at once" means here.
    Texts::FinishLoading();
    CHECK(game.TextOf("life_item/Amount") == "5分");
}

TEST_CASE("however a flight of keys ends, the collection bar shows all of them") {
    ScreenTest game;
    game.Join();
    // 25 is itself a milestone and the next one is 20 further on, so 8 more tokens read 8/20.
    game.StandAt(25);
    game.Bar().DEBUG_AddTokens(8);
    game.Wait(1.6f);
    // Makes sure that the keys are in the air; otherwise the sub-cases would interrupt nothing.
    REQUIRE(Flight::IsAnyHandling());
    std::string expected = "8/20";
    SUBCASE("it is switched off") { Flight::Instance->object->SetActive(false); }
    SUBCASE("the menu is left") { game.ReturnToMenu(); }
    SUBCASE("more keys come") {
        game.Win();
        // The win adds 4 to the 8 still in flight, and neither part may get lost.
        expected = "12/20";
    }
    SUBCASE("the run ends") {
        game.Skip(4 * 24 * 60);
        game.Join();
        expected = "0/4";
    }
    CHECK(game.ComesToRest());
    game.Wait(0.1f);
    CHECK(game.BarText() == expected);
    CHECK(game.Errors().empty());
}

TEST_CASE("the collection bar's claim pays at the tap, and without one it comes again") {
    ScreenTest game;
    game.Join();
    game.StandAt(10);
    const int coins = game.Coins();
    // From 10 to 14 reaches the second milestone, which is worth 25 coins.
    game.Bar().DEBUG_AddTokens(4);
    REQUIRE(game.CanClaim(8));

    SUBCASE("the menu's second check leaves it alone") {
        Controller().CheckCollectionBar();
        // Hardly any time is allowed, so a box that was opened anew and had to play its entrance
        // again would fail.
        CHECK(game.CanClaim(0.01f));
    }
    SUBCASE("killed before the tap") { game.Reopen(); }
    SUBCASE("closed before the tap, it holds nobody up") {
        Controller().PrepareForMainMenuLevelLoad();
        CHECK(game.ComesToRest());
        game.ReturnToMenu();
    }
    CHECK(game.Coins() == coins);
    game.Claim();
    // A second tap, sent straight to the button while the box is leaving, must not pay again.
    FindObject("TreasureGift")->Find("Tap")->Get<Button>()->onClick();
    CHECK(game.Coins() == coins + 25);
    // Restarted without waiting for the box to float away: the coins must have been saved at the
    // tap.
    game.Reopen();
    CHECK_FALSE(game.Sees("TreasureGift", 1));
    CHECK(game.Coins() == coins + 25);
}

TEST_CASE("a milestone of the collection bar that brings nothing is passed without an empty box") {
    ScreenTest game;
    game.Join();
    game.StandAt(10);
    // Index 1 is the milestone at 14. 5 tokens take the bar from 10 to 15, past it and one into
    // the next segment, hence 1/5.
    game.Bar().config.milestones[1].coins = 0;
    game.Bar().DEBUG_AddTokens(5);
    CHECK_FALSE(game.Sees("TreasureGift", 8));
    CHECK(game.BarText() == "1/5");
}

TEST_CASE("a claim that is open when the collection bar's run ends pays, and then the new run starts") {
    ScreenTest game;
    game.Join();
    const int coins = game.Coins();
    // Reaches the milestones at 4 and 14, of which the second brings the 25 coins.
    game.Bar().DEBUG_AddTokens(14);
    REQUIRE(game.CanClaim(10));
    game.Skip(4 * 24 * 60);
    game.Claim();
    game.Join();
    CHECK(game.Coins() == coins + 25);
    // The late claim belongs to the old run and must not mark anything as granted in the new one.
    CHECK(game.Data().grantedMilestones.empty());
    CHECK(game.BarText() == "0/4");
}

TEST_CASE("what was reached in the collection bar can be claimed after its run, and when it is switched off") {
    ScreenTest game;
    game.Join();
    game.EnterLevel();
    game.Bar().DEBUG_SetTokens(14);
    const int coins = game.Coins();
    SUBCASE("switched off") {
        InitializeManager::instance->collectionBarStatus.isActive = game.Bar().config.isActive = false;
    }
    SUBCASE("in the next run") { game.Skip(4 * 24 * 60); }
    SUBCASE("between two runs") {
        // With neither kind of schedule there is no run at all, unlike the sub-case above, where
        // another one follows.
        game.Bar().config.fixedDurationEnabled = game.Bar().config.weekdayEventEnabled = false;
        game.Wait(1.1f);
    }
    game.ReturnToMenu();
    game.Claim();
    CHECK(game.Coins() == coins + 25);
    // Paid once, the reward must not be offered again on the next visit.
    game.ReturnToMenu();
    CHECK_FALSE(game.Sees("TreasureGift", 2));
    CHECK(game.Errors().empty());
}

TEST_CASE("the collection bar's list shows each milestone's state, and opens at the current one") {
    ScreenTest game;
    game.Join();
    game.StandAt(124);
    game.Press("Group1/CollectionBar");
    game.Wait(0.5f);
    CollectionBarProgressRewards* list = Controller().progressRewardsPopup;
    // The list has 40 milestones with the highest first, so milestone 10 is child 30 and milestone
    // 40 is child 0.
    const auto row = [&](int milestone) { return list->contentParent->Child(40 - milestone); };
    // Joins the names of the visible marks in a fixed order with the first reward's text, so one
    // comparison also catches a mark that shouldn't be there.
    const auto marks = [&](int milestone) {
        std::string shown;
        for (const char* name : {"greenbt", "bluebtn", "Locked", "Reward-Given"})
            if (FindNamed(row(milestone), name)->IsActive()) shown += name + std::string(" ");
        return shown + FindNamed(row(milestone), "rewardText")->Get<Label>()->text;
    };
    CHECK(marks(9) == "greenbt Reward-Given x1");
    CHECK(marks(10) == "bluebtn 150");
    CHECK(marks(11) == "bluebtn Locked 20m");
    CHECK(RectTransform::Of(row(10))->IsInsideOfRectUI(RectTransform::Of(list->scrollRect->object)));
    CHECK(row(10)->Position().y < list->superLayerReward->Position().y);
    CHECK(list->superLayerReward->IsActive());
    // 1 is the top of the list, where the real top row is in view and its pinned copy has to go.
    list->scrollRect->SetVerticalPosition(1);
    game.Wait(0.1f);
    CHECK_FALSE(list->superLayerReward->IsActive());

    game.Press("TreasureList/Card/Close");
    // Switching it on directly, past the controller, must be undone at once.
    list->object->SetActive(true);
    CHECK_FALSE(list->object->IsActive());

    game.Press("Group1/CollectionBar");
    Controller().CheckOnMainMenu();             // its turn may come after the player's tap
    CHECK(list->object->IsActive());
}

}
