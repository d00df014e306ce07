/*
 * Builds an impression event from a container's current data and hands it to the registered
 * trackers. Both public calls find a container through the shared entry, by itself or by id, and
 * meet in TrackForContainer(). There the counts and the track summary are taken from the data, the
 * texts are sanitized, and the finished event gets its attributes before it is sent. When no
 * container fits, the entry logs why and no event is sent.
 */
#include "backend/liveops/daily_rewards/DailyRewardAnalytics.h"

#include "backend/liveops/common/LiveOpsCalls.h"
#include "sdk/DravikServices.h"

namespace Nakama::DailyRewards {

using Keys = DailyRewardImpressionParameterKeys;

static constexpr ImpressionEntry entry{
    "TrackDailyRewardImpression", "IDailyRewardsService", &DailyRewardsLogger::Service};

void DailyRewardTrackerRegistry::NotifyImpression(const DailyRewardImpressionEvent& event) const {
    Dispatch(
        [&](IDailyRewardEventTracker& tracker) { tracker.OnDailyRewardImpression(event); }, "OnDailyRewardImpression");
}

DailyRewardImpressionEvent::DailyRewardImpressionEvent(std::string eventName, std::string name, std::string placement,
    std::string impressionTriggerType, int participationCount, std::string featureInstanceId, int streakLength,
    const std::string& tracks, ImpressionAttributes given)
    : eventName(std::move(eventName)),
      name(std::move(name)),
      placement(std::move(placement)),
      impressionTriggerType(std::move(impressionTriggerType)),
      participationCount(participationCount),
      featureInstanceId(std::move(featureInstanceId)),
      streakLength(streakLength),
      tracksJson(NormalizeTracksJsonOrEmpty(tracks, "DailyRewardImpressionEvent", DailyRewardsLogger::Service())),
      attributes(std::move(given)) {
    // Comes last, so the normalized list replaces a tracks attribute that the caller may have
    // given.
    attributes.Set(Keys::Tracks, tracksJson);
}

JsonValue DailyRewardImpressionEvent::ToLiveOpsImpressionParameters() const {
    return JsonValue::Object({{Keys::Name, name}, {Keys::ImpressionTriggerType, impressionTriggerType},
        {Keys::Placement, placement}, {Keys::ParticipationCount, participationCount},
        {Keys::FeatureInstanceId, featureInstanceId}, {Keys::StreakLength, streakLength}, {Keys::Tracks, tracksJson}});
}

// One row per track, with counts in place of the steps: a track of 7 steps with 3 claimed gives
// track_length 7 and completed_rewards 3.
static std::string BuildTracksJson(const DailyRewardData& data) {
    JsonValue rows = JsonValue::List();
    for (const DailyRewardTrack& track : data.tracks)
        rows.Add(JsonValue::Object({{"track_id", track.trackId}, {"participation_count", track.participationCount},
            {"current_step", track.currentStep}, {"track_length", int(track.steps.size())},
            {"completed_rewards", int(std::ranges::count_if(track.steps, &DailyRewardTrackGoal::IsClaimed))}}));
    return rows.ToText();
}

static int SumParticipationCounts(const DailyRewardData& data) {
    // Summed in 64 bits, as two counts of 2,000,000,000 already exceed an int; only the total is
    // brought back into range.
    int64_t sum = 0;
    for (const DailyRewardTrack& track : data.tracks) sum += track.participationCount;
    return ClampToInt(sum);
}

// The service is asked for at each impression and not kept, so one that is registered later or
// replaced is still found.
DailyRewardsImpressionApi::DailyRewardsImpressionApi(std::shared_ptr<DailyRewardTrackerRegistry> registry,
    std::shared_ptr<DailyRewardFeatureInstanceAssociationCache> featureInstanceCache,
    Callback<std::shared_ptr<IDailyRewardsService>()> resolveService)
    : registry(NotNull(registry, "registry")),
      featureInstanceCache(NotNull(featureInstanceCache, "featureInstanceCache")),
      resolveService(resolveService ? resolveService : [] { return DravikServices::TryGet<IDailyRewardsService>(); }) {}

void DailyRewardsImpressionApi::TrackDailyRewardImpression(
    const std::string& placement, const std::string& impressionTriggerType) const {
    // The temporary pointer from resolveService() lives to the end of this statement and so keeps
    // the service alive until the event is out.
    TrackForContainer(entry.OnlyContainer(resolveService().get()), placement, impressionTriggerType);
}

void DailyRewardsImpressionApi::TrackDailyRewardImpression(
    const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const {
    TrackForContainer(entry.NamedContainer(resolveService().get(), containerId), placement, impressionTriggerType);
}

void DailyRewardsImpressionApi::TrackForContainer(const DailyRewardContainerPtr& container,
    const std::string& placement, const std::string& impressionTriggerType) const {
    if (!container) return;
    // Not null here, because the entry passes on only containers that have data. It is fetched
    // once, so all numbers of an event come from the same state.
    const DailyRewardDataPtr data = container->CurrentData();
    DailyRewardImpressionEvent event(LiveOpsImpressionEventName, AnalyticsNameDailyReward,
        ImpressionSanitizer::SanitizePlacement(placement), entry.TriggerType(impressionTriggerType),
        SumParticipationCounts(*data), entry.InstanceId(*featureInstanceCache, container->ContainerId()),
        data->streak ? data->streak->streakLength : 0, BuildTracksJson(*data));
    // Replaces the attributes as a whole with the event's own parameters, each as text. It has to
    // follow the construction, which sanitizes and normalizes them, and precede the notification.
    event.attributes = AsAttributes(event.ToLiveOpsImpressionParameters());
    registry->NotifyImpression(event);
}

}
