#pragma once
#include "backend/liveops/common/ContainerService.h"
#include "backend/liveops/streak_tournament/StreakTournamentContainerHandler.h"

namespace Nakama::StreakTournament {

using StreakTournamentSyncFailure = ContainerSyncFailure<StreakTournamentError>;
using StreakTournamentSyncAllResult = ContainerSyncAllResult<StreakTournamentSyncAllStatus, StreakTournamentError>;

// The signed-in player's tournaments; StreakTournamentModule hands it out. Handlers and their subscribers stay for as
// long as the same player has the same containers.
class StreakTournamentService final : public ContainerService<StreakTournamentFeature> {
public:
    explicit StreakTournamentService(const ContainerParts<StreakTournamentFeature>& parts);

    Task<void> BindContainerIds(const Ids& containerIds, CancellationToken token = {});
    Task<Outcome<SyncAllResult>> SyncAllAsync(CancellationToken token = {});
    Task<Outcome<Configs>> GetConfigsAsync(Ids containerIds, CancellationToken token = {});
    std::optional<DateTime> TryGetLastSyncAnchorUtc(const std::string& containerId) const;

    // ---- As the container's own

    StreakTournamentAddProgressResult AddProgress(int delta, const std::string& containerId = "");
    StreakTournamentRecordProgressItemResult RecordProgressItem(
        const std::string& itemId, int quantity, const std::string& containerId = "");
    StreakTournamentStreakWinResult RecordStreakWin(const std::string& containerId = "");
    StreakTournamentStreakLossResult RecordStreakLoss(const std::string& containerId = "");
    StreakTournamentClaimMilestoneResult ClaimPersonalMilestone(int milestoneNum, const std::string& containerId = "");
    Task<Outcome<StreakTournamentGetCurrentCycleResult>> GetCurrentCycleAsync(
        const std::string& containerId = "", CancellationToken token = {});
    Task<Outcome<StreakTournamentClaimLeaderboardRewardResult>> ClaimLeaderboardRewardAsync(
        int cycleId, const std::string& containerId = "", CancellationToken token = {});

    // After each round without a failure, also one from the cache.
    LiveOpsEvent<bool /*anyOnlineSync*/> onAllSynced{
        &StreakTournamentLogger::Service, "OnAllSynced subscriber threw; continuing."};

private:
    void Rebind(const Ids& distinct) override;
    void ApplyCacheSchemaMigration();
    void PruneCacheToBoundContainers(const Ids& distinct);
    void RaiseSyncAllEventsAfterRound(const SyncAllResult& round, bool isCompleteWithoutFailure) override;
    void AbortSyncAfterBindingSnapshotStale() override;
};
using IStreakTournamentService = StreakTournamentService;  // its name in DravikServices

}
