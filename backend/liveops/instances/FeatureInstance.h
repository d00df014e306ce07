// Which run of which live-ops feature stands in which container, as the server lists it for one player.
#pragma once
#include "backend/core/Records.h"
#include "engine/base/DateTime.h"
#include <map>

namespace Nakama {

enum class FeatureInstanceError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class FeatureState { NotStarted, Anticipation, Running, Finished };  // other numbers pass as they come

struct Requirement {
    std::string type, value;
};

struct FeatureInstance {
    std::string featureId, instanceId;
    FeatureState state = FeatureState::NotStarted;
    int anticipationSeconds = 0;
    std::optional<TimingData> timingData;       // seconds since start and end: the second is negative while it runs
    std::string configVersion;
    std::vector<Requirement> requirements;
    std::string containerId, parentContainerId; // empty: none
};

// One that is always on.
struct PermanentInstance {
    std::string featureId, containerId, configVersion;
    std::vector<Requirement> requirements;
};

struct FeatureInstanceListResult {
    std::vector<FeatureInstance> instances;
    std::vector<PermanentInstance> permanentInstances;
};
using FeatureInstanceList = std::shared_ptr<const FeatureInstanceListResult>;

struct FeatureInstanceConfig {
    std::string id, featureId, name, description, value;
    bool deprecated = false;
};

// The times of one container at the moment when they were asked for.
struct FeatureInstanceTiming {
    FeatureInstanceTiming() = default;
    FeatureInstanceTiming(
        DateTime startUtc, DateTime endUtc, TimeSpan remaining, TimeSpan timeUntilStart, FeatureState state)
        : isValid(true),
          startUtc(startUtc),
          endUtc(endUtc),
          remaining(remaining),
          timeUntilStart(timeUntilStart),
          state(state) {}
    bool HasStarted() const { return isValid && timeUntilStart <= TimeSpan(); }
    bool HasEnded() const { return isValid && remaining <= TimeSpan(); }

    bool isValid = false;
    DateTime startUtc, endUtc;
    TimeSpan remaining, timeUntilStart;
    FeatureState state = FeatureState::NotStarted;
};

struct FeatureInstanceContainerEntry {
    std::string containerId;
    std::string instanceId;                     // of a permanent one: its container's
    bool isPermanent = false;
    std::optional<FeatureState> stateKind;      // none for a permanent one
    std::string configVersion;
};
using ContainerEntries = std::vector<FeatureInstanceContainerEntry>;

struct FeatureInstanceContainerFilter {
    // The feature's timed entries, then its permanent ones; a container may come more than once. The list may be none.
    static ContainerEntries Enumerate(const FeatureInstanceList& result, std::string_view featureId);
};

// A feature's instance id for each container. Each feature derives its own, by which DravikServices knows it.
class FeatureInstanceAssociationCacheBase {
public:
    void UpdateFromList(const ContainerEntries& entries);  // the last timed entry wins, else the first permanent one
    void Clear() { UpdateFromList({}); }
    bool TryGetInstanceId(const std::string& containerId, std::string& instanceId) const;
    int Count() const { return int(containerIdToInstanceId.size()); }

private:
    std::map<std::string, std::string> containerIdToInstanceId;
};

}
