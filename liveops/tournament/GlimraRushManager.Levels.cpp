// What won, lost and left levels do to the ladder and the tokens.
#include "liveops/tournament/GlimraRushManager.h"
#include "app/startup/ConstString.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Scenes.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include <algorithm>

namespace GlimraRush {

constexpr const char* LevelInProgressKey = "GlimraRushLevelInProgress";  // joined, and no token earned yet
// Still there at a start: the level was cut off.
constexpr const char* LevelSessionKey = "GlimraRushLevelSessionActive";

PerRun<int> GlimraRushManager::PendingTokenGainToShow;

// ---- the ladder

void GlimraRushManager::EnsureMultipliersConfig() {
    if (config.multipliers.empty()) config.multipliers = GlimraRushConfig().multipliers;
}

void GlimraRushManager::ClampMultiplierIndexToConfig() {
    EnsureMultipliersConfig();
    currentData.currentMultiplierIndex = std::clamp(currentData.currentMultiplierIndex, 0, GetMaxMultiplierIndex());
}

int GlimraRushManager::GetMultiplierValue(int index) const {
    return config.multipliers.empty() ? 1 : config.multipliers[size_t(std::clamp(index, 0, GetMaxMultiplierIndex()))];
}

int GlimraRushManager::MaxWinStreakEver() { return std::max(Preferences::GetInt(MaxWinStreakKey), 0); }
int GlimraRushManager::GetMaxMultiplierReached() const { return GetMultiplierValue(MaxWinStreakEver() - 1); }

bool GlimraRushManager::HasStreakAtOrAboveX5() const {
    const int index = currentData.currentMultiplierIndex;
    return currentData.isStarted && index >= 1 && index <= GetMaxMultiplierIndex() && GetMultiplierValue(index) >= 5;
}

bool GlimraRushManager::ShouldHoldMultiplierOnWin() const {
    return currentData.tokens == 0 || currentData.awaitingBaselineWinAfterStreakReset;
}

// ---- results

void GlimraRushManager::OnLevelComplete(bool isWin) {
    if (GameManager::IsQaReplay()) return;
    lastLevelEarnedTokens = 0;
    if (Sorvan) return isWin ? CountSorvanWin() : void(ResetWinStreakMultiplierIfEligible("level_failure"));
    if (IsLockedByLevel() || !currentData.isStarted) return;
    // Over, or switched off: what was earned is paid out. By a clock in doubt nothing ends, and the result counts.
    if (!IsActiveEventRunning() && !OfferPopupTime::IsTrustedTimeOnItsWay()) return EndEventSeason();
    if (isWin) CountWin();
    else ResetWinStreakMultiplierIfEligible("level_failure");
}

void GlimraRushManager::CountWin() {
    const SavesTogether saves;
    Preferences::DeleteKey(LevelInProgressKey);
    EndLevelSession();

    int& index = currentData.currentMultiplierIndex;
    LastActiveMultiplierIndexBeforeWin = index;
    if (!ShouldHoldMultiplierOnWin()) index = std::min(index + 1, GetMaxMultiplierIndex());
    currentData.awaitingBaselineWinAfterStreakReset = false;
    PendingTokenGainToShow = lastLevelEarnedTokens =
        AddCount(0, GetMultiplierValue(index) * int64_t(config.baseTokensPerWin));
    currentData.tokens = AddCount(currentData.tokens, lastLevelEarnedTokens);
    if (index + 1 > MaxWinStreakEver()) Preferences::SetInt(MaxWinStreakKey, index + 1);

    UpdateBotScores(false);
    UpdatePlayerScoreInLeaderboard();
    CheckMilestonesOnWin(lastLevelEarnedTokens);
    SaveData();
}

void GlimraRushManager::CountSorvanWin() {
    LastActiveMultiplierIndexBeforeWin = currentData.currentMultiplierIndex;
    int usedMultiplier = 0;
    PendingTokenGainToShow = lastLevelEarnedTokens = Sorvan->Win(usedMultiplier);
    Sorvan->Apply();
}

// One loss is reported up to three times; the first leaves nothing to reset.
bool GlimraRushManager::ResetWinStreakMultiplierIfEligible(const std::string& reason) {
    if (Sorvan && !GameManager::IsQaReplay()) {
        const int index = currentData.currentMultiplierIndex;
        if (index > 0) LastActiveMultiplierIndexBeforeReset = index;
        return Sorvan->Lose();
    }
    if (GameManager::IsQaReplay() || !IsActiveEventRunning() || !HasStreakAtOrAboveX5()) return false;
    LastActiveMultiplierIndexBeforeReset = std::exchange(currentData.currentMultiplierIndex, 0);
    currentData.awaitingBaselineWinAfterStreakReset = true;
    SaveData();
    onDataUpdate(currentData);
    if (!reason.empty())
        LogInfo(
            "[GlimraRush] Win streak reset to x1 ({0}). Was index {1}.", reason, LastActiveMultiplierIndexBeforeReset);
    return true;
}

void GlimraRushManager::OnLevelFailed() {
    if (GameManager::IsQaReplay() || !IsActiveEventRunning() || !currentData.isStarted) return;
    ResetWinStreakMultiplierIfEligible("menu_exit");
    EndLevelSession();
}

void GlimraRushManager::OnLevelFailedTryAgain() { ResetWinStreakMultiplierIfEligible("level_failure_try_again"); }

// ---- into a level and out of it

void GlimraRushManager::OnActiveSceneChanged(Scene* scene) {
    const bool isMenu = scene->Name() == ConstString::MAINMENU_SCENE;
    if (!isMenu) LastActiveMultiplierIndexBeforeReset = 0;  // that loss has been shown
    if (GameManager::IsQaReplay()) {
        if (isMenu) onDataUpdate(currentData);
    } else if (Sorvan) {
        if (isMenu || scene->Name() == ConstString::GAME_SCENE) Sorvan->SetLevelSession(!isMenu);
    } else if (isMenu) {
        const SavesTogether saves;
        CloseSeasonIfOver();
        if (Preferences::GetInt(LevelInProgressKey) == 1) {
            if (currentData.isStarted) ResetParticipation();  // a season that ended meanwhile keeps its result
            Preferences::DeleteKey(LevelInProgressKey);
            SaveOrLog();
        }
        EndLevelSession();
    } else if (scene->Name() == ConstString::GAME_SCENE && currentData.isStarted) {
        if (IsActiveEventRunning()) Preferences::SetInt(LevelSessionKey, 1);
        if (currentData.tokens == 0) {
            Preferences::SetInt(LevelInProgressKey, 1);
            LogInfo("[GlimraRushDebug] Player entered level after joining. Flag set.");
        }
        SaveOrLog();
    }
}

void GlimraRushManager::ResetParticipation() {
    currentData.isStarted = false;
    currentData.tokens = 0;
    currentData.claimedMilestones.clear();
    currentData.leaderboard.clear();
    SaveData();
    onDataUpdate(currentData);
    LogInfo(
        "[GlimraRushDebug] ResetParticipation: Reset player participation because they failed/closed/exited the "
        "level before earning tokens.");
}

void GlimraRushManager::CheckStaleLevelSession() {
    if (Preferences::GetInt(LevelSessionKey) != 1) return;
    ResetWinStreakMultiplierIfEligible("app_restart");
    EndLevelSession();
}

void GlimraRushManager::EndLevelSession() {
    if (!Preferences::HasKey(LevelSessionKey)) return;
    Preferences::DeleteKey(LevelSessionKey);
    SaveOrLog();
}

}
