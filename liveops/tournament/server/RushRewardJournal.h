// What the server's tournament owes one account, reward by reward. Whatever doesn't fit is an
// InvalidOperationException, and nothing is repaired or dropped.
#pragma once
#include "backend/storage/StorageObject.h"
#include "liveops/foundation/LiveOpsRewards.h"
#include "liveops/foundation/ui/EventReward.h"
#include <map>
#include <set>

namespace GlimraRush {

using RushRewardDeliveryState = Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
using RewardsByName = std::map<std::string, int>;

// The server's name of each kind of reward.
struct RewardName {
    const char* name;
    int EventReward::* amount;
};
constexpr RewardName RewardNames[] = {{"coin", &EventReward::coins}, {"extra_slot", &EventReward::booster1},
    {"move_blocked_bucket", &EventReward::booster2}, {"fill_bucket", &EventReward::booster3},
    {"endless_lives_minutes", &EventReward::lifeMinutes}};
const RewardName* FindRewardName(const std::string& name);  // or none
bool HasNegativeAmount(const EventReward& reward);

// The reward of one milestone, or of one final rank, and how far it has come.
struct RushPendingReward final : Zubrik::LiveOpsRewards::ILiveOpsRewardDeliveryRecord {
    static constexpr const char *MilestoneKind = "milestone", *LeaderboardKind = "leaderboard";

    static RushPendingReward Create(
        const std::string& containerId, int cycleId, int milestoneId, const RewardsByName& rewards);
    static RushPendingReward AnySettled();  // stands for each that made room in the journal
    static void Validate(const RushPendingReward& record);
    static std::string MilestoneIdOf(const std::string& containerId, int cycleId, int milestoneId);
    static std::string LeaderboardIdOf(const std::string& containerId, int cycleId);

    std::string Id() const;
    bool IsLeaderboard() const { return kind == LeaderboardKind; }
    bool IsPending() const { return delivery == RushRewardDeliveryState::Pending; }
    bool IsDelivered() const { return delivery == RushRewardDeliveryState::Delivered; }
    bool SameReward(const RushPendingReward& other) const;  // however far each has come

    // A final rank comes from the server's own word, so it may be paid before the server has heard the claim.
    bool IsOwedLocally() const { return sdkClaimed || IsLeaderboard(); }
    bool CanBeginDelivery() const { return sdkClaimed && IsPending() && deliveryToken.empty(); }
    bool CanBeginLocalDelivery() const { return IsOwedLocally() && IsPending() && deliveryToken.empty(); }
    bool TryBeginDelivery(const std::string& token);
    bool TryBeginLocalDelivery(const std::string& token);
    void CompleteDelivery(const std::string& token);

    RushRewardDeliveryState DeliveryState() const override { return delivery; }
    void SetDeliveryState(RushRewardDeliveryState state) override { delivery = state; }
    const std::string& DeliveryToken() const override { return deliveryToken; }
    void SetDeliveryToken(const std::string& token) override { deliveryToken = token; }

    std::string containerId;  // a GUID
    int cycleId = 0, milestoneId = 0;
    std::string kind = MilestoneKind;
    int leaderboardRank = 0;
    EventReward amounts;
    bool sdkClaimed = false;  // the service has accepted the claim
    bool serverClaimNeedsReview = false;  // it was paid, and then the server called the race unfinished
    RushRewardDeliveryState delivery = RushRewardDeliveryState::Pending;
    std::string deliveryToken;  // of the attempt that owns it
};
using RushRewards = std::vector<RushPendingReward>;

// Rewards that made room in the journal: paid, and claimed on the server. Another phone's copy that still has one as
// unpaid is wrong. An entry takes a few bytes, so none is ever dropped.
struct RushSettledRewards {
    bool Has(const std::string& id) const;
    void Add(const std::string& id);
    void Add(const RushSettledRewards& others);
    bool operator==(const RushSettledRewards&) const = default;

    std::map<std::string, std::set<std::string>> byCycle;  // the last parts of the ids by what comes before
};

// The journal as it is stored, in the synced storage and in the preferences.
struct GlimraRushRewardStorage : Nakama::StorageObject {
    std::string ToLocalText() const;  // with the states of delivery as numbers
    static GlimraRushRewardStorage FromLocalText(const std::string& text);

    int schemaVersion = 1;
    std::optional<std::string> environment, userId;
    std::optional<RushRewards> rewards = RushRewards();  // none in a damaged copy
    RushSettledRewards settled;
};

struct RushRewardJournal {
    static constexpr size_t MaxRecords = 1000, RecordsAfterMakingRoom = 500;

    // Sorted by id. No record is lost or goes back; one that two attempts own needs a review. Leaves out what either
    // copy has settled; beyond the most records the oldest that can be settled go there, too.
    static RushRewards Merge(
        const std::optional<RushRewards>& first, const std::optional<RushRewards>& second, RushSettledRewards& settled);
    static void ValidateScope(
        const GlimraRushRewardStorage& journal, const std::string& environment, const std::string& userId);
    static const RushPendingReward* FindLeaderboardForClaim(
        const RushRewards& rewards, const std::string& containerId, bool includeDeliveredServerPending);
};

}
