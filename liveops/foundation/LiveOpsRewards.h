// Rewards that must reach the player exactly once, whenever the game is killed.
//
//     auto receipt = LiveOpsRewardReceiptStore::Prepare(scope, "3000");       // what is owed, fixed for good
//     LiveOpsRewardReceiptStore::Confirm(receipt);                            // it is owed
//     LiveOpsRewardReceiptStore::TryGrant(receipt, [] { … add the coins … });
//
// At the next start a confirmed receipt that is still pending is granted in the same way. One that was left
// in the middle of the grant never is: nobody knows whether the player got it, so a person must look.
#pragma once
#include "engine/base/Callback.h"
#include <cstdint>
#include <optional>
#include <string>

namespace Zubrik::LiveOpsRewards {

enum class LiveOpsRewardDeliveryState : int32_t { Pending, Delivering, Delivered, NeedsReview };

// Any record that carries the state of a delivery and the token of the one that owns it; empty: nobody.
class ILiveOpsRewardDeliveryRecord {
public:
    virtual LiveOpsRewardDeliveryState DeliveryState() const = 0;
    virtual void SetDeliveryState(LiveOpsRewardDeliveryState state) = 0;
    virtual const std::string& DeliveryToken() const = 0;
    virtual void SetDeliveryToken(const std::string& token) = 0;

protected:
    ~ILiveOpsRewardDeliveryRecord() = default;
};

class LiveOpsRewardDelivery {
public:
    static bool CanBegin(const ILiveOpsRewardDeliveryRecord* record);
    static bool TryBegin(ILiveOpsRewardDeliveryRecord* record, const std::string& token, bool entitlementConfirmed);
    // Throws when another delivery owns it.
    static void Complete(ILiveOpsRewardDeliveryRecord* record, const std::string& token);

    // Writes down that it begins, grants, writes down that it is done; what all three save becomes durable at
    // once. False: it wasn't due. Errors of both callbacks go on to the caller; after one of the grant the record
    // counts as begun for ever.
    static bool TryGrant(ILiveOpsRewardDeliveryRecord* record, bool entitlementConfirmed,
        const Callback<void()>& persist, const Callback<void()>& grant);
};

// What one reward scope owes, as stored.
struct LiveOpsRewardReceiptData {
    std::string scope;
    std::string reward;
    bool entitlementConfirmed = false;
    LiveOpsRewardDeliveryState delivery = LiveOpsRewardDeliveryState::Pending;
    std::string deliveryToken;
};
struct LiveOpsRewardReceipt final : LiveOpsRewardReceiptData, ILiveOpsRewardDeliveryRecord {
    LiveOpsRewardDeliveryState DeliveryState() const override { return delivery; }
    void SetDeliveryState(LiveOpsRewardDeliveryState state) override { delivery = state; }
    const std::string& DeliveryToken() const override { return deliveryToken; }
    void SetDeliveryToken(const std::string& token) override { deliveryToken = token; }
};

// One receipt for each scope, in the preferences for good. A scope is a text that names account, feature and
// instance, without blanks. Whatever doesn't fit throws, and what is stored stays as it is.
class LiveOpsRewardReceiptStore {
public:
    static std::optional<LiveOpsRewardReceipt> Load(const std::string& scope);
    static LiveOpsRewardReceipt Prepare(const std::string& scope, const std::string& reward);
    static void Confirm(LiveOpsRewardReceipt& receipt);
    static void Save(const LiveOpsRewardReceipt& receipt);
    static bool TryGrant(LiveOpsRewardReceipt& receipt, const Callback<void()>& grant);
    static void ValidateScope(const std::string& scope);
};

}
