/*
 * Holds the switches and the paid track's id that the content can set, with defaults for what it
 * leaves out, and declares the package's log categories.
 */
#pragma once
#include "sdk/LogCategory.h"
#include "sdk/SettingsAsset.h"

namespace Nakama::BattlePass {

struct BattlePassSettingsConstants {
    static constexpr const char* DefaultPremiumTrackId = "battlepass_premium";
};

// content/settings/BattlePassSettings.json.
struct BattlePassSettingsAsset : SettingsAsset<BattlePassSettingsAsset> {
    bool enabled = true;                        // off: the module registers nothing
    bool autoInitializeOnAuth = true;           // binds and syncs after each sign-in
    // Read this and not the constant, since the content may name another track.
    std::string premiumTrackId = BattlePassSettingsConstants::DefaultPremiumTrackId;
};
using IBattlePassSettings = std::shared_ptr<const BattlePassSettingsAsset>;

struct BattlePassLogger {
    static LogCategory& Service();
    static LogCategory& Claims();
};

}
