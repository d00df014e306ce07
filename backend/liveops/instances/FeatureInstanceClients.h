/*
 * Declares the calls to the server's instance directory as two interfaces, one for the game and
 * one for testers, with a function to make each. The services depend on the interfaces alone, so
 * the gRPC classes stay private to their source file.
 */
#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/instances/FeatureInstance.h"

namespace Nakama {

// The server's instance directory.
class IFeatureInstanceClient : public INakamaClient {
public:
    virtual Task<FeatureInstanceList> List(CancellationToken token = {}) = 0;
};

// The same service's calls for testers.
class IFeatureInstanceDebugClient : public INakamaClient {
public:
    virtual Task<void> DebugEnd(std::string instanceId, CancellationToken token = {}) = 0;
    // The value is empty when the server's answer holds no configuration.
    virtual Task<std::optional<FeatureInstanceConfig>> UpsertConfig(
        FeatureInstanceConfig config, CancellationToken token = {}) = 0;
    virtual Task<void> DeleteConfig(std::string configId, CancellationToken token = {}) = 0;
    virtual Task<void> DebugSetParent(
        std::vector<std::string> containerIds, std::string parentContainerId, CancellationToken token = {}) = 0;
};

// Makes a new client each time; FeatureInstanceModule registers it with the server.
std::shared_ptr<IFeatureInstanceClient> MakeFeatureInstanceClient();
std::shared_ptr<IFeatureInstanceDebugClient> MakeFeatureInstanceDebugClient();

}
