/*
 * Picks the container to show from a list of instances and turns that list into association
 * entries. One pass notes the first running and the first finished container, and
 * ComputePreferredId then chooses between them, so the order of the list decides ties.
 */
#include "backend/liveops/battle_pass/BattlePassInstanceSelection.h"

#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"

namespace Nakama::BattlePass {

std::optional<FeatureState> BattlePassInstanceInfo::GetResolvedLifecycleState() const {
    // The typed state wins over the text; the text is tried as a name, then as a number, which is
    // cast without a check that a state has that value.
    if (stateKind) return stateKind;
    if (FeatureState named{}; ParseEnum(Trim(state), named)) return named;
    if (int number = 0; TryParseInt(state, number)) return FeatureState(number);
    return std::nullopt;
}

BattlePassInstanceSelection::BattlePassActiveContainerResolution BattlePassInstanceSelection::ResolveActiveContainer(
    const BattlePassInstanceInfos& instances) {
    if (instances.empty()) return {};
    std::string running, finished;
    for (const BattlePassInstanceInfo& instance : instances) {
        // A permanent instance counts as running whatever its state says. With A finished and B
        // permanent, B is preferred and A still fills the finished slot.
        const auto state = instance.isPermanent ? FeatureState::Running : instance.GetResolvedLifecycleState();
        if (state == FeatureState::Running || state == FeatureState::Anticipation) {
            if (running.empty()) running = instance.containerId;
        } else if (state == FeatureState::Finished) {
            if (finished.empty()) finished = instance.containerId;
        } else if (state)
            BattlePassLogger::Service().WarnFormat(
                "Unexpected FeatureState '{0}' for container '{1}'. Treating as non-preferential for active selection.",
                EnumName(*state), instance.containerId);
    }
    return {running, finished, ComputePreferredId(instances, running, finished), running.empty() && !finished.empty(),
        running.empty() && finished.empty()};
}

std::string BattlePassInstanceSelection::ComputePreferredId(
    const BattlePassInstanceInfos& instances, const std::string& runningId, const std::string& finishedId) {
    if (!runningId.empty()) return runningId;
    // The test for an empty list guards the access to the first element; the answer is then an
    // empty id.
    return !finishedId.empty() || instances.empty() ? finishedId : instances[0].containerId;
}

ContainerEntries BattlePassInstanceAssociationEntries::FromInstanceInfos(const BattlePassInstanceInfos& instances) {
    ContainerEntries entries;
    for (const BattlePassInstanceInfo& one : instances)
        entries.push_back({one.containerId, one.isPermanent ? one.containerId : one.instanceId, one.isPermanent});
    return entries;
}

}
