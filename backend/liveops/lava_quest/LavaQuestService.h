#pragma once
#include "backend/liveops/common/ContainerService.h"
#include "backend/liveops/lava_quest/LavaQuestContainerHandler.h"

namespace Nakama::LavaQuest {

using LavaQuestSyncFailure = ContainerSyncFailure<LavaQuestError>;
using LavaQuestSyncAllResult = ContainerSyncAllResult<LavaQuestSyncAllStatus, LavaQuestError>;

// The signed-in player's quests; LavaQuestModule hands it out. Every bind makes new handlers, so each sign-in
// does: subscribe to them again on onContainersChanged.
class LavaQuestService final : public ContainerService<LavaQuestFeature> {
public:
    explicit LavaQuestService(const ContainerParts<LavaQuestFeature>& parts);

    Task<void> BindContainerIds(const Ids& containerIds, CancellationToken token = {});
    Task<Outcome<SyncAllResult>> SyncAllAsync(CancellationToken token = {});
    // Without ids, of all containers.
    Task<Outcome<Configs>> GetConfigsAsync(std::optional<Ids> containerIds = {}, CancellationToken token = {});
    Task<void> ShutdownAsync() override;

    // ---- As the container's own

    Task<Outcome<LavaQuestStartResult>> StartAsync(const std::string& containerId = "", CancellationToken token = {});
    LavaQuestLevelWinResult LevelWin(const std::string& containerId = "");
    LavaQuestLevelWinResult ProgressTo(int targetStepNum, const std::string& containerId = "");
    LavaQuestLevelLoseResult LevelLose(const std::string& containerId = "");
    LavaQuestResurrectResult Resurrect(const std::string& containerId = "");
    LavaQuestClaimResult Claim(const std::string& containerId = "");

    // After each round in which every container reached the server.
    LiveOpsEvent<> onAllSynced{&LavaQuestLogger::Service, "OnAllSynced subscriber threw; continuing."};

private:
    void Rebind(const Ids& distinct) override;
    void PruneCacheToBoundContainers(const Ids& distinct);
    void RaiseSyncAllEventsAfterRound(const SyncAllResult& round, bool isCompleteWithoutFailure) override;
};
using ILavaQuestService = LavaQuestService;     // its name in DravikServices

}
