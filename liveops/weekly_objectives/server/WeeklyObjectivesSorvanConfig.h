// Which week the server has given the player, and whether its table can be played. False comes with an error text.
#pragma once
#include "backend/liveops/custom_features/WeeklyObjectivesSorvanConfigClient.h"
#include "backend/liveops/instances/FeatureInstance.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"

namespace WeeklyObjectives {

struct WeeklyObjectivesSorvanConfig {
    static bool TryParse(std::string_view json, WeeklyObjectivesConfig& config, std::string& error);
};

struct WeeklyObjectivesSorvanResolution {
    using Container = Nakama::FeatureInstanceContainerEntry;
    static bool TrySelectRunning(const Nakama::FeatureInstanceList& list, Container& container, std::string& error);
    static bool TryResolve(const Nakama::FeatureInstanceList& list, const RemoteConfigs& configs, Container& container,
        WeeklyObjectivesConfig& config, std::string& error);
};

}
