/*
 * Holds the small buttons and labels of the pass screens. Most buttons only pass a click on to the
 * screen controller through Tell. The buying buttons follow whether premium is owned: they are
 * refreshed from outside, and a purchase goes to the server's pass first and to the store only if
 * that declines. The price and timer labels fall back to a preset text while there is no real
 * value to show.
 */
#include "liveops/season_pass/ui/PassButtons.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "game/flow/SoundManager.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassServerMode.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "liveops/season_pass/ui/PassShopPack.h"

TYPE_TABLE(GlimraPass::PassInfoButton, Component);
TYPE_TABLE(GlimraPass::PassInfoCloseButton, Component);
TYPE_TABLE(GlimraPass::PassShopCloseButton, Component);
TYPE_TABLE(
    GlimraPass::PassBuyPopupButton, Component, FIELD(idleScaleFrom), FIELD(idleScaleTo), FIELD(idleScaleDuration));
TYPE_TABLE(GlimraPass::PassBuyPopupCloseButton, Component);
TYPE_TABLE(GlimraPass::PassPurchaseButton, Component);
TYPE_TABLE(GlimraPass::PassNewSeasonOfferActivateButton, Component);
TYPE_TABLE(GlimraPass::PassNewSeasonOfferCloseButton, Component);
TYPE_TABLE(GlimraPass::PassButtonFeedback, Component, FIELD(duration));
TYPE_TABLE(GlimraPass::PassPriceText, Component, FIELD(fallbackPrice));
TYPE_TABLE(GlimraPass::PassTimerText, Component, FIELD(prefix), FIELD(fallbackText));

namespace GlimraPass {

using Screens = PassCanvasController;

// Takes the screen's method as a pointer, so that the check for a missing controller stands in one
// place; without a controller the click does nothing.
static void Tell(void (Screens::*what)()) {
    if (Screens* screens = Screens::instance) (screens->*what)();
}

void PassButton::OnWake() {
    // Kept for later, as the buying buttons switch its interactable flag at each refresh.
    button = Get<Button>();
    button->onClick.Add(this, &PassButton::OnClick);
}

void PassInfoButton::Open() { Tell(&Screens::OpenInfo); }
void PassInfoCloseButton::Close() { Tell(&Screens::CloseInfo); }
void PassBuyPopupCloseButton::OnClick() { Tell(&Screens::CloseBuyChest); }
void PassNewSeasonOfferActivateButton::OnClick() { Tell(&Screens::CloseNewSeasonOfferAndOpenBuyChest); }
void PassNewSeasonOfferCloseButton::OnClick() { Tell(&Screens::CloseNewSeasonOffer); }

void PassShopCloseButton::Close() {
    Tell(&Screens::CloseShop);
    SoundManager::Play("Popup");
}

void PassButtonFeedback::PlayFeedback() {
    // A quick second press can catch the dip halfway, so the old one is stopped and the scale put
    // back to 1 before a new one starts. The kill finds it because the sequence is registered
    // under this component below.
    Tweens::Kill(this);
    object->SetLocalScale(1);
    Sequence& dip = Tweens::NewSequence();
    // Each half takes half the duration: with 0.2 seconds, 0.1 down to 0.8 and 0.1 back to 1.
    dip.Append(Tweens::Scale(object, 0.8f, duration / 2)).Append(Tweens::Scale(object, 1, duration / 2));
    dip.SetUnscaled().SetTarget(this);
}

// ---- buying

void PassBuyPopupButton::RefreshAll() {
    for (PassBuyPopupButton* each : FindAll<PassBuyPopupButton>()) each->UpdateVisibility();
}

// Can be called any number of times: the running pulse is stopped and the scale set anew first,
// otherwise pulses would pile up on the same object. With premium owned the button is hidden by a
// scale of 0, not by switching the object off.
void PassBuyPopupButton::UpdateVisibility() {
    button->interactable = !PassPurchaseManager::HasPremium();
    Tweens::Kill(object);
    object->SetLocalScale(button->interactable ? idleScaleFrom : 0);
    // Swings between idleScaleFrom and idleScaleTo without end, each way taking idleScaleDuration,
    // so only a kill stops it.
    if (button->interactable)
        Tweens::Scale(object, idleScaleTo, idleScaleDuration)
            .SetEase(Ease::InOutSine)
            .SetLoops(-1, Loop::Yoyo)
            .SetUnscaled();
}

// The pulse has no end of its own and must not go on for a disabled button; UpdateVisibility
// starts it again.
void PassBuyPopupButton::OnDisable() { Tweens::Kill(object); }

void PassBuyPopupButton::OnClick() {
    // Asks again at the click, since premium may have been gained after the last refresh.
    if (!PassPurchaseManager::HasPremium()) Tell(&Screens::OpenBuyChest);
}

void PassPurchaseButton::RefreshAllButtons() {
    for (PassPurchaseButton* each : FindAll<PassPurchaseButton>()) each->RefreshState();
}

void PassPurchaseButton::RefreshState() { button->interactable = !PassPurchaseManager::HasPremium(); }

void PassPurchaseButton::OnClick() {
    // The order matters: an owner buys nothing, and when TryBuyPremium returns true the store must
    // not be asked here as well, or one click would start two purchases.
    if (PassPurchaseManager::HasPremium() || PassServerMode::TryBuyPremium()) return;
    if (IAPManager::Instance) IAPManager::Instance->BuyProduct(PRODUCT_ID);
}

// Premium must already count as owned when this is called, because RefreshAll asks HasPremium and
// would otherwise start the pulse again. The celebration comes last, after the buying screens have
// been told to close.
void PassPurchaseButton::OnPurchaseSuccess() {
    Tell(&Screens::CloseBuyChest);
    Tell(&Screens::CloseNewSeasonOffer);
    PassPackSnapController::NotifyPurchaseSuccess();
    GlimraPassShopPackController::NotifyPurchaseSuccess();
    PassBuyPopupButton::RefreshAll();
    if (PassLayerSpawner::instance) PassLayerSpawner::instance->CelebratePremium();
}

// ---- labels

void PassPriceText::OnEnable() {
    // Shows what is known now, as the event only tells of later updates. Without a store nothing
    // is subscribed and the label keeps the fallback.
    UpdatePrice();
    if (IAPManager::Instance) IAPManager::Instance->OnPriceUpdated.Add(this, &PassPriceText::OnPriceUpdated);
}

void PassPriceText::OnDisable() {
    // Undoes the subscription of OnEnable, so that a label switched off and on again isn't called
    // twice for one update.
    if (IAPManager::Instance) IAPManager::Instance->OnPriceUpdated.Remove(this, &PassPriceText::OnPriceUpdated);
}

// Tries the localized price first, then the store's plain price text, then the fallback. The
// store's NoPriceText counts as no price: if that is all it gives, the label shows fallbackPrice.
void PassPriceText::UpdatePrice() {
    std::string price;
    if (IAPManager* store = IAPManager::Instance) {
        if (const auto* known = store->GetProductPrice(PassPurchaseButton::PRODUCT_ID))
            price = known->localizedPriceString;
        if (price.empty()) price = store->GetProductPriceString(PassPurchaseButton::PRODUCT_ID);
    }
    Need<Label>(this).SetText(price.empty() || price == IAPManager::NoPriceText ? fallbackPrice : price);
}

void PassPriceText::OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&) {
    // The event comes for other products too. The price it carries is ignored and read again from
    // the store, so that both paths follow the same order of fallbacks.
    if (productId == PassPurchaseButton::PRODUCT_ID) UpdatePrice();
}

void PassTimerText::Refresh() {
    const PassTimer* timer = PassTimer::instance.Get();
    // Until the first unlock is done there is no season time to show, so the fallback text stands
    // in its place, still after the prefix.
    if (!timer || !timer->IsFirstUnlockDone()) return Need<Label>(this).SetText(prefix + fallbackText);
    // An expired season is written as a time of zero, whatever the timer would give as remaining.
    // The text changes only when Refresh is called.
    Need<Label>(this).SetText(
        prefix + PassTimer::FormatTime(timer->IsSeasonExpired() ? TimeSpan() : timer->GetRemainingTime()));
}

}
