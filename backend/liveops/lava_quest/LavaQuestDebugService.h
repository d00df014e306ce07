#pragma once
#include "backend/liveops/lava_quest/LavaQuestService.h"

namespace Nakama::LavaQuest {

// Lets testers change a quest, on the device or on the server. The container must be bound and have a snapshot.
class LavaQuestDebugService : public std::enable_shared_from_this<LavaQuestDebugService> {
public:
    using DataOutcome = Result<LavaQuestDataPtr, LavaQuestError>;
    using StartOutcome = Result<LavaQuestStartResult, LavaQuestError>;
    LavaQuestDebugService(std::shared_ptr<ILavaQuestDebugClient> debugClient, std::shared_ptr<LavaQuestService> hooks);

    // ---- On the device. The last two throw KeyNotFoundException where the others answer with an error.

    Task<DataOutcome> ResetAsync(std::string containerId, CancellationToken token = {});
    Task<DataOutcome> SetStateAsync(std::string containerId, LavaQuestRunState state, CancellationToken token = {});
    Task<void> ClearCooldownLocalAsync(std::string containerId, CancellationToken token = {});
    LavaQuestCooldownDebugInfo GetCooldownDebugInfo(const std::string& containerId) const;

    // ---- With the server

    // On the device first; there it stays when the server is away.
    Task<DataOutcome> SetSurvivorsAsync(
        std::string containerId, std::vector<int> survivorsPerStep, CancellationToken token = {});
    Task<DataOutcome> ResetRunAsync(std::string containerId, CancellationToken token = {});
    Task<DataOutcome> ClearRunAsync(std::string containerId, CancellationToken token = {});
    Task<StartOutcome> StartAsync(std::string containerId, CancellationToken token = {});  // also during a run
    Task<StartOutcome> ForceStartAsync(std::string containerId, CancellationToken token = {});  // past all local gates

private:
    using HandlerPtr = std::shared_ptr<LavaQuestContainerHandler>;
    using Rpc = Task<LavaQuestDataPtr> (ILavaQuestDebugClient::*)(std::string, CancellationToken);
    Result<HandlerPtr, LavaQuestError> Resolve(const std::string& containerId, const CancellationToken& token) const;
    HandlerPtr ResolveOrThrow(const std::string& containerId) const;
    Task<DataOutcome> RunServerRpcAsync(const char* label, Rpc rpc, std::string containerId, CancellationToken token);

    std::shared_ptr<ILavaQuestDebugClient> debugClient;
    std::shared_ptr<LavaQuestService> hooks;
};
using ILavaQuestDebugService = LavaQuestDebugService;  // its name in DravikServices

}
