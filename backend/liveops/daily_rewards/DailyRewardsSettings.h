#pragma once
#include "sdk/LogCategory.h"
#include "sdk/SettingsAsset.h"

namespace Nakama::DailyRewards {

// content/settings/DailyRewardsSettings.json.
struct DailyRewardsSettingsAsset : SettingsAsset<DailyRewardsSettingsAsset> {
    bool enabled = true;                        // off: the module registers nothing
    bool autoInitializeOnAuth = true;           // binds and syncs after each sign-in
};
using IDailyRewardsSettings = std::shared_ptr<const DailyRewardsSettingsAsset>;

struct DailyRewardsLogger {
    static LogCategory& Service();
    static LogCategory& Claims();
    static LogCategory& Streaks();
};

}
