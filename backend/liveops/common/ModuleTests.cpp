// The switches that each live-ops service has in its settings.
#include "backend/liveops/battle_pass/BattlePassModule.h"
#include "backend/liveops/daily_rewards/DailyRewardsModule.h"
#include "backend/liveops/lava_quest/LavaQuestModule.h"
#include "backend/liveops/lava_quest/LavaQuestService.h"
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"
#include "backend/liveops/streak_tournament/StreakTournamentService.h"
#include "tests/backend/LiveOpsTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

namespace {
// Plain function pointers let services that share no base type go through the same test in one
// loop.
struct Kind {
    const char* sync;
    void (*switchOff)();
    Task<void> (*initialize)(std::string userId, CancellationToken token);
    int (*countContainers)();                   // -1: there is no service
};

// The lambdas capture nothing and so convert to the function pointers of Kind. The service's type
// is read from Api() by decltype, which doesn't call it.
template <class Module, class Settings> Kind KindOf(const char* sync) {
    return {sync, [] { Settings::Load()->enabled = false; }, &Module::InitializeAfterAuthenticationAsync,
        [] {
            decltype(Module::Api()) service;
            return Module::TryGetApi(service) ? int(service->Containers().size()) : -1;
        }};
}
const Kind kinds[] = {
    KindOf<BattlePass::BattlePassModule, BattlePass::BattlePassSettingsAsset>("BattlePass/BattlePassSync"),
    KindOf<DailyRewards::DailyRewardsModule, DailyRewards::DailyRewardsSettingsAsset>("DailyReward/DailyRewardSync"),
    KindOf<LavaQuest::LavaQuestModule, LavaQuest::LavaQuestSettingsAsset>("LavaQuest/LavaQuestSync"),
    KindOf<StreakTournament::StreakTournamentModule, StreakTournament::StreakTournamentSettingsAsset>(
        "StreakTournament/StreakTournamentSync"),
};
}

TEST_CASE("a live-ops service that is switched off isn't there, and one that doesn't start by itself can be asked to") {
    for (const Kind& kind : kinds) {
        INFO(std::string(kind.sync));
        // The switch is handed to the game rather than thrown afterwards, since the settings must
        // be changed before the services are set up.
        LiveOpsTest game([&] { kind.switchOff(); });
        game.Enter();
        // Reads off what the sign-in logged, so that the check below is about the initialization
        // alone.
        game.Problems();
        CHECK(kind.countContainers() == -1);
        ResultOf(kind.initialize(game.api->UserId(), {}));
        CHECK(Contains(game.Problems(), "is not registered"));
        // A blank user id is refused even though the service is missing, unlike a proper one,
        // which only leaves a warning.
        CHECK_THROWS_AS(ResultOf(kind.initialize(" ", {})), ArgumentException);
    }
    LiveOpsTest game([] {});
    game.Enter();
    for (const Kind& kind : kinds) {
        INFO(std::string(kind.sync));
        CHECK(kind.countContainers() == 0);
        // The second call is made before the first is awaited. It must join the run under way:
        // both end, yet there is one container and one sync on the server.
        const auto first = kind.initialize(game.api->UserId(), {});
        const auto second = kind.initialize(game.api->UserId(), {});
        CHECK((Ends(first) && Ends(second)));
        CHECK(kind.countContainers() == 1);
        CHECK(game.Count(kind.sync) == 1);
    }
    CHECK(game.Problems() == "");
}
