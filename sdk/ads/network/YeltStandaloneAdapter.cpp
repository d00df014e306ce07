/*
 * Runs a load, show and reload cycle for interstitials and rewarded ads on this network alone.
 * Initialize subscribes to the plug-in's events and starts the set-up; the success report
 * completes its task and loads one ad of each kind. A failed load is tried again after a pause,
 * and a closed or blocked ad makes room for the next load. What happens is passed on through
 * AdEvents, with the record kept in the slot of that kind.
 */
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/platform/Crypto.h"
#include "sdk/PhoneServices.h"
#include "sdk/SdkSession.h"
#include "sdk/ads/AdEvents.h"
#include "sdk/ads/AdQuality.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltMainThreadExecutor.h"
#include "sdk/ads/network/YeltSdk.h"
#include "sdk/ads/network/YeltSdkCallbacks.h"
#include "sdk/ads/network/YeltWrapper.h"

namespace Mavrin::YELT {
namespace {
constexpr const char* subscriber = "YeltStandaloneAdapter";
constexpr double retrySeconds = 30;             // after a load has failed

// Keeps one ad of each kind loaded, and reports its life as any mediation does. The SDK's services own it; the
// plug-in's events only know it weakly.
class YeltStandaloneAdapter final : public IAdMediation, public std::enable_shared_from_this<YeltStandaloneAdapter> {
public:
    Task<bool> Initialize(bool isPersonalised) override {
        // All subscriptions come before Setup, which may start the plug-in: an event goes only to
        // those who had subscribed when it was reported.
        YeltSdkCallbacks::OnSdkInitialized.Subscribe(subscriber, Handler(&YeltStandaloneAdapter::OnSdkInitialized));
        Listen(YeltSdkCallbacks::Interstitial, AdKind::Interstitial);
        Listen(YeltSdkCallbacks::Rewarded, AdKind::Rewarded);
        // The interstitial event carries no reward flag, so true is bound in its place and both
        // formats can share OnHidden.
        YeltSdkCallbacks::Interstitial.OnAdHidden.Subscribe(
            subscriber, Handler(&YeltStandaloneAdapter::OnHidden, AdKind::Interstitial, true));
        YeltSdkCallbacks::Rewarded.OnAdHidden.Subscribe(
            subscriber, Handler(&YeltStandaloneAdapter::OnHidden, AdKind::Rewarded));
        AdQuality::OnAdBlocked().Add(shared_from_this(), &YeltStandaloneAdapter::OnBlocked);
        YeltWrapper::Setup(YeltSetupMode::Standalone, isPersonalised);
        return started.Task();
    }

    bool IsLoaded(AdKind kind) override {
        return kind == AdKind::Interstitial ? YeltSdk::IsInterstitialReady() : YeltSdk::IsRewardedAdReady();
    }

    void Show(AdKind kind, const std::string& adTag, Callback<void(bool)> onDone) override {
        Slot& slot = slots[int(kind)];
        if (!IsLoaded(kind)) {
            YeltLogger::LogWarning("The ad is not ready.");
            // The refusal is posted, not called from here, so that the game's callback doesn't run
            // inside its own call of Show.
            return MainThread::Post([onDone] { onDone(false); });
        }
        // The slot is filled before the plug-in is asked to show, because OnHidden needs the
        // callback and the start time.
        slot.ad.adTag = adTag;
        slot.onDone = std::move(onDone);
        slot.shownAt = DelayClock::Now();
        kind == AdKind::Interstitial ? YeltSdk::ShowInterstitial() : YeltSdk::ShowRewardedAd();
        AdEvents::Of(kind).onShowSuccess({slot.ad});
        onLoadedChanged(kind, false);
    }

private:
    // What is known of one kind. Load replaces only the ad's record; the callback is set from Show
    // until the ad is closed or blocked, and the count of watched ads goes on from ad to ad.
    struct Slot {
        AdEventAnalyticsInfo ad;
        Callback<void(bool)> onDone;
        double shownAt = 0;
        int watched = 0;
    };

    // A handler with its first arguments bound, such as the ad kind; the event supplies the rest.
    // Locking the weak pointer keeps the adapter alive during the call, and once the adapter is
    // gone the call does nothing.
    template <class Method, class... First> struct WeakCall {
        std::weak_ptr<YeltStandaloneAdapter> adapter;
        Method method;
        std::tuple<First...> first;
        void operator()(const auto&... rest) const {
            if (const auto self = adapter.lock())
                std::apply([&](auto... leading) { ((*self).*method)(leading..., rest...); }, first);
        }
    };
    // The adapter must already be owned by a shared_ptr, or weak_from_this is empty and the
    // handler would silently do nothing.
    template <class Method, class... First> WeakCall<Method, First...> Handler(Method method, First... first) {
        return {weak_from_this(), method, {first...}};
    }

    void Listen(auto& events, AdKind kind) {
        events.OnAdLoaded.Subscribe(subscriber, Handler(&YeltStandaloneAdapter::OnLoaded, kind));
        events.OnAdLoadFailed.Subscribe(subscriber, Handler(&YeltStandaloneAdapter::OnLoadFailed, kind));
        events.OnAdClicked.Subscribe(subscriber, Handler(&YeltStandaloneAdapter::OnClicked, kind));
        // Impressions arrive on the plug-in's thread, but the slots are used on the main thread.
        // The ad is copied into the posted call, since the reference needn't outlive the event.
        events.OnAdImpression.Subscribe(
            subscriber, [onPaid = Handler(&YeltStandaloneAdapter::OnPaid, kind)](
                            const YeltAdInfo& ad) { YeltMainThreadExecutor::Execute([onPaid, ad] { onPaid(ad); }); });
    }

    void OnSdkInitialized(bool success) {
        // A repeated report no longer gets here, so it can't start a second pair of loads.
        YeltSdkCallbacks::OnSdkInitialized.Unsubscribe(subscriber);
        YeltLogger::LogDebug(success ? "The SDK is initialised." : "The SDK failed to initialise.");
        started.TrySetResult(success);
        if (success)
            for (AdKind kind : {AdKind::Interstitial, AdKind::Rewarded}) Load(kind);
    }

    void Load(AdKind kind) {
        // A new record drops the last ad's tag, revenue and creative. The new id ties together the
        // events of this ad from request to close.
        AdEventAnalyticsInfo& ad = slots[int(kind)].ad = {.adNetwork = "yelt", .impressionId = Crypto::NewGuid()};
        AdEvents::Of(kind).onLoadRequested(ad);
        kind == AdKind::Interstitial ? YeltSdk::LoadInterstitial() : YeltSdk::LoadRewardedAd();
    }

    void OnLoaded(AdKind kind, const YeltAdInfo& loaded) {
        AdEventAnalyticsInfo& ad = slots[int(kind)].ad;
        ad.creative = loaded.creativeId;
        ad.revenue = loaded.revenue;
        AdEvents::Of(kind).onLoaded(ad);
        onLoadedChanged(kind, true);
    }

    void OnLoadFailed(AdKind kind, const YeltErrorInfo& error) {
        YeltLogger::LogWarning("No ad was loaded: " + error.ToText());
        // The coroutine is static and owns the adapter through its parameter, so the adapter
        // outlives the pause; a member coroutine would hold no more than a bare this.
        LoadLater(shared_from_this(), kind).Forget(subscriber);
    }

    static Task<void> LoadLater(std::shared_ptr<YeltStandaloneAdapter> self, AdKind kind) {
        auto pause = Delay(retrySeconds);
        co_await pause;
        self->Load(kind);
    }

    void OnClicked(AdKind kind, const YeltAdInfo&) { AdEvents::Of(kind).onClicked(slots[int(kind)].ad); }

    void OnPaid(AdKind kind, const YeltAdInfo& impression) {
        // The revenue of the impression replaces the one given on loading, so the close event that
        // follows carries it too.
        slots[int(kind)].ad.revenue = impression.revenue;
        AdEvents::Of(kind).onRevenuePaid(slots[int(kind)].ad);
    }

    void OnHidden(AdKind kind, bool wasWatched, const YeltAdInfo&) {
        Slot& slot = slots[int(kind)];
        const Callback<void(bool)> onDone = std::move(slot.onDone);
        // A close that comes after OnBlocked finds no callback and ends here; otherwise it would
        // replace the record of the ad now loading.
        if (!onDone) return;
        // Adds 1 or 0: rewarded ads watched, skipped, watched give 1, 1, 2. An interstitial always
        // adds 1.
        slot.watched += wasWatched;
        AdEvents::Of(kind).onClosed({slot.ad, SdkSession::AdsShown(kind), slot.watched,
            DelayClock::Now() - slot.shownAt, kind == AdKind::Rewarded ? std::optional(wasWatched) : std::nullopt});
        Load(kind);                             // first: the game's callback may throw
        onDone(wasWatched);
    }

    // It never reports its end, which would load the next one.
    void OnBlocked(const AdIncident& incident) {
        const AdKind kind = incident.adFormat == "Interstitial" ? AdKind::Interstitial : AdKind::Rewarded;
        // No callback means that no ad is on show, so such an incident starts no load.
        if (std::exchange(slots[int(kind)].onDone, nullptr)) Load(kind);
    }

    TaskSource<bool> started;
    // Indexed by the kind's number, which must therefore be 0 or 1.
    Slot slots[2];
};
}

std::shared_ptr<IAdMediation> YeltWrapper::CreateStandaloneAdapter() {
    return std::make_shared<YeltStandaloneAdapter>();
}
}
