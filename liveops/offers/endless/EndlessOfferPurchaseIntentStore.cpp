/*
 * Keeps the one open purchase of the endless offer in the preferences, so that a restart still
 * knows of it. TrySave writes it before the purchase starts, the store's answers set its flags,
 * TryBindTransaction ties it to a payment, and Remove ends it. An unpaid intent whose window is
 * over moves to a list for its product, which makes room for a new one. Payments that match
 * nothing are remembered by a hashed key and can't be bound later.
 */
#include "liveops/offers/endless/EndlessOfferPurchaseIntentStore.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/ParseOrNone.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/offers/OfferIapIds.h"

RECORD_TABLE(Zubrik::LiveOpsRewards::EndlessOfferPurchaseIntent, FIELD(eventId), FIELD(stepIndex), FIELD(productId),
    FIELD(rewardSnapshot), FIELD(startUnix), FIELD(endUnix), FIELD(transactionKey), FIELD(retryAllowed),
    FIELD(isPutOff));

namespace Zubrik::LiveOpsRewards {

using Store = EndlessOfferPurchaseIntentStore;
using Intent = EndlessOfferPurchaseIntent;

// The transaction key isn't checked, since it is empty until a payment has been bound.
static bool IsValid(const Intent& intent) {
    return !intent.eventId.empty() && intent.stepIndex >= 0 && OfferIapIds::IsEndlessProduct(intent.productId) &&
           !intent.rewardSnapshot.empty() && intent.startUnix >= 0 && intent.startUnix < intent.endUnix;
}

// Leaves out transactionKey, retryAllowed and isPutOff, which change during the life of one and
// the same purchase.
static bool HasSamePurchase(const Intent& a, const Intent& b) {
    return a.eventId == b.eventId && a.stepIndex == b.stepIndex && a.productId == b.productId &&
           a.rewardSnapshot == b.rewardSnapshot && a.startUnix == b.startUnix && a.endUnix == b.endUnix;
}

// Asks only for the key, so a record that can't be read still counts as pending and blocks a new
// purchase.
bool Store::HasPending() { return Preferences::HasKey(SaveKey); }

bool Store::TryLoad(Intent& intent) {
    if (!HasPending()) return false;
    try {
        const auto stored = FromJson<Intent>(Preferences::GetText(SaveKey));
        // Thrown so that an incomplete record takes the same way out as one that fails with an
        // exception: logged, left in place, and the caller's intent untouched.
        if (!stored || !IsValid(*stored)) throw InvalidOperationException("The intent is incomplete.");
        intent = *stored;
        return true;
    } catch (const std::exception& error) {
        LogWarning(
            "[EndlessOfferPurchaseIntentStore] Intent preserved for manual review: {0}", ReadableName(typeid(error)));
        return false;
    }
}

// Only sets the value; saving is up to the caller, who also decides how a failure is handled.
static void Write(const Intent& intent) { Preferences::SetText(Store::SaveKey, ToJson(intent)); }

// No purchase may begin that a restart wouldn't know of: where the disk refuses, all stays as it was.
static bool TryWriteToDisk(const Intent& intent) {
    const std::string before = Preferences::GetText(Store::SaveKey);
    Write(intent);
    try {
        Preferences::Save();
        return true;
    } catch (const Exception& error) {
        LogError("[EndlessOfferPurchaseIntentStore] {0}", error.Message());
        // Without an earlier record the key has to go altogether, because HasPending would take
        // even an empty text for an open purchase.
        if (before.empty()) Preferences::DeleteKey(Store::SaveKey);
        else Preferences::SetText(Store::SaveKey, before);
        return false;
    }
}

// The order matters: nothing is written unless the intent is valid and no other one is open, so a
// pending purchase is never overwritten here.
bool Store::TrySave(const Intent& intent) { return IsValid(intent) && !HasPending() && TryWriteToDisk(intent); }

bool Store::TryBeginSameIntentRetry(const Intent& expected) {
    Intent intent;
    if (!TryLoad(intent) || !intent.retryAllowed || !intent.transactionKey.empty() ||
        !HasSamePurchase(intent, expected))
        return false;
    // Uses up the permission before the retry begins. Another retry needs a new answer from the
    // store through AllowSameIntentRetry.
    intent.retryAllowed = false;
    return TryWriteToDisk(intent);
}

static void NoteAnswer(const std::string& productId, bool isPutOff) {
    Intent intent;
    // Once a transaction is bound, a late answer no longer changes the flags; nor does one for
    // another product.
    if (!Store::TryLoad(intent) || !intent.transactionKey.empty() || intent.productId != productId) return;
    intent.retryAllowed = !isPutOff;
    intent.isPutOff = isPutOff;
    Write(intent);
    SaveOrLog();
}

void Store::AllowSameIntentRetry(const std::string& productId) { NoteAnswer(productId, false); }
void Store::NotePutOff(const std::string& productId) { NoteAnswer(productId, true); }

// Binding the same transaction again succeeds, so a repeated delivery does no harm; a different
// one is refused. The caller's intent is filled only after the save.
bool Store::TryBindTransaction(const std::string& productId, const std::string& transactionKey, Intent& intent) {
    Intent stored;
    if (transactionKey.empty() || IsQuarantined(productId, transactionKey) || !TryLoad(stored) ||
        stored.productId != productId)
        return false;
    if (!stored.transactionKey.empty() && stored.transactionKey != transactionKey) return false;
    stored.transactionKey = transactionKey;
    stored.isPutOff = false;
    Write(stored);
    // Not caught here: if saving throws, the caller gets the exception instead of a success.
    Preferences::Save();
    intent = stored;
    return true;
}

void Store::ForgetPayment(const std::string& transactionKey) {
    Intent intent;
    if (!TryLoad(intent) || intent.transactionKey != transactionKey) return;
    // Only the tie to the payment is cut. The intent stays pending and can be bound to another
    // transaction.
    intent.transactionKey.clear();
    Write(intent);
}

bool Store::Remove(const std::string& transactionKey) {
    // A key that doesn't match the bound one removes nothing, so one payment can't finish the
    // purchase of another.
    if (Intent intent; !TryLoad(intent) || intent.transactionKey != transactionKey) return false;
    Preferences::DeleteKey(SaveKey);
    Preferences::Save();
    return true;
}

// ---- lapsed intents

static std::string LapsedKey(const std::string& productId) { return "EndlessOfferLapsedIntent.v1." + productId; }

// Earlier games kept only the last one.
std::vector<Intent> Store::Lapsed(const std::string& productId) {
    const std::string text = Preferences::GetText(LapsedKey(productId));
    // The older form is a single object, so a text beginning with a brace is wrapped into a list
    // of one. Text that can't be parsed gives an empty list.
    auto lapsed = ParseOrNone<std::vector<Intent>>(text.starts_with('{') ? "[" + text + "]" : text)
                      .value_or(std::vector<Intent>());
    std::erase_if(lapsed, [](const Intent& intent) { return !IsValid(intent); });
    return lapsed;
}

static void WriteLapsed(const std::string& productId, const std::vector<Intent>& lapsed) {
    if (lapsed.empty()) Preferences::DeleteKey(LapsedKey(productId));
    else Preferences::SetText(LapsedKey(productId), ToJson(lapsed));
}

void Store::SetAsideIfLapsed(int64_t nowUnix) {
    Intent intent;
    // A bound intent has been paid and must not lapse. The end itself already counts as over.
    if (!TryLoad(intent) || !intent.transactionKey.empty() || nowUnix < intent.endUnix) return;
    // Without any answer from the store the purchase may still be under way, so it stays pending.
    if (!intent.retryAllowed && !intent.isPutOff) return;
    constexpr size_t most = 8;                  // a month of windows
    std::vector<Intent> lapsed = Lapsed(intent.productId);
    // At eight entries the oldest, at the front, makes way for the new one.
    if (lapsed.size() >= most) lapsed.erase(lapsed.begin());
    lapsed.push_back(intent);
    // The intent leaves its place and joins the list before the one save below, so both changes
    // are saved together.
    Preferences::DeleteKey(SaveKey);
    WriteLapsed(intent.productId, lapsed);
    SaveOrLog();
}

void Store::SetAsideIfDamaged() {
    // Goes on only if a record exists and can't be loaded. Its raw text is copied aside before the
    // key is freed for new purchases.
    if (Intent intent; !HasPending() || TryLoad(intent)) return;
    Preferences::SetText(std::string(SaveKey) + ".damaged", Preferences::GetText(SaveKey));
    Preferences::DeleteKey(SaveKey);
    SaveOrLog();
}

void Store::RemoveLapsed(const Intent& intent) {
    std::vector<Intent> lapsed = Lapsed(intent.productId);
    // Compares the purchase and not the flags, so an entry is found even if its retry state
    // differs.
    std::erase_if(lapsed, [&](const Intent& each) { return HasSamePurchase(each, intent); });
    WriteLapsed(intent.productId, lapsed);
    Preferences::Save();
}

// ---- quarantine

static std::string GetQuarantineKey(const std::string& productId, const std::string& transactionKey) {
    // The line break keeps the two parts apart: without it, "ab" with "c" and "a" with "bc" would
    // give the same hash.
    return Store::QuarantinePrefix + Crypto::Hex(Crypto::Sha256(productId + "\n" + transactionKey));
}

bool Store::IsQuarantined(const std::string& productId, const std::string& transactionKey) {
    return Preferences::GetInt(GetQuarantineKey(productId, transactionKey)) == 1;
}

// True only the first time for a transaction, so the caller can tell a new case from a repeated
// one.
bool Store::QuarantineUnmatchedTransaction(const std::string& productId, const std::string& transactionKey) {
    if (!OfferIapIds::IsEndlessProduct(productId) || transactionKey.empty() || IsQuarantined(productId, transactionKey))
        return false;
    Preferences::SetInt(GetQuarantineKey(productId, transactionKey), 1);
    Preferences::Save();
    return true;
}

}
