#pragma once
#include "backend/liveops/instances/FeatureInstance.h"

namespace Nakama::BattlePass {

// One candidate for the active container.
struct BattlePassInstanceInfo {
    std::string containerId, instanceId;        // a permanent one has no instance id
    std::string state;                          // a FeatureState by name or number; read when there is no stateKind
    std::optional<FeatureState> stateKind;
    bool isPermanent = false;
    std::optional<FeatureState> GetResolvedLifecycleState() const;
};
using BattlePassInstanceInfos = std::vector<BattlePassInstanceInfo>;

// The first permanent, running or announced instance wins, then the first finished one, then the first of all.
struct BattlePassInstanceSelection {
    struct BattlePassActiveContainerResolution {
        std::string runningOrPermanentSlotId, finishedSlotId, preferredContainerId;  // empty: none
        bool shouldNotifyFinishedOnly = false, isLifecycleUnspecified = false;
        bool HasRunningAndFinishedSlots() const { return !runningOrPermanentSlotId.empty() && !finishedSlotId.empty(); }
    };
    static BattlePassActiveContainerResolution ResolveActiveContainer(const BattlePassInstanceInfos& instances);
    static std::string ComputePreferredId(
        const BattlePassInstanceInfos& instances, const std::string& runningId, const std::string& finishedId);
    static std::string PickPreferredActiveContainerId(const BattlePassInstanceInfos& instances) {
        return ResolveActiveContainer(instances).preferredContainerId;
    }
};

struct BattlePassInstanceAssociationEntries {
    static ContainerEntries FromInstanceInfos(const BattlePassInstanceInfos& instances);
};

// Filled after each sign-in; the analytics read it.
class BattlePassFeatureInstanceAssociationCache : public FeatureInstanceAssociationCacheBase {};
using IBattlePassFeatureInstanceAssociationCache = BattlePassFeatureInstanceAssociationCache;  // in DravikServices

}
