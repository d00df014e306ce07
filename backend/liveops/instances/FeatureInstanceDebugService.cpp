/*
 * Tests what a tester passes in, forwards it to the debug client and turns the outcome into a
 * Result. Arguments are tested before readiness, so a blank id gives InvalidArgument even while
 * the client is not ready.
 */
#include "backend/liveops/instances/FeatureInstanceDebugService.h"

#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/instances/FeatureInstanceClients.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"

namespace Nakama {

using Done = FeatureInstanceDebugService::Done;

static Done Invalid(std::string message) {
    return FailWith<void>(FeatureInstanceError::InvalidArgument, std::move(message));
}

// The request comes as a callable so that it starts only once the client is known to be ready. The
// callers' lambdas capture their parameters by reference, which holds because call() runs before
// this function returns. Turned into a coroutine that waits first, it would read parameters that
// are gone.
template <class T, class Call> static auto RunAsync(const INakamaClient& client, CancellationToken token, Call call) {
    if (!client.IsReady())
        return FailWith<T>(FeatureInstanceError::NotReady,
            "IFeatureInstanceDebugClient is not initialized. Call INakamaApiService.InitializeAsync() first.");
    return AsResult<FeatureInstanceError>(call(), token);
}

// RunAsync dereferences the client without a test, so null has to be dealt with here.
FeatureInstanceDebugService::FeatureInstanceDebugService(std::shared_ptr<IFeatureInstanceDebugClient> client)
    : client(NotNull(client, "client")) {}

Done FeatureInstanceDebugService::DebugEndAsync(std::string instanceId, CancellationToken token) {
    if (IsBlank(instanceId)) return Invalid("instanceId is null, empty, or whitespace.");
    return RunAsync<void>(*client, token, [&] { return client->DebugEnd(instanceId, token); });
}

Task<Result<std::optional<FeatureInstanceConfig>, FeatureInstanceError>> FeatureInstanceDebugService::UpsertConfigAsync(
    FeatureInstanceConfig config, CancellationToken token) {
    // The configuration is passed on untested, blank ids included.
    return RunAsync<std::optional<FeatureInstanceConfig>>(
        *client, token, [&] { return client->UpsertConfig(config, token); });
}

Done FeatureInstanceDebugService::DeleteConfigAsync(std::string configId, CancellationToken token) {
    if (IsBlank(configId)) return Invalid("configId is null, empty, or whitespace.");
    return RunAsync<void>(*client, token, [&] { return client->DeleteConfig(configId, token); });
}

Done FeatureInstanceDebugService::DebugSetParentAsync(
    std::vector<std::string> containerIds, std::string parentContainerId, CancellationToken token) {
    if (IsBlank(parentContainerId)) return Invalid("parentContainerId is null, empty, or whitespace.");
    if (containerIds.empty()) return Invalid("containerIds is empty.");
    // The first blank entry refuses the whole list: with "a", "" and "" the message names index 1,
    // and "a" is not sent either.
    for (size_t i = 0; i < containerIds.size(); i++)
        if (IsBlank(containerIds[i]))
            return Invalid(Format("{0} contains a null, empty, or whitespace entry at index {1}.", "containerIds", i));
    return RunAsync<void>(
        *client, token, [&] { return client->DebugSetParent(containerIds, parentContainerId, token); });
}

}
