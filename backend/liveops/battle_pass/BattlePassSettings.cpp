/*
 * Ties the settings fields to the underscored keys under which they are stored, and looks up the
 * package's two log categories by name at each call.
 */
#include "backend/liveops/battle_pass/BattlePassSettings.h"

#include "engine/base/TypeTable.h"
#include "sdk/DravikLog.h"

RECORD_TABLE(Nakama::BattlePass::BattlePassSettingsAsset, FIELD_AS(enabled, "_enabled"),
    FIELD_AS(autoInitializeOnAuth, "_autoInitializeOnAuth"), FIELD_AS(premiumTrackId, "_premiumTrackId"));

namespace Nakama::BattlePass {

LogCategory& BattlePassLogger::Service() { return PackageLog("BattlePassLogger", "Service"); }
LogCategory& BattlePassLogger::Claims() { return PackageLog("BattlePassLogger", "Claims"); }

}
