// What the scene may set otherwise than the menu does today.
#include "engine/base/DateTime.h"
#include "engine/base/LogWatch.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiTest.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/ui/OfferMainMenuButton.h"
#include "liveops/offers/ui/OfferMainMenuButtonsController.h"
#include "tests/play/OfferTest.h"

namespace {
// The base class is constructed first, so OfferTest has done its setup by the time these two
// references are looked up. They stay bound to the same row and button for the whole test.
struct ButtonRow : OfferTest {
    OfferMainMenuButtonsController& row = **OfferMainMenuButtonsController::Instance;
    OfferMainMenuButton& bronze = *UiTest::Find("BronzeOffer")->Get<OfferMainMenuButton>();

    bool IsThereAfterRefresh() {
        row.Refresh();
        // Gives a show or hide animation time to end, so the answer is the settled state and not
        // one halfway.
        Wait(0.4f);
        return bronze.object->IsActive();
    }
};
}

TEST_CASE("offer buttons: a rule is ignored only where both the row and the button ignore it") {
    ButtonRow game;
    // The row now ignores the switch but the button still honours it, which has to be enough to
    // keep the button away.
    game.Config().offersEnabled = game.row.honorRemoteOffersEnabled = false;
    CHECK(!game.IsThereAfterRefresh());
    game.bronze.honorRemoteOffersEnabled = false;
    CHECK(game.IsThereAfterRefresh());

    // Offers are switched on again so that the level is the only rule left to hide the button.
    game.Config().offersEnabled = true;
    GameManager::instance->level = 1;
    game.row.honorMinPlayerLevel = false;
    CHECK(!game.IsThereAfterRefresh());
    game.bronze.honorMinPlayerLevel = false;
    CHECK(game.IsThereAfterRefresh());
    // Being visible is not enough to open: at level 1 the press leaves every panel closed.
    game.Press("BronzeOffer");
    CHECK(!game.Panels().IsAnyPanelOpen());

    game.row.hideSlotsWhenOfferUiBlocked = true;
    // Each push needs its pop. The last check shows that the row brings the button back once the
    // modal is gone.
    MainMenuPopupCollision::PushTransientModal("test");
    CHECK(!game.IsThereAfterRefresh());
    MainMenuPopupCollision::PopTransientModal();
    CHECK(game.IsThereAfterRefresh());
}

TEST_CASE("offer buttons: how they come, and when they can be pressed") {
    ButtonRow game;
    OfferMainMenuButton& bronze = game.bronze;
    // Speaks to the button directly, so the row's own rules play no part here.
    const auto show = [&](bool isShown) { bronze.ApplyControllerState(isShown, true, OfferPopupKind::PoLow); };
    // Without the animation, showing and hiding take effect within the call, so the checks need no
    // wait.
    bronze.useShowHideAnimation = false;
    show(false);
    CHECK(!bronze.object->IsActive());
    show(true);
    CHECK(bronze.object->IsActive());
    CHECK(bronze.button->interactable);
    bronze.OnButtonClicked();
    game.Wait(0.1f);
    CHECK(bronze.object->LocalScale().x < 0.95f);  // it gives way under the finger all the same

    for (const bool waitsForEntrance : {true, false}) {
        // Hides at once first, so that the animated show below starts from a hidden button and
        // really has an entrance to play.
        bronze.useShowHideAnimation = false;
        show(false);
        bronze.useShowHideAnimation = true;
        bronze.disableClicksWhileAnimating = waitsForEntrance;
        show(true);
        // Checked with no wait, while the entrance is still running: true must give a button that
        // cannot be pressed yet, false one that can.
        CHECK(bronze.button->interactable != waitsForEntrance);
    }

    using enum OfferMainMenuButton::AfterPurchaseBehavior;
    for (const auto behavior : {None, HideEntireButton, ShowCompletedVisualAndDisable}) {
        bronze.afterPurchaseBehavior = behavior;
        CHECK(game.IsThereAfterRefresh());
        CHECK(bronze.button->interactable == (behavior != HideEntireButton));
    }
}

TEST_CASE("offer buttons: the countdown runs, and the button goes with its end") {
    ButtonRow game;
    const std::string before = game.bronze.timerText->text;
    // 61 seconds are enough for a change even if the text shows whole minutes only.
    CHECK(game.RunUntil([&] { return game.bronze.timerText->text != before; }, 61));
    const int64_t left =
        OfferPopupStateStore::GetRemainingSeconds(OfferPopupKindExtensions::ToCampaignTrack(OfferPopupKind::PoLow));
    // Jumps to two seconds before the end: with 3600 left, the clock moves on by 3598. The button
    // must still be there, then go within the four seconds allowed.
    Time::SetDeviceUtc(DateTime::UtcNow().AddSeconds(double(left - 2)));
    CHECK(game.bronze.object->IsActive());
    CHECK(game.RunUntil([&] { return !game.bronze.object->IsActive(); }, 4));
}

TEST_CASE("offer buttons: without a manager the card opens all the same") {
    OfferTest game;
    const LogWatch log;
    // With no manager the card has to open straight from the canvas, and the reported source must
    // say so.
    OfferPopupManager::Instance = nullptr;
    game.Press("BronzeOffer");
    CHECK(game.Sees("BronzeKit/Card/Buy", 1));
    CHECK(game.Is("reported offer_shown presentation_source direct_canvas_fallback"));
}

TEST_CASE("offer canvas: each look of the menu shows its own panels, and the shared ones where it has none") {
    OfferTest game;
    using enum OfferPopupsCanvasController::OfferPopupPanelId;
    OfferPopupsCanvasController& canvas = game.Panels();
    canvas.oldPanelsParent = Object::Create("Old", canvas.object);
    canvas.newPanelsParent = Object::Create("New", canvas.object);
    Object *oldKit = Object::Create("Kit", canvas.oldPanelsParent),
           *newKit = Object::Create("Kit", canvas.newPanelsParent);
    canvas.oldPanels = {{BronzeGlimraKit, oldKit}};
    // The empty entry comes first on purpose: the lookup has to pass over it and find the second
    // one with the same id.
    canvas.newPanels = {{BronzeGlimraKit, nullptr}, {BronzeGlimraKit, newKit}};
    for (const bool isGroupB : {false, true}) {
        CAPTURE(isGroupB);
        // Clears the silver panel left open by the previous round.
        canvas.CloseAllImmediate();
        CHECK(!canvas.IsAnyPanelOpen());
        InitializeManager::instance->remotePolishUI.isGroupB = isGroupB;
        canvas.OpenBronzeGlimraKit();
        CHECK(newKit->IsActive() == isGroupB);
        CHECK(oldKit->IsActive() != isGroupB);
        CHECK(canvas.IsAnyPanelOpen());
        // Asks for the panel's own flag, since an inactive parent could hide a shared panel that
        // was wrongly switched on.
        CHECK_FALSE(canvas.bronzeGlimraKitPanel->IsActiveSelf());
        // Silver is in neither list, so the shared panel must open in both looks, and the bronze
        // one must close for it.
        canvas.OpenSilverGlimraKit();
        CHECK(canvas.silverGlimraKitPanel->IsActive());
        CHECK_FALSE(oldKit->IsActiveSelf());
        CHECK_FALSE(newKit->IsActiveSelf());
    }
}

TEST_CASE("offer canvas: a purchase that ends while the last one's card closes shows its own") {
    OfferTest game;
    game.Panels().OpenPurchaseFail();
    REQUIRE(game.Sees("NotBought/Card/Continue", 1));
    game.Press("NotBought/Card/Continue");
    // Short enough that the first card is still closing when the second result arrives.
    game.Wait(0.1f);
    game.Panels().OpenPurchaseFail();
    // Outlasts the first card's closing, whose end must not take the new card with it.
    game.Wait(1);
    REQUIRE(game.Sees("NotBought/Card/Continue"));
    game.Press("NotBought/Card/Continue");
    CHECK(game.RunUntil([&] { return !game.Panels().IsAnyPanelOpen(); }, 1));
}
