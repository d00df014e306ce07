/*
 * Turns a quest's data into analytics events and hands them to the registered trackers. For an
 * impression, the API resolves the service, picks a container, reads its current data once and
 * builds the event from that one read; a missing container ends the call there. The builders for
 * steps, broken streaks and resurrections take the data and the run from their caller and return
 * an event that is ready to pass to the matching Notify method. All of them share one row format
 * for the tracks, so a change to it reaches each event.
 */
#include "backend/liveops/lava_quest/LavaQuestAnalytics.h"

#include "backend/liveops/common/RewardEntries.h"
#include "backend/liveops/lava_quest/LavaQuestService.h"
#include "sdk/DravikServices.h"

namespace Nakama::LavaQuest {

using Keys = LavaQuestImpressionParameterKeys;
using StepBuilder = LavaQuestStepReachedPayloadBuilder;

// ---- Events

LavaQuestImpressionEvent::LavaQuestImpressionEvent(std::string containerId, const LavaQuestData& data,
    std::string featureInstanceId, std::string placement, std::string impressionTriggerType,
    const std::string& tracksJson)
    : eventName(LavaQuestImpressionApi::LiveOpsImpressionEventName),
      name(LavaQuestImpressionApi::AnalyticsNameLavaQuest),
      placement(std::move(placement)),
      impressionTriggerType(std::move(impressionTriggerType)),
      featureInstanceId(std::move(featureInstanceId)),
      tracksJson(NormalizeTracksJsonOrEmpty(tracksJson, "LavaQuestImpressionEvent", LavaQuestLogger::Service())),
      containerId(std::move(containerId)),
      startedCount(data.startedCount) {
    // Without a run the event keeps the defaults from the header: state Unspecified, and zero for
    // the step, the survivors and the resurrections. The started count is set before this, as it
    // belongs to the data and not to the run.
    if (!data.run) return;
    runState = data.run->state;
    currentStep = data.run->currentStep;
    currentSurvivors = data.run->currentSurvivors;
    resurrectCount = data.run->resurrectCount;
}

// The narrow set of parameters. Tracks goes in as a string that holds JSON text, not as a nested
// list, so a reader has to parse it a second time.
JsonValue LavaQuestImpressionEvent::ToLiveOpsImpressionParameters() const {
    return JsonValue::Object({{Keys::Name, name}, {Keys::ImpressionTriggerType, impressionTriggerType},
        {Keys::Placement, placement}, {Keys::FeatureInstanceId, featureInstanceId}, {Keys::Tracks, tracksJson}});
}

ImpressionAttributes LavaQuestImpressionEvent::Attributes() const {
    // Starts from the narrow set and adds to it, so a key added there shows up here as well. The
    // run's state goes out as its name, not as a number.
    JsonValue all = ToLiveOpsImpressionParameters();
    all.Set(Keys::ContainerId, containerId);
    all.Set(Keys::StartedCount, startedCount);
    all.Set(Keys::RunState, EnumName(runState));
    all.Set(Keys::CurrentStep, currentStep);
    all.Set(Keys::CurrentSurvivors, currentSurvivors);
    all.Set(Keys::ResurrectCount, resurrectCount);
    return AsAttributes(all);
}

// One row for one track, in a list because the format allows several. The participation count is
// the data's startedCount, which is there even when there is no run.
static JsonValue Tracks(const LavaQuestData& data, const std::string& trackId, int step) {
    JsonValue rows = JsonValue::List();
    rows.Add(
        JsonValue::Object({{"track_id", trackId}, {"participation_count", data.startedCount}, {"current_step", step}}));
    return rows;
}

// The events of a run wrap their rows in an object; the impression doesn't.
std::string StepBuilder::BuildTracksJson(const LavaQuestData& data, const std::string& trackId, int currentStep0Based) {
    // For step 2 and a startedCount of 7 the text holds a "tracks" list with one row: the track
    // id, participation_count 7 and current_step 2. The step is written as given; bringing it into
    // range is the caller's job.
    return JsonValue::Object({{"tracks", Tracks(data, trackId, currentStep0Based)}}).ToText();
}

std::string LavaQuestStreakBrokenPayloadBuilder::BuildTracksJson(
    const LavaQuestData& data, const std::string& trackId, int lastReachedStep0Based) {
    // Same format as for a step reached; just the meaning of the step differs, being the last one
    // the player got past.
    return StepBuilder::BuildTracksJson(data, trackId, lastReachedStep0Based);
}

std::string LavaQuestImpressionPayloadBuilder::BuildTracksJson(const LavaQuestData& data) {
    // The impression has no track id of its own, so it reuses the analytics name. A quest without
    // a run reports step 0, and the step isn't capped at the last level as it is in the step
    // event.
    return Tracks(data, LavaQuestImpressionApi::AnalyticsNameLavaQuest, data.run ? data.run->currentStep : 0).ToText();
}

int StepBuilder::ToLiveOpsCurrentStep0Based(const LavaQuestRun& run, int totalLevels) {
    // With 5 levels, steps 0 to 4 stay as they are and a finished run's 5 becomes 4. When the
    // number of levels is unknown (0 or less) there is nothing to cap by, and the run's step
    // passes through.
    return totalLevels < 1 ? run.currentStep : std::min(run.currentStep, totalLevels - 1);
}

JsonValue StepBuilder::BuildRewards(const LavaQuestRun& run) { return RewardEntries(run.earnedReward); }

LavaQuestStepReachedEvent StepBuilder::CreateEvent(const LavaQuestData& data, const LavaQuestRun& run,
    const std::string& featureInstanceId, const std::string& liveOpsName, const std::string& trackId,
    std::optional<int> totalLevels) {
    // The caller's number wins, even if it is 0; the data's info is asked just when the caller
    // gives none, and no info means 0, which reads as unknown.
    const int total = totalLevels.value_or(data.info ? data.info->totalLevels : 0);
    const int step = ToLiveOpsCurrentStep0Based(run, total);
    // With 5 levels, step 4 is the last, and so is any step of a won run. With an unknown total
    // this is false even for a win, as total - 1 would be -1 and every step would pass for the
    // last.
    const bool isLastStep = total >= 1 && (run.HasWon() || step >= total - 1);
    return {LiveOpsStepReachedEventName,
        JsonValue::Object({{"name", liveOpsName}, {"track_id", trackId}, {"current_step", step},
            {"rewards", BuildRewards(run)}, {"is_last_step", isLastStep}, {"feature_instance_id", featureInstanceId},
            {"tracks", BuildTracksJson(data, trackId, step)}})};
}

LavaQuestStreakBrokenEvent LavaQuestStreakBrokenPayloadBuilder::CreateEvent(const LavaQuestData& data,
    const LavaQuestRun& run, const std::string& featureInstanceId, const std::string& liveOpsName,
    const std::string& trackId) {
    // currentStep counts from 0, so the last step passed is one lower: failing at 3 gives 2. The
    // max keeps a failure at step 0 from giving -1. Note that failed_at_step carries the raw step
    // while the tracks carry this lower one.
    const int lastReachedStep = std::max(run.currentStep, 1) - 1;
    return {LiveOpsStreakBrokenEventName,
        JsonValue::Object({{"name", liveOpsName}, {"track_id", trackId}, {"failed_at_step", run.currentStep},
            {"resurrect_count", run.resurrectCount}, {"feature_instance_id", featureInstanceId},
            {"tracks", BuildTracksJson(data, trackId, lastReachedStep)}})};
}

LavaQuestStreakResurrectedEvent LavaQuestStreakResurrectedPayloadBuilder::CreateEvent(const LavaQuestData& data,
    const LavaQuestRun& run, const std::string& featureInstanceId, const std::string& liveOpsName,
    const std::string& trackId) {
    // The streak's length is the capped step, and the tracks get the same value so that both
    // agree.
    const int step = StepBuilder::ToLiveOpsCurrentStep0Based(run, data.info ? data.info->totalLevels : 0);
    return {LiveOpsStreakResurrectedEventName,
        JsonValue::Object({{"name", liveOpsName}, {"track_id", trackId}, {"feature_instance_id", featureInstanceId},
            {"streak_length", step}, {"resurrect_count", run.resurrectCount},
            {"tracks", StepBuilder::BuildTracksJson(data, trackId, step)}})};
}

// ---- Trackers

void LavaQuestTrackerRegistry::NotifyImpression(const ILavaQuestImpressionEvent& event) const {
    // The name passed along with the call must be kept in step with the method by hand, as nothing
    // checks that the two match.
    Dispatch([&](auto& tracker) { tracker.OnLavaQuestImpression(event); }, "OnLavaQuestImpression");
}
void LavaQuestTrackerRegistry::NotifyLiveOpsStepReachedLavaQuest(const LavaQuestStepReachedEvent& event) const {
    Dispatch([&](auto& tracker) { tracker.OnLiveOpsStepReachedLavaQuest(event); }, "OnLiveOpsStepReachedLavaQuest");
}
void LavaQuestTrackerRegistry::NotifyLiveOpsStreakResurrected(const LavaQuestStreakResurrectedEvent& event) const {
    Dispatch([&](auto& tracker) { tracker.OnLiveOpsStreakResurrected(event); }, "OnLiveOpsStreakResurrected");
}
void LavaQuestTrackerRegistry::NotifyLiveOpsStreakBrokenLavaQuest(const LavaQuestStreakBrokenEvent& event) const {
    Dispatch([&](auto& tracker) { tracker.OnLiveOpsStreakBrokenLavaQuest(event); }, "OnLiveOpsStreakBrokenLavaQuest");
}
void LavaQuestTrackerRegistry::LogWarning(const std::string& message) const {
    LavaQuestLogger::Service().Warn(message);
}

// ---- Impressions

static constexpr ImpressionEntry entry{"TrackLavaQuestImpression", "ILavaQuestService", &LavaQuestLogger::Service};

// The registry and the cache are required. The service is looked up at each impression rather than
// here, so the API can be built before the service is registered and follows a later replacement.
LavaQuestImpressionApi::LavaQuestImpressionApi(std::shared_ptr<LavaQuestTrackerRegistry> registry,
    std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache,
    Callback<std::shared_ptr<LavaQuestService>()> resolveService)
    : registry(NotNull(registry, "registry")),
      featureInstanceCache(NotNull(featureInstanceCache, "featureInstanceCache")),
      resolveService(resolveService ? resolveService : [] { return DravikServices::TryGet<ILavaQuestService>(); }) {}

void LavaQuestImpressionApi::TrackLavaQuestImpression(
    const std::string& placement, const std::string& impressionTriggerType) const {
    // The service's shared pointer is a temporary that lives to the end of this statement, so it
    // stays alive until Track has returned. Splitting the line would need a variable to hold it.
    Track(entry.OnlyContainer(resolveService().get()), placement, impressionTriggerType);
}

void LavaQuestImpressionApi::TrackLavaQuestImpression(
    const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const {
    Track(entry.NamedContainer(resolveService().get(), containerId), placement, impressionTriggerType);
}

void LavaQuestImpressionApi::Track(const std::shared_ptr<LavaQuestContainerHandler>& container,
    const std::string& placement, const std::string& impressionTriggerType) const {
    // No container means no event; entry has already dealt with the reason by then.
    if (!container) return;
    // Held for the whole call, so that the event's run fields and its tracks describe the same
    // moment even if the container takes new data meanwhile.
    const LavaQuestDataPtr data = container->CurrentData();
    // The event is a temporary that the trackers get by reference; one that wants it after its
    // callback has to copy it. The placement and the trigger type pass through their clean-up
    // here, so the event's constructor takes them as they come.
    registry->NotifyImpression(
        {container->ContainerId(), *data, ImpressionEntry::InstanceId(*featureInstanceCache, container->ContainerId()),
            ImpressionSanitizer::SanitizePlacement(placement), entry.TriggerType(impressionTriggerType),
            LavaQuestImpressionPayloadBuilder::BuildTracksJson(*data)});
}

}
