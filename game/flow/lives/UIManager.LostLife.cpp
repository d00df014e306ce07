// What a lost or abandoned level costs: when a life is taken, and who is told of the loss. Each happens once.
#include "game/flow/UIManager.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Log.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"

// The exchange reads the old flag and sets it in one step, so a second call in the same fail flow
// sends nothing.
void UIManager::TellEventsOfLoss() {
    if (!std::exchange(_levelCompleteLoseSentForCurrentFailFlow, true)) BusSystem::CallOnLevelComplete(false);
}

void UIManager::TellAnalyticsOfLoss() {
    // The instance is tested first: without analytics the flag stays clear, and a later call can
    // still report.
    if (PuzzleAnalytics::Instance && !std::exchange(_gameFinishSentForCurrentFailFlow, true))
        PuzzleAnalytics::Instance->OnGameFinish();
}

void UIManager::PayLifeForAttempt() {
    if (std::exchange(_failLifeDeductedForCurrentFlow, true) || !LifeSystem::Instance) return;
    // Clearing isUsed also keeps OnPause from handing this life back on a later resume.
    if (!std::exchange(isUsed, false)) LifeSystem::Instance->UseLife();  // else the pause has paid for it
}

void UIManager::OnPause(bool paused) {
    if (GameManager::IsQaReplay()) return;
    LifeSystem* lives = LifeSystem::Instance;
    if (!lives || DidWin) return;
    GlimraRace::GlimraRaceManager* race = GlimraRace::GlimraRaceManager::instance;
    if (paused) {
        if (AdsManager::Instance && AdsManager::Instance->ShouldSuppressLifeLossOnPause()) return;
        CoreStreakConfig::SetPause(true);
        if (race) race->SetPause(true);
        // A second pause without a resume finds isUsed set and takes nothing more.
        if (isUsed || _failLifeDeductedForCurrentFlow || !lives->HasLives() || lives->IsEndlessLives()) return;
        LogInfo("<color=red>Application quitting, using a life.</color>");
        isUsed = true;
        lives->UseLife();
        return;
    }
    if (race) race->SetPause(false);
    CoreStreakConfig::SetPause(false);
    // Only a life that the pause took comes back: of 5 lives a pause leaves 4, and the resume
    // makes it 5 again. If the application ends while paused, this isn't reached and the life
    // stays spent.
    if (std::exchange(isUsed, false)) {
        LogInfo("<color=green>Application back add life.</color>");
        lives->ReturnLives(1);
    }
}
