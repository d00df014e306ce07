// A player's run in the server's lava quest, and what the operations on it answer.
#pragma once
#include "backend/core/Records.h"
#include <memory>

namespace Nakama::LavaQuest {

enum class LavaQuestError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class LavaQuestRunState { Unspecified, Active, Won, Lost, Claimed };
enum class LavaQuestStartStatus {
    Ok,
    BlockedUnclaimedPrize,
    Cooldown,
    RequiresSync,
    OnlineRequired,
    RunInProgress,
    AlreadyClaimed
};
enum class LavaQuestSyncStatus { Ok, StaleCycle, StaleRunId };
enum class LavaQuestSyncAllStatus { AllSucceeded, BindingsDropped, PartialFailure };
enum class LavaQuestLevelWinStatus { Ok, QuestComplete, NoActiveRun, InvalidProgress, IndeterminateTotal };
enum class LavaQuestLevelLoseStatus { Ok, NoActiveRun, InvalidStep };
enum class LavaQuestResurrectStatus { Ok, NoActiveRun, LimitReached, NoLostRun };
enum class LavaQuestClaimStatus { Ok, NoWonRun, Already };
enum class LavaQuestNextStartTimeGate { None, PostDefeatCooldown, CurrentCycleEnd, Both };

struct LavaQuestRun {
    bool HasWon() const { return state == LavaQuestRunState::Won || state == LavaQuestRunState::Claimed; }
    void SetState(LavaQuestRunState newState);  // with claimed and earnedReward as they follow from it
    void RefreshSurvivors();

    int runId = 0;                              // a newer run has a larger one
    int currentStep = 0;                        // levels won
    int currentSurvivors = 0;                   // at that step; 0 outside the list
    LavaQuestRunState state = LavaQuestRunState::Unspecified;
    bool claimed = false;
    std::map<std::string, int> prize;
    std::vector<int> survivorsPerStep;
    std::map<std::string, int> earnedReward;    // the prize, once it is won
    int resurrectCount = 0;
};
using LavaQuestRunPtr = std::shared_ptr<LavaQuestRun>;

struct LavaQuestResurrectSettings {
    int maxResurrect = 0;                       // in one run
};

struct LavaQuestRunFailuresConfig {
    int maxFailures = 0;                        // with 0, who has lost needn't wait for the cycle's end
    int failureCooldownSeconds = 0;
};

struct LavaQuestInfo {
    std::optional<TimingData> currentCycleTiming;  // counts from the container's sync anchor
    int totalLevels = 0;                        // 0: the server didn't say
    int totalParticipants = 0;
    std::map<std::string, int> prize;
    std::map<std::string, std::string> tags;
    std::optional<LavaQuestResurrectSettings> resurrectSettings;
    std::optional<LavaQuestRunFailuresConfig> failureConfig;
};

struct LavaQuestData {
    LavaQuestRunPtr run;                        // the present or last one of this cycle, or none
    std::optional<TimingData> cooldown;         // after a loss, as the server last told it
    int startedCount = 0;
    std::optional<LavaQuestInfo> info;
};
using LavaQuestDataPtr = std::shared_ptr<LavaQuestData>;  // handler, cache and results share one

struct LavaQuestConfig {
    int cycleDurationSecs = 0;
};

// What a sync pushes.
struct LavaQuestLocalRunSnapshot {
    int runId = 0, currentStep = 0, resurrectCount = 0;
    int64_t updatedAtUnix = 0;                  // of a lost run: the moment of the loss
    LavaQuestRunState runStatus = LavaQuestRunState::Unspecified;
};

// The cooldown estimate, for testers.
struct LavaQuestCooldownDebugInfo {
    std::optional<DateTime> trueLossAtUtc, estimateLostAtUtc;
    std::optional<double> cooldownSeconds;
    std::optional<DateTime> estimateEndUtc;
    std::optional<int64_t> syncUpdatedAtUnix;
    std::optional<double> estimateAnchorDriftSeconds;
    bool isServerAuthoritative = false, shouldConfirmSoon = false;
    std::optional<double> serverCooldownEndDeltaSeconds;
};

// ---- Results; their data may be none

template <class Status> struct LavaQuestResult {
    Status status = {};
    LavaQuestDataPtr data;
};
using LavaQuestStartResult = LavaQuestResult<LavaQuestStartStatus>;
using LavaQuestLevelWinResult = LavaQuestResult<LavaQuestLevelWinStatus>;
using LavaQuestLevelLoseResult = LavaQuestResult<LavaQuestLevelLoseStatus>;
using LavaQuestResurrectResult = LavaQuestResult<LavaQuestResurrectStatus>;
using LavaQuestClientSyncResult = LavaQuestResult<LavaQuestSyncStatus>;

struct LavaQuestClaimResult {
    LavaQuestClaimStatus status = {};
    std::map<std::string, int> rewards;         // for the caller to grant
    LavaQuestDataPtr data;
};

struct LavaQuestSyncResult {
    static LavaQuestSyncResult FromServer(LavaQuestDataPtr data) { return {data, false}; }
    static LavaQuestSyncResult FromCachedData(LavaQuestDataPtr data) { return {data, true}; }
    bool ReachedServer() const { return !fromCache; }

    LavaQuestDataPtr data;
    bool fromCache = false;
};

}
