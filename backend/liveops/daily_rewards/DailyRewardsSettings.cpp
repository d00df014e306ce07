/*
 * Ties the settings fields to their stored names and supplies the package's log categories.
 */
#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"

#include "engine/base/TypeTable.h"
#include "sdk/DravikLog.h"

// The quoted names are the stored keys, so changing one would stop existing settings from
// matching.
RECORD_TABLE(Nakama::DailyRewards::DailyRewardsSettingsAsset, FIELD_AS(enabled, "_enabled"),
    FIELD_AS(autoInitializeOnAuth, "_autoInitializeOnAuth"));

namespace Nakama::DailyRewards {

LogCategory& DailyRewardsLogger::Service() { return PackageLog("DailyRewardsLogger", "Service"); }
LogCategory& DailyRewardsLogger::Claims() { return PackageLog("DailyRewardsLogger", "Claims"); }
LogCategory& DailyRewardsLogger::Streaks() { return PackageLog("DailyRewardsLogger", "Streaks"); }

}
