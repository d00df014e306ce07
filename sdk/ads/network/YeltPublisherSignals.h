#pragma once
#include "engine/base/DateTime.h"
#include <memory>
#include <vector>

namespace Mavrin::YELT {
namespace ContextSDK {
struct YeltContextSDKConfig;
}

// In all these records an empty text is unknown.
enum class YeltAdFormat { RewardedVideo, Interstitial };

struct YeltGameOutcome {
    int durationSeconds = 0;
    bool won = false;
};
struct YeltAttributionData {
    std::string network, campaign, costType;
    std::optional<double> costAmount;
    std::string costCurrency;
};
struct YeltPerfMetrics {
    int badFrames = 0, terribleFrames = 0;
};
struct YeltLoadedAdData {
    std::string id, adNetwork;
    std::optional<double> revenue;
    std::string creativeId;
};
struct YeltClosedAdData : YeltLoadedAdData {
    int durationSeconds = 0;
    std::optional<bool> wasRewarded;
};
struct YeltUserPurchase {
    std::string productId, productType;
    std::optional<double> price;
    std::string currency;
};

// What the host knows about app and player. This one knows nothing.
class IYeltAppContextProvider {
public:
    virtual ~IYeltAppContextProvider() = default;
    virtual std::string GetHostVersion() const { return ""; }
    virtual std::optional<DateTime> GetFirstAppLaunchDate() const { return {}; }
    virtual std::optional<int> GetAppLaunchCount() const { return {}; }
    virtual std::optional<int> GetGameCount() const { return {}; }
    virtual std::string GetUserId() const { return ""; }
    virtual std::string GetAppleStoreId() const { return ""; }
    virtual std::string GetAttributionUserId() const { return ""; }
    virtual std::string GetSessionId() const { return ""; }
    virtual std::optional<int> GetSessionCountSinceInstall() const { return {}; }
    virtual std::optional<int> GetInterstitialAdCountSinceInstall() const { return {}; }
    virtual std::optional<int> GetRewardedVideoAdCountSinceInstall() const { return {}; }
    virtual std::optional<bool> IsPremiumUser() const { return {}; }
    virtual std::vector<YeltUserPurchase> GetUserPurchases() const { return {}; }
};

// Facts about app, session and recent ads, by which the ad network chooses and prices the next ad. They are sent
// at the start and whenever an ad is requested or loaded. Without consent only three versions are sent, once, and
// nothing is collected. Main thread only; one set for a run.
class YeltPublisherSignals {
public:
    static void Initialize(bool hasConsent, std::shared_ptr<IYeltAppContextProvider> provider,
        const ContextSDK::YeltContextSDKConfig& contextConfig);
    static std::string GetLastCollectedSignals();       // empty before the start

    static void OnGameFinishedEvent(const YeltGameOutcome& outcome);
    static void OnAttributionChangedEvent(const YeltAttributionData& attribution);
    static void OnTrackPerformanceMetricsEvent(const YeltPerfMetrics& metrics);
    static void OnAdLoadRequestEvent(YeltAdFormat format, const std::string& adId);
    static void OnAdLoadedEvent(YeltAdFormat format, const YeltLoadedAdData& ad);
    static void OnAdShowEvent(YeltAdFormat format, const std::string& adId);
    static void OnAdShowFailedEvent(YeltAdFormat format, const std::string& adId);
    static void OnAdRevenuePaidEvent(YeltAdFormat format, const std::string& adId, std::optional<double> revenue);
    static void OnAdReviewCreativeIdGeneratedEvent(
        YeltAdFormat format, const std::string& adId, const std::string& reviewCreativeId);
    static void OnAdPromotedAppDetectedEvent(
        YeltAdFormat format, const std::string& adId, const std::string& promotedApp);
    static void OnAdClickedEvent(YeltAdFormat format, const std::string& adId);
    static void OnAdHiddenEvent(YeltAdFormat format, const YeltClosedAdData& ad);
};
}
