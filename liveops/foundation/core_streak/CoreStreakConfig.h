#pragma once
#include "engine/base/PerRun.h"
#include <vector>

// The streak of won levels that gives rockets: its rules, and how far the player is. The hub keeps the one in use.
struct CoreStreakConfig {
    static constexpr const char* SAVE_KEY = "CoreStreakProgress";               // preferences
    static constexpr const char* PUASE_KEY = "CoreStreakPause";
    static constexpr const char* FIRST_KEY = "CoreStreakFirstUnlock";
    static constexpr const char* MAX_REACHED_KEY = "CoreStreakMaxReachedProgress";

    bool isEnabled = false;
    int unlockLevel = 0;
    int completeStep = 0;                       // the top; there the streak is on fire
    std::vector<int> rocketsPerStep;            // steps that give one rocket each
    bool isEGPDiscountEnabled = false;          // on fire, going on after a loss costs less …
    int egpDiscountAmount = 0;                  // … by so many coins
    bool enableEndowment = false;               // the first step is a gift
    bool enableEnhancedVisuals = false;         // not read

    static CoreStreakConfig* InUse();           // none without the hub
    static PerRun<int> prevProgress;            // before the last change: screens move on from there …
    static PerRun<int> shownSteps;              // … by the steps that the player has seen already

    void Initialize();                          // from now on it counts levels
    void LevelCompleted(bool isWin);
    void SetProgress(int progress, bool saveToPrevious) const;
    void SetFirstUnlcoked() const;
    static void SetPause(bool isPaused);        // a level was left in the background: killed now, the streak is lost

    static int Progress();
    static int MaxReachedProgress();
    static bool IsPaused();
    static bool IsFirstUnlock();                // it is still to come
    bool IsUnlocked() const;
    bool IsOnFire() const { return IsUnlocked() && Progress() >= completeStep; }
    bool ShouldShowEGP() const { return isEnabled && Progress() > 0; }
    int GetRocketCount(int progress) const;
    int EGPDiscount() const;                    // coins off the price of a slot after a loss; 0: none
};
