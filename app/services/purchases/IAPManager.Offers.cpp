// A paid kit or Buy All is parked, verified but unconfirmed, until the player claims it in its popup. After a restart
// nothing is parked: the store offers the purchase again, and it is delivered like any other.
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "game/flow/GivenOnce.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "sdk/Dravik.h"

static std::string ClaimOf(const std::string& productId, const std::string& key) { return productId + "\n" + key; }

static void ClearPendingOfferRewardKey() {
    Preferences::DeleteKey(IAPManager::PendingOfferTransactionProductIdKey);
    Preferences::DeleteKey(IAPManager::PendingOfferTransactionRewardKey);
    Preferences::Save();
}

static void PersistPendingOfferRewardKey(const std::string& productId, const std::string& key) {
    if (key.empty()) {
        LogWarning(
            "[IAPManager] Deferred offer {0} has no transaction identity; its purchase mission cannot be counted safely.",
            productId);
        return ClearPendingOfferRewardKey();
    }
    Preferences::SetText(IAPManager::PendingOfferTransactionProductIdKey, productId);
    Preferences::SetText(IAPManager::PendingOfferTransactionRewardKey, key);
    Preferences::Save();
}

std::string IAPManager::PendingOfferRewardKey(const std::string& productId) {
    return Preferences::GetText(PendingOfferTransactionProductIdKey) == productId
               ? Preferences::GetText(PendingOfferTransactionRewardKey)
               : "";
}

void IAPManager::ParkOffer(const std::string& productId, const std::string& key) {
    SavesTogether saves;
    OfferIapContext::SetPendingGrant(productId);
    OfferIapContext::PersistPendingClaimToPlayerPrefs(productId);
    PersistPendingOfferRewardKey(productId, key);
}

bool IAPManager::IsParked(const Purchase& purchase) {
    return OfferIapContext::HasPendingGrant() && OfferIapContext::PendingGrantProductId() == purchase.productId &&
           PendingOfferRewardKey(purchase.productId) == GetTransactionKey(purchase);
}

void IAPManager::ClearParkedOffer() {
    SavesTogether saves;
    OfferIapContext::ClearPendingGrant();
    OfferIapContext::ClearPendingClaimPlayerPrefs();
    ClearPendingOfferRewardKey();
}

// A store pays back what isn't confirmed in time. It has offered all that it holds, and this one isn't among it.
void IAPManager::ForgetRefundedOffer() const {
    const std::string claimed = OfferIapContext::ReadPendingClaimProductIdFromPlayerPrefs();
    if (!claimed.empty() && !_reportedProducts.contains(claimed)) ClearParkedOffer();
}

void IAPManager::RememberVerifiedOfferClaim(const Purchase& purchase) {
    const std::string key = GetTransactionKey(purchase);
    if (OfferIapIds::IsManagedOfferProduct(purchase.productId) && !key.empty())
        _verifiedOfferClaims.insert(ClaimOf(purchase.productId, key));
}

// What is stored proves nothing: only a receipt that was verified in this run does. Where there is none, it is sent
// for.
bool IAPManager::CanGrantVerifiedOfferClaim(const std::string& productId) {
    const std::string key = PendingOfferRewardKey(productId);
    if (key.empty()) return false;
    if (_verifiedOfferClaims.contains(ClaimOf(productId, key))) return true;
    ScheduleVerifiedPurchaseReplay();
    return false;
}

bool IAPManager::CompletePendingOfferReward(const std::string& productId) {
    const std::string key = PendingOfferRewardKey(productId);
    SavesTogether saves;
    const GivenOnce purchase(key);
    if (!GrantProduct(productId)) return false;
    UpdatePurchaseMissionAfterFulfillment(MarkTransactionRewardFulfilled(key), key);
    std::erase_if(_verifiedUndelivered, [&](const auto& waiting) {
        return waiting.second.productId == productId && GetTransactionKey(waiting.second) == key;
    });
    ClearParkedOffer();
    ScheduleVerifiedPurchaseReplay();
    return true;
}

void IAPManager::GrantPendingOfferProductIfAny() {
    std::string productId = OfferIapContext::PendingGrantProductId();
    if (productId.empty()) productId = OfferIapContext::ReadPendingClaimProductIdFromPlayerPrefs();
    if (!OfferIapIds::IsManagedOfferProduct(productId)) return ClearParkedOffer();
    if (IsTransactionRewardFulfilled(PendingOfferRewardKey(productId))) {
        ClearParkedOffer();
        return Dravik::SendPendingPurchases(*this);
    }
    if (CanGrantVerifiedOfferClaim(productId) && !CompletePendingOfferReward(productId))
        LogWarning("[IAPManager] Pending offer grant failed for {0}. Purchase remains pending.", productId);
}

void IAPManager::TryApplyPendingOfferClaimFromPlayerPrefsOnAppLaunch() {
    const std::string productId = OfferIapContext::ReadPendingClaimProductIdFromPlayerPrefs();
    if (!IsInitialized() || productId.empty()) return;
    if (productId == OfferIapContext::PendingGrantProductId()) return;  // its popup is there to claim it
    if (!OfferIapIds::IsManagedOfferProduct(productId)) return OfferIapContext::ClearPendingClaimPlayerPrefs();
    if (OfferPopupStateStore::IsPurchasedThisCampaign(productId) ||
        IsTransactionRewardFulfilled(PendingOfferRewardKey(productId)))
        return ClearParkedOffer();
    if (CanGrantVerifiedOfferClaim(productId) && !CompletePendingOfferReward(productId))
        LogWarning("[IAPManager] Silent pending-offer claim failed for {0}. Will retry on next launch.", productId);
}
