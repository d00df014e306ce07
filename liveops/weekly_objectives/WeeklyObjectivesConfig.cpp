#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "app/startup/remote/EventRecords.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"

RECORD_TABLE(RemoteWeeklyObjectivesStatus, FIELD(isActive), FIELD(unlockLevel));
RECORD_TABLE(RemoteWeeklyObjectivesConfig, FIELD(jsonWeeklyObjectivesConfig));
RECORD_TABLE(WeeklyObjectives::WeeklyMissionConfigData, FIELD(missionIndex), FIELD(type), FIELD(target), FIELD(tokens),
    FIELD(rewardType), FIELD(rewardAmount));
RECORD_TABLE(WeeklyObjectives::WeeklyDayConfigData, FIELD(dayIndex), FIELD(missions));
RECORD_TABLE(WeeklyObjectives::WeeklyMilestoneConfigData, FIELD(milestoneIndex), FIELD(tokensRequired), FIELD(coins),
    FIELD(lives), FIELD(addSlot), FIELD(moveBox), FIELD(fillBox));
RECORD_TABLE(
    WeeklyObjectives::WeeklyObjectivesConfig, FIELD(isActive), FIELD(unlockLevel), FIELD(days), FIELD(milestones));

namespace WeeklyObjectives {

void WeeklyObjectivesConfig::PopulateDefaults() {
    const WeeklyObjectivesConfig* builtIn = LoadAsset<WeeklyObjectivesConfig>("WeeklyObjectivesDefaults");
    if (!builtIn) return;
    days = builtIn->days;
    milestones = builtIn->milestones;
}

const WeeklyMissionConfigData* WeeklyObjectivesConfig::FindMission(int day, int missionIndex) const {
    if (day < 1 || day > int(days.size())) return nullptr;
    for (const WeeklyMissionConfigData& mission : days[size_t(day - 1)].missions)
        if (mission.missionIndex == missionIndex) return &mission;
    return nullptr;
}

}
