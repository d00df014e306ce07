#pragma once
#include "backend/liveops/streak_tournament/StreakTournamentService.h"

namespace Nakama::StreakTournament {

// Lets testers change a race on the server, and brings its handler in line. As with any answer, a lower number of the
// same cycle doesn't replace the local one: clear the local cache first.
class StreakTournamentDebugService : public std::enable_shared_from_this<StreakTournamentDebugService> {
public:
    using Done = Task<Result<StreakTournamentDataPtr, StreakTournamentError>>;
    StreakTournamentDebugService(std::shared_ptr<IStreakTournamentDebugClient> debugClient,
        std::shared_ptr<StreakTournamentService> hooks, Callback<bool()> isOnlineReady);

    Done ResetAsync(std::string containerId, CancellationToken token = {});
    Done ClearLocalCacheAsync(std::string containerId, CancellationToken token = {});  // needs no server
    Done SetProgressAsync(std::string containerId, int progress, CancellationToken token = {});
    Done SetMultiplierStepAsync(std::string containerId, int multiplierStep, CancellationToken token = {});
    Done SetMilestoneClaimedAsync(
        std::string containerId, int milestoneNum, bool claimed, CancellationToken token = {});
    Done SetLeaderboardClaimedAsync(std::string containerId, int rank, bool claimed, CancellationToken token = {});
    Done SetBotScoresAsync(
        std::string containerId, std::map<std::string, int> overridesByParticipantId, CancellationToken token = {});
    Done ForceFinishAsync(std::string containerId, CancellationToken token = {});

private:
    enum class Effect { Snapshot, Reset };
    // The request may be none; it is sent before the first wait.
    Done RunMutationAsync(std::string containerId, CancellationToken token,
        Callback<Task<StreakTournamentDataPtr>()> request, Effect effect = Effect::Snapshot);

    std::shared_ptr<IStreakTournamentDebugClient> debugClient;
    std::shared_ptr<StreakTournamentService> hooks;
    Callback<bool()> isOnlineReady;
};
using IStreakTournamentDebugService = StreakTournamentDebugService;  // its name in DravikServices

}
