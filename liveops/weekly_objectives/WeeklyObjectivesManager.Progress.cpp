// What the player does counts for the missions of all seven days at once.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "app/startup/ConstString.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"

namespace WeeklyObjectives {

// ---- records

const MissionProgressData* WeeklyObjectivesManager::FindMissionProgress(int dayIndex, int missionIndex) const {
    return FindProgress(currentData.missionProgress, dayIndex, missionIndex);
}

MissionProgressData& WeeklyObjectivesManager::GetMissionProgress(int dayIndex, int missionIndex) {
    if (currentData.missionProgress.empty()) ResetMissionProgress();
    return GetOrCreateProgress(currentData, dayIndex, missionIndex);
}

void WeeklyObjectivesManager::SetMissionProgress(int dayIndex, int missionIndex, int progress) {
    GetMissionProgress(dayIndex, missionIndex).currentProgress = progress;
    Publish({{dayIndex, missionIndex}});
}

void WeeklyObjectivesManager::InitializeMissionProgress() {
    ResetMissionProgress();
    SaveData();
}

int WeeklyObjectivesManager::CountClaimableMissions(int dayIndex) const {
    if (IsEventEnded() || dayIndex < 1 || dayIndex > int(config->days.size())) return 0;
    return int(std::ranges::count_if(config->days[size_t(dayIndex - 1)].missions, [&](const auto& mission) {
        const MissionProgressData* record = FindMissionProgress(dayIndex, mission.missionIndex);
        return record && record->IsClaimable(mission);
    }));
}

int WeeklyObjectivesManager::GetClaimableCount() const {
    if (!config->isActive || !currentData.isStarted) return 0;
    int count = 0;
    for (int day = GetCurrentDayIndex() + 1; day >= 1; day--) count += CountClaimableMissions(day);
    for (const WeeklyMilestoneConfigData& chest : config->milestones)
        count += chest.tokensRequired <= currentData.totalTokens && !IsMilestoneClaimed(chest.milestoneIndex);
    return count;
}

// ---- counting

// Not before the remote settings have come: they may switch the missions off, and give the table to a week without one.
// By a clock in doubt no week ends.
bool WeeklyObjectivesManager::IsCounting() const {
    return IsTableReady() && config->isActive && currentData.isStarted &&
           (!IsEventEnded() || OfferPopupTime::IsTrustedTimeOnItsWay());
}

// Gives each unclaimed mission of these kinds the progress that the rule makes of its progress and target.
template <class Rule>
void WeeklyObjectivesManager::Change(Kinds kinds, Changes& changes, const char* logLine, Rule newProgress) {
    if (!IsCounting()) return;
    for (int day = 1; day <= int(config->days.size()); day++)
        for (const WeeklyMissionConfigData& mission : config->days[size_t(day - 1)].missions) {
            if (!IsOneOf(mission.type, kinds)) continue;
            MissionProgressData& record = GetMissionProgress(day, mission.missionIndex);
            const int progress = newProgress(record.currentProgress, mission.target);
            if (record.isClaimed || progress == record.currentProgress) continue;
            record.currentProgress = progress;
            changes.emplace_back(day, mission.missionIndex);
            LogInfo(logLine, day, mission.missionIndex, mission.type, progress, mission.target);
        }
}

void WeeklyObjectivesManager::Advance(Kinds kinds, int delta, Changes& changes) {
    Change(kinds, changes, "[WeeklyObjectives] Day {0} Mission {1} ({2}) progress updated: {3}/{4}",
        [delta](int progress, int target) {
            return progress < target ? int(std::min<int64_t>(int64_t(progress) + delta, target)) : progress;
        });
}

void WeeklyObjectivesManager::SetTo(Kinds kinds, int value, Changes& changes) {
    Change(kinds, changes, "[WeeklyObjectives] Day {0} Mission {1} ({2}) progress absolute update: {3}/{4}",
        [value](int, int target) { return std::min(value, target); });
}

void WeeklyObjectivesManager::BreakWinRows(Changes& changes) {
    Change(MissionKinds::Row, changes, "[WeeklyObjectives] Day {0} Mission {1} ({2}) streak reset to 0.",
        [](int progress, int target) { return progress < target ? 0 : progress; });
}

// One write, however many missions have moved. A save that fails doesn't disturb who reported them.
void WeeklyObjectivesManager::Publish(const Changes& changes) {
    if (changes.empty()) return;
    const SavesTogether save;
    SaveData();
    for (const auto& [day, mission] : changes) OnMissionProgressChanged->Raise(day, mission);
}

void WeeklyObjectivesManager::UpdateMissionProgress(std::string_view missionType, int delta) {
    if (isDeliveringHistoricalLocalCoinReward && IsOneOf(missionType, MissionKinds::Earn)) return;
    Changes changes;
    Advance({&missionType, 1}, delta, changes);
    Publish(changes);
}

void WeeklyObjectivesManager::UpdateMissionProgressToAbsolute(std::string_view missionType, int value) {
    Changes changes;
    SetTo({&missionType, 1}, value, changes);
    Publish(changes);
}

void WeeklyObjectivesManager::ResetWinStreakMissions() {
    if (IsServerBacked()) return LogSorvanLevel(false, WeeklyObjectivesSorvanState::LeftLevel);
    Changes changes;
    BreakWinRows(changes);
    Publish(changes);
}

void WeeklyObjectivesManager::CountPurchase(const std::string& transactionKey) {
    if (IsServerBacked()) return LogSorvanPurchase(transactionKey);
    Changes changes;
    Advance(MissionKinds::Purchase, 1, changes);
    Publish(changes);
}

// The day is noted before the player has joined, too, and counts once they do. One outside the week is a wrong clock's,
// or belongs to the next week, which notes it when it begins.
void WeeklyObjectivesManager::TrackDailyLogin() {
    dayOfLogin = GetCurrentDayIndex();
    if (OfferPopupTime::UtcNow() < cycleStartUtc || IsEventEnded()) return;
    const SavesTogether save;
    const std::string today = OfferPopupTime::UtcNow().ToText("yyyy-MM-dd");
    const bool isNewDay = std::ranges::count(currentData.loginDates, today) == 0;
    if (isNewDay) currentData.loginDates.push_back(today);
    Changes changes;
    SetTo(MissionKinds::Login, int(currentData.loginDates.size()), changes);
    if (isNewDay && changes.empty()) SaveData();
    Publish(changes);
}

// A phone keeps the game for days, so its start alone would miss most of them, and the first levels of a new week.
void WeeklyObjectivesManager::OnPause(bool isPaused) {
    if (isPaused) return;
    if (IsEventEnded() && Scenes::ActiveName() == ConstString::MAINMENU_SCENE) CheckCycleReset();
    TrackDailyLogin();
}

// ---- what is heard

void WeeklyObjectivesManager::OnLevelComplete(bool isSuccess) {
    if (GameManager::IsQaReplay()) return;
    const SavesTogether save;
    Preferences::DeleteKey(LevelInProgressKey);
    Preferences::Save();

    using enum LevelData::Difficulty;
    const LevelData* level = LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr;
    const auto difficulty =
        level ? LevelData::Difficulty(LevelManager::DifficultyOf(*level, LevelManager::calculatedLevel())) : Easy;
    if (IsServerBacked()) return LogSorvanLevel(isSuccess, EnumName(difficulty));
    Changes changes;
    for (Kinds kinds : KindsAdvancedBy(isSuccess, difficulty == Hard, difficulty == VeryHard))
        Advance(kinds, 1, changes);
    if (!isSuccess) BreakWinRows(changes);
    Publish(changes);
}

void WeeklyObjectivesManager::OnBoosterUsed(BoosterTypes booster) {
    if (GameManager::IsQaReplay()) return;
    Changes changes;
    Advance(MissionKinds::AnyBooster, 1, changes);
    const int place = BoosterManager::Catalogue().GetBoosterIndex(booster);
    if (place >= 0 && place < 3) Advance(MissionKinds::BoosterAt[place], 1, changes);
    Publish(changes);
}

// A level that was left without a result, also by a kill, breaks a row as a loss does.
void WeeklyObjectivesManager::OnSceneLoaded(Scene* scene) {
    const bool isMenu = scene->Name() == ConstString::MAINMENU_SCENE;
    if (GameManager::IsQaReplay()) {
        if (isMenu) onDataUpdate(currentData);
        return;
    }
    const bool isLevel = scene->Name() == ConstString::GAME_SCENE;
    if (isLevel && IsEventEnded()) CheckCycleReset();  // the menu has stood open since last week
    const SavesTogether save;
    if (isLevel && IsCounting()) {
        Preferences::SetInt(LevelInProgressKey, 1);
        Preferences::Save();
        LogInfo("[WeeklyObjectivesManager] Player entered level. Flag set.");
    } else if (isMenu && Preferences::GetInt(LevelInProgressKey) == 1) {
        ResetWinStreakMissions();
        Preferences::DeleteKey(LevelInProgressKey);
        Preferences::Save();
        LogInfo("[WeeklyObjectivesManager] Player left level early or force closed. Streak reset.");
    }
    if (isMenu) TrackDailyLogin();
}

}
