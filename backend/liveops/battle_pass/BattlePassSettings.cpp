#include "backend/liveops/battle_pass/BattlePassSettings.h"

#include "engine/base/TypeTable.h"

RECORD_TABLE(Nakama::BattlePass::BattlePassSettingsAsset, FIELD_AS(enabled, "_enabled"),
    FIELD_AS(autoInitializeOnAuth, "_autoInitializeOnAuth"), FIELD_AS(premiumTrackId, "_premiumTrackId"));

namespace Nakama::BattlePass {

static LogCategory& Category(const char* name) {
    static LogContext& context = *new LogContext("BattlePassLogger");  // used until the very end
    return *context.GetOrCreateCategory(name).Reference();
}
LogCategory& BattlePassLogger::Service() { return Category("Service"); }
LogCategory& BattlePassLogger::Claims() { return Category("Claims"); }

}
