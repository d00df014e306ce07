// What the impression events of the live-ops services have in common.
#pragma once
#include "backend/liveops/common/LiveOpsEvent.h"
#include "backend/liveops/common/OrderedMap.h"
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"

namespace Nakama {

class FeatureInstanceAssociationCacheBase;

using ImpressionAttributes = OrderedMap<std::string>;
ImpressionAttributes AsAttributes(const JsonValue& parameters);  // the same members, each as text

inline constexpr const char* EmptyTracksJson = "[]";
// A JSON array as it is, or the array "tracks" of an object; anything else is logged under that name and gives the
// empty.
std::string NormalizeTracksJsonOrEmpty(const std::string& tracksJson, const char* eventName, LogCategory& log);

// One way in for impressions: finds the container that was shown, and says in the log why there is none.
struct ImpressionEntry {
    const char* name;  // "TrackBattlePassImpression"
    const char* serviceName;  // "IBattlePassService"
    LogSource log;

    // Both give a container that has data, or none. The service may be none.
    template <class Service> auto OnlyContainer(Service* service) const -> decltype(service->GetContainer("")) {
        if (!service) return SkipWithoutService();
        const auto containers = service->Containers();
        if (containers.size() == 1) return WithData(containers.front().second);
        if (containers.empty()) return Skip("no containers bound.");
        return Skip(Format("multiple containers bound. Use {0}(containerId, placement, impressionTriggerType).", name));
    }
    template <class Service>
    auto NamedContainer(Service* service, const std::string& containerId) const -> decltype(service->GetContainer("")) {
        if (!service) return SkipWithoutService();
        if (containerId.empty()) return Skip("containerId is null or empty.");
        try {
            return WithData(service->GetContainer(containerId));
        } catch (const std::exception& failure) {
            return Skip("unknown container '" + containerId + "': " + failure.what());
        }
    }

    std::string TriggerType(const std::string& impressionTriggerType) const;
    static std::string InstanceId(const FeatureInstanceAssociationCacheBase& cache, const std::string& containerId);

private:
    template <class Container> Container WithData(Container container) const {
        if (container->IsInitialized() && container->CurrentData()) return container;
        return Skip("container '" + container->ContainerId() + "' is not initialized or has no data.");
    }
    std::nullptr_t Skip(const std::string& reason) const;
    std::nullptr_t SkipWithoutService() const { return Skip(serviceName + std::string(" is not registered.")); }
};

}
