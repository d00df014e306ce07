#include "backend/liveops/streak_tournament/StreakTournamentAnalytics.h"

#include "backend/liveops/common/RewardEntries.h"
#include "backend/liveops/streak_tournament/StreakTournamentService.h"
#include "sdk/DravikServices.h"
#include <set>

namespace Nakama::StreakTournament {

using ImpressionPayloadBuilder = StreakTournamentImpressionPayloadBuilder;
using GameplayPayloadBuilder = StreakTournamentLiveOpsGameplayPayloadBuilder;

static LogCategory& Log() { return StreakTournamentLogger::Service(); }

// ---- Events

static void AddFigures(JsonValue& parameters, const StreakTournamentStanding& standing) {
    parameters.Set("token_balance", standing.tokenBalance);
    parameters.Set("multiplier", standing.multiplier);
    parameters.Set("streak_length", standing.streakLength);
    parameters.Set("leaderboard_position", standing.leaderboardPosition);
    parameters.Set("duration_remaining", standing.durationRemaining);
    parameters.Set("live_ops_start_datetime", standing.liveOpsStartDatetime);
    parameters.Set("live_ops_end_datetime", standing.liveOpsEndDatetime);
}

StreakTournamentImpressionEvent::StreakTournamentImpressionEvent(
    StreakTournamentStanding standing, std::string placement, std::string impressionTriggerType)
    : StreakTournamentStanding(std::move(standing)),
      placement(std::move(placement)),
      impressionTriggerType(std::move(impressionTriggerType)) {
    tracksJson = NormalizeTracksJsonOrEmpty(tracksJson, "StreakTournamentImpressionEvent", Log());
}

JsonValue StreakTournamentImpressionEvent::ToLiveOpsImpressionParameters() const {
    JsonValue parameters = JsonValue::Object({{"name", name}, {"impression_trigger_type", impressionTriggerType},
        {"placement", placement}, {"feature_instance_id", featureInstanceId}, {"tracks", tracksJson}});
    AddFigures(parameters, *this);
    return parameters;
}

JsonValue StreakTournamentLiveOpsGameplayEvent::ToLiveOpsEndedParameters() const {
    JsonValue parameters = JsonValue::Object({{"name", name}, {"track_id", trackId}, {"current_step", currentStep},
        {"rewards", rewards}, {"feature_instance_id", featureInstanceId}});
    AddFigures(parameters, *this);
    parameters.Set("tracks", tracksJson);
    return parameters;
}

JsonValue StreakTournamentLiveOpsGameplayEvent::ToLiveOpsStepReachedParameters() const {
    JsonValue parameters = ToLiveOpsEndedParameters();
    parameters.Set("is_last_step", IsLastStep());
    return parameters;
}

// ---- Their values

int ImpressionPayloadBuilder::ComputeMilestoneCurrentStep(const Race& race) {
    int step = 0;
    if (race)
        for (const StreakTournamentMilestone& milestone : race->milestones)
            if (milestone.requiredProgress <= race->progress) step = std::max(step, milestone.milestoneNum);
    return step;
}

int ImpressionPayloadBuilder::ResolveLeaderboardPosition(const Race& race, const std::string& userId) {
    if (!race || userId.empty()) return 0;
    const auto player = std::ranges::find(race->leaderboard, userId, &PlayerData::id);
    return player == race->leaderboard.end() ? 0 : std::max(player->positionInRanking, 0);
}

bool ImpressionPayloadBuilder::TryComputeCycleDatetimes(const std::optional<CycleTiming>& timing,
    std::optional<DateTime> syncAnchor, std::string& start, std::string& end) {
    if (!timing || !syncAnchor) return false;
    start = FormatLiveOpsDatetimeUtc(*syncAnchor - TimeSpan::FromSeconds(timing->startDeltaSeconds));
    end = FormatLiveOpsDatetimeUtc(*syncAnchor - TimeSpan::FromSeconds(timing->endDeltaSeconds));
    return true;
}

int ImpressionPayloadBuilder::ComputeDurationRemainingSeconds(TimeSpan remaining) {
    return std::max(ClampToInt(remaining.Ticks() / TimeSpan::TicksPerSecond), 0);
}

std::string ImpressionPayloadBuilder::BuildTracksJson(const StreakTournamentData& data) {
    const JsonValue row = JsonValue::Object({{"track_id", GameplayPayloadBuilder::TrackIdMilestone},
        {"participation_count", data.cycleParticipationCount}, {"current_step", ComputeMilestoneCurrentStep(data.race)},
        {"completed_rewards", ComputeCompletedRewards(data.race)}, {"track_length", ComputeTrackLength(data.race)}});
    return "[" + row.ToText() + "]";
}

StreakTournamentStanding ImpressionPayloadBuilder::BuildStanding(const StreakTournamentData& data,
    std::string featureInstanceId, const std::string& localUserId, std::optional<DateTime> syncAnchor,
    TimeSpan timeUntilCycleEnd) {
    StreakTournamentStanding standing;
    standing.featureInstanceId = std::move(featureInstanceId);
    standing.tracksJson = BuildTracksJson(data);
    standing.durationRemaining = ComputeDurationRemainingSeconds(timeUntilCycleEnd);
    standing.leaderboardPosition = ResolveLeaderboardPosition(data.race, localUserId);
    if (const auto& race = data.race) {
        standing.tokenBalance = race->progress;
        standing.multiplier = race->GetMultiplierValue();
        standing.streakLength = race->currentMultiplierStep;
    }
    TryComputeCycleDatetimes(data.Timing(), syncAnchor, standing.liveOpsStartDatetime, standing.liveOpsEndDatetime);
    return standing;
}

bool GameplayPayloadBuilder::ComputeIsLastStep(
    const StreakTournamentMilestone& milestone, const StreakTournamentRaceData& race) {
    return !race.milestones.empty() && std::ranges::none_of(race.milestones, [&](const auto& other) {
        return other.milestoneNum > milestone.milestoneNum;
    });
}

JsonValue GameplayPayloadBuilder::BuildRewardsForMilestone(const StreakTournamentMilestone& milestone) {
    return RewardEntries(milestone.rewards);
}

JsonValue GameplayPayloadBuilder::BuildRewardsForLastClaimedMilestone(const StreakTournamentRaceData& race) {
    const auto* claimed = race.lastClaimedMilestoneNum > 0 ? race.FindMilestone(race.lastClaimedMilestoneNum) : nullptr;
    return claimed ? BuildRewardsForMilestone(*claimed) : JsonValue::List();
}

IStreakTournamentStepReachedEvent GameplayPayloadBuilder::CreateStepReachedEvent(
    const StreakTournamentMilestone& milestone, const StreakTournamentRaceData& race,
    const StreakTournamentStanding& standing) {
    return {standing, LiveOpsStepReachedEventName, TrackIdMilestone, milestone.milestoneNum,
        BuildRewardsForMilestone(milestone), ComputeIsLastStep(milestone, race)};
}

IStreakTournamentEndedEvent GameplayPayloadBuilder::CreateEndedEvent(
    const StreakTournamentRaceData& race, const StreakTournamentStanding& standing) {
    return {standing, LiveOpsEndedEventName, TrackIdStreakTournament, 1, BuildRewardsForLastClaimedMilestone(race)};
}

// ---- Trackers

void StreakTournamentTrackerRegistry::NotifyImpression(const IStreakTournamentImpressionEvent& event) const {
    Dispatch([&](auto& tracker) { tracker.OnStreakTournamentImpression(event); }, "OnStreakTournamentImpression");
}
void StreakTournamentTrackerRegistry::NotifyStepReached(const IStreakTournamentStepReachedEvent& event) const {
    Dispatch([&](auto& tracker) { tracker.OnLiveOpsStepReachedStreakTournament(event); },
        "OnLiveOpsStepReachedStreakTournament");
}
void StreakTournamentTrackerRegistry::NotifyEnded(const IStreakTournamentEndedEvent& event) const {
    Dispatch([&](auto& tracker) { tracker.OnLiveOpsEndedStreakTournament(event); }, "OnLiveOpsEndedStreakTournament");
}

void StreakTournamentTrackerRegistry::LogWarning(const std::string& message) const { Log().Warn(message); }
bool StreakTournamentTrackerRegistry::ShouldCatch(const std::exception_ptr& error) const {
    return !ErrorAs<OperationCanceledException>(error) && TrackerRegistryBase::ShouldCatch(error);
}

// ---- Impressions

namespace {
enum class SkipReason {
    ServiceNotRegistered,
    NoContainersBound,
    MultipleContainersBound,
    EmptyContainerId,
    UnknownContainer,
    ContainerNotInitializedOrNoData,
    InvalidImpressionTriggerType
};
}
static PerRun<std::set<SkipReason>> warnedReasons;

static void WarnSkipOnce(SkipReason reason, const std::string& message) {
    if (warnedReasons->insert(reason).second) Log().Warn(message);
}
static void Skip(SkipReason reason, const std::string& why) {
    WarnSkipOnce(reason, "TrackStreakTournamentImpression skipped: " + why);
}

StreakTournamentImpressionApi::StreakTournamentImpressionApi(std::shared_ptr<StreakTournamentTrackerRegistry> registry,
    std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache, ServiceResolver service,
    LocalUserIdResolver localUserId, SyncAnchorResolver syncAnchorUtc)
    : registry(NotNull(registry, "registry")),
      featureInstanceCache(NotNull(featureInstanceCache, "featureInstanceCache")),
      resolveService(service ? service : [] { return DravikServices::TryGet<IStreakTournamentService>(); }),
      resolveLocalUserId(localUserId ? localUserId : [] {
          const auto server = DravikServices::TryGet<INakamaServer>();
          return server ? server->UserId() : std::string();
      }),
      resolveSyncAnchorUtc(syncAnchorUtc ? syncAnchorUtc : [](const std::string& containerId) {
          const auto registered = DravikServices::TryGet<IStreakTournamentService>();
          return registered ? registered->TryGetLastSyncAnchorUtc(containerId) : std::nullopt;
      }) {}

std::shared_ptr<StreakTournamentService> StreakTournamentImpressionApi::ServiceOrSkip() const {
    const auto service = resolveService();
    if (!service) Skip(SkipReason::ServiceNotRegistered, StreakTournamentFeature::NotRegistered);
    return service;
}

void StreakTournamentImpressionApi::TrackStreakTournamentImpression(
    const std::string& placement, const std::string& impressionTriggerType) const {
    const auto service = ServiceOrSkip();
    if (!service) return;
    const auto containers = service->Containers();
    if (containers.empty()) return Skip(SkipReason::NoContainersBound, "no containers bound.");
    if (containers.size() > 1)
        return Skip(SkipReason::MultipleContainersBound,
            "multiple containers bound. Use TrackStreakTournamentImpressionForContainer(containerId, placement, impressionTriggerType).");
    Track(*containers.front().second, placement, impressionTriggerType);
}

void StreakTournamentImpressionApi::TrackStreakTournamentImpressionForContainer(
    const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const {
    const auto service = ServiceOrSkip();
    if (!service) return;
    if (containerId.empty()) return Skip(SkipReason::EmptyContainerId, "containerId is null or empty.");
    std::shared_ptr<IStreakTournamentContainer> container;
    try {
        container = service->GetContainer(containerId);
    } catch (const KeyNotFoundException& failure) {
        return Skip(SkipReason::UnknownContainer, "unknown container '" + containerId + "': " + failure.Message());
    }
    Track(*container, placement, impressionTriggerType);
}

void StreakTournamentImpressionApi::Track(const StreakTournamentContainerHandler& container,
    const std::string& placement, const std::string& impressionTriggerType) const {
    if (!container.IsInitialized())
        return Skip(SkipReason::ContainerNotInitializedOrNoData,
            "container '" + container.ContainerId() + "' is not initialized or has no data.");
    const std::string trigger =
        ImpressionSanitizer::SanitizeImpressionTriggerType(impressionTriggerType, [](const std::string& problem) {
            WarnSkipOnce(SkipReason::InvalidImpressionTriggerType, "TrackStreakTournamentImpression: " + problem);
        });
    const std::string& id = container.ContainerId();
    registry->NotifyImpression({ImpressionPayloadBuilder::BuildStanding(*container.CurrentData(),
                                    ImpressionEntry::InstanceId(*featureInstanceCache, id), resolveLocalUserId(),
                                    resolveSyncAnchorUtc(id), container.TimeUntilCurrentCycleEnds()),
        ImpressionSanitizer::SanitizePlacement(placement), trigger});
}

}
