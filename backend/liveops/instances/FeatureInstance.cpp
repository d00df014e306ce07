/*
 * Narrows the server's list to the containers of one feature and keeps an instance id for each.
 * Enumerate picks the entries, UpdateFromList rebuilds the map from them and TryGetInstanceId
 * reads it.
 */
#include "backend/liveops/instances/FeatureInstance.h"

namespace Nakama {

ContainerEntries FeatureInstanceContainerFilter::Enumerate(
    const FeatureInstanceList& result, std::string_view featureId) {
    ContainerEntries entries;
    if (!result) return entries;
    const auto matches = [&](const auto& instance) {
        return instance.featureId == featureId && !instance.containerId.empty();
    };
    for (const FeatureInstance& timed : result->instances)
        if (matches(timed))
            entries.push_back({timed.containerId, timed.instanceId, false, timed.state, timed.configVersion});
    for (const PermanentInstance& permanent : result->permanentInstances)
        if (matches(permanent))
            entries.push_back(
                {permanent.containerId, permanent.containerId, true, std::nullopt, permanent.configVersion});
    return entries;
}

void FeatureInstanceAssociationCacheBase::UpdateFromList(const ContainerEntries& entries) {
    // The map is rebuilt, not merged, so a container missing from the new entries is forgotten.
    // Clear relies on this.
    containerIdToInstanceId.clear();
    // Timed entries "a" and "b" and a permanent one for the same container leave "b", in whichever
    // place the permanent one comes.
    for (const FeatureInstanceContainerEntry& entry : entries)
        if (!entry.isPermanent || !containerIdToInstanceId.contains(entry.containerId))
            containerIdToInstanceId[entry.containerId] = entry.instanceId;
}

bool FeatureInstanceAssociationCacheBase::TryGetInstanceId(
    const std::string& containerId, std::string& instanceId) const {
    const auto found = containerIdToInstanceId.find(containerId);
    const bool isKnown = !containerId.empty() && found != containerIdToInstanceId.end();
    // A miss empties the output too, so no id from an earlier call stays in it.
    instanceId = isKnown ? found->second : "";
    return isKnown;
}

}
