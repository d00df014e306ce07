// The front half of a purchase: from the tap to the store, and what the player sees meanwhile.
#include "app/services/purchases/IAPManager.h"
#include "app/menu/MainMenu.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/purchases/GlimraPurchaseValidator.h"
#include "app/services/purchases/PurchasePopups.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/TosoPanel.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/endless/EndlessOfferPurchaseIntentStore.h"
#include "liveops/offers/ui/OfferRewardFlyAnimation.h"
#include "sdk/Dravik.h"
#include "sdk/purchases/MavrinPurchasing.h"

using Zubrik::LiveOpsRewards::EndlessOfferPurchaseIntentStore;

static constexpr float PurchaseTimeoutSeconds = 25;

// A paid purchase that can't be delivered although all is ready stays unconfirmed, but doesn't close the shop.
bool IAPManager::IsPurchaseBusy() const {
    if (!_activePurchaseProductId.empty() || !_validationDeliveries.empty() ||
        _purchaseValidator->HasPendingValidation())
        return true;
    return std::ranges::any_of(
        _verifiedUndelivered, [](const auto& waiting) { return IsParked(waiting.second) || !AreGrantServicesReady(); });
}

static void ShowNotice(const char* text) {
    if (MainMenu::instance) MainMenu::instance->ShowIAPError(text);
    else if (UIManager::instance) UIManager::instance->ShowIAPError(text);
    else if (auto* popup = FindFirst<IAPErrorPopup>(true)) popup->Show(text);
    else LogError("[IAPManager] There is no popup to tell of a failed purchase.");
}
static void ShowPurchaseFailed() { ShowNotice(IAPManager::PurchaseFailedText); }
void IAPManager::TellPaymentPending() { ShowNotice(PaymentPendingText); }

// A payment that the store has put off can keep it busy for hours. Behind the spinner nobody presses anything.
bool IAPManager::RefuseWhileBusy() const {
    OfferRewardFlyAnimation::LandNow();
    if (!IsPurchaseBusy()) return false;
    const auto* loading = FindFirst<IAPLoadingPopup>();
    if (!loading || !loading->IsShowing()) TellPaymentPending();
    return true;
}

bool IAPManager::BuyProduct(std::string productId) {
    if (OfferIapIds::IsEndlessProduct(productId) && !_endlessPurchaseIntentStarted)
        return Refuse(productId, "Not sent - Endless purchases require a persisted step intent");
    if (RefuseWhileBusy()) {
        Qa().Refuse("Not sent - an earlier purchase is still pending verification");
        return false;
    }
    if (productId == ProductCatalogue::SeasonPass && MavrinPurchasing::IsPutOff(productId) == true) {
        TellPaymentPending();
        return Refuse(productId, "Not sent - its payment was put off, and a second one would bring nothing");
    }
    Qa().BeginRequest(productId);
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->MarkUserAsPayerOnce();
    LogInfo("[IAPManager] BuyProduct {0}", productId);
    if (!IsInitialized()) {
        ShowPurchaseFailed();
        return Refuse(productId, "Not sent - IAP is not initialized");
    }
    if (!BringsAnything(productId)) {           // the money would be taken for nothing
        ShowPurchaseFailed();
        return Refuse(productId, "Not sent - no reward is configured for this product");
    }
    OfferIapContext::ClearAttempt();
    if (OfferIapIds::IsManagedOfferProduct(productId)) {
        if (OfferIapContext::HasUnclaimedPendingOffer()) GrantPendingOfferProductIfAny();
        if (OfferIapContext::HasUnclaimedPendingOffer())
            return Refuse(productId, "Not sent - previous offer is awaiting verified delivery");
        if (OfferPopupStateStore::IsPurchasedThisCampaign(productId))
            return Refuse(productId, "Not sent - offer already purchased in this campaign");
        OfferIapContext::BeginAttempt(productId);
    }
    Dispatch(productId);
    return true;
}

bool IAPManager::Refuse(const std::string& productId, const char* qaStatus) {
    Qa().Refuse(qaStatus);
    RaiseResult(productId, false);
    return false;
}

// What the player had at the moment of the purchase.
static JsonValue AnalyticsProperties(const std::string& productId) {
    const LifeSystem* lives = LifeSystem::Instance;
    const auto stock = [](BoosterTypes type) {
        return BoosterManager::instance ? BoosterManager::instance->GetBoosterCount(type) : 0;
    };
    JsonValue properties = JsonValue::Object({{"life_balance", lives ? lives->GetCurrentLives() : 0},
        {"endless_life_balance", lives ? lives->RestOfTime() / 60 : 0},
        {"booster_1_balance", stock(BoosterTypes::ExtraSlot)},
        {"booster_2_balance", stock(BoosterTypes::MoveBlockedBucket)},
        {"booster_3_balance", stock(BoosterTypes::FillABucket)}, {"reskin_name", "none"}});
    if (const std::string master = IAPManager::GetProductMaster(productId); !master.empty())
        properties.Set("product_master", master);
    return properties;
}

void IAPManager::Dispatch(const std::string& productId) {
    Dravik::IAP::Bundle bundle(productId);
    bundle.customAnalyticsProperties = AnalyticsProperties(productId);
    ShowLoadingUI();
    _activePurchaseProductId = productId;
    const int requestNumber = Qa().Send(productId);
    OnPurchaseStarted(productId);
    _purchaseUiVersion++;
    if (OfferIapIds::IsEndlessProduct(productId)) _endlessPurchaseDispatched = true;
    if (!MavrinPurchasing::IsPaidFor(productId)) RememberPromise(productId);  // the SDK saves before it asks the store
    purchaseFailsafeRoutine.Stop();  // armed before the store is asked: it also ends an attempt that throws there
    if (object->IsActive()) purchaseFailsafeRoutine = FailsafePurchaseTimeout(productId, requestNumber);
    Dravik::Purchase(bundle, _purchaseValidator);
}

// Only the waiting ends here; the store may still take the money, and then the reward comes in silence.
Routine IAPManager::FailsafePurchaseTimeout(std::string productId, int requestNumber) {
    co_await Seconds(PurchaseTimeoutSeconds);
    LogWarning("[IAPManager] The store gave no answer about {0} in time.", productId);
    Qa().TimeOut(productId, requestNumber);
    HideLoadingUI();
    RaiseResult(productId, false);
    if (_activePurchaseProductId == productId) _activePurchaseProductId.clear();
    _purchaseUiVersion++;
    if (MavrinPurchasing::IsPaidFor(productId)) TellPaymentPending();  // its receipt is still being checked
    else ShowFailUI("Satın alma zaman aşımına uğradı. Lütfen tekrar deneyin.");
    OfferIapContext::ClearAttempt();
    ScheduleVerifiedPurchaseReplay();  // the money may be taken, and only the store's word of it lost
}

static const char* MessageOf(MavrinPurchaseFailureReason reason) {
    using enum MavrinPurchaseFailureReason;
    switch (reason) {
        case PurchasingUnavailable:
        case ProductUnavailable: return "Satın almalar şu anda kullanılamıyor. Lütfen daha sonra tekrar deneyin.";
        case UserCancelled: return "Satın alma iptal edildi.";
        case PaymentDeclined: return "Ödeme reddedildi. Lütfen ödeme yönteminizi kontrol edin.";
        case IAPValidationFailed: return "Satın alma doğrulanamadı. Lütfen tekrar deneyin.";
        default: return "Satın alma gerçekleştirilemedi. Lütfen tekrar deneyin.";
    }
}

void IAPManager::OnPurchaseFailure(
    MavrinPurchaseFailureReason reason, const ProductReceivedInfo& purchase, const std::string& description) {
    const std::string& productId = purchase.productId;
    LogInfo("[IAPManager] The purchase of {0} failed: {1} ({2})", productId, EnumName(reason), description);
    Qa().ReceiveCallback(productId, false);
    Qa().SetResult("Failure callback - " + EnumName(reason));
    if (reason == MavrinPurchaseFailureReason::ExistingPurchasePending) ScheduleVerifiedPurchaseReplay();
    // Also when nobody waits any more, or the chain would stay shut.
    if (OfferIapIds::IsEndlessProduct(productId)) EndlessOfferPurchaseIntentStore::AllowSameIntentRetry(productId);
    if (!productId.empty() && productId == _activePurchaseProductId) PresentFailure(productId, MessageOf(reason));
}

void IAPManager::OnPurchaseDeferred(const ProductReceivedInfo& purchase) {
    EndlessOfferPurchaseIntentStore::NotePutOff(purchase.productId);  // also when nobody waits any more
    if (purchase.productId != _activePurchaseProductId) return;
    HideLoadingUI();
    purchaseFailsafeRoutine.Stop();
    Qa().SetResult("Purchase deferred - awaiting store payment; intent remains pending");
    TosoPanel::Tell(PaymentPendingText);
    OnPurchaseDeferredByStore();
}

// Not every store says that the player has let the time for a payment pass: it only lists it no longer.
void IAPManager::NoticeCalledOffPayment() {
    const std::string productId = _activePurchaseProductId;
    const bool isPutOff = !productId.empty() && !purchaseFailsafeRoutine;
    if (isPutOff && !MavrinPurchasing::IsPaidFor(productId) && MavrinPurchasing::IsPutOff(productId) == false)
        OnPurchaseFailure(
            MavrinPurchaseFailureReason::UserCancelled, {.productId = productId}, "The payment was called off.");
}

// Perhaps from paying, in another app.
void IAPManager::OnPause(bool isPaused) {
    if (!isPaused) ScheduleVerifiedPurchaseReplay();
}

// ---- what the player sees

void IAPManager::RaiseResult(const std::string& productId, bool isSuccess) {
    OnPurchaseResult(isSuccess);
    OnProductPurchaseResult(productId, isSuccess);
}

void IAPManager::PresentFailure(const std::string& productId, const char* message) {
    FinishActivePurchasePresentation();
    const bool isOffer = IsRunningOfferAttempt(productId);  // its popup has a failure page of its own
    if (isOffer) OnOfferStoreResult(productId, false);
    RaiseResult(productId, false);
    if (!isOffer) ShowFailUI(message);
}

bool IAPManager::CanPresentPurchaseResult(const std::string& productId, int uiVersion) const {
    return uiVersion == _purchaseUiVersion && productId == _activePurchaseProductId;
}

bool IAPManager::IsRunningOfferAttempt(const std::string& productId) {
    return OfferIapContext::HasPendingOfferAttempt() && OfferIapContext::LastAttemptedOfferProductId() == productId;
}

void IAPManager::FinishActivePurchasePresentation() {
    HideLoadingUI();
    purchaseFailsafeRoutine.Stop();
    _activePurchaseProductId.clear();
}

void IAPManager::ShowLoadingUI() {
    if (MainMenu::instance) MainMenu::instance->ShowIAPLoading();
    else if (UIManager::instance) UIManager::instance->ShowIAPLoading();
    else if (auto* popup = FindFirst<IAPLoadingPopup>(true)) popup->Show();
}

void IAPManager::HideLoadingUI() {
    if (MainMenu::instance) MainMenu::instance->HideIAPLoading();
    else if (UIManager::instance) UIManager::instance->HideIAPLoading();
    else if (auto* popup = FindFirst<IAPLoadingPopup>(true)) popup->Hide();
}

void IAPManager::ShowFailUI(const char* message) {
    LogInfo("[IAPManager] {0}", message);
    OfferPopupManager* offers = OfferPopupManager::Instance;
    if (!offers || !offers->TryShowEndlessPurchaseFailure()) ShowPurchaseFailed();
}

void IAPManager::ShowSuccessUI() {
    if (!successObject) return LogWarning("[IAPManager] There is nothing to show for a successful purchase.");
    currentUiRoutine.Stop();
    currentUiRoutine = ShowUIForDuration(successObject);
}

Routine IAPManager::ShowUIForDuration(Ref<Object> shown) {
    shown->SetActive(true);
    co_await UnscaledSeconds(showDuration);
    if (shown) shown->SetActive(false);
}
