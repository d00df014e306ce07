/*
 * Counts levels won in a row, keeps the number in the preferences and turns it into rockets and a
 * discount. Initialize comes first: it ends a streak whose pause flag is still set, then hooks
 * LevelCompleted to the end of levels. Wins and losses go through SetProgress, which caps and
 * stores the count and notes the old one for the screens. The readers ask the preferences anew on
 * each call.
 */
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include <algorithm>

RECORD_TABLE(CoreStreakConfig, FIELD(isEnabled), FIELD(unlockLevel), FIELD(completeStep), FIELD(rocketsPerStep),
    FIELD(isEGPDiscountEnabled), FIELD(egpDiscountAmount), FIELD(enableEndowment), FIELD(enableEnhancedVisuals));

PerRun<int> CoreStreakConfig::prevProgress, CoreStreakConfig::shownSteps;

CoreStreakConfig* CoreStreakConfig::InUse() {
    return InitializeManager::instance ? InitializeManager::instance->remoteCoreStreak.get() : nullptr;
}

void CoreStreakConfig::Initialize() {
    prevProgress = Progress();
    if (IsPaused()) {
        SavesTogether saves;
        SetProgress(0, true);
        SetPause(false);
    }
    // Removed first, so that a second Initialize of the same config doesn't leave two handlers
    // that count one win twice.
    BusSystem::OnLevelComplete->Remove(this, &CoreStreakConfig::LevelCompleted);
    BusSystem::OnLevelComplete->Add(this, &CoreStreakConfig::LevelCompleted);
}

// After a win the level is already the next one.
void CoreStreakConfig::LevelCompleted(bool isWin) {
    // The win that reaches unlockLevel ends here, so it adds a step only as the gift. With
    // unlockLevel 10, winning level 9 comes here and winning level 10 counts as usual.
    if (isWin && GameManager::PlayerLevel() == unlockLevel && IsFirstUnlock()) return SetFirstUnlcoked();
    if (IsUnlocked()) SetProgress(isWin ? AddCount(Progress(), 1) : 0, true);
}

void CoreStreakConfig::SetProgress(int progress, bool saveToPrevious) const {
    if (saveToPrevious) {
        prevProgress = Progress();
        shownSteps = 0;
    }
    // At the top the count stays put: with completeStep 5, a sixth win stores 5 again. A negative
    // completeStep acts as 0.
    progress = std::min(progress, std::max(completeStep, 0));
    Preferences::SetInt(SAVE_KEY, progress);
    Preferences::SetInt(MAX_REACHED_KEY, std::max(progress, MaxReachedProgress()));
    SaveOrLog();
}

void CoreStreakConfig::SetFirstUnlcoked() const {
    if (!IsFirstUnlock()) return;
    SavesTogether saves;                        // the gift only once
    if (enableEndowment) SetProgress(AddCount(Progress(), 1), true);
    Preferences::SetInt(FIRST_KEY, 1);
    SaveOrLog();
}

void CoreStreakConfig::SetPause(bool isPaused) {
    Preferences::SetInt(PUASE_KEY, isPaused);
    SaveOrLog();
}

int CoreStreakConfig::Progress() { return Preferences::GetInt(SAVE_KEY); }
int CoreStreakConfig::MaxReachedProgress() { return Preferences::GetInt(MAX_REACHED_KEY); }
bool CoreStreakConfig::IsPaused() { return Preferences::GetInt(PUASE_KEY) == 1; }
bool CoreStreakConfig::IsFirstUnlock() { return Preferences::GetInt(FIRST_KEY) == 0; }
bool CoreStreakConfig::IsUnlocked() const { return isEnabled && GameManager::PlayerLevel() >= unlockLevel; }

int CoreStreakConfig::GetRocketCount(int progress) const {
    // With steps 1, 3 and 5, progress 3 gives two rockets.
    return IsUnlocked() ? int(std::ranges::count_if(rocketsPerStep, [&](int step) { return progress >= step; })) : 0;
}

int CoreStreakConfig::EGPDiscount() const {
    return isEGPDiscountEnabled && IsOnFire() ? std::max(egpDiscountAmount, 0) : 0;
}
