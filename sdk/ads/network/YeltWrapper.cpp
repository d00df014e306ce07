/*
 * Connects the ad network's wrapper to the SDK in one pass per run. Setup installs the log, gives
 * the signals their context, and with consent hooks them to the events of ads, games, performance
 * and attribution. From then on the small listeners here translate each SDK event into a call of
 * the signals. The plug-in's switches and parameters are set last, before it is started in
 * standalone mode.
 */
#include "sdk/ads/network/YeltWrapper.h"

#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include "sdk/Blackboard.h"
#include "sdk/Dravik.h"
#include "sdk/DravikLog.h"
#include "sdk/DravikServices.h"
#include "sdk/PhoneServices.h"
#include "sdk/SdkSession.h"
#include "sdk/ads/AdQuality.h"
#include "sdk/ads/network/YeltContextSDK.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltPublisherSignals.h"
#include "sdk/ads/network/YeltSdk.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/analytics/SdkReports.h"
#include <algorithm>

namespace Mavrin::YELT {
namespace {
using Signals = YeltPublisherSignals;

// Sends the wrapper's messages to the SDK's "Ads" log. Debug messages appear there as info, and a
// level other than these three is dropped.
class YeltCustomLogger final : public IYeltCustomLogger {
public:
    void Log(const std::string& tag, const std::string& message, YeltLogLevel level) override {
        if (level == YeltLogLevel::Error) ads.Error(tag + " " + message);
        else if (level == YeltLogLevel::Warning) ads.Warn(tag + " " + message);
        else if (level == YeltLogLevel::Debug) ads.Info(tag + " " + message);
    }

private:
    LogCategory& ads = DravikLog("Ads");
};

// Answers the signals' questions from the SDK's present state. An empty text stands for unknown
// and becomes null in the signals. YeltAppSignalsCollector asks for the version, the user id and
// the launch and game counts once, when it is built, so later changes of these don't reach it.
class SdkContext final : public IYeltAppContextProvider {
public:
    std::string GetHostVersion() const override { return Blackboard::Get<std::string>("dvkVersion", ""); }
    std::optional<DateTime> GetFirstAppLaunchDate() const override { return SdkSession::InstalledAt(); }
    std::optional<int> GetAppLaunchCount() const override { return SdkSession::AppOpenCount(); }
    std::optional<int> GetGameCount() const override { return SdkSession::GamesStarted(); }
    std::string GetUserId() const override { return Blackboard::Get<std::string>("userId", ""); }
    std::string GetAttributionUserId() const override { return Blackboard::Get<std::string>("adid", ""); }
    std::string GetSessionId() const override { return Blackboard::Get<std::string>("sessionId", ""); }
    std::optional<int> GetSessionCountSinceInstall() const override { return Blackboard::Get("sessionCount", 0); }
    std::optional<int> GetInterstitialAdCountSinceInstall() const override {
        return SdkSession::AdsShown(AdKind::Interstitial);
    }
    std::optional<int> GetRewardedVideoAdCountSinceInstall() const override {
        return SdkSession::AdsShown(AdKind::Rewarded);
    }
    std::optional<bool> IsPremiumUser() const override { return Dravik::IsPremiumOrHasOngoingSubscriptions(); }

    // Gives one entry for each product that has a last purchase, however often it was bought.
    // Price and currency come from the product's localized price info, not from the purchase.
    // Without a store the list is empty.
    std::vector<YeltUserPurchase> GetUserPurchases() const override {
        std::vector<YeltUserPurchase> purchases;
        const auto store = DravikServices::TryGet<IStore>();
        for (const ProductReceivedInfo& product : Dravik::GetProducts())
            if (store && store->LastPurchase(product.productId))
                purchases.push_back({product.productId, EnumName(product.productType), product.localizedPriceInfo.price,
                    product.localizedPriceInfo.isoCurrencyCode});
        return purchases;
    }
};

YeltLoadedAdData DataOf(const AdEventAnalyticsInfo& ad) {
    // Filled by position, so the order must match the fields of YeltLoadedAdData.
    return {ad.impressionId, ad.adNetwork, ad.revenue, ad.creative};
}

// The format is a template argument so that the lambdas can use it without a capture; only then
// can the unary plus turn them into plain function pointers.
template <YeltAdFormat format> void FeedSignalsFrom(AdEvents& events) {
    using Ad = const AdEventAnalyticsInfo&;
    events.onLoadRequested.Add(+[](Ad ad) { Signals::OnAdLoadRequestEvent(format, ad.impressionId); });
    events.onLoaded.Add(+[](Ad ad) { Signals::OnAdLoadedEvent(format, DataOf(ad)); });
    events.onClicked.Add(+[](Ad ad) { Signals::OnAdClickedEvent(format, ad.impressionId); });
    events.onRevenuePaid.Add(+[](Ad ad) { Signals::OnAdRevenuePaidEvent(format, ad.impressionId, ad.revenue); });
    events.onReviewed.Add(+[](Ad ad, const std::string& id) {
        Signals::OnAdReviewCreativeIdGeneratedEvent(format, ad.impressionId, id);
    });
    events.onShowSuccess.Add(
        +[](const AdShownEventAnalyticsInfo& ad) { Signals::OnAdShowEvent(format, ad.impressionId); });
    events.onShowFailed.Add(
        +[](const AdShowFailedEventAnalyticsInfo& ad) { Signals::OnAdShowFailedEvent(format, ad.impressionId); });
    events.onClosed.Add(+[](const AdClosedEventAnalyticsInfo& ad) {
        // The duration is cut to whole units, 12.9 to 12. The reward may be absent, as the
        // standalone adapter leaves it for interstitials.
        Signals::OnAdHiddenEvent(format, {DataOf(ad), int(ad.adDuration), ad.adReward});
    });
}

// Picks the end of a level attempt out of all analytics events. It reads the SDK's own data, not
// the game's context, so renaming the event or these two keys there would stop the signal or empty
// it.
void OnAnalyticsEvent(const AnalyticsEvent& event) {
    if (event.name == "game_finish")
        Signals::OnGameFinishedEvent({event.data["game_duration"].AsInt(), event.data["status"].AsBool()});
}

void OnIncident(const AdIncident& incident) {
    const bool isInterstitial = incident.adFormat == "Interstitial";
    // Formats other than these two have no signals and are dropped.
    if (!isInterstitial && incident.adFormat != "Rewarded") return;
    // The incident must name the promoted app: the reason has to be listed, and a name of
    // "unknown" in any case is as good as none.
    if (!std::ranges::count(incident.reportReasons, "USER_DEFINED_APP") ||
        EqualsIgnoringCase(incident.userDefinedApplication, "Unknown"))
        return;
    Signals::OnAdPromotedAppDetectedEvent(isInterstitial ? YeltAdFormat::Interstitial : YeltAdFormat::RewardedVideo,
        incident.impressionId, incident.userDefinedApplication);
}

// Adds listeners and never removes them. A second call would add them again and count every event
// twice; the flag in Setup prevents that.
void FeedSignals() {
    FeedSignalsFrom<YeltAdFormat::Interstitial>(InterstitialEvents::Instance());
    FeedSignalsFrom<YeltAdFormat::RewardedVideo>(RewardedEvents::Instance());
    Dravik::AnalyticsEvents().Add(&OnAnalyticsEvent);
    AdQuality::OnAdIncident().Add(&OnIncident);
    SdkReports::Instance().onPerformanceMetrics.Add(+[](const PerformanceMetrics& frames) {
        Signals::OnTrackPerformanceMetricsEvent({frames.badFrames, frames.terribleFrames});
    });
    SdkReports::Instance().onAttributionChanged.Add(+[](const AttributionInfo& from) {
        Signals::OnAttributionChangedEvent(
            {from.network, from.campaign, from.costType, from.costAmount, from.costCurrency});
    });
}
}

void YeltWrapper::Setup(YeltSetupMode mode, bool hasConsent, std::map<std::string, std::string> sdkParameters) {
    static PerRun<bool> isSetUp;
    // The flag is set before the work begins, so a nested call returns here too, and a set-up that
    // throws isn't tried again in the same run.
    if (std::exchange(*isSetUp, true)) return;
    // Comes first so that messages of the steps below already reach the SDK's log.
    YeltLogger::SetCustomLogger(std::make_shared<YeltCustomLogger>());
    Signals::Initialize(hasConsent, std::make_shared<SdkContext>(), ContextSDK::YeltContextSDKConfig::Current());
    // Without consent no listener is added, so no event of the SDK reaches the signals.
    if (hasConsent) FeedSignals();
    YeltSdk::SetTestAdsEnabled(YeltPreferences::IsTestAdsEnabled());
    YeltSdk::SetDebugModeEnabled(YeltPreferences::IsDebugModeEnabled());
    // Written after the caller's parameters were received, so consent decides this key even if the
    // caller had set it. The map is a copy; the caller's own stays as it was.
    sdkParameters["tcf_mode"] = hasConsent ? "1" : "2";
    for (const auto& [key, value] : sdkParameters) YeltSdk::SetSdkParameter(key, value);
    // Starting comes after the switches and parameters, so that the plug-in has them when it
    // begins.
    if (mode == YeltSetupMode::Standalone) YeltSdk::Initialize();
}
}
