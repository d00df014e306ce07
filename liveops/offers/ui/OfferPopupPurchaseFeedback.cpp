/*
 * Plays the sound of a purchase result and turns the tap on the button into the next step. After a
 * failure the card closes and the battle pass chain is asked for. After a success the reward flies
 * to its counters if it can be shown, and GrantAndGoOn follows, which ends in the same request.
 */
#include "liveops/offers/ui/OfferPopupPurchaseFeedback.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "game/flow/SoundManager.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"
#include "liveops/offers/ui/OfferRewardFlyAnimation.h"

TYPE_TABLE(OfferPopupPurchaseFeedback, Component, FIELD(isSuccessPanel), FIELD(continueButton), FIELD(offerRewardSfx));

void OfferPopupPurchaseFeedback::OnEnable() {
    _continueStarted = false;
    SoundManager::Play(isSuccessPanel ? "Success" : "error");
    if (continueButton) continueButton->onClick.Add(this, &OfferPopupPurchaseFeedback::OnContinueClicked);
}

void OfferPopupPurchaseFeedback::OnDisable() {
    if (continueButton) continueButton->onClick.Remove(this, &OfferPopupPurchaseFeedback::OnContinueClicked);
}

void OfferPopupPurchaseFeedback::OnContinueClicked() {
    // The first tap reads false and goes on; further taps while the card is closing read true and
    // stop here. OnEnable rearms it.
    if (std::exchange(_continueStarted, true)) return;
    OfferPopupsCanvasController* canvas = OfferPopupsCanvasController::Instance;
    if (isSuccessPanel) {
        if (canvas) canvas->ClosePurchaseSuccess();
        // Claiming does not wait for the card to finish closing.
        ClaimReward();
    } else if (canvas) canvas->Close(OfferPopupsCanvasController::PurchaseFail, &Offers::AskForBattlePassChain);
    else Offers::AskForBattlePassChain();
}

// Called when the flight ends, or right away if there is none, so a missing animation never holds
// back the grant.
static void GrantAndGoOn() {
    if (IAPManager::Instance) IAPManager::Instance->GrantPendingOfferProductIfAny();
    if (OfferPopupManager::Instance) OfferPopupManager::Instance->NotifyAutoOfferFlowAfterPurchaseSuccessContinue();
    Offers::AskForBattlePassChain();
}

void OfferPopupPurchaseFeedback::ClaimReward() {
    std::string productId = OfferIapContext::PendingGrantProductId();
    if (productId.empty()) productId = OfferIapContext::ReadPendingClaimProductIdFromPlayerPrefs();
    if (OfferIapIds::IsManagedOfferProduct(productId) && !offerRewardSfx.empty()) SoundManager::Play(offerRewardSfx);

    const IAPManager* store = IAPManager::Instance;
    // Without a store, an id or a snapshot there is nothing to show, and the grant follows at
    // once.
    const auto reward = store && !productId.empty() ? store->GetOfferVisualSnapshot(productId) : std::nullopt;
    if (reward && OfferRewardFlyAnimation::CanShowAny(*reward))
        OfferRewardFlyAnimation::Instance->Play(*reward, nullptr, true, &GrantAndGoOn);
    else GrantAndGoOn();
}
