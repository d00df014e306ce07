// The quest's analytics events. The package sends none itself: it hands them to the trackers that the game registers.
#pragma once
#include "backend/core/TrackerRegistry.h"
#include "backend/liveops/common/LiveOpsImpressions.h"
#include "backend/liveops/lava_quest/LavaQuestData.h"

namespace Nakama::LavaQuest {

// Keys of the impression alone. The events of a run write theirs as literals in the builders, so
// renaming one that both use, such as "tracks", means changing both places.
struct LavaQuestImpressionParameterKeys {
    static constexpr const char *Name = "name", *ImpressionTriggerType = "impression_trigger_type",
                                *Placement = "placement", *FeatureInstanceId = "feature_instance_id",
                                *Tracks = "tracks", *ContainerId = "container_id", *StartedCount = "started_count",
                                *RunState = "run_state", *CurrentStep = "current_step",
                                *CurrentSurvivors = "current_survivors", *ResurrectCount = "resurrect_count";
};

// The game has shown the quest.
struct LavaQuestImpressionEvent {
    // Copies what it needs from the data and keeps no reference to it. tracksJson is normalized on
    // the way in, so the stored text may differ from the one passed.
    LavaQuestImpressionEvent(std::string containerId, const LavaQuestData& data, std::string featureInstanceId,
        std::string placement, std::string impressionTriggerType, const std::string& tracksJson);
    JsonValue ToLiveOpsImpressionParameters() const;  // without the container and the run
    // The full set: the parameters above plus the container, the started count and the run's
    // fields.
    ImpressionAttributes Attributes() const;

    // eventName says which event this is; name is the feature's analytics name and travels inside
    // the parameters.
    std::string eventName, name, placement, impressionTriggerType, featureInstanceId, tracksJson, containerId;
    int startedCount = 0;
    // Unspecified means that the data had no run, which tells a quest not yet begun from a run
    // that stands at step 0.
    LavaQuestRunState runState = LavaQuestRunState::Unspecified;
    int currentStep = 0, currentSurvivors = 0, resurrectCount = 0;
};

struct LavaQuestStepReachedEvent {
    // A reference into the event, valid no longer than the event itself. The builder has filled
    // the parameters completely, so a tracker can forward them as they are.
    const JsonValue& ToLiveOpsStepReachedParameters() const { return parameters; }
    std::string eventName;
    JsonValue parameters;
};
// The same shape as the step event but a type of its own, so that the wrong Notify method doesn't
// compile.
struct LavaQuestStreakResurrectedEvent {
    const JsonValue& ToLiveOpsStreakResurrectedParameters() const { return parameters; }
    std::string eventName;
    JsonValue parameters;
};
// Its parameters hold two steps: failed_at_step as the run has it, and one lower in the tracks.
struct LavaQuestStreakBrokenEvent {
    const JsonValue& ToLiveOpsStreakBrokenParameters() const { return parameters; }
    std::string eventName;
    JsonValue parameters;
};
using ILavaQuestImpressionEvent = LavaQuestImpressionEvent;
using ILavaQuestLiveOpsStepReachedLavaQuestEvent = LavaQuestStepReachedEvent;
using ILavaQuestLiveOpsStreakResurrectedEvent = LavaQuestStreakResurrectedEvent;
using ILavaQuestLiveOpsStreakBrokenLavaQuestEvent = LavaQuestStreakBrokenEvent;

// ---- Their builders

struct LavaQuestImpressionPayloadBuilder {
    // Gives a bare JSON list as text, where the run events' builders give an object around it.
    static std::string BuildTracksJson(const LavaQuestData& data);
};
struct LavaQuestStepReachedPayloadBuilder {
    // Part of the contract with whoever reads the events, as are the other event names here: a
    // changed name starts a new event.
    static constexpr const char* LiveOpsStepReachedEventName = "live_ops_step_reached_ruvo_dazar";
    // The finish counts as the last level.
    static int ToLiveOpsCurrentStep0Based(const LavaQuestRun& run, int totalLevels);
    // Lists the rewards of earnedReward, what the run has gained so far, not the quest's prize.
    static JsonValue BuildRewards(const LavaQuestRun& run);
    // Public because the builders for broken and resurrected streaks call it too.
    static std::string BuildTracksJson(const LavaQuestData& data, const std::string& trackId, int currentStep0Based);
    // Without totalLevels there are as many as the data say.
    static LavaQuestStepReachedEvent CreateEvent(const LavaQuestData& data, const LavaQuestRun& run,
        const std::string& featureInstanceId, const std::string& liveOpsName, const std::string& trackId,
        std::optional<int> totalLevels = std::nullopt);
};
struct LavaQuestStreakBrokenPayloadBuilder {
    static constexpr const char* LiveOpsStreakBrokenEventName = "live_ops_streak_broken_ruvo_dazar";
    static std::string BuildTracksJson(
        const LavaQuestData& data, const std::string& trackId, int lastReachedStep0Based);
    // Takes the run apart from the data, so the caller can pass the run that was lost even if the
    // data have moved on. The tracks' participation count still comes from the data.
    static LavaQuestStreakBrokenEvent CreateEvent(const LavaQuestData& data, const LavaQuestRun& run,
        const std::string& featureInstanceId, const std::string& liveOpsName, const std::string& trackId);
};
struct LavaQuestStreakResurrectedPayloadBuilder {
    static constexpr const char* LiveOpsStreakResurrectedEventName = "live_ops_streak_resurrected";
    // Needs the data's info to cap the streak's length; without it the run's step is used
    // uncapped.
    static LavaQuestStreakResurrectedEvent CreateEvent(const LavaQuestData& data, const LavaQuestRun& run,
        const std::string& featureInstanceId, const std::string& liveOpsName, const std::string& trackId);
};

// What the game implements to receive the events. All four callbacks are pure, so a new event
// breaks each tracker until it handles it.
class ILavaQuestEventTracker {
public:
    virtual ~ILavaQuestEventTracker() = default;
    // The event is lent for the duration of the call; copy what is needed later.
    virtual void OnLavaQuestImpression(const ILavaQuestImpressionEvent& event) = 0;
    virtual void OnLiveOpsStepReachedLavaQuest(const ILavaQuestLiveOpsStepReachedLavaQuestEvent& event) = 0;
    virtual void OnLiveOpsStreakResurrected(const ILavaQuestLiveOpsStreakResurrectedEvent& event) = 0;
    virtual void OnLiveOpsStreakBrokenLavaQuest(const ILavaQuestLiveOpsStreakBrokenLavaQuestEvent& event) = 0;
};

// A tracker's failure is logged, its cancellation too.
class LavaQuestTrackerRegistry final : public TrackerRegistryBase<ILavaQuestEventTracker> {
public:
    // Const, as sending changes nothing in the registry itself; the trackers are called through
    // non-const references and may change.
    void NotifyImpression(const ILavaQuestImpressionEvent& event) const;
    void NotifyLiveOpsStepReachedLavaQuest(const LavaQuestStepReachedEvent& event) const;
    void NotifyLiveOpsStreakResurrected(const LavaQuestStreakResurrectedEvent& event) const;
    void NotifyLiveOpsStreakBrokenLavaQuest(const LavaQuestStreakBrokenEvent& event) const;

private:
    // Sends the base class's warnings to the quest's own log.
    void LogWarning(const std::string& message) const override;
};
using ILavaQuestTrackerRegistry = LavaQuestTrackerRegistry;  // its name in DravikServices

// Declarations are enough here, since the header names both just inside shared pointers and a
// callback; the source file includes the full types.
class LavaQuestContainerHandler;
class LavaQuestService;

// For the game, when it shows the quest. Where there is nothing to report, the log says why, every time.
class LavaQuestImpressionApi {
public:
    // Name of the event as a whole, while AnalyticsNameLavaQuest below goes out in its "name"
    // parameter and as the track id of its row.
    static constexpr const char* LiveOpsImpressionEventName = "live_ops_impression_ruvo_dazar";
    static constexpr const char* AnalyticsNameLavaQuest = "ruvo_dazar";
    // Without resolveService it asks DravikServices.
    LavaQuestImpressionApi(std::shared_ptr<LavaQuestTrackerRegistry> registry,
        std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache,
        Callback<std::shared_ptr<LavaQuestService>()> resolveService = nullptr);
    // For a quest with a single container. Where there may be several, use the overload that names
    // one.
    void TrackLavaQuestImpression(const std::string& placement, const std::string& impressionTriggerType) const;
    void TrackLavaQuestImpression(
        const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const;

private:
    // The shared end of both overloads; a null container is allowed and sends nothing.
    void Track(const std::shared_ptr<LavaQuestContainerHandler>& container, const std::string& placement,
        const std::string& impressionTriggerType) const;

    std::shared_ptr<LavaQuestTrackerRegistry> registry;
    // Gives the feature instance id that belongs to a container, looked up when the impression is
    // tracked.
    std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache;
    // Never empty after construction, since the constructor puts the default lookup in place of a
    // missing one, so it can be called without a check.
    Callback<std::shared_ptr<LavaQuestService>()> resolveService;
};
using ILavaQuestImpressionApi = LavaQuestImpressionApi;

}
