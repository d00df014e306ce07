/*
 * Keeps the state of an offer purchase in separate notes that don't update each other. Setting a
 * pending grant writes nothing to the preferences, and clearing it leaves a stored claim in place,
 * so both must be cleared before HasUnclaimedPendingOffer turns false.
 */
#include "liveops/offers/OfferIapContext.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/RectTransform.h"
#include "liveops/offers/OfferIapIds.h"

static PerRun<std::string> attempted, pendingGrant;
static PerRun<Ref<RectTransform>> openSource;

const std::string& OfferIapContext::LastAttemptedOfferProductId() { return *attempted; }
void OfferIapContext::BeginAttempt(const std::string& productId) { attempted = productId; }
// Any id can be noted as an attempt, but an endless one doesn't count as pending here.
bool OfferIapContext::HasPendingOfferAttempt() { return OfferIapIds::IsManagedOfferProduct(*attempted); }

const std::string& OfferIapContext::PendingGrantProductId() { return *pendingGrant; }
void OfferIapContext::SetPendingGrant(const std::string& productId) { pendingGrant = productId; }
bool OfferIapContext::HasPendingGrant() { return OfferIapIds::IsManagedOfferProduct(*pendingGrant); }

void OfferIapContext::PersistPendingClaimToPlayerPrefs(const std::string& productId) {
    // Another product leaves a claim stored earlier untouched.
    if (!OfferIapIds::IsManagedOfferProduct(productId)) return;
    Preferences::SetText(PendingClaimProductIdPlayerPrefsKey, productId);
    // Saved at once, so the claim doesn't depend on a later save.
    Preferences::Save();
}

std::string OfferIapContext::ReadPendingClaimProductIdFromPlayerPrefs() {
    return Preferences::GetText(PendingClaimProductIdPlayerPrefsKey);
}

void OfferIapContext::ClearPendingClaimPlayerPrefs() {
    if (!Preferences::HasKey(PendingClaimProductIdPlayerPrefsKey)) return;
    Preferences::DeleteKey(PendingClaimProductIdPlayerPrefsKey);
    Preferences::Save();
}

RectTransform* OfferIapContext::OpenSourceRect() { return openSource; }
void OfferIapContext::SetOpenSourceRect(RectTransform* rect) { openSource = rect; }
