#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/lava_quest/LavaQuestData.h"

namespace Nakama::LavaQuest {

// The server's quest. A refusal, an epic failure and a number that this build doesn't know all fail the task; nothing
// is repeated.
class ILavaQuestClient : public INakamaClient {
public:
    using Configs = std::map<std::string, LavaQuestConfig>;
    virtual Task<Configs> GetConfigsAsync(std::vector<std::string> containerIds, CancellationToken token = {}) = 0;
    virtual Task<LavaQuestClientSyncResult> SyncAsync(
        std::string containerId, std::optional<LavaQuestLocalRunSnapshot> snapshot, CancellationToken token = {}) = 0;
    virtual Task<LavaQuestStartResult> StartAsync(std::string containerId, CancellationToken token = {}) = 0;
};

// The same service's calls for testers.
class ILavaQuestDebugClient : public INakamaClient {
public:
    virtual Task<LavaQuestDataPtr> SetSurvivorsAsync(
        std::string containerId, std::vector<int> survivorsPerStep, CancellationToken token = {}) = 0;
    virtual Task<LavaQuestDataPtr> ResetRunAsync(std::string containerId, CancellationToken token = {}) = 0;
    virtual Task<LavaQuestDataPtr> ClearRunAsync(std::string containerId, CancellationToken token = {}) = 0;
};

std::shared_ptr<ILavaQuestClient> MakeLavaQuestClient();
std::shared_ptr<ILavaQuestDebugClient> MakeLavaQuestDebugClient();

}
