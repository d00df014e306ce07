/*
 * Carries the calls to the server's instance service over gRPC and turns its answers into the
 * records of FeatureInstance.h. One client lists the instances for the game, the other makes the
 * testers' changes. Both build a wire message and give it to SendAsUser, with a mapping function
 * where the answer has content to hand on.
 */
#include "backend/liveops/instances/FeatureInstanceClients.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "engine/base/Text.h"
#include "feature_instance.pb.h"

namespace Nakama {

static constexpr const char* serviceName = "nakama.api.FeatureInstanceService";

// A template because timed and permanent instances are different wire types that both carry
// requirements.
template <class Instance> static std::vector<Requirement> MapRequirements(const Instance& instance) {
    std::vector<Requirement> requirements;
    for (const wire::Requirement& one : instance.requirements()) requirements.push_back({one.type(), one.value()});
    return requirements;
}

// The values are matched to the fields of FeatureInstance by position. Most neighbours are
// strings, so a changed field order there would still compile and put ids in the wrong places.
static FeatureInstance MapFeatureInstance(const wire::FeatureInstance& instance) {
    std::optional<TimingData> timing;
    // Without timing data the optional stays empty, and FeatureInstanceService then passes the
    // instance over when it looks for times. Zero deltas would instead read as a start and end
    // right now.
    if (instance.has_timing_data()) timing = FromWire(instance.timing_data());
    return {instance.feature_id(), instance.instance_id(), FeatureState(instance.state()), instance.anticipation_secs(),
        timing, instance.config_version(), MapRequirements(instance), instance.container_id(),
        instance.parent_container_id()};
}

static PermanentInstance MapPermanentInstance(const wire::PermanentInstance& instance) {
    return {instance.feature_id(), instance.container_id(), instance.config_version(), MapRequirements(instance)};
}

// Filled while it can still be changed, then returned as a pointer to const, so those who share
// the list cannot alter it.
static FeatureInstanceList MapList(const wire::FeatureInstanceListResp& answer) {
    const auto list = std::make_shared<FeatureInstanceListResult>();
    for (const auto& instance : answer.instances()) list->instances.push_back(MapFeatureInstance(instance));
    for (const auto& instance : answer.permanent_instances())
        list->permanentInstances.push_back(MapPermanentInstance(instance));
    return list;
}

static std::optional<FeatureInstanceConfig> MapFeatureInstanceConfig(
    const wire::FeatureInstanceUpsertConfigResp& answer) {
    // Reading an unset protobuf message gives one with default fields, so without this test a
    // missing configuration would look like one with an empty id.
    if (!answer.has_config()) return std::nullopt;
    const wire::FeatureInstanceConfig& config = answer.config();
    return FeatureInstanceConfig{
        config.id(), config.feature_id(), config.name(), config.description(), config.value(), config.deprecated()};
}

namespace {
class GrpcFeatureInstanceClient final : public GrpcClient<IFeatureInstanceClient>,
                                        public std::enable_shared_from_this<GrpcFeatureInstanceClient> {
public:
    GrpcFeatureInstanceClient() : GrpcClient(serviceName) {}

    Task<FeatureInstanceList> List(CancellationToken token) override {
        wire::FeatureInstanceListReq request;
        // The parameters have to be in the request before it is sent, so they are awaited first.
        // Without a server the request goes on without them, and SendAsUser decides what becomes
        // of it.
        if (Server()) {
            auto asking = Server()->GetDVKParamsAsync();
            const ObParams params = co_await asking;
            NakamaProtoMapper::MapObParams(params, *request.mutable_ob_params());
        }
        auto listing = SendAsUser<wire::FeatureInstanceListResp>("FeatureInstanceList", request, token, &MapList);
        co_return co_await listing;
    }
};

// None of these methods is a coroutine: each fills its request and returns the task of SendAsUser
// as its own.
class GrpcFeatureInstanceDebugClient final : public GrpcClient<IFeatureInstanceDebugClient> {
public:
    GrpcFeatureInstanceDebugClient() : GrpcClient(serviceName) {}

    Task<void> DebugEnd(std::string instanceId, CancellationToken token) override {
        // A blank id ends here and no request is sent. FeatureInstanceDebugService tests the same
        // beforehand, so this matters to those who call the client directly.
        if (IsBlank(instanceId)) return Refuse<void>("instanceId cannot be null, empty, or whitespace", "instanceId");
        wire::FeatureInstanceDebugEndReq request;
        request.set_instance_id(instanceId);
        return SendAsUser<wire::FeatureInstanceDebugEndResp>("FeatureInstanceDebugEnd", request, token);
    }

    // No field is tested, so an empty id is sent as it is. A new field of FeatureInstanceConfig
    // has to be added both here and in MapFeatureInstanceConfig, or it is lost on one of the two
    // ways.
    Task<std::optional<FeatureInstanceConfig>> UpsertConfig(
        FeatureInstanceConfig config, CancellationToken token) override {
        wire::FeatureInstanceUpsertConfigReq request;
        wire::FeatureInstanceConfig& sent = *request.mutable_config();
        sent.set_id(config.id);
        sent.set_feature_id(config.featureId);
        sent.set_name(config.name);
        sent.set_description(config.description);
        sent.set_value(config.value);
        sent.set_deprecated(config.deprecated);
        return SendAsUser<wire::FeatureInstanceUpsertConfigResp>(
            "FeatureInstanceUpsertConfig", request, token, &MapFeatureInstanceConfig);
    }

    Task<void> DeleteConfig(std::string configId, CancellationToken token) override {
        if (IsBlank(configId)) return Refuse<void>("configId cannot be null, empty, or whitespace", "configId");
        wire::FeatureInstanceDeleteConfigReq request;
        request.set_config_id(configId);
        return SendAsUser<wire::FeatureInstanceDeleteConfigResp>("FeatureInstanceDeleteConfig", request, token);
    }

    // Only the parent is tested here. An empty list or a blank container id is refused one level
    // up, in DebugSetParentAsync.
    Task<void> DebugSetParent(
        std::vector<std::string> containerIds, std::string parentContainerId, CancellationToken token) override {
        if (IsBlank(parentContainerId))
            return Refuse<void>("parentContainerId cannot be null, empty, or whitespace", "parentContainerId");
        wire::FeatureInstanceDebugSetParentReq request;
        request.set_parent_container_id(parentContainerId);
        for (const std::string& id : containerIds) request.add_container_ids(id);
        return SendAsUser<wire::FeatureInstanceDebugSetParentResp>("FeatureInstanceDebugSetParent", request, token);
    }
};
}

std::shared_ptr<IFeatureInstanceClient> MakeFeatureInstanceClient() {
    return std::make_shared<GrpcFeatureInstanceClient>();
}
std::shared_ptr<IFeatureInstanceDebugClient> MakeFeatureInstanceDebugClient() {
    return std::make_shared<GrpcFeatureInstanceDebugClient>();
}

}
