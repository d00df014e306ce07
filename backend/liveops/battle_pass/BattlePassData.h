// The battle pass of one container, and what its operations answer.
#pragma once
#include "backend/core/Records.h"
#include "sdk/util/Result.h"
#include <map>

namespace Nakama::BattlePass {

enum class BattlePassError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class BattlePassMilestoneStatus { Unclaimed, Claimed };
enum class BattlePassClaimInfiniteStatus {
    Ok,
    NotSynced,
    InstanceFinished,
    NotEligible,
    TrackLocked,
    InsufficientBalance,
    MaxClaimsReached
};
enum class BattlePassSyncAllStatus { AllSucceeded, BindingsDropped, PartialFailure };

template <class T> using Outcome = Result<T, BattlePassError>;
using Amounts = std::map<std::string, int>;     // "tokens": 10
using Tags = std::map<std::string, std::string>;

struct BattlePassMilestoneData {
    BattlePassMilestoneStatus status = BattlePassMilestoneStatus::Unclaimed;
    Tags tags;
    Amounts requirements, rewards;
    bool IsClaimed() const { return status == BattlePassMilestoneStatus::Claimed; }
};

struct BattlePassTrackData {
    bool locked = false;
    std::map<int, BattlePassMilestoneData> milestones;  // by the server's numbers, which may have gaps
};

// The reward that can be claimed again and again.
struct BattlePassInfiniteRewardConfig {
    bool enabled = false;
    Amounts requirements, rewards;
    int maxClaims = 0;                          // below 1: no limit
};

struct BattlePassData {
    Amounts balance;
    std::map<std::string, BattlePassTrackData> tracks;
    int infiniteClaimCount = 0;
    Tags tags;
    std::optional<BattlePassInfiniteRewardConfig> infiniteReward;

    const BattlePassTrackData* FindTrack(const std::string& trackId) const;  // or none, as the next
    const BattlePassMilestoneData* FindMilestone(const std::string& trackId, int milestoneNum) const;
};
using BattlePassDataPtr = std::shared_ptr<const BattlePassData>;  // claims change it in place, an answer replaces it
using BattlePassSnapshot = std::shared_ptr<BattlePassData>;

struct BattlePassConfig {
    std::optional<TimingData> timing;
};
using BattlePassConfigs = std::map<std::string, BattlePassConfig>;  // by instance id

struct BattlePassClaimedMilestoneRef {
    std::string trackId;
    int milestoneNum = 0;
};

// A track that was paid for and can't be opened any more: the game owes the player something else.
struct BattlePassDiscardedUnlock {
    std::string containerId, trackId, instanceId;
    std::string ToString() const;
    bool operator==(const BattlePassDiscardedUnlock&) const = default;
};

struct BattlePassClaimResult {
    bool success = false;
    Amounts claimedRewards;
    BattlePassDataPtr data;
};
struct BattlePassClaimAllPendingResult {
    bool success = false;
    Amounts claimedRewards;
};
struct BattlePassInfiniteClaimResult {
    bool success = false;
    BattlePassClaimInfiniteStatus status = BattlePassClaimInfiniteStatus::Ok;
    Amounts claimedRewards;
    BattlePassDataPtr data;
};
struct BattlePassUnlockResult {
    bool success = false;
    bool paymentSucceeded = false;              // without success: the unlock is owed, and each sync tries it again
    bool onlineRequired = false;
    BattlePassDataPtr data;
};

struct BattlePassSyncResult {
    BattlePassDataPtr data;
    bool fromCache = false;
    static BattlePassSyncResult FromServer(BattlePassDataPtr data) { return {std::move(data), false}; }
    static BattlePassSyncResult FromCachedData(BattlePassDataPtr data) { return {std::move(data), true}; }
};
struct BattlePassSyncFailure {
    std::string containerId;
    Error<BattlePassError> error;
};
struct BattlePassSyncAllResult {
    using Ids = std::vector<std::string>;
    using Failures = std::vector<BattlePassSyncFailure>;
    static BattlePassSyncAllResult AllSucceeded(Ids synced) {
        return {BattlePassSyncAllStatus::AllSucceeded, std::move(synced), {}};
    }
    static BattlePassSyncAllResult BindingsDropped(Ids synced, Failures failures) {
        return {BattlePassSyncAllStatus::BindingsDropped, std::move(synced), std::move(failures)};
    }
    static BattlePassSyncAllResult PartialFailure(Ids synced, Failures failures) {
        return {BattlePassSyncAllStatus::PartialFailure, std::move(synced), std::move(failures)};
    }
    static BattlePassSyncAllResult PartialFailure(
        Ids synced, const std::string& failedContainerId, const Error<BattlePassError>& failure) {
        return PartialFailure(
            std::move(synced), failedContainerId.empty() ? Failures() : Failures{{failedContainerId, failure}});
    }

    BattlePassSyncAllStatus status = BattlePassSyncAllStatus::AllSucceeded;
    Ids syncedContainerIds;
    Failures failures;
    std::string FailedContainerId() const { return failures.empty() ? "" : failures[0].containerId; }
    Error<BattlePassError> Failure() const { return failures.empty() ? Error<BattlePassError>() : failures[0].error; }
};

struct BattlePassMilestoneEntry {
    std::string trackId;
    int milestoneNum = 0;
    BattlePassMilestoneData milestone;
};

// Questions to the data, which may be none.
struct BattlePassDataInspection {
    // An empty id stands for all tracks.
    static std::vector<BattlePassMilestoneEntry> GetMilestonesByStatus(
        const BattlePassData* data, const std::string& trackId, BattlePassMilestoneStatus status);
    static std::optional<int> GetNextUnclaimedMilestone(const std::string& trackId, const BattlePassData* data);
    static std::optional<int> GetHighestSatisfiedMilestoneByTokens(
        const std::string& trackId, const Amounts& balance, const BattlePassData* data);
    static std::vector<std::string> ListBlockingReasonsForClaim(
        const std::string& trackId, int milestoneNum, const BattlePassData* data);

    // The token gate is the requirement "tokens", in any case, or the only one.
    static int GetTokenRequirementThreshold(const Amounts& requirements);
    static int GetBalanceForRequirementKey(const Amounts& balance, const Amounts& requirements);
};

int AmountOf(const Amounts& amounts, const std::string& key);  // 0 when it has none

}
