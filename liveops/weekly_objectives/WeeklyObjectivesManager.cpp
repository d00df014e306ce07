#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesManager, Component);

namespace WeeklyObjectives {

PerRun<Ref<WeeklyObjectivesManager>> WeeklyObjectivesManager::instance;
PerRun<std::string> WeeklyObjectivesManager::LastLoadSourceDescription;

void WeeklyObjectivesManager::OnWake() {
    if (!instance) instance = this;
}      // unbuilt: the event itself
void WeeklyObjectivesManager::RefreshConfig() {}                                // unbuilt
void WeeklyObjectivesManager::UpdateMissionProgress(std::string_view, int) {}   // unbuilt

}
