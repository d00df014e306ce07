#pragma once
#include "backend/standin/StandInBackend.h"

namespace Nakama {

// The stand-in server's settings of features that the game defines itself, the same for all players.
class StandInCustomFeatures final : public StandInService {
public:
    static constexpr const char* getConfigs = "CustomFeatures/CustomFeaturesGetConfigs";  // for Refuse, Hold and Calls

    struct VersionedConfig {
        std::string featureId, version, config;
    };

    explicit StandInCustomFeatures(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;

    std::map<std::string, VersionedConfig> configs;  // by instance id
};

}
