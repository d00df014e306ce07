#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(DailyBonusConfig, FIELD(isEnabled), FIELD(unlockLevel), FIELD(gridSize), FIELD(isRevealAll),
    FIELD(rewards), FIELD(isReroll), FIELD(popupPriority));
