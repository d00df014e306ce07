#pragma once
#include "engine/base/Event.h"
#include <optional>
#include <string>

enum class AdKind;

// What every report about a full-screen ad tells. The tag is the type that the ad was shown for.
struct AdEventAnalyticsInfo {
    std::string adTag;
    std::string adUnit, adNetwork, waterfall, creative;
    double loadTime = 0;                        // seconds
    std::string impressionId;                   // the same from the request to the close
    std::optional<double> revenue;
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
    static AdEvents& Of(AdKind kind);

    Event<const AdEventAnalyticsInfo&> onLoadRequested, onLoaded, onClicked, onRevenuePaid;
    Event<const AdEventAnalyticsInfo&, const std::string&> onReviewed;      // with the review's creative id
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
