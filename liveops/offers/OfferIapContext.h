#pragma once
#include "engine/fwd.h"
#include <string>

// Where the one purchase of a managed offer stands: sent to the store, or paid and waiting for the player's claim.
// For the run; only the claim survives a restart. No product is an empty text.
class OfferIapContext {
public:
    static constexpr const char* PendingClaimProductIdPlayerPrefsKey = "OfferIap_PendingClaimProductId_v1";

    static const std::string& LastAttemptedOfferProductId();
    static void BeginAttempt(const std::string& productId);
    static void ClearAttempt() { BeginAttempt(""); }
    static bool HasPendingOfferAttempt();

    static const std::string& PendingGrantProductId();
    static void SetPendingGrant(const std::string& productId);
    static void ClearPendingGrant() { SetPendingGrant(""); }
    static bool HasPendingGrant();

    static void PersistPendingClaimToPlayerPrefs(const std::string& productId);  // of managed products only
    static std::string ReadPendingClaimProductIdFromPlayerPrefs();
    static void ClearPendingClaimPlayerPrefs();
    static bool HasPendingClaimInPlayerPrefs() { return !ReadPendingClaimProductIdFromPlayerPrefs().empty(); }
    static bool HasUnclaimedPendingOffer() { return HasPendingGrant() || HasPendingClaimInPlayerPrefs(); }

    // The button that opened the offer's popup; the rewards fly from there.
    static RectTransform* OpenSourceRect();
    static void SetOpenSourceRect(RectTransform* rect);
    static void ClearOpenSourceRect() { SetOpenSourceRect(nullptr); }
};
