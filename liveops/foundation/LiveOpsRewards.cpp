/*
 * Moves a reward from Pending through Delivering to Delivered, and keeps its receipt as JSON in
 * the preferences. LiveOpsRewardDelivery holds the rules for a record of whatever kind and leaves
 * writing to a callback, while LiveOpsRewardReceiptStore supplies that callback for its own
 * receipts. Control runs from Prepare over Confirm to TryGrant, which persists once before the
 * grant and once after it. The token written at the start must still be there at the end.
 */
#include "liveops/foundation/LiveOpsRewards.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"

RECORD_TABLE(Zubrik::LiveOpsRewards::LiveOpsRewardReceiptData, FIELD(scope), FIELD(reward), FIELD(entitlementConfirmed),
    FIELD(delivery), FIELD(deliveryToken));

namespace Zubrik::LiveOpsRewards {

using enum LiveOpsRewardDeliveryState;

static const std::string Prefix = "LiveOpsRewardReceipt.v1.";

// ---- delivery

bool LiveOpsRewardDelivery::CanBegin(const ILiveOpsRewardDeliveryRecord* record) {
    // A pending record that still carries a token is refused as well; state and token have to
    // agree that nobody owns it.
    return record && record->DeliveryState() == Pending && record->DeliveryToken().empty();
}

bool LiveOpsRewardDelivery::TryBegin(
    ILiveOpsRewardDeliveryRecord* record, const std::string& token, bool entitlementConfirmed) {
    // Refusal leaves the record untouched. CanBegin also covers a null record.
    if (!entitlementConfirmed || token.empty() || !CanBegin(record)) return false;
    record->SetDeliveryToken(token);
    record->SetDeliveryState(Delivering);
    return true;
}

void LiveOpsRewardDelivery::Complete(ILiveOpsRewardDeliveryRecord* record, const std::string& token) {
    // The empty token is refused explicitly, since it would otherwise equal that of a record
    // without an owner.
    if (!record || record->DeliveryState() != Delivering || token.empty() || record->DeliveryToken() != token)
        throw InvalidOperationException("Reward delivery ownership changed; automatic completion blocked.");
    record->SetDeliveryState(Delivered);
}

bool LiveOpsRewardDelivery::TryGrant(ILiveOpsRewardDeliveryRecord* record, bool entitlementConfirmed,
    const Callback<void()>& persist, const Callback<void()>& grant) {
    if (!persist) throw ArgumentNullException("persist");
    if (!grant) throw ArgumentNullException("grant");
    // A GUID of 36 characters loses its four dashes, which leaves 32.
    const std::string token = Replace(Crypto::NewGuid(), "-", "");
    if (!TryBegin(record, token, entitlementConfirmed)) return false;
    // What the reward saves and the record become durable together: a kill in between would otherwise leave
    // a delivery under way that nobody may take up again.
    SavesTogether together;
    try {
        // Delivering is written before the grant. If that can't be done, the grant isn't reached.
        persist();
    } catch (...) {                               // nothing was granted, so it may begin again
        record->SetDeliveryState(Pending);
        record->SetDeliveryToken("");
        throw;
    }
    // Deliberately outside the try: when this throws, part of the reward may have been given, so
    // the record stays Delivering and CanBegin refuses it from then on.
    grant();
    // Checks state and token again, because the grant is foreign code and could have changed the
    // record.
    Complete(record, token);
    persist();
    together.Commit();
    return true;
}

// ---- receipts

void LiveOpsRewardReceiptStore::ValidateScope(const std::string& scope) {
    if (scope.empty() || LengthInUtf16(scope) > 320 || Contains(scope, " "))
        throw ArgumentException("A stable account, feature and instance reward scope is required.", "scope");
}

// None means that nothing was stored under this scope. A stored text that gives no receipt, or
// that of another scope, throws instead, so Prepare can't take it for a fresh start and overwrite
// it.
std::optional<LiveOpsRewardReceipt> LiveOpsRewardReceiptStore::Load(const std::string& scope) {
    ValidateScope(scope);
    if (!Preferences::HasKey(Prefix + scope)) return std::nullopt;
    auto data = FromJson<LiveOpsRewardReceiptData>(Preferences::GetText(Prefix + scope));
    if (!data || data->scope != scope) throw InvalidOperationException("LiveOps reward receipt scope mismatch.");
    LiveOpsRewardReceipt receipt;
    static_cast<LiveOpsRewardReceiptData&>(receipt) = std::move(*data);
    return receipt;
}

LiveOpsRewardReceipt LiveOpsRewardReceiptStore::Prepare(const std::string& scope, const std::string& reward) {
    ValidateScope(scope);
    if (reward.empty()) throw ArgumentException("Reward snapshot is required.", "reward");
    // Calling again with the same reward gives back the stored receipt with its progress, so a
    // delivered one stays delivered. A different reward text throws, and the stored one stays.
    if (auto stored = Load(scope)) {
        if (stored->reward != reward)
            throw InvalidOperationException("LiveOps reward changed after claim preparation; manual review required.");
        return *stored;
    }
    LiveOpsRewardReceipt receipt;
    receipt.scope = scope;
    receipt.reward = reward;
    Save(receipt);
    return receipt;
}

void LiveOpsRewardReceiptStore::Confirm(LiveOpsRewardReceipt& receipt) {
    receipt.entitlementConfirmed = true;
    Save(receipt);
}

void LiveOpsRewardReceiptStore::Save(const LiveOpsRewardReceipt& receipt) {
    ValidateScope(receipt.scope);
    Preferences::SetText(Prefix + receipt.scope, ToJson<LiveOpsRewardReceiptData>(receipt));
    Preferences::Save();
}

bool LiveOpsRewardReceiptStore::TryGrant(LiveOpsRewardReceipt& receipt, const Callback<void()>& grant) {
    // The callback holds the receipt by reference, so the same lambda writes Delivering the first
    // time and Delivered the second.
    return LiveOpsRewardDelivery::TryGrant(&receipt, receipt.entitlementConfirmed, [&] { Save(receipt); }, grant);
}

}
