#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(CoreStreakConfig, FIELD(isEnabled), FIELD(unlockLevel), FIELD(completeStep), FIELD(rocketsPerStep),
    FIELD(isEGPDiscountEnabled), FIELD(egpDiscountAmount), FIELD(enableEndowment), FIELD(enableEnhancedVisuals));

void CoreStreakConfig::Initialize() {}          // unbuilt
