/*
 * Starts the feature: it makes the clients, registers the service and a debug service on top of
 * it, and then finishes initialization as the settings say.
 */
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"

#include "backend/core/NakamaModule.h"
#include "backend/liveops/streak_tournament/StreakTournamentAnalytics.h"
#include "backend/liveops/streak_tournament/StreakTournamentDebugService.h"

namespace Nakama::StreakTournament {

static ModuleEntry entry(
    {ModuleName::StreakTournament, &StreakTournamentModule::Initialize, &StreakTournamentModule::Shutdown});

void StreakTournamentModule::Initialize() {
    const auto settings = SettingsIfDue("Mavrin > Nakama > Streak Tournament", "StreakTournamentSettings");
    if (!settings) return;
    const auto debugClient = MakeStreakTournamentDebugClient();
    const auto parts = RegisterClients(MakeStreakTournamentClient(), debugClient);
    // Debug requests need both an authenticated server and a ready debug client. The lambda
    // captures by copy, because the debug service calls it after this method has returned.
    const auto isOnlineReady = [server = parts.server, debugClient] {
        return server->IsAuthenticated() && debugClient->IsReady();
    };
    DravikServices::Add<IStreakTournamentDebugService>(
        std::make_shared<StreakTournamentDebugService>(debugClient, RegisterService(parts), isOnlineReady));
    FinishInitialization(settings->autoInitializeOnAuth);
}

}
