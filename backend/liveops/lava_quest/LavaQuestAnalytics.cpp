#include "backend/liveops/lava_quest/LavaQuestAnalytics.h"

#include "backend/liveops/common/RewardEntries.h"
#include "backend/liveops/lava_quest/LavaQuestService.h"
#include "sdk/DravikServices.h"

namespace Nakama::LavaQuest {

static constexpr const char* liveOpsName = LavaQuestImpressionApi::AnalyticsNameLavaQuest;

// ---- Events

LavaQuestImpressionEvent::LavaQuestImpressionEvent(std::string containerId, const LavaQuestData& data,
    std::string featureInstanceId, std::string placement, std::string impressionTriggerType,
    const std::string& tracksJson)
    : eventName(LavaQuestImpressionApi::LiveOpsImpressionEventName),
      name(liveOpsName),
      placement(std::move(placement)),
      impressionTriggerType(std::move(impressionTriggerType)),
      featureInstanceId(std::move(featureInstanceId)),
      tracksJson(NormalizeTracksJsonOrEmpty(tracksJson, "LavaQuestImpressionEvent", LavaQuestLogger::Service())),
      containerId(std::move(containerId)),
      startedCount(data.startedCount) {
    if (!data.run) return;
    runState = data.run->state;
    currentStep = data.run->currentStep;
    currentSurvivors = data.run->currentSurvivors;
    resurrectCount = data.run->resurrectCount;
}

JsonValue LavaQuestImpressionEvent::ToLiveOpsImpressionParameters() const {
    return JsonValue::Object({{"name", name}, {"impression_trigger_type", impressionTriggerType},
        {"placement", placement}, {"feature_instance_id", featureInstanceId}, {"tracks", tracksJson}});
}

ImpressionAttributes LavaQuestImpressionEvent::Attributes() const {
    JsonValue all = ToLiveOpsImpressionParameters();
    all.Set("container_id", containerId);
    all.Set("started_count", startedCount);
    all.Set("run_state", EnumName(runState));
    all.Set("current_step", currentStep);
    all.Set("current_survivors", currentSurvivors);
    all.Set("resurrect_count", resurrectCount);
    return AsAttributes(all);
}

static JsonValue Tracks(const LavaQuestData& data, int step) {
    JsonValue rows = JsonValue::List();
    rows.Add(JsonValue::Object(
        {{"track_id", liveOpsName}, {"participation_count", data.startedCount}, {"current_step", step}}));
    return rows;
}

// The events of a run wrap their rows in an object; the impression doesn't.
static std::string BuildRunTracksJson(const LavaQuestData& data, int step) {
    return JsonValue::Object({{"tracks", Tracks(data, step)}}).ToText();
}

std::string LavaQuestImpressionPayloadBuilder::BuildTracksJson(const LavaQuestData& data) {
    return Tracks(data, data.run ? data.run->currentStep : 0).ToText();
}

int LavaQuestStepReachedPayloadBuilder::ToLiveOpsCurrentStep0Based(const LavaQuestRun& run, int totalLevels) {
    return totalLevels < 1 ? run.currentStep : std::min(run.currentStep, totalLevels - 1);
}

LavaQuestStepReachedEvent LavaQuestStepReachedPayloadBuilder::CreateEvent(
    const LavaQuestData& data, const LavaQuestRun& run, const std::string& featureInstanceId, int totalLevels) {
    const int step = ToLiveOpsCurrentStep0Based(run, totalLevels);
    const bool isLastStep = totalLevels >= 1 && (run.HasWon() || step >= totalLevels - 1);
    return {LiveOpsStepReachedEventName,
        JsonValue::Object({{"name", liveOpsName}, {"track_id", liveOpsName}, {"current_step", step},
            {"rewards", RewardEntries(run.earnedReward)}, {"is_last_step", isLastStep},
            {"feature_instance_id", featureInstanceId}, {"tracks", BuildRunTracksJson(data, step)}})};
}

LavaQuestStreakBrokenEvent LavaQuestStreakBrokenPayloadBuilder::CreateEvent(
    const LavaQuestData& data, const LavaQuestRun& run, const std::string& featureInstanceId) {
    const int lastReachedStep = std::max(run.currentStep, 1) - 1;
    return {LiveOpsStreakBrokenEventName,
        JsonValue::Object({{"name", liveOpsName}, {"track_id", liveOpsName}, {"failed_at_step", run.currentStep},
            {"resurrect_count", run.resurrectCount}, {"feature_instance_id", featureInstanceId},
            {"tracks", BuildRunTracksJson(data, lastReachedStep)}})};
}

LavaQuestStreakResurrectedEvent LavaQuestStreakResurrectedPayloadBuilder::CreateEvent(
    const LavaQuestData& data, const LavaQuestRun& run, const std::string& featureInstanceId) {
    const int step =
        LavaQuestStepReachedPayloadBuilder::ToLiveOpsCurrentStep0Based(run, data.info ? data.info->totalLevels : 0);
    return {LiveOpsStreakResurrectedEventName,
        JsonValue::Object({{"name", liveOpsName}, {"track_id", liveOpsName}, {"feature_instance_id", featureInstanceId},
            {"streak_length", step}, {"resurrect_count", run.resurrectCount},
            {"tracks", BuildRunTracksJson(data, step)}})};
}

// ---- Trackers

void LavaQuestTrackerRegistry::NotifyImpression(const ILavaQuestImpressionEvent& event) const {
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

LavaQuestImpressionApi::LavaQuestImpressionApi(std::shared_ptr<LavaQuestTrackerRegistry> registry,
    std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache)
    : registry(NotNull(registry, "registry")),
      featureInstanceCache(NotNull(featureInstanceCache, "featureInstanceCache")) {}

void LavaQuestImpressionApi::TrackLavaQuestImpression(
    const std::string& placement, const std::string& impressionTriggerType) const {
    Track(entry.OnlyContainer(DravikServices::TryGet<ILavaQuestService>().get()), placement, impressionTriggerType);
}

void LavaQuestImpressionApi::TrackLavaQuestImpression(
    const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const {
    Track(entry.NamedContainer(DravikServices::TryGet<ILavaQuestService>().get(), containerId), placement,
        impressionTriggerType);
}

void LavaQuestImpressionApi::Track(const std::shared_ptr<LavaQuestContainerHandler>& container,
    const std::string& placement, const std::string& impressionTriggerType) const {
    if (!container) return;
    const LavaQuestDataPtr data = container->CurrentData();
    registry->NotifyImpression(
        {container->ContainerId(), *data, ImpressionEntry::InstanceId(*featureInstanceCache, container->ContainerId()),
            ImpressionSanitizer::SanitizePlacement(placement), entry.TriggerType(impressionTriggerType),
            LavaQuestImpressionPayloadBuilder::BuildTracksJson(*data)});
}

}
