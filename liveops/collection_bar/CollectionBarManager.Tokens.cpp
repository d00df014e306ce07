// What a level brings.
#include "liveops/collection_bar/CollectionBarManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "game/level/LevelManager.h"
#include <algorithm>

// In no scene: no level has missions that report to it.
TYPE_TABLE(CollectionBar::CollectionBarMissionTracker, Component);

namespace CollectionBar {

void CollectionBarManager::RefreshTokenSystemActiveState() {
    // While trusted time is on its way, IsEventActive reads the previous value of this very flag,
    // so a run that was active stays active through the wait.
    IsTokenSystemActive = IsEventActive() && HasSeenSeasonStartPopupForCurrentSeason();
}

bool CollectionBarManager::CanGainTokens() {
    // The stored flag may be out of date, as the window can close between two saves.
    RefreshTokenSystemActiveState();
    if (!CanRunTokenSystem()) return false;
    // Only set in memory; it is stored with the caller's next save.
    currentData.isJoined = true;  // whoever has confirmed the season's start takes part
    return true;
}

int CollectionBarManager::ResolveCompletedLevelDifficulty() {
    const LevelManager* levels = LevelManager::instance;
    // Without a selected level the win counts as easy.
    return levels && levels->selectedLevel
               ? LevelManager::DifficultyOf(*levels->selectedLevel, LevelManager::calculatedLevel())
               : 0;
}

int CollectionBarManager::ResolveTokensForLevelWin(int& difficulty) const {
    difficulty = ResolveCompletedLevelDifficulty();
    // The difficulty goes back to the caller for its log. A negative configured amount counts as
    // 0.
    return std::max(config.GetTokensForWinMission(difficulty), 0);
}

void CollectionBarManager::OnLevelComplete(bool isWin) {
    // Cleared before any return, so a lost or blocked level doesn't show the gain of an earlier
    // one.
    lastLevelEarnedTokens = 0;
    EnsureCycleFromServerTime();  // the run may have ended during the level
    CollectionBarScreens::onLevelEnded->Raise();
    if (!isWin) {
        DiscardPendingLevelTokens();
        return LogInfo("[CollectionBar] Level failed — pending level tokens discarded.");
    }
    if (!CanGainTokens()) {
        LogInfo(
            "[CollectionBar] Level Won but token gain blocked. IsTokenSystemActive={0}, isJoined={1}, "
            "IsEventActive={2}, feature={3}",
            *IsTokenSystemActive, currentData.isJoined, IsEventActive(), IsFeatureAvailable());
        return DiscardPendingLevelTokens();
    }
    int difficulty = 0;
    const int forLevel = ResolveTokensForLevelWin(difficulty);
    // Emptied before the award, so the save in SetTokens holds the new total together with a
    // pending count of 0, and a later flush can't pay the same tokens again. A hard level worth 8
    // with 6 from missions earns 14.
    const int forMissions = std::max(std::exchange(currentData.pendingLevelTokens, 0), 0),
              earned = AddCount(forLevel, forMissions);
    LogInfo("[CollectionBar] Level Won -> difficulty={0}, difficultyTokens={1}, pendingMissions={2}, earned={3}",
        difficulty, forLevel, forMissions, earned);
    AwardTokensFromLevelWin(earned);
}

void CollectionBarManager::AwardTokensFromLevelWin(int amount) {
    if (amount < 1) return;
    lastLevelEarnedTokens = amount;
    SetTokens(AddCount(currentData.tokens, amount));
    LogInfo("[CollectionBar] Awarded {0} tokens. Total={1}, PendingTokenGainToShow={2}", amount, currentData.tokens,
        *PendingTokenGainToShow);
}

void CollectionBarManager::SetTokens(int tokens) {
    // Has to come before the assignment, since the gain is the difference to the old total: going
    // from 10 to 14 adds 4 to what is still to be shown. A lower total adds nothing.
    AddPendingTokenGain(tokens - currentData.tokens);
    currentData.tokens = tokens;
    const SavesTogether saves;
    // Follows the new total, from which the reached milestones are worked out. It may save without
    // telling the screens; SaveData then tells them.
    SyncPendingClaimsFromProgress(true);
    SaveData();
}

void CollectionBarManager::DEBUG_AddTokens(int amount) { SetTokens(AddCount(currentData.tokens, amount)); }
void CollectionBarManager::DEBUG_SetTokens(int amount) { SetTokens(std::max(amount, 0)); }

void CollectionBarManager::AddPendingLevelTokens(int amount) {
    // The amount is tested first, so an empty report doesn't mark the player as joined.
    if (amount <= 0 || !CanGainTokens()) return;
    currentData.pendingLevelTokens = AddCount(currentData.pendingLevelTokens, amount);
    SaveData();
    LogInfo("[CollectionBar] Pending level tokens += {0} → {1}", amount, currentData.pendingLevelTokens);
}

void CollectionBarManager::DiscardPendingLevelTokens() {
    // Saves only if something was thrown away, so it can be called at every start and end of a
    // level.
    if (std::exchange(currentData.pendingLevelTokens, 0) != 0) SaveData();
}

void CollectionBarManager::SetPendingTokenGain(int amount) { PendingTokenGainToShow = std::max(amount, 0); }
void CollectionBarManager::AddPendingTokenGain(int amount) {
    // Gains add up until they are shown; losses don't reduce what is waiting.
    if (amount > 0) SetPendingTokenGain(AddCount(*PendingTokenGainToShow, amount));
}

// ---- missions within a level

PerRun<Ref<CollectionBarMissionTracker>> CollectionBarMissionTracker::instance;

void CollectionBarMissionTracker::OnWake() {
    // The first tracker stays and a later one removes itself.
    if (instance) Destroy();
    else instance = this;
}

void CollectionBarMissionTracker::BeginLevelSession() {
    if (!CollectionBarManager::instance) return;
    // Clears what is left of a level that never reported its end, so it can't be paid with this
    // one.
    CollectionBarManager::instance->DiscardPendingLevelTokens();
    LogInfo("[CollectionBar] BeginLevelSession — pending level tokens cleared.");
}

void CollectionBarMissionTracker::ReportAction(const std::string& missionType, int amount) {
    CollectionBarManager* manager = CollectionBarManager::instance;
    if (!manager || !manager->CanGainTokens() || amount < 1 || missionType.empty()) return;
    const auto& missions = manager->config.missions;
    // The first entry of that type decides, even with a reward of 0, whereas
    // GetTokensForWinMission goes on to later entries.
    const auto mission =
        std::ranges::find_if(missions, [&](const auto& each) { return EqualsIgnoringCase(each.type, missionType); });
    if (mission == missions.end() || mission->tokenReward < 1)
        return LogInfo("[CollectionBarMissionTracker] ReportAction ignored (no reward): {0}", missionType);
    // Multiplied in 64 bits, because 50,000 actions at 50,000 tokens would already exceed an int.
    const int tokens = AddCount(0, int64_t(amount) * mission->tokenReward);
    manager->AddPendingLevelTokens(tokens);
    LogInfo("[CollectionBarMissionTracker] ReportAction: {0} x{1} → +{2} pending", missionType, amount, tokens);
}

void CollectionBarMissionTracker::DiscardPendingOnFail() {
    if (CollectionBarManager::instance) CollectionBarManager::instance->DiscardPendingLevelTokens();
}

void CollectionBarMissionTracker::FlushPendingOnWin() {
    CollectionBarManager* manager = CollectionBarManager::instance;
    // After OnLevelComplete the pending count is 0 and this does nothing. Otherwise it pays the
    // mission tokens alone, without those for the difficulty.
    if (!manager || manager->currentData.pendingLevelTokens < 1) return;
    const int tokens = std::exchange(manager->currentData.pendingLevelTokens, 0);
    LogInfo("[CollectionBar] Main Menu / Flush — awarding {0} pending mission tokens", tokens);
    manager->AwardTokensFromLevelWin(tokens);
}

}
