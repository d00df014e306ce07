// Going on from a popup: for coins, for a video, or with the last-chance offer of the store.
#include "game/end_of_level/EGPController.h"
#include "app/services/purchases/IAPManager.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "game/end_of_level/EGPDebug.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"

// The price falls back in steps: the end panel's own cost, then playOn of the base economy, then
// 100 when InitializeManager is not there either. A caller gets a usable number even before an end
// panel can be found.
int EGPController::GetAddSpaceCost() {
    if (!ResolveEndPanel()) return InitializeManager::instance ? InitializeManager::instance->baseEconomy.playOn : 100;
    // Synced before the field is read, since addSpaceCost could otherwise still hold the price
    // from before the remote economy arrived.
    endPanel->SyncAddSpaceCostWithRemoteBaseEconomy();
    return endPanel->addSpaceCost;
}

// The out parameter is written on each path, so a caller may ignore the result, as
// TryRemoveBlockersFromPopup does. A negative setting is raised to 0: -20 gives a discount of 0
// and false, and so never raises a price.
bool EGPController::IsEGPDiscountAvailable(int& discount) {
    const CoreStreakConfig* streak = CoreStreakConfig::InUse();
    discount = streak ? std::max(streak->EGPDiscount(), 0) : 0;
    return discount > 0;
}

bool EGPController::ShouldUseFillABoxInEgp() {
    return ResolveEndPanel() && endPanel->NextContinue() == ContinueKind::FillABox;
}

// The HUD and the boosters have stayed in view under the dim.
void EGPController::RestoreGameplayUIFromEgp() {
    // A level already won keeps its state: a late call from the chain must not touch the flags or
    // the end panel.
    if (!LevelManager::instance || LevelManager::instance->isSuccess) return;
    LevelManager::instance->isFailed = false;
    if (ResolveEndPanel()) endPanel->ActiveSmooth(false, 0.5f);
}

// ---- for coins

bool EGPController::TryAddSpaceFromPopup(EGPPopupId source) {
    // Asked before any coins are spent. A refusal here returns without opening the coin popup,
    // unlike a spend that fails further down.
    if (!ResolveEndPanel() || !GameManager::instance || !endPanel->CanContinue()) return false;
    return GoOnOrOfferCoins(endPanel->TrySpendAndApplyAddSpaceFromEgp(GetAddSpaceCost()), source);
}

bool EGPController::TryRemoveBlockersFromPopup(EGPPopupId source) {
    if (!ResolveEndPanel() || !GameManager::instance || !endPanel->CanContinue()) return false;
    int discount = 0;
    IsEGPDiscountAvailable(discount);
    // Only the removal of blockers is discounted; TryAddSpaceFromPopup asks the full price. With a
    // cost of 100 and a discount of 20, the end panel is told to spend 80.
    return GoOnOrOfferCoins(endPanel->TrySpendAndApplyRemoveBlockersFromEgp(GetAddSpaceCost() - discount), source);
}

// The source travels along so that the coin popup knows where to return when it closes. Only a
// continue that was paid for brings the board back; otherwise the level stays lost and the chain
// stays open.
bool EGPController::GoOnOrOfferCoins(bool wasBought, EGPPopupId source) {
    if (wasBought) {
        FadeOutPopups();
        RestoreGameplayUIFromEgp();
    } else OpenCoinBuyPopup(source);
    return wasBought;
}

// ---- for a video

void EGPController::TryAddSpaceRVFromPopup(EGPPopupId, Callback<void(bool)> onComplete) {
    if (!ResolveEndPanel() || !GameManager::instance) return;
    // The controller may be gone by the time the video reports, hence the Ref that is tested
    // before use. The popup's own callback runs first and does not depend on the controller.
    endPanel->ShowAddSpaceRewarded([chain = Ref(this), onComplete](bool goesOn) {
        if (onComplete) onComplete(goesOn);
        if (chain) chain->OnRewardedComplete(goesOn);
    });
}

void EGPController::OnRewardedComplete(bool isSuccess) {
    if (!isSuccess) return;
    FadeOutPopups();
    RestoreGameplayUIFromEgp();
}

// ---- the last chance

std::string EGPController::LastChanceProductId() const {
    // Reads endPanel without a test, so a caller has to go through ResolveEndPanel first. The
    // panel's offer wins; the fallback serves when there is no offer or its product ID is empty.
    if (endPanel->failOffer && !endPanel->failOffer->productID.empty()) return endPanel->failOffer->productID;
    if (egpLastChanceProductIdFallback.empty())
        EgpLastChanceIapLog::Error(
            "Last chance product ID yok. EndPanel’de failOffer + productID doldur veya "
            "EGPController’da egpLastChanceProductIdFallback (ör. new_failoffer1_zubrik) ayarla.");
    else
        EgpLastChanceIapLog::Milestone(
            "endPanel.failOffer yok veya productID boş; egpLastChanceProductIdFallback kullanılıyor: \"" +
            egpLastChanceProductIdFallback + "\"");
    return egpLastChanceProductIdFallback;
}

// All that can refuse the purchase is asked before the input lock is taken, so no early return
// leaves the popups locked.
void EGPController::TryBuyLastChanceOfferFromEgp(EGPPopupId source) {
    using Log = EgpLastChanceIapLog;
    Log::Step(Format("TryBuyLastChanceOfferFromEgp entry sourcePopup={0} offerInProgress={1}", EnumName(source),
        offerPurchase.IsWaiting()));
    if (offerPurchase.IsWaiting())
        return Log::Warning("Bir last chance satın alması hâlâ işlemde (önceki çağrı tamamlanmamış olabilir).");
    if (!ResolveEndPanel())
        return Log::Warning("endPanel yok. EGPController → End Panel veya UIManager.endPanel atanmalı.");
    const std::string productId = LastChanceProductId();
    if (productId.empty() || !endPanel->CanContinue()) return;
    Log::Milestone(Format("Koşullar OK. endPanel={0} productID=\"{1}\" LastFailType={2}", endPanel->object->name,
        productId, endPanel->IsRemoveBlockerMode() ? "NoClickable" : "NoSpace"));
    if (!IAPManager::Instance)
        return Log::Warning("IAPManager.Instance null — IAP yüklenmemiş veya sahne yok (Editor'da sık).");
    // Only a warning: the purchase is still started, and its result is awaited through the
    // callback like any other.
    if (!IAPManager::Instance->IsInitialized())
        Log::Warning(
            "IAPManager IsInitialized() == false. BuyProduct erken dönebilir; abonelik hâlâ OnPurchaseResult(false) almalı.");
    if (!AwaitedPurchase::CanStart()) return;
    _lastEgpLastChanceProductId = productId;
    Log::Step("BuyProduct " + productId);
    // Locked before the start. If the result came back within Start, an unlock would find a depth
    // of 0 and do nothing, and a lock taken afterwards would have nobody left to end it.
    BeginEgpPurchaseInputLock();
    offerPurchase.Start(this, productId, [this](bool isSuccess) { OnEgpOfferPurchaseResult(isSuccess); });
}

void EGPController::OnEgpOfferPurchaseResult(bool isSuccess) {
    using Log = EgpLastChanceIapLog;
    Log::Milestone(Format("OnEgpOfferPurchaseResult isSuccess={0}", isSuccess));
    // Asked again although the start asked it too: the panel and the state of the level may have
    // changed while the store was open.
    if (!isSuccess || !endPanel || !endPanel->CanContinue()) {
        if (!isSuccess) Log::Warning("Satın alma başarısız / iptal (IAP yok, kullanıcı vazgeçti, doğrulama, vb.)");
        else if (!endPanel)
            Log::Warning("OnEgpOfferPurchaseResult: endPanel null (sahne/panel referansı kaybolmuş olabilir).");
        // The popups are still up on this path, so the lock ends at once and the player can choose
        // again.
        return EndEgpPurchaseInputLock();
    }
    if (endPanel->NextContinue() == ContinueKind::RemoveBlockers) {
        Log::Step("The blockers go.");
        endPanel->ApplyRemoveBlockersGameplayForEgp();
        FadeOutPopups();
        EndEgpPurchaseInputLockNextFrame();
    } else {
        // Unlike the branch above, this one neither fades the popups nor ends the input lock
        // itself. Whatever handles the offer result has to do both, or the chain stays locked.
        Log::Step("A slot or a box; the popups close once the coins have landed.");
        endPanel->OnOfferResult(true, _lastEgpLastChanceProductId);
    }
    RestoreGameplayUIFromEgp();
}
