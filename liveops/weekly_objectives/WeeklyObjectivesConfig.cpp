#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "app/startup/remote/EventRecords.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"

RECORD_TABLE(RemoteWeeklyObjectivesStatus, FIELD(isActive), FIELD(unlockLevel));
RECORD_TABLE(RemoteWeeklyObjectivesConfig, FIELD(jsonWeeklyObjectivesConfig));
RECORD_TABLE(WeeklyMissionConfigData, FIELD(missionIndex), FIELD(type), FIELD(target), FIELD(tokens), FIELD(rewardType),
    FIELD(rewardAmount));
RECORD_TABLE(WeeklyDayConfigData, FIELD(dayIndex), FIELD(missions));
RECORD_TABLE(WeeklyMilestoneConfigData, FIELD(milestoneIndex), FIELD(tokensRequired), FIELD(coins), FIELD(lives),
    FIELD(addSlot), FIELD(moveBox), FIELD(fillBox));
RECORD_TABLE(WeeklyObjectivesConfig, FIELD(isActive), FIELD(unlockLevel), FIELD(days), FIELD(milestones));

void WeeklyObjectivesConfig::PopulateDefaults() {
    const WeeklyObjectivesConfig* builtIn = LoadAsset<WeeklyObjectivesConfig>("WeeklyObjectivesDefaults");
    if (!builtIn) return;
    days = builtIn->days;
    milestones = builtIn->milestones;
}
