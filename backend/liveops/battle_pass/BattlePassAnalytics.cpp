/*
 * Turns a battle pass snapshot into two analytics events for the registered trackers. For an
 * impression, TrackBattlePassImpression finds the container, TrackForContainer builds the event
 * from its current data, and the registry passes it on. For a reached step, CreateEvent only
 * builds the event, and handing it to the registry is left to the caller. Steps are positions in a
 * track's milestone map, not milestone numbers, and both events rely on this.
 */
#include "backend/liveops/battle_pass/BattlePassAnalytics.h"

#include "backend/liveops/battle_pass/IBattlePassService.h"
#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/common/RewardEntries.h"
#include "engine/base/Text.h"
#include "sdk/DravikServices.h"

namespace Nakama::BattlePass {

using StepBuilder = BattlePassStepReachedPayloadBuilder;

// The event is captured by reference and TrackForContainer passes a local one, so a tracker that
// needs the data later has to copy it.
void BattlePassTrackerRegistry::NotifyImpression(const BattlePassImpressionEvent& event) const {
    Dispatch(
        [&](IBattlePassEventTracker& tracker) { tracker.OnBattlePassImpression(event); }, "OnBattlePassImpression");
}

void BattlePassTrackerRegistry::NotifyLiveOpsStepReachedBattlePass(const BattlePassStepReachedEvent& event) const {
    Dispatch([&](IBattlePassEventTracker& tracker) { tracker.OnLiveOpsStepReachedBattlePass(event); },
        "OnLiveOpsStepReachedBattlePass");
}

// One row of the tracks list, shared by both events. The participation count is a constant 0; only
// the step differs in meaning between the callers.
static JsonValue TrackRow(const std::string& trackId, int currentStep) {
    return JsonValue::Object({{"track_id", trackId}, {"participation_count", 0}, {"current_step", currentStep}});
}

// Walks the whole map instead of stopping at the first unclaimed milestone, because claims may
// have gaps: claimed, unclaimed, claimed gives 2.
static int ComputeHighestClaimedRewardStepIndex0Based(const BattlePassTrackData& track) {  // or -1
    int highest = -1, step = 0;
    for (const auto& [number, milestone] : track.milestones) {
        if (milestone.IsClaimed()) highest = step;
        step++;
    }
    return highest;
}

// A payer is a player whose premium track is unlocked. If the data has no track of that id, the
// answer is false.
static bool ComputeIsTrackPayer(const BattlePassData& data, const std::string& premiumTrackId) {
    const BattlePassTrackData* premium = data.FindTrack(premiumTrackId);
    return premium && !premium->locked;
}

// ---- A step was reached

std::string StepBuilder::ResolvePremiumTrackId(const IBattlePassSettings& settings) {
    // Missing settings and a blank id both fall back to the default. Otherwise the id is trimmed,
    // so that " gold " still finds the track "gold".
    if (!settings || IsBlank(settings->premiumTrackId)) return BattlePassSettingsConstants::DefaultPremiumTrackId;
    return std::string(Trim(settings->premiumTrackId));
}

// Translates a milestone number into its position in the map. With milestones 10, 20 and 30 and a
// balance that satisfies up to 20, the result is 1. The track is looked up again only once a
// number was found.
int StepBuilder::ComputeHighestSatisfiedStepIndex0Based(const std::string& trackId, const BattlePassData& data) {
    const std::optional<int> number =
        BattlePassDataInspection::GetHighestSatisfiedMilestoneByTokens(trackId, data.balance, &data);
    if (!number) return -1;
    const auto& milestones = data.FindTrack(trackId)->milestones;
    return int(std::distance(milestones.begin(), milestones.find(*number)));
}

// Leaves out locked tracks and those with no satisfied milestone. The step comes from the balance,
// not from claims, and the list is wrapped in an object with the key "tracks", unlike the bare
// array of the impression.
static std::string BuildTracksJsonStepReached(const BattlePassData& data) {
    JsonValue rows = JsonValue::List();
    for (const auto& [id, track] : data.tracks)
        if (const int step = StepBuilder::ComputeHighestSatisfiedStepIndex0Based(id, data); !track.locked && step >= 0)
            rows.Add(TrackRow(id, step));
    return JsonValue::Object({{"tracks", rows}}).ToText();
}

// The range check must come before std::next, which may not move past the end. A step outside the
// track, such as -1, gives the entries of an empty reward.
static JsonValue BuildRewardsForStep(const BattlePassTrackData& track, int step) {
    const bool exists = step >= 0 && step < std::ssize(track.milestones);
    return RewardEntries(exists ? std::next(track.milestones.begin(), step)->second.rewards : Amounts());
}

BattlePassStepReachedEvent StepBuilder::CreateEvent(const std::string& trackId, int currentStep,
    const BattlePassData& data, const std::string& featureInstanceId, const std::string& liveOpsName,
    const std::string& premiumTrackId) {
    using Keys = BattlePassLiveOpsStepReachedParameterKeys;
    // An unknown track id is treated as an empty, default track, so the event is still built,
    // without rewards and never as a last step.
    const BattlePassTrackData none, &track = data.FindTrack(trackId) ? *data.FindTrack(trackId) : none;
    // With 5 milestones, step 4 and anything above it is the last. The empty check is needed
    // because step -1 would otherwise pass as last on a track without milestones (-1 >= -1).
    const bool isLastStep = !track.milestones.empty() && currentStep >= std::ssize(track.milestones) - 1;
    JsonValue parameters =
        JsonValue::Object({{Keys::Name, liveOpsName}, {Keys::TrackId, trackId}, {Keys::CurrentStep, currentStep},
            {Keys::Rewards, BuildRewardsForStep(track, currentStep)}, {Keys::Balance, RewardEntries(data.balance)},
            {Keys::IsLastStep, isLastStep}, {Keys::IsTrackPayer, ComputeIsTrackPayer(data, premiumTrackId)},
            {Keys::FeatureInstanceId, featureInstanceId}, {Keys::Tracks, BuildTracksJsonStepReached(data)}});
    // The key is left out when nothing is claimed or when the highest claim is the current step.
    // Highest claim 2 at step 4 sends 2; highest claim 4 at step 4 sends nothing.
    if (const int claimed = ComputeHighestClaimedRewardStepIndex0Based(track); claimed >= 0 && claimed != currentStep)
        parameters.Set(Keys::CompletedRewards, claimed);
    return {LiveOpsStepReachedEventName, parameters};
}

// ---- The pass was shown

static constexpr ImpressionEntry entry{"TrackBattlePassImpression", "IBattlePassService", &BattlePassLogger::Service};

BattlePassImpressionEvent::BattlePassImpressionEvent(std::string eventName, std::string name, std::string placement,
    std::string impressionTriggerType, bool isTrackPayer, std::string featureInstanceId, const std::string& tracks,
    ImpressionAttributes given)
    : eventName(std::move(eventName)),
      name(std::move(name)),
      placement(std::move(placement)),
      impressionTriggerType(std::move(impressionTriggerType)),
      isTrackPayer(isTrackPayer),
      featureInstanceId(std::move(featureInstanceId)),
      tracksJson(NormalizeTracksJsonOrEmpty(tracks, "BattlePassImpressionEvent", BattlePassLogger::Service())),
      attributes(std::move(given)) {
    // Set after the initializers, so the normalized text replaces a tracks value that came in with
    // the given attributes.
    attributes.Set(BattlePassImpressionParameterKeys::Tracks, tracksJson);
}

// The tracks go in as text, not as nested JSON. The event's name is not among the parameters.
JsonValue BattlePassImpressionEvent::ToLiveOpsImpressionParameters() const {
    using Keys = BattlePassImpressionParameterKeys;
    return JsonValue::Object({{Keys::Name, name}, {Keys::ImpressionTriggerType, impressionTriggerType},
        {Keys::Placement, placement}, {Keys::IsTrackPayer, isTrackPayer}, {Keys::FeatureInstanceId, featureInstanceId},
        {Keys::Tracks, tracksJson}});
}

// Adds 1 to the claimed index, so 0 means nothing claimed and 3 means the third step is the
// highest claimed. Locked tracks are listed too.
std::string BattlePassImpressionPayloadBuilder::BuildTracksJson(const BattlePassData& data) {
    JsonValue rows = JsonValue::List();
    for (const auto& [id, track] : data.tracks)
        rows.Add(TrackRow(id, ComputeHighestClaimedRewardStepIndex0Based(track) + 1));
    return rows.ToText();
}

// The defaults are stored as callbacks and run at each report, so a service or settings that
// change after construction are still picked up.
BattlePassImpressionApi::BattlePassImpressionApi(std::shared_ptr<BattlePassTrackerRegistry> registry,
    std::shared_ptr<BattlePassFeatureInstanceAssociationCache> featureInstanceCache,
    Callback<std::shared_ptr<IBattlePassService>()> resolveService, Callback<IBattlePassSettings()> resolveSettings)
    : registry(NotNull(registry, "registry")),
      featureInstanceCache(NotNull(featureInstanceCache, "featureInstanceCache")),
      resolveService(resolveService ? resolveService : [] { return DravikServices::TryGet<IBattlePassService>(); }),
      resolveSettings(resolveSettings ? resolveSettings : [] { return BattlePassSettingsAsset::Load(); }) {}

void BattlePassImpressionApi::TrackBattlePassImpression(
    const std::string& placement, const std::string& impressionTriggerType) const {
    // The temporaries that the lookups return live until this statement ends, which keeps the raw
    // pointer valid for the whole call.
    TrackForContainer(entry.OnlyContainer(resolveService().get()).get(), placement, impressionTriggerType);
}

void BattlePassImpressionApi::TrackBattlePassImpression(
    const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const {
    TrackForContainer(
        entry.NamedContainer(resolveService().get(), containerId).get(), placement, impressionTriggerType);
}

void BattlePassImpressionApi::TrackForContainer(const IBattlePassContainer* container, const std::string& placement,
    const std::string& impressionTriggerType) const {
    if (!container) return;
    // Read once, so that the payer flag and the tracks describe the same state.
    const BattlePassDataPtr data = container->CurrentData();
    BattlePassImpressionEvent event(LiveOpsImpressionEventName, DefaultImpressionName,
        ImpressionSanitizer::SanitizePlacement(placement), entry.TriggerType(impressionTriggerType),
        ComputeIsTrackPayer(*data, StepBuilder::ResolvePremiumTrackId(resolveSettings())),
        entry.InstanceId(*featureInstanceCache, container->ContainerId()),
        BattlePassImpressionPayloadBuilder::BuildTracksJson(*data));
    // Has to follow construction, as the parameters are read from the event's own fields,
    // including the normalized tracks. It replaces the attributes set by the constructor.
    event.attributes = AsAttributes(event.ToLiveOpsImpressionParameters());
    registry->NotifyImpression(event);
}

}
