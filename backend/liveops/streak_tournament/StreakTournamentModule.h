#pragma once
#include "backend/liveops/common/ContainerModule.h"
#include "backend/liveops/streak_tournament/StreakTournamentService.h"

namespace Nakama::StreakTournament {

using StreakTournamentPostAuthInitializationRunner = ContainerPostAuthRunner<StreakTournamentFeature>;

// The way to the server's streak tournament. It starts with the account, and binds and syncs after each sign-in.
//     StreakTournamentModule::Api()->RecordProgressItem("level", 1);
struct StreakTournamentModule : ContainerModule<StreakTournamentFeature> {
    static void Initialize();
};

}
