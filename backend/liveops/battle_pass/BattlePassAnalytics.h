// The battle pass's two analytics events, and the trackers that hear of them.
#pragma once
#include "backend/core/TrackerRegistry.h"
#include "backend/liveops/battle_pass/BattlePassData.h"
#include "backend/liveops/battle_pass/BattlePassInstanceSelection.h"
#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "backend/liveops/common/LiveOpsImpressions.h"

namespace Nakama::BattlePass {

// Declares how battle pass activity reaches the game's analytics. A screen calls
// BattlePassImpressionApi, which builds an impression event and gives it to the registry; the
// registry calls the matching method of the trackers. Events for reached steps come from
// BattlePassStepReachedPayloadBuilder and enter through the registry's other Notify method. The
// two events count steps differently, so their values can't be compared directly.
class IBattlePassContainer;
class IBattlePassService;

// These strings are the keys trackers find in the parameters, so changing a value changes the
// event's format for them.
struct BattlePassImpressionParameterKeys {
    static constexpr const char *Name = "name", *ImpressionTriggerType = "impression_trigger_type",
                                *Placement = "placement", *IsTrackPayer = "is_track_payer",
                                *FeatureInstanceId = "feature_instance_id", *Tracks = "tracks";
};
// CompletedRewards is the one optional key: it is set only if a claimed step exists and differs
// from the current one.
struct BattlePassLiveOpsStepReachedParameterKeys {
    static constexpr const char *Name = "name", *TrackId = "track_id", *CurrentStep = "current_step",
                                *CompletedRewards = "completed_rewards", *Rewards = "rewards", *Balance = "balance",
                                *IsLastStep = "is_last_step", *IsTrackPayer = "is_track_payer",
                                *FeatureInstanceId = "feature_instance_id", *Tracks = "tracks";
};

// The pass was shown.
struct BattlePassImpressionEvent {
    // The tracks text is normalized before it is stored, and the result is also written into the
    // attributes.
    BattlePassImpressionEvent(std::string eventName, std::string name, std::string placement,
        std::string impressionTriggerType, bool isTrackPayer, std::string featureInstanceId,
        const std::string& tracksJson, ImpressionAttributes attributes = {});
    JsonValue ToLiveOpsImpressionParameters() const;

    std::string eventName, name, placement, impressionTriggerType;
    // True if the premium track exists in the data and is unlocked.
    bool isTrackPayer;
    std::string featureInstanceId;
    std::string tracksJson;                     // an array; its steps are the claimed ones, counted from 1
    // Holds just the tracks and whatever the caller gave until BattlePassImpressionApi fills in
    // the full parameters.
    ImpressionAttributes attributes;
};

// The balance has reached a new step of a track; steps count from 0 here.
struct BattlePassStepReachedEvent {
    std::string eventName;
    // The value under "tracks" is itself JSON text, an object that wraps the list, so a reader has
    // to parse it separately.
    JsonValue parameters;
    // Refers into the event, so the result must not outlive it.
    const JsonValue& ToLiveOpsStepReachedParameters() const { return parameters; }
};

using IBattlePassImpressionEvent = BattlePassImpressionEvent;
using IBattlePassLiveOpsStepReachedBattlePassEvent = BattlePassStepReachedEvent;

// A tracker must implement both methods, even if it cares for just one of the events.
class IBattlePassEventTracker {
public:
    virtual ~IBattlePassEventTracker() = default;
    virtual void OnBattlePassImpression(const IBattlePassImpressionEvent& event) = 0;
    virtual void OnLiveOpsStepReachedBattlePass(const IBattlePassLiveOpsStepReachedBattlePassEvent& event) = 0;
};

// Where the game's analytics register; the module makes it.
class BattlePassTrackerRegistry final : public TrackerRegistryBase<IBattlePassEventTracker> {
public:
    void NotifyImpression(const BattlePassImpressionEvent& event) const;
    void NotifyLiveOpsStepReachedBattlePass(const BattlePassStepReachedEvent& event) const;

private:
    // The base class reports its warnings through this hook, and they end up in the battle pass
    // service log.
    void LogWarning(const std::string& message) const override { BattlePassLogger::Service().Warn(message); }
};
using IBattlePassTrackerRegistry = BattlePassTrackerRegistry;  // its name in DravikServices

struct BattlePassImpressionPayloadBuilder {
    static std::string BuildTracksJson(const BattlePassData& data);
};

struct BattlePassStepReachedPayloadBuilder {
    static constexpr const char* LiveOpsStepReachedEventName = "live_ops_step_reached_battlepass";
    // Expects a step counted from 0 and a premium track id that ResolvePremiumTrackId has already
    // cleaned, since the id is looked up exactly as given. The event is returned, not sent.
    static BattlePassStepReachedEvent CreateEvent(const std::string& trackId, int currentStep,
        const BattlePassData& data, const std::string& featureInstanceId, const std::string& liveOpsName,
        const std::string& premiumTrackId);
    // Judges by the balance alone, whether or not the rewards were claimed or the track is locked.
    static int ComputeHighestSatisfiedStepIndex0Based(const std::string& trackId, const BattlePassData& data);  // or -1
    static std::string ResolvePremiumTrackId(const IBattlePassSettings& settings);
};

// Where a screen reports that it shows the pass. What can't be reported is only logged.
class BattlePassImpressionApi {
public:
    static constexpr const char* LiveOpsImpressionEventName = "live_ops_impression_battlepass";
    static constexpr const char* DefaultImpressionName = "battle_pass";
    // The registry and the cache are required. The two callbacks may be empty, in which case the
    // registered service and the settings asset are used.
    BattlePassImpressionApi(std::shared_ptr<BattlePassTrackerRegistry> registry,
        std::shared_ptr<BattlePassFeatureInstanceAssociationCache> featureInstanceCache,
        Callback<std::shared_ptr<IBattlePassService>()> resolveService = nullptr,  // none: that of DravikServices
        Callback<IBattlePassSettings()> resolveSettings = nullptr);

    // Of the only container.
    void TrackBattlePassImpression(const std::string& placement, const std::string& impressionTriggerType) const;
    // The container id comes first. With two strings the other overload is chosen, and the first
    // one is then taken for the placement.
    void TrackBattlePassImpression(
        const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const;

private:
    // Both public methods end here. A null container means that the lookup found none, and nothing
    // is sent.
    void TrackForContainer(const IBattlePassContainer* container, const std::string& placement,
        const std::string& impressionTriggerType) const;

    std::shared_ptr<BattlePassTrackerRegistry> registry;
    // Supplies the feature instance id that belongs to a container's id.
    std::shared_ptr<BattlePassFeatureInstanceAssociationCache> featureInstanceCache;
    // Asked at each impression instead of keeping the service itself, so this object doesn't hold
    // the service alive.
    Callback<std::shared_ptr<IBattlePassService>()> resolveService;
    Callback<IBattlePassSettings()> resolveSettings;
};
using IBattlePassImpressionApi = BattlePassImpressionApi;  // its name in DravikServices

}
