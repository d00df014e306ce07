// A player's race in one cycle of the server's streak tournament, and what the operations on it answer.
#pragma once
#include "backend/core/Records.h"
#include <memory>

namespace Nakama::StreakTournament {

enum class StreakTournamentError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class StreakTournamentRaceStatus { Running, Finished };
enum class StreakTournamentSyncStatus { Ok, StaleCycle, BlockedUnclaimed, OnlineRequired };
enum class StreakTournamentSyncAllStatus { Unknown, AllSucceeded, BindingsDropped, PartialFailure };
enum class StreakTournamentAddProgressStatus { Ok, NoActiveRace, InvalidDelta, RaceFinished };
enum class StreakTournamentRecordProgressItemStatus {
    Ok,
    NoActiveRace,
    UnknownItem,
    InvalidQuantity,
    RaceFinished,
    MisconfiguredItem
};
enum class StreakTournamentStreakWinStatus { Ok, NoActiveRace, MaxMultiplierReached, RaceFinished };
enum class StreakTournamentStreakLossStatus { Ok, NoActiveRace, RaceFinished };
enum class StreakTournamentClaimMilestoneStatus { Ok, NotReachable, AlreadyClaimed, OutOfOrder, NoActiveRace };
enum class StreakTournamentClaimLeaderboardRewardStatus { Ok, NotFinished, AlreadyClaimed, OnlineRequired };
enum class StreakTournamentGetCurrentCycleStatus { Ok, OnlineRequired, CycleChanged, CycleIgnored };

using CycleTiming = TimingData;                 // counts from the container's sync anchor

struct StreakTournamentInfo {
    std::optional<CycleTiming> timing;
    int cycleId = 0;
    std::map<std::string, std::string> tags;
};

struct StreakTournamentMilestone {
    int milestoneNum = 0;                       // claims go by it, not by the place in the list
    int requiredProgress = 0;
    std::map<std::string, int> rewards;
    std::map<std::string, std::string> tags;
};

struct StreakTournamentProgressItem {
    std::string itemId;
    int earnedScore = 0;                        // for each one, before the multiplier
};

struct StreakTournamentLeaderboardRankReward {
    int rank = 0;
    std::map<std::string, int> rewards;
};

// The lists are the server's alone, in its order.
struct StreakTournamentRaceData {
    int GetMultiplierValue() const;             // of the present step; 1 without multipliers
    const StreakTournamentMilestone* FindMilestone(int milestoneNum) const;  // or none
    void RaiseTo(const StreakTournamentRaceData& other);  // progress, step and claims, of the same cycle

    int cycleId = 0, progress = 0, currentMultiplierStep = 0;
    std::vector<StreakTournamentMilestone> milestones;
    int lastClaimedMilestoneNum = 0;
    std::vector<PlayerData> leaderboard;
    std::map<std::string, StreakTournamentProgressItem> progressItems;
    std::vector<int> streakMultipliers;
    std::vector<StreakTournamentLeaderboardRankReward> leaderboardRewards;
    bool isStreakBroken = false;  // since it was loaded, so that no older step comes back; not stored
};

struct StreakTournamentData {
    std::optional<CycleTiming> Timing() const { return currentCycleInfo ? currentCycleInfo->timing : std::nullopt; }
    bool IsFinished() const { return status == StreakTournamentRaceStatus::Finished; }
    bool IsSameRaceAs(const StreakTournamentData& other) const {
        return race && other.race && race->cycleId == other.race->cycleId;
    }

    std::optional<StreakTournamentInfo> currentCycleInfo;
    StreakTournamentRaceStatus status = StreakTournamentRaceStatus::Running;
    std::optional<StreakTournamentRaceData> race;  // none until the first sync of a cycle
    int cycleParticipationCount = 0;
};
using StreakTournamentDataPtr = std::shared_ptr<StreakTournamentData>;  // handler, cache and results share one

struct StreakTournamentConfig {
    int cycleDurationSecs = 0;
};

struct StreakTournamentSyncInput {
    std::string containerId;
    int cycleId = 0, progress = 0, currentMultiplierStep = 0, lastClaimedMilestoneNum = 0;
};

// ---- Results; their data may be none

struct StreakTournamentAddProgressResult {
    StreakTournamentAddProgressStatus status = {};
    StreakTournamentDataPtr data;
    int appliedDelta = 0;                       // after the multiplier
};
struct StreakTournamentRecordProgressItemResult {
    StreakTournamentRecordProgressItemStatus status = {};
    StreakTournamentDataPtr data;
    int earnedScore = 0;                        // after the multiplier
};
struct StreakTournamentStreakWinResult {
    StreakTournamentStreakWinStatus status = {};
    StreakTournamentDataPtr data;
    int newMultiplierStep = 0, multiplierValue = 0;
};
struct StreakTournamentStreakLossResult {
    StreakTournamentStreakLossStatus status = {};
    StreakTournamentDataPtr data;
    int resetMultiplierStep = 0, multiplierValue = 0;
};
struct StreakTournamentClaimMilestoneResult {
    StreakTournamentClaimMilestoneStatus status = {};
    StreakTournamentDataPtr data;
    std::optional<StreakTournamentMilestone> milestone;
    std::map<std::string, int> rewards;         // for the caller to grant
};
struct StreakTournamentClaimLeaderboardRewardResult {
    StreakTournamentClaimLeaderboardRewardStatus status = {};
    StreakTournamentDataPtr data;
};
struct StreakTournamentGetCurrentCycleResult {
    StreakTournamentGetCurrentCycleStatus status = {};
    std::optional<StreakTournamentInfo> info;
    StreakTournamentDataPtr data;
};
struct StreakTournamentClientSyncResult {
    StreakTournamentSyncStatus status = {};
    StreakTournamentDataPtr data;
};

struct StreakTournamentSyncResult {
    using Status = StreakTournamentSyncStatus;
    static StreakTournamentSyncResult FromServer(Status status, StreakTournamentDataPtr data) { return {status, data}; }
    static StreakTournamentSyncResult FromCachedData(StreakTournamentDataPtr data) { return {Status::Ok, data, true}; }
    static StreakTournamentSyncResult FromOnlineRequired(StreakTournamentDataPtr data) {
        return {Status::OnlineRequired, data};
    }
    bool ReachedServer() const { return !fromCache && status != Status::OnlineRequired; }

    Status status = {};
    StreakTournamentDataPtr data;
    bool fromCache = false;
};

struct BotPortraitAssigner {
    // A portrait for each player without an avatar, by id; the same in whatever order the players come.
    static std::map<std::string, std::string> Assign(
        const std::vector<PlayerData>& players, std::vector<std::string> portraits);
};

}
