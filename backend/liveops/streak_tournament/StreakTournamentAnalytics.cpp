#include "backend/liveops/streak_tournament/StreakTournamentAnalytics.h"

#include "backend/liveops/common/RewardEntries.h"
#include "backend/liveops/streak_tournament/StreakTournamentService.h"
#include "sdk/DravikServices.h"
#include <set>

namespace Nakama::StreakTournament {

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

static int ComputeMilestoneCurrentStep(const StreakTournamentRaceData& race) {
    int step = 0;
    for (const StreakTournamentMilestone& milestone : race.milestones)
        if (milestone.requiredProgress <= race.progress) step = std::max(step, milestone.milestoneNum);
    return step;
}

static bool ComputeIsLastStep(const StreakTournamentMilestone& milestone, const StreakTournamentRaceData& race) {
    return !race.milestones.empty() && std::ranges::none_of(race.milestones, [&](const auto& other) {
        return other.milestoneNum > milestone.milestoneNum;
    });
}

static int ResolveLeaderboardPosition(const StreakTournamentRaceData& race, const std::string& userId) {
    const auto player = std::ranges::find(race.leaderboard, userId, &PlayerData::id);
    return userId.empty() || player == race.leaderboard.end() ? 0 : std::max(player->positionInRanking, 0);
}

static std::string FormatLiveOpsDatetimeUtc(DateTime anchor, int deltaSeconds) {
    return (anchor - TimeSpan::FromSeconds(deltaSeconds)).ToText("yyyy-MM-dd HH:mm:ss");
}

std::string StreakTournamentImpressionPayloadBuilder::BuildTracksJson(const StreakTournamentData& data) {
    const auto& race = data.race;
    const JsonValue row = JsonValue::Object(
        {{"track_id", GameplayPayloadBuilder::TrackIdMilestone}, {"participation_count", data.cycleParticipationCount},
            {"current_step", race ? ComputeMilestoneCurrentStep(*race) : 0},
            {"completed_rewards", race ? race->lastClaimedMilestoneNum : 0},
            {"track_length", race ? int(race->milestones.size()) : 0}});
    return "[" + row.ToText() + "]";
}

StreakTournamentStanding StreakTournamentImpressionPayloadBuilder::BuildStanding(const StreakTournamentData& data,
    const std::string& localUserId, std::optional<DateTime> syncAnchor, TimeSpan timeUntilCycleEnd) {
    StreakTournamentStanding standing;
    standing.tracksJson = BuildTracksJson(data);
    standing.durationRemaining = std::max(ClampToInt(timeUntilCycleEnd.Ticks() / TimeSpan::TicksPerSecond), 0);
    if (const auto& race = data.race) {
        standing.tokenBalance = race->progress;
        standing.multiplier = race->GetMultiplierValue();
        standing.streakLength = race->currentMultiplierStep;
        standing.leaderboardPosition = ResolveLeaderboardPosition(*race, localUserId);
    }
    if (const auto timing = data.Timing(); timing && syncAnchor) {
        standing.liveOpsStartDatetime = FormatLiveOpsDatetimeUtc(*syncAnchor, timing->startDeltaSeconds);
        standing.liveOpsEndDatetime = FormatLiveOpsDatetimeUtc(*syncAnchor, timing->endDeltaSeconds);
    }
    return standing;
}

IStreakTournamentStepReachedEvent GameplayPayloadBuilder::CreateStepReachedEvent(
    const StreakTournamentMilestone& milestone, const StreakTournamentRaceData& race,
    const StreakTournamentStanding& standing) {
    return {standing, LiveOpsStepReachedEventName, TrackIdMilestone, milestone.milestoneNum,
        RewardEntries(milestone.rewards), ComputeIsLastStep(milestone, race)};
}

IStreakTournamentEndedEvent GameplayPayloadBuilder::CreateEndedEvent(
    const StreakTournamentRaceData& race, const StreakTournamentStanding& standing) {
    const auto* claimed = race.lastClaimedMilestoneNum > 0 ? race.FindMilestone(race.lastClaimedMilestoneNum) : nullptr;
    return {standing, LiveOpsEndedEventName, TrackIdStreakTournament, 1,
        claimed ? RewardEntries(claimed->rewards) : JsonValue::List()};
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

static std::shared_ptr<IStreakTournamentService> ServiceOrSkip() {
    const auto service = DravikServices::TryGet<IStreakTournamentService>();
    if (!service) Skip(SkipReason::ServiceNotRegistered, StreakTournamentFeature::NotRegistered);
    return service;
}

StreakTournamentImpressionApi::StreakTournamentImpressionApi(std::shared_ptr<StreakTournamentTrackerRegistry> registry,
    std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache)
    : registry(NotNull(registry, "registry")),
      featureInstanceCache(NotNull(featureInstanceCache, "featureInstanceCache")) {}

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
    registry->NotifyImpression({container.Standing(*container.CurrentData(), *featureInstanceCache),
        ImpressionSanitizer::SanitizePlacement(placement), trigger});
}

}
