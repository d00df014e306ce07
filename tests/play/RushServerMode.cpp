#include "tests/play/RushServerMode.h"

#include "backend/standin/StandInTournament.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"

using namespace GlimraRush;
using namespace Nakama;

void RushServerMode::SetUp(StandInBackend& backend) {
    backend.Service<StandInTournament>().rules = StandInTournament::RulesOfTheGame();
    for (StandInInstances::Timed& instance : backend.Service<StandInInstances>().state.timed)
        if (instance.featureId == "streak_tournament") instance.containerId = container;
}

// Tests the reference anew each frame and ends once it holds no manager.
static Task<void> TickWhileItLives(Ref<GlimraRushManager> rush) {
    while (rush) {
        rush->SorvanRewards->Tick();
        rush->Sorvan->Tick();
        co_await NextFrame();
    }
}

void RushServerMode::SwitchOn() {
    Ledger::Close();
    GlimraRushManager* rush = GlimraRushManager::instance;
    // Both must be set before the loop starts, since it calls them without a null check.
    rush->SorvanRewards = std::make_shared<SorvanRushRewardLedger>();
    rush->Sorvan = std::make_shared<SorvanRushBridge>(rush);
    TickWhileItLives(rush).Forget();
}

// "rushserver" before the start gives the stand-in the tournament's rules; "rushserver on" hands it the tournament.
PLAY_SETTING(rushserver, "[on] # the server runs the tournament") {
    if (!game.options.server) throw PlayFailure("the word \"server\" must come first");
    if (words.Accept("on")) {
        if (!GlimraRushManager::instance) throw PlayFailure("the menu must come first");
        return RushServerMode::SwitchOn();
    }
    RushServerMode::SetUp(*game.options.server);
}
