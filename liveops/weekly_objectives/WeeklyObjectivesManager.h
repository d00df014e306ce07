#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

namespace WeeklyObjectives {

// Runs the weekly missions: counts what the player does, pays missions and chests. One for the run.
class WeeklyObjectivesManager : public Component {
public:
    static PerRun<Ref<WeeklyObjectivesManager>> instance;
    static PerRun<std::string>
        LastLoadSourceDescription;   // where the settings came from, for testers; empty: not yet loaded

    void RefreshConfig();                       // takes the hub's settings
    void UpdateMissionProgress(std::string_view missionType, int delta);        // such as "EARN_COINS"

protected:
    void OnWake() override;
};

}
