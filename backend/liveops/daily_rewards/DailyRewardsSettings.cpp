#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"

#include "engine/base/TypeTable.h"

RECORD_TABLE(Nakama::DailyRewards::DailyRewardsSettingsAsset, FIELD_AS(enabled, "_enabled"),
    FIELD_AS(autoInitializeOnAuth, "_autoInitializeOnAuth"));

namespace Nakama::DailyRewards {

static LogCategory& Category(const char* name) {
    static LogContext& context = *new LogContext("DailyRewardsLogger");  // used until the very end
    return *context.GetOrCreateCategory(name).Reference();
}
LogCategory& DailyRewardsLogger::Service() { return Category("Service"); }
LogCategory& DailyRewardsLogger::Claims() { return Category("Claims"); }
LogCategory& DailyRewardsLogger::Streaks() { return Category("Streaks"); }

}
