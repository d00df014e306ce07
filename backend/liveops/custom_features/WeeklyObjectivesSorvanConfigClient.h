#pragma once
#include "backend/core/NakamaServer.h"

namespace WeeklyObjectives {

inline constexpr const char* SorvanFeatureId = "g_weekly_missions";

// The table of one week as the server hands it out.
struct WeeklyObjectivesRemoteConfig {
    std::string instanceId;
    std::string id;                             // its version
    std::string name;                           // the feature's id
    std::string value;                          // JSON
};
using RemoteConfigs = std::vector<WeeklyObjectivesRemoteConfig>;

// Asks the server's custom features for a week's table; it neither tries again nor keeps an answer.
class IWeeklyObjectivesSorvanConfigClient : public Nakama::INakamaClient {
public:
    // One configuration, or none.
    virtual Task<RemoteConfigs> GetConfigsAsync(std::string instanceId, CancellationToken token = {}) = 0;
};

std::shared_ptr<IWeeklyObjectivesSorvanConfigClient> MakeWeeklyObjectivesSorvanConfigClient();

}
