/*
 * Fetches the configuration of one instance from Nakama's custom features over gRPC. A blank id or
 * a missing sign-in ends in a failed task before anything is sent. The answer then goes through
 * the mapper, which gives one entry or none.
 */
#include "backend/liveops/custom_features/WeeklyObjectivesSorvanConfigClient.h"
#include "backend/core/GrpcClient.h"
#include "custom_features.pb.h"
#include "engine/base/Text.h"

namespace WeeklyObjectives {

namespace {

struct WeeklyObjectivesSorvanConfigMapper {
    static RemoteConfigs Map(const wire::CustomFeaturesGetConfigsResp& response, const std::string& instanceId) {
        const auto found = response.configs().find(instanceId);
        // An entry under the right id but of another feature counts as none, so a caller never
        // gets a foreign table to parse.
        if (found == response.configs().end() || found->second.feature_id() != SorvanFeatureId) return {};
        return {{instanceId, found->second.version(), found->second.feature_id(), found->second.config()}};
    }
};

class WeeklyObjectivesSorvanConfigClient final : public Nakama::GrpcClient<IWeeklyObjectivesSorvanConfigClient> {
public:
    WeeklyObjectivesSorvanConfigClient() : GrpcClient("nakama.api.CustomFeatures") {}

    Task<RemoteConfigs> GetConfigsAsync(std::string instanceId, CancellationToken token) override {
        if (IsBlank(instanceId)) return Nakama::Refuse<RemoteConfigs>("Instance ID is required.", "instanceId");
        if (const auto server = Server(); !server || !server->IsAuthenticated())
            return Task<RemoteConfigs>::FromException(
                InvalidOperationException("Authenticate before fetching weekly configs."));
        wire::CustomFeaturesGetConfigsReq request;
        request.add_instance_ids(instanceId);
        // The id is copied into the lambda, since the answer comes after this method has returned.
        return SendAsUser<wire::CustomFeaturesGetConfigsResp>(
            "CustomFeaturesGetConfigs", request, std::move(token), [instanceId](const auto& response) {
                return WeeklyObjectivesSorvanConfigMapper::Map(response, instanceId);
            });
    }
};

}

std::shared_ptr<IWeeklyObjectivesSorvanConfigClient> MakeWeeklyObjectivesSorvanConfigClient() {
    return std::make_shared<WeeklyObjectivesSorvanConfigClient>();
}

}
