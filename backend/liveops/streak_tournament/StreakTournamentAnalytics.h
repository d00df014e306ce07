// The tournament's analytics events. The package sends none itself: it hands them to the trackers that the game
// registers.
#pragma once
#include "backend/core/TrackerRegistry.h"
#include "backend/liveops/common/LiveOpsImpressions.h"
#include "backend/liveops/streak_tournament/StreakTournamentData.h"

namespace Nakama::StreakTournament {

// Where the player stands; every event carries it.
struct StreakTournamentStanding {
    std::string name = "streak_tournament", featureInstanceId;
    int tokenBalance = 0, multiplier = 1, streakLength = 0, leaderboardPosition = 0, durationRemaining = 0;
    std::string liveOpsStartDatetime, liveOpsEndDatetime;  // empty without timing or anchor
    std::string tracksJson;
};

// The game has shown the tournament.
struct StreakTournamentImpressionEvent : StreakTournamentStanding {
    static constexpr const char* LiveOpsImpressionEventName = "live_ops_impression_streak_tournament";
    StreakTournamentImpressionEvent(
        StreakTournamentStanding standing, std::string placement, std::string impressionTriggerType);
    JsonValue ToLiveOpsImpressionParameters() const;
    ImpressionAttributes Attributes() const { return AsAttributes(ToLiveOpsImpressionParameters()); }

    std::string eventName = LiveOpsImpressionEventName, placement, impressionTriggerType;
};

// A milestone can be claimed, or the race has ended.
struct StreakTournamentLiveOpsGameplayEvent : StreakTournamentStanding {
    bool IsLastStep() const { return isLastStep.value_or(false); }
    JsonValue ToLiveOpsStepReachedParameters() const;
    JsonValue ToLiveOpsEndedParameters() const;
    ImpressionAttributes Attributes() const {
        return AsAttributes(isLastStep ? ToLiveOpsStepReachedParameters() : ToLiveOpsEndedParameters());
    }

    std::string eventName, trackId;
    int currentStep = 0;
    JsonValue rewards;  // [{"item": "coins", "nb_units": 50}]
    std::optional<bool> isLastStep;
};
using IStreakTournamentImpressionEvent = StreakTournamentImpressionEvent;
using IStreakTournamentLiveOpsGameplayEvent = StreakTournamentLiveOpsGameplayEvent;
using IStreakTournamentStepReachedEvent = StreakTournamentLiveOpsGameplayEvent;
using IStreakTournamentEndedEvent = StreakTournamentLiveOpsGameplayEvent;

// A race may be none.
struct StreakTournamentImpressionPayloadBuilder {
    using Race = std::optional<StreakTournamentRaceData>;
    static constexpr const char* LiveOpsDatetimeFormat = "yyyy-MM-dd HH:mm:ss";
    static StreakTournamentStanding BuildStanding(const StreakTournamentData& data, std::string featureInstanceId,
        const std::string& localUserId, std::optional<DateTime> syncAnchor, TimeSpan timeUntilCycleEnd);
    static std::string BuildTracksJson(const StreakTournamentData& data);
    static int ComputeMilestoneCurrentStep(const Race& race);  // the highest milestone reached, by its number
    static int ComputeCompletedRewards(const Race& race) { return race ? race->lastClaimedMilestoneNum : 0; }
    static int ComputeTrackLength(const Race& race) { return race ? int(race->milestones.size()) : 0; }
    static int ResolveLeaderboardPosition(const Race& race, const std::string& userId);  // 0: in none
    static std::string FormatLiveOpsDatetimeUtc(DateTime time) { return time.ToText(LiveOpsDatetimeFormat); }
    // Leaves both texts alone without a timing or an anchor.
    static bool TryComputeCycleDatetimes(const std::optional<CycleTiming>& timing, std::optional<DateTime> syncAnchor,
        std::string& start, std::string& end);
    static int ComputeDurationRemainingSeconds(TimeSpan remaining);
};

struct StreakTournamentLiveOpsGameplayPayloadBuilder {
    static constexpr const char* LiveOpsStepReachedEventName = "live_ops_step_reached_streak_tournament";
    static constexpr const char* LiveOpsEndedEventName = "live_ops_ended_streak_tournament";
    static constexpr const char* TrackIdMilestone = "milestone";
    static constexpr const char* TrackIdStreakTournament = "streak_tournament";
    static IStreakTournamentStepReachedEvent CreateStepReachedEvent(const StreakTournamentMilestone& milestone,
        const StreakTournamentRaceData& race, const StreakTournamentStanding& standing);
    static IStreakTournamentEndedEvent CreateEndedEvent(
        const StreakTournamentRaceData& race, const StreakTournamentStanding& standing);
    static bool ComputeIsLastStep(const StreakTournamentMilestone& milestone, const StreakTournamentRaceData& race);
    static JsonValue BuildRewardsForMilestone(const StreakTournamentMilestone& milestone);
    static JsonValue BuildRewardsForLastClaimedMilestone(const StreakTournamentRaceData& race);
};

class IStreakTournamentEventTracker {
public:
    virtual ~IStreakTournamentEventTracker() = default;
    virtual void OnStreakTournamentImpression(const IStreakTournamentImpressionEvent& event) = 0;
    virtual void OnLiveOpsStepReachedStreakTournament(const IStreakTournamentStepReachedEvent& event) = 0;
    virtual void OnLiveOpsEndedStreakTournament(const IStreakTournamentEndedEvent& event) = 0;
};

// A tracker's failure is logged, but its cancellation reaches who told the event.
class StreakTournamentTrackerRegistry final : public TrackerRegistryBase<IStreakTournamentEventTracker> {
public:
    void NotifyImpression(const IStreakTournamentImpressionEvent& event) const;
    void NotifyStepReached(const IStreakTournamentStepReachedEvent& event) const;
    void NotifyEnded(const IStreakTournamentEndedEvent& event) const;

private:
    void LogWarning(const std::string& message) const override;
    bool ShouldCatch(const std::exception_ptr& error) const override;
};
using IStreakTournamentTrackerRegistry = StreakTournamentTrackerRegistry;  // its name in DravikServices

class StreakTournamentContainerHandler;
class StreakTournamentService;

// For the game, when it shows the tournament. Where there is nothing to report, the log says why, once for each reason.
class StreakTournamentImpressionApi {
public:
    using ServiceResolver = Callback<std::shared_ptr<StreakTournamentService>()>;
    using LocalUserIdResolver = Callback<std::string()>;
    using SyncAnchorResolver = Callback<std::optional<DateTime>(const std::string& containerId)>;
    // Without resolvers: the service and the server of DravikServices, and that service's anchor.
    StreakTournamentImpressionApi(std::shared_ptr<StreakTournamentTrackerRegistry> registry,
        std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache,
        ServiceResolver resolveService = nullptr, LocalUserIdResolver resolveLocalUserId = nullptr,
        SyncAnchorResolver resolveSyncAnchorUtc = nullptr);
    void TrackStreakTournamentImpression(const std::string& placement, const std::string& impressionTriggerType) const;
    void TrackStreakTournamentImpressionForContainer(
        const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const;

private:
    std::shared_ptr<StreakTournamentService> ServiceOrSkip() const;
    void Track(const StreakTournamentContainerHandler& container, const std::string& placement,
        const std::string& impressionTriggerType) const;

    std::shared_ptr<StreakTournamentTrackerRegistry> registry;
    std::shared_ptr<FeatureInstanceAssociationCacheBase> featureInstanceCache;
    ServiceResolver resolveService;
    LocalUserIdResolver resolveLocalUserId;
    SyncAnchorResolver resolveSyncAnchorUtc;
};
using IStreakTournamentImpressionApi = StreakTournamentImpressionApi;

}
