#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/streak_tournament/StreakTournamentData.h"

namespace Nakama::StreakTournament {

// The server's tournament. A blank container id, a refusal and an epic failure all fail the task; nothing is repeated.
class IStreakTournamentClient : public INakamaClient {
public:
    using Configs = std::map<std::string, StreakTournamentConfig>;
    virtual Task<Configs> GetConfigsAsync(std::vector<std::string> containerIds, CancellationToken token = {}) = 0;
    virtual Task<std::optional<StreakTournamentInfo>> GetCurrentCycleAsync(
        std::string containerId, CancellationToken token = {}) = 0;
    virtual Task<StreakTournamentClientSyncResult> SyncAsync(
        StreakTournamentSyncInput input, CancellationToken token = {}) = 0;
    virtual Task<StreakTournamentClaimLeaderboardRewardResult> ClaimLeaderboardRewardAsync(
        std::string containerId, int cycleId, CancellationToken token = {}) = 0;
};

// The same service's calls for testers.
class IStreakTournamentDebugClient : public INakamaClient {
public:
    using Answer = Task<StreakTournamentDataPtr>;
    virtual Answer ResetAsync(std::string containerId, CancellationToken token = {}) = 0;  // never has data
    virtual Answer SetProgressAsync(std::string containerId, int progress, CancellationToken token = {}) = 0;
    virtual Answer SetMultiplierStepAsync(
        std::string containerId, int multiplierStep, CancellationToken token = {}) = 0;
    virtual Answer SetMilestoneClaimedAsync(
        std::string containerId, int milestoneNum, bool claimed, CancellationToken token = {}) = 0;
    virtual Answer SetLeaderboardClaimedAsync(
        std::string containerId, int rank, bool claimed, CancellationToken token = {}) = 0;
    virtual Answer SetBotScoresAsync(
        std::string containerId, std::map<std::string, int> overridesByParticipantId, CancellationToken token = {}) = 0;
    virtual Answer ForceFinishAsync(std::string containerId, CancellationToken token = {}) = 0;
};

std::shared_ptr<IStreakTournamentClient> MakeStreakTournamentClient();
std::shared_ptr<IStreakTournamentDebugClient> MakeStreakTournamentDebugClient();

}
