#pragma once
#include "backend/liveops/instances/FeatureInstanceService.h"

namespace Nakama {

class IFeatureInstanceDebugClient;

// Lets testers change the server's directory. The kept list shows a change only once it is fetched again.
class FeatureInstanceDebugService {
public:
    using Done = Task<Result<FeatureInstanceError>>;
    explicit FeatureInstanceDebugService(std::shared_ptr<IFeatureInstanceDebugClient> client);

    Done DebugEndAsync(std::string instanceId, CancellationToken token = {});
    Task<Result<std::optional<FeatureInstanceConfig>, FeatureInstanceError>> UpsertConfigAsync(
        FeatureInstanceConfig config, CancellationToken token = {});
    Done DeleteConfigAsync(std::string configId, CancellationToken token = {});
    Done DebugSetParentAsync(
        std::vector<std::string> containerIds, std::string parentContainerId, CancellationToken token = {});

private:
    std::shared_ptr<IFeatureInstanceDebugClient> client;
};
using IFeatureInstanceDebugService = FeatureInstanceDebugService;  // its name in DravikServices

}
