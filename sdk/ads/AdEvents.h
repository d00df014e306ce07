#pragma once
#include "engine/base/Event.h"
#include <optional>
#include <string>

// What every report about a full-screen ad tells. The tag is the type that the ad was shown for.
struct AdEventAnalyticsInfo {
    std::string adTag;
    std::string adUnit, adNetwork, waterfall, creative;
    double loadTime = 0;                        // seconds
};
struct AdShownEventAnalyticsInfo : AdEventAnalyticsInfo {};
struct AdClosedEventAnalyticsInfo : AdEventAnalyticsInfo {
    int adCount = 0, adWatchedCount = 0;        // of this kind, since the game was installed
    double adDuration = 0;                      // seconds
    std::optional<bool> adReward;
};
struct AdShowFailedEventAnalyticsInfo : AdEventAnalyticsInfo {
    int errorCode = 0, adNetworkErrorCode = 0;
    std::string errorMessage, adNetworkErrorString;
};

// Reports about the full-screen ads of one kind, on the main thread; one object each for a run.
struct AdEvents {
    Event<const AdShownEventAnalyticsInfo&> onShowSuccess;
    Event<const AdShowFailedEventAnalyticsInfo&> onShowFailed;
    Event<const AdClosedEventAnalyticsInfo&> onClosed;
};
struct InterstitialEvents : AdEvents {
    static InterstitialEvents& Instance();
};
struct RewardedEvents : AdEvents {
    static RewardedEvents& Instance();
};

// How often interstitials may come; a remote record.
struct AdFrequencyConfiguration {
    int cumulativeDelayInSecondsBeforeFirstInterstitialAd = -1;
    int delayInSecondsBeforeFirstInterstitialAd = 30;
    int delayInSecondsBeforeSessionFirstInterstitialAd = -1;
    int delayInSecondsBetweenInterstitialAds = 30;
    int maxGamesBetweenInterstitialAds = 3;
    int delayInSecondsBetweenRewardedVideoAndInterstitial = 5;
    bool enableReplaceRewardedIfInterstitialCpmHigher = false;
    bool enableReplaceRewardedIfNotLoaded = false;
};
