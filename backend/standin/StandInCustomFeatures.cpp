/*
 * Answers a call for configs from a single map by instance id. The call only reads it, so the map
 * changes through Load or through code that sets the public field, and Save writes it whole.
 */
#include "backend/standin/StandInCustomFeatures.h"
#include "custom_features.pb.h"
#include "engine/base/StoredJson.h"

namespace wire = nakama::api;

RECORD_TABLE(Nakama::StandInCustomFeatures::VersionedConfig, FIELD(featureId), FIELD(version), FIELD(config));

namespace Nakama {

StandInCustomFeatures::StandInCustomFeatures(StandInBackend& backend) {
    backend.On<wire::CustomFeaturesGetConfigsReq, wire::CustomFeaturesGetConfigsResp>(
        getConfigs, [this](auto& request, auto& answer, auto&) {
            for (const std::string& instanceId : request.instance_ids()) {
                const auto found = configs.find(instanceId);
                // An unknown id is left out of the answer and isn't an error, so asking for two
                // ids of which one is known gives one entry.
                if (found == configs.end()) continue;
                wire::CustomFeaturesVersionedConfig& entry = (*answer.mutable_configs())[instanceId];
                entry.set_feature_id(found->second.featureId);
                entry.set_version(found->second.version);
                entry.set_config(found->second.config);
            }
        });
}

JsonValue StandInCustomFeatures::Save() const { return ToStoredJson(configs); }
void StandInCustomFeatures::Load(const JsonValue& json) { configs = FromStoredJson<decltype(configs)>(json); }

static StandInServiceOf<StandInCustomFeatures> entry("customFeatures");

}
