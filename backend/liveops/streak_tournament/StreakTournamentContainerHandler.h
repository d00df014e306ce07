#pragma once
#include "backend/liveops/streak_tournament/StreakTournamentFeature.h"

namespace Nakama::StreakTournament {

struct StreakTournamentStanding;

// The race of one container. Its rules apply at once, also offline, and a sync settles them with the server, whose
// answer never lowers what was gained within a cycle. The service makes one for each container that it binds.
class StreakTournamentContainerHandler final : public ContainerHandler<StreakTournamentFeature> {
public:
    using Milestones = std::vector<StreakTournamentMilestone>;
    StreakTournamentContainerHandler(std::string containerId, const ContainerParts<StreakTournamentFeature>& parts,
        Cached<StreakTournamentDataCache> cache);

    bool IsInitialized() const;                 // it has a race, or a snapshot of the server
    bool IsRaceRunning() const;                 // until the server says otherwise, whatever the clock says
    bool CanClaimLeaderboard() const;
    TimeSpan TimeUntilCurrentCycleEnds() const;
    Milestones ClaimablePersonalMilestones() const;  // by number

    // ---- Rules. A refusal changes nothing; rewards are the caller's to grant.

    StreakTournamentAddProgressResult AddProgress(int delta);
    StreakTournamentRecordProgressItemResult RecordProgressItem(const std::string& itemId, int quantity);
    StreakTournamentStreakWinResult RecordStreakWin();
    StreakTournamentStreakLossResult RecordStreakLoss();
    StreakTournamentClaimMilestoneResult ClaimPersonalMilestone(int milestoneNum);

    // ---- The server

    Task<Outcome<StreakTournamentSyncResult>> SyncAsync(CancellationToken token = {});
    Task<Outcome<StreakTournamentGetCurrentCycleResult>> GetCurrentCycleAsync(CancellationToken token = {});
    Task<ConfigOutcome> GetConfigAsync(CancellationToken token = {});
    Task<Outcome<StreakTournamentClaimLeaderboardRewardResult>> ClaimLeaderboardRewardAsync(
        int cycleId, CancellationToken token = {});

    template <class... Args> using Notice = LiveOpsEvent<Args...>;
    static constexpr LogSource log = &StreakTournamentLogger::Service;
    Notice<const DataPtr&> onDataUpdated{log, "OnDataUpdated subscriber threw; continuing."};
    Notice<const StreakTournamentSyncResult&> onSyncCompleted{log, "OnSyncCompleted subscriber threw; continuing."};
    Notice<const DataPtr&> onRaceFinished{log, "OnRaceFinished subscriber threw; continuing."};
    Notice<int /*progress*/, int /*appliedDelta*/> onProgressChanged{
        log, "OnProgressChanged subscriber threw; continuing."};
    Notice<const StreakTournamentMilestone&> onPersonalMilestoneClaimable{
        log, "OnPersonalMilestoneClaimable subscriber threw; continuing."};
    Notice<const StreakTournamentMilestone&> onPersonalMilestoneClaimed{
        log, "OnPersonalMilestoneClaimed subscriber threw; continuing."};
    Notice<int /*step*/, int /*multiplier*/> onStreakMultiplierAdvanced{
        log, "OnStreakMultiplierAdvanced subscriber threw; continuing."};
    Notice<int /*step*/> onStreakBroken{log, "OnStreakBroken subscriber threw; continuing."};
    Notice<const StreakTournamentClaimLeaderboardRewardResult&> onLeaderboardRewardClaimed{
        log, "OnLeaderboardRewardClaimed subscriber threw; continuing."};

    // ---- For the package itself

    void EmitPendingRaceFinishedIfNeeded();
    void ProcessDataUpdate(const DataPtr& data);
    void DebugApplyLocalReset();
    void Shutdown();                            // the cache entry stays

private:
    void PersistAndNotify(const DataPtr& data);
    Milestones CollectNewlyClaimable(const StreakTournamentRaceData& race, int previousProgress);
    void PublishClaimable(const Milestones& milestones);
    StreakTournamentStanding Standing(const StreakTournamentData& data) const;
    void TryEmitEnded(const StreakTournamentData& data) const;

    StreakTournamentSyncInput BuildSyncInput() const;
    void ApplyClientSyncResult(const StreakTournamentClientSyncResult& answer, int pushedCycleId, bool lostSincePush);
    bool IsOvertaken(const StreakTournamentData& answer, int cycleIdAtCall) const;
    void DropLocalRaceProgress();
    void ApplyServerSnapshot(const DataPtr& data, bool updateAnchor);
    StreakTournamentGetCurrentCycleResult ApplyCurrentCycle(const std::optional<StreakTournamentInfo>& info);

    int lastEmittedClaimableMilestoneNum = 0;
    int lossCount = 0;                          // by which a sync knows that the streak broke while it was away
    bool hasSnapshot = false;
    bool pendingHydratedRaceFinished = false;   // the cached race was finished, and nobody was told yet
};
using IStreakTournamentContainer = StreakTournamentContainerHandler;

}
