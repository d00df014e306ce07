// The daily rewards' analytics event, and the trackers that hear of it.
#pragma once
#include "backend/core/TrackerRegistry.h"
#include "backend/liveops/common/LiveOpsImpressions.h"
#include "backend/liveops/daily_rewards/IDailyRewardsService.h"
#include "backend/liveops/instances/FeatureInstance.h"

namespace Nakama::DailyRewards {

// Filled after each sign-in.
class DailyRewardFeatureInstanceAssociationCache : public FeatureInstanceAssociationCacheBase {};
using IDailyRewardFeatureInstanceAssociationCache = DailyRewardFeatureInstanceAssociationCache;  // in DravikServices

struct DailyRewardImpressionParameterKeys {
    static constexpr const char *Name = "name", *ImpressionTriggerType = "impression_trigger_type",
                                *Placement = "placement", *ParticipationCount = "participation_count",
                                *FeatureInstanceId = "feature_instance_id", *StreakLength = "streak_length",
                                *Tracks = "tracks";
};

// The daily rewards were shown.
struct DailyRewardImpressionEvent {
    DailyRewardImpressionEvent(std::string eventName, std::string name, std::string placement,
        std::string impressionTriggerType, int participationCount, std::string featureInstanceId, int streakLength,
        const std::string& tracksJson, ImpressionAttributes attributes = {});
    JsonValue ToLiveOpsImpressionParameters() const;

    std::string eventName, name, placement, impressionTriggerType;
    int participationCount;                     // of all tracks together
    std::string featureInstanceId;
    int streakLength;
    std::string tracksJson;                     // an array
    ImpressionAttributes attributes;
};

using IDailyRewardImpressionEvent = DailyRewardImpressionEvent;

class IDailyRewardEventTracker {
public:
    virtual ~IDailyRewardEventTracker() = default;
    virtual void OnDailyRewardImpression(const IDailyRewardImpressionEvent& event) = 0;
};

// Where the game's analytics register; the module makes it.
class DailyRewardTrackerRegistry final : public TrackerRegistryBase<IDailyRewardEventTracker> {
public:
    void NotifyImpression(const DailyRewardImpressionEvent& event) const;

private:
    void LogWarning(const std::string& message) const override { DailyRewardsLogger::Service().Warn(message); }
};
using IDailyRewardTrackerRegistry = DailyRewardTrackerRegistry;  // its name in DravikServices

// Where a screen reports that it shows the daily rewards. What can't be reported is only logged.
class DailyRewardsImpressionApi {
public:
    static constexpr const char* LiveOpsImpressionEventName = "live_ops_impression_daily_reward";
    static constexpr const char* AnalyticsNameDailyReward = "daily_reward";
    // Without resolveService it asks DravikServices.
    DailyRewardsImpressionApi(std::shared_ptr<DailyRewardTrackerRegistry> registry,
        std::shared_ptr<DailyRewardFeatureInstanceAssociationCache> featureInstanceCache,
        Callback<std::shared_ptr<IDailyRewardsService>()> resolveService = nullptr);

    // Of the only container.
    void TrackDailyRewardImpression(const std::string& placement, const std::string& impressionTriggerType) const;
    void TrackDailyRewardImpression(
        const std::string& containerId, const std::string& placement, const std::string& impressionTriggerType) const;

private:
    void TrackForContainer(const DailyRewardContainerPtr& container, const std::string& placement,
        const std::string& impressionTriggerType) const;

    std::shared_ptr<DailyRewardTrackerRegistry> registry;
    std::shared_ptr<DailyRewardFeatureInstanceAssociationCache> featureInstanceCache;
    Callback<std::shared_ptr<IDailyRewardsService>()> resolveService;
};
using IDailyRewardsImpressionApi = DailyRewardsImpressionApi;  // its name in DravikServices

}
