/*
 * Gathers facts from app and ad events and sends them to the ad network as one JSON text.
 * Initialize decides for the whole run: with consent it creates the collectors, without it they
 * stay absent and the event handlers do nothing. An ad event first has the context measured
 * through At(), then updates the ads collector; requests and loads also send the merged result.
 */
#include "sdk/ads/network/YeltPublisherSignals.h"

#include "engine/base/PerRun.h"
#include "sdk/ads/network/YeltContextSDK.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltMainThreadExecutor.h"
#include "sdk/ads/network/YeltSdk.h"
#include "sdk/ads/network/YeltSignalsCollectors.h"

namespace Mavrin::YELT {
namespace {
using Context = ContextSDK::YeltContextSDKSignalsCollector;

struct Collectors {
    explicit Collectors(const std::shared_ptr<IYeltAppContextProvider>& provider) : app(provider), ads(provider) {}
    Internal::YeltAppSignalsCollector app;
    Internal::YeltAdsSignalsCollector ads;
    Context context;
};
PerRun<std::optional<Collectors>> collectors;   // none without consent
PerRun<bool> isInitialized;
PerRun<std::string> lastCollectedSignals;

// Catches what derives from std::exception; anything else goes on to the caller.
void Guarded(const char* failure, const auto& step) try { step(); } catch (const std::exception& error) {
    YeltLogger::LogError(failure + std::string(error.what()));
}

Collectors* Collecting() { return *collectors ? &**collectors : nullptr; }

// Has the context measured at a moment in an ad's life; gives the collectors, or none.
Collectors* At(
    void (Context::*moment)(YeltAdFormat, const std::string&), YeltAdFormat format, const std::string& adId) {
    if (Collecting()) (Collecting()->context.*moment)(format, adId);
    return Collecting();
}

// Needs the collectors to exist: the callers have checked for them or just created them.
JsonValue AllSignals() {
    JsonValue signals = Collecting()->app.Signals();
    // Kept in a local so that the members the loop walks through can't outlive their object.
    const JsonValue ads = Collecting()->ads.Signals();
    for (const auto& [key, value] : ads.Members()) signals.Set(key, value);
    signals.Set("contextsdk_signals", Collecting()->context.GetLatestSignals());
    return signals;
}

void Send(const auto& build) {
    Guarded("Send Publisher Signals error: ", [&] {
        // Building comes first: if it throws, the last text stays. If the sending throws, the new
        // text is already kept.
        lastCollectedSignals = build().ToText();
        YeltSdk::SetPublisherSignals(*lastCollectedSignals);
    });
}

// A guard apart from Send's, so a failed update of the ads collector doesn't keep the event from
// sending.
void Build(const auto& step) { Guarded("Build Ads Publisher Signals error: ", step); }
}

void YeltPublisherSignals::Initialize(bool hasConsent, std::shared_ptr<IYeltAppContextProvider> provider,
    const ContextSDK::YeltContextSDKConfig& contextConfig) {
    // The first call settles consent for the run; a later one with another answer changes nothing.
    if (std::exchange(*isInitialized, true)) return;
    YeltMainThreadExecutor::InitializeIfNeeded();
    if (!provider) provider = std::make_shared<IYeltAppContextProvider>();
    if (!hasConsent)
        return Send([&] {
            return JsonValue::Object({{"plugin_version", YeltSdk::PluginVersion()},
                {"engine_version", Internal::engineVersion}, {"dravik_version", provider->GetHostVersion()}});
        });
    Guarded("Yelt publisher signals: initialization error: ", [&] {
        // If the constructor throws, the optional stays empty and nothing is collected. A context
        // config that is merely refused is logged, and the first sending still follows.
        collectors.Get().emplace(provider).context.Initialize(contextConfig);
        Send(AllSignals);
    });
}

std::string YeltPublisherSignals::GetLastCollectedSignals() { return *lastCollectedSignals; }

void YeltPublisherSignals::OnGameFinishedEvent(const YeltGameOutcome& outcome) {
    if (Collecting()) Collecting()->app.CountGame(outcome);
}

void YeltPublisherSignals::OnAttributionChangedEvent(const YeltAttributionData& attribution) {
    // Captured by value, as off the main thread this runs in a later frame. The collectors are
    // looked up then, not now.
    YeltMainThreadExecutor::Execute([attribution] {
        if (Collecting()) Collecting()->app.SetAttribution(attribution);
    });
}

void YeltPublisherSignals::OnTrackPerformanceMetricsEvent(const YeltPerfMetrics& metrics) {
    if (Collecting()) Collecting()->app.perfMetrics = metrics;
}

void YeltPublisherSignals::OnAdLoadRequestEvent(YeltAdFormat format, const std::string& adId) {
    Collectors* all = At(&Context::CollectAdLoadRequestSignals, format, adId);
    if (!all) return;
    all->ads.OnLoadRequest(format, adId);
    Send(AllSignals);
}

void YeltPublisherSignals::OnAdLoadedEvent(YeltAdFormat format, const YeltLoadedAdData& ad) {
    Collectors* all = At(&Context::CollectAdLoadedSignals, format, ad.id);
    if (!all) return;
    Build([&] { all->ads.OnLoaded(format, ad); });
    Send(AllSignals);
}

void YeltPublisherSignals::OnAdShowEvent(YeltAdFormat format, const std::string& adId) {
    // Nothing is sent here; the next request or load carries the change.
    if (Collectors* all = At(&Context::CollectAdShownSignals, format, adId)) all->ads.OnShown(format);
}

void YeltPublisherSignals::OnAdShowFailedEvent(YeltAdFormat format, const std::string& adId) {
    At(&Context::CollectAdShowFailedSignals, format, adId);
}

void YeltPublisherSignals::OnAdRevenuePaidEvent(
    YeltAdFormat format, const std::string&, std::optional<double> revenue) {
    // A missing revenue leaves the last cpm in place, while a revenue of 0 replaces it.
    if (Collecting() && revenue) Collecting()->ads.Of(format).cpm = *revenue;
}

void YeltPublisherSignals::OnAdReviewCreativeIdGeneratedEvent(
    YeltAdFormat format, const std::string&, const std::string& reviewCreativeId) {
    if (Collecting() && !reviewCreativeId.empty()) Collecting()->ads.Of(format).reviewCreativeId = reviewCreativeId;
}

void YeltPublisherSignals::OnAdPromotedAppDetectedEvent(
    YeltAdFormat format, const std::string&, const std::string& promotedApp) {
    if (Collecting() && !promotedApp.empty()) Collecting()->ads.Of(format).promotedAppId = promotedApp;
}

void YeltPublisherSignals::OnAdClickedEvent(YeltAdFormat format, const std::string& adId) {
    if (Collectors* all = At(&Context::CollectAdClickedSignals, format, adId)) all->ads.OnClicked(format);
}

void YeltPublisherSignals::OnAdHiddenEvent(YeltAdFormat format, const YeltClosedAdData& ad) {
    Collectors* all = At(&Context::CollectAdClosedSignals, format, ad.id);
    if (!all) return;
    Build([&] { all->ads.OnClosed(format, ad); });
    // Outside the guarded step, so it also happens when OnClosed has thrown a std::exception.
    all->app.RefreshPremiumAndPurchases();
}
}
