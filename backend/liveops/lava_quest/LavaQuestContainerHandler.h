#pragma once
#include "backend/liveops/lava_quest/LavaQuestFeature.h"

namespace Nakama::LavaQuest {

// The quest of one container. Only the start of a run needs the server: wins, losses, resurrects and the claim apply at
// once and go with the next sync. The service makes a new one for each container at every bind.
class LavaQuestContainerHandler final : public ContainerHandler<LavaQuestFeature> {
public:
    using StartOutcome = Outcome<LavaQuestStartResult>;
    static constexpr TimeSpan CooldownConfirmationTolerance{5 * TimeSpan::TicksPerSecond};
    using ContainerHandler::ContainerHandler;

    bool IsInitialized() const { return CurrentData() != nullptr; }
    bool IsRunActive() const { return RunIn(LavaQuestRunState::Active) != nullptr; }
    bool CanResurrect() const;

    // ---- When the next run may start

    bool IsCooldownElapsed() const { return TimeUntilCooldownElapsed() <= TimeSpan(); }
    TimeSpan TimeUntilCooldownElapsed() const;
    TimeSpan TimeUntilCurrentCycleEnds() const;
    TimeSpan TimeUntilNextStartEligible() const {
        return std::max(TimeUntilCooldownElapsed(), TimeUntilCycleGateOpens());
    }
    LavaQuestNextStartTimeGate DominantNextStartTimeGate() const;
    bool IsNextStartTimeGateElapsed() const { return TimeUntilNextStartEligible() <= TimeSpan(); }
    bool CanStartLocal() const;
    bool ShouldConfirmCooldownSoon() const;  // the device's own estimate is nearly over: sync

    // ---- Rules. A refusal changes nothing; the prize is the caller's to grant.

    LavaQuestLevelWinResult ProgressTo(int targetStepNum);
    LavaQuestLevelWinResult LevelWin();
    LavaQuestLevelLoseResult LevelLose();
    LavaQuestResurrectResult Resurrect();
    LavaQuestClaimResult Claim();

    // ---- The server

    Task<Outcome<LavaQuestSyncResult>> SyncAsync(CancellationToken token = {});
    Task<StartOutcome> StartAsync(CancellationToken token = {});
    Task<ConfigOutcome> GetConfigsAsync(CancellationToken token = {});

    // A subscriber's failure reaches the caller of the operation, whose change stays.
    LiveOpsEvent<const DataPtr&> onDataUpdated;
    LiveOpsEvent<const LavaQuestRun&> onRunStarted, onRunWon, onRunLost, onRunResurrected, onRewardClaimed;

    // ---- For the package itself

    void EnsureInitialized() const;
    void Shutdown();  // the cache entry stays
    void ApplyServerSnapshot(const DataPtr& data, bool updateTrustedTimeCycleAnchor);

    // For testers; the container must be initialized.
    void DebugApplyLocalReset();
    void DebugApplyLocalSetState(LavaQuestRunState state);
    void DebugApplyLocalSetSurvivors(const std::vector<int>& survivorsPerStep);
    void DebugPrepareForceStart();
    void DebugClearCooldown();
    LavaQuestCooldownDebugInfo GetCooldownDebugInfo() const;
    Task<StartOutcome> StartAsyncForceForDebugAsync(CancellationToken token);
    Task<StartOutcome> StartAsyncIgnoringCanStartLocalForDebugAsync(CancellationToken token);

private:
    using Pushed = std::optional<LavaQuestLocalRunSnapshot>;
    static LogCategory& Log() { return LavaQuestLogger::Service(); }

    LavaQuestRunPtr CurrentRun() const;  // or none
    LavaQuestRunPtr RunIn(LavaQuestRunState state) const;  // none in any other
    int EffectiveTotalLevels(const LavaQuestData& data);
    void Persist(const DataPtr& data);
    void DiffRunTransitions(const LavaQuestRun& previous, const LavaQuestRun& run) const;

    LavaQuestAnalyticsEmitState& GetOrCreateEmitState();
    std::string FeatureInstanceId() const;
    void EmitStepReached(const LavaQuestData& data, int totalLevels);
    void EmitStreakBroken(const LavaQuestData& data);
    void EmitStreakResurrected(const LavaQuestData& data);

    TimeSpan TimeUntilCycleGateOpens() const;
    std::optional<LavaQuestRunFailuresConfig> FailureConfig() const;
    std::optional<DateTime> CooldownEnd() const;
    std::optional<DateTime> LossTime() const;
    void SeedCooldown(const char* label);
    void WriteCooldown(double remainingSeconds, bool isServerAuthoritative, bool isNewLoss);
    void ClearCooldownEstimate();
    bool ClearCooldown();  // all of it; whether there was any
    void FollowServerCooldown(const LavaQuestData& data, const LavaQuestRunPtr& prior);
    bool TryAdoptCooldown(const LavaQuestData& data, const LavaQuestRunPtr& prior, bool fromStartRejection);
    bool ShouldAdoptCooldownRemainder(TimeSpan remaining, bool fromStartRejection) const;

    Pushed BuildLocalRunSnapshot() const;
    void ApplyClientSyncResult(const LavaQuestClientSyncResult& answer, const Pushed& pushed, int dropsAtCall);
    bool ShouldDropLocalRunForStalePush(const Pushed& pushed) const;
    void DropLocalRun();
    void ApplyAnswer(const DataPtr& data, bool isFresh, const Pushed& pushed, int dropsAtCall);
    bool IsOvertaken(const LavaQuestRun& told) const;
    void Adopt(const DataPtr& data, bool isFresh, bool followsCooldown);
    std::optional<LavaQuestStartResult> TryCreateClientStartBlockResult(bool allowActiveRunForDebug) const;
    Task<StartOutcome> StartUnlessBlocked(bool allowActiveRunForDebug, CancellationToken token);
    Task<StartOutcome> StartAsyncCoreAsync(CancellationToken token);

    std::optional<int> droppedRunId;  // the last run that the server had ended
    int dropCount = 0;  // by which a call knows that a run ended while it was away
    bool warnedInferredQuestLengthFromCurve = false, warnedUnresolvableQuestLength = false;
    bool cooldownEstimateIsServerAuthoritative = false;
    bool postDefeatCooldownElapsedConfirmed = false;  // by a snapshot
};
using ILavaQuestContainer = LavaQuestContainerHandler;

}
