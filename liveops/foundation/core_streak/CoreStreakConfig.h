#pragma once
#include <vector>

// The streak of won levels that gives rockets, and its rules. The hub keeps the one in use.
struct CoreStreakConfig {
    bool isEnabled = false;
    int unlockLevel = 0;
    int completeStep = 0;                       // the top; there the streak is on fire
    std::vector<int> rocketsPerStep;            // steps that give one rocket each
    bool isEGPDiscountEnabled = false;          // on fire, going on after a loss costs less …
    int egpDiscountAmount = 0;                  // … by so many coins
    bool enableEndowment = false;               // the first step is a gift
    bool enableEnhancedVisuals = false;         // not read

    void Initialize();                          // from now on it counts levels
};
