/*
 * Paces and shows full-screen ads through the registered mediation, and turns ad events into
 * analytics. At start-up a hook creates the pace, whose clock then runs, and adds the reporting
 * handlers to the events of both kinds. A request to show goes to the mediation, and its answer
 * updates the pace by which the next interstitial is judged. Pace and events are held per run,
 * while the mark that an interstitial was ever shown is kept in the preferences.
 */
#include "sdk/Dravik.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Run.h"
#include "sdk/DravikServices.h"
#include "sdk/PhoneServices.h"
#include "sdk/SdkSession.h"
#include "sdk/analytics/AnalyticsEvents.h"

RECORD_TABLE(AdFrequencyConfiguration, FIELD(cumulativeDelayInSecondsBeforeFirstInterstitialAd),
    FIELD(delayInSecondsBeforeFirstInterstitialAd), FIELD(delayInSecondsBeforeSessionFirstInterstitialAd),
    FIELD(delayInSecondsBetweenInterstitialAds), FIELD(maxGamesBetweenInterstitialAds),
    FIELD(delayInSecondsBetweenRewardedVideoAndInterstitial), FIELD(enableReplaceRewardedIfInterstitialCpmHigher),
    FIELD(enableReplaceRewardedIfNotLoaded));

namespace {
constexpr const char* everShownKey = "Dravik.InterstitialShown";

// When the last full-screen ad was, for the pace of interstitials.
struct Pace {
    double start = DelayClock::Now();           // seconds
    // Clock times in seconds. -1 means none so far, so the checks compare with >= 0 and a time of
    // 0 still counts.
    double lastInterstitial = -1, lastRewarded = -1;
    int gamesBefore = 0;                        // finished when the last interstitial came
    Event<bool> rewardedLoaded;
    // Set once the loaded handler is added, so that repeated calls of RewardedVideoLoaded don't
    // add it again.
    bool isListening = false;
};
PerRun<std::shared_ptr<Pace>> current;

// Created on first use, and that moment becomes the start from which the first interstitial's
// delay is measured.
const std::shared_ptr<Pace>& ThePace() {
    if (!*current) *current = std::make_shared<Pace>();
    return *current;
}
PerRun<InterstitialEvents> interstitialEvents;
PerRun<RewardedEvents> rewardedEvents;
}

InterstitialEvents& InterstitialEvents::Instance() { return interstitialEvents; }
RewardedEvents& RewardedEvents::Instance() { return rewardedEvents; }

AdEvents& AdEvents::Of(AdKind kind) {
    // The two arms have different types, so one is cast to the shared base to give the conditional
    // a common type.
    return kind == AdKind::Interstitial ? static_cast<AdEvents&>(*interstitialEvents) : *rewardedEvents;
}

// The kind picks both the prefix and the name of the type field: a shown interstitial gives
// fs_shown with interstitial_type, a watched rewarded video rv_watched with rewarded_type.
static void Report(AdKind kind, const char* what, const AdEventAnalyticsInfo& ad) {
    const bool isInterstitial = kind == AdKind::Interstitial;
    Dravik::AnalyticsEvents()({.name = std::string(isInterstitial ? "fs_" : "rv_") + what,
        .data = JsonValue::Object({{isInterstitial ? "interstitial_type" : "rewarded_type", ad.adTag},
            {"ad_network", ad.adNetwork}, {"impression_id", ad.impressionId}})});
}

// The kind is a template argument, not a parameter, so the handlers can use it without a capture
// and still turn into plain function pointers through the +.
template <AdKind kind> static void ReportAds() {
    AdEvents& events = AdEvents::Of(kind);
    events.onShowSuccess.Add(+[](const AdShownEventAnalyticsInfo& ad) {
        SdkSession::CountAdShown(kind);
        Report(kind, "shown", ad);
    });
    events.onClicked.Add(+[](const AdEventAnalyticsInfo& ad) { Report(kind, "click", ad); });
    events.onRevenuePaid.Add(+[](const AdEventAnalyticsInfo& ad) {
        Dravik::AnalyticsEvents()({.name = "ad_revenue",
            .data = JsonValue::Object({{"ad_format", kind == AdKind::Interstitial ? "interstitial" : "rewarded"},
                {"ad_network", ad.adNetwork}, {"impression_id", ad.impressionId},
                {"revenue", ad.revenue.value_or(0)}})});
    });
    events.onShowFailed.Add(+[](const AdShowFailedEventAnalyticsInfo& ad) { Report(kind, "failed", ad); });
    events.onClosed.Add(+[](const AdClosedEventAnalyticsInfo& ad) {
        // Only an ad that says outright it gave no reward is left out; one that says nothing of a
        // reward counts as watched.
        if (ad.adReward.value_or(true)) Report(kind, "watched", ad);
    });
}

static StartupHook beginAds(StartupPhase::PackagesStart, -1, "ads", [] {
    ThePace();                                  // its time counts from now
    ReportAds<AdKind::Interstitial>();
    ReportAds<AdKind::Rewarded>();
});

static bool IsLoaded(AdKind kind) {
    auto ads = DravikServices::TryGet<IAdMediation>();
    return ads && ads->IsLoaded(kind);
}

// Without a mediation the caller still gets its answer, false, posted to the main thread instead
// of called from here.
static void Show(AdKind kind, const std::string& type, Callback<void(bool)> callback) {
    if (auto ads = DravikServices::TryGet<IAdMediation>()) ads->Show(kind, type, std::move(callback));
    else MainThread::Post([callback] { callback(false); });
}

// The mediation reports both kinds here, but only the rewarded state is passed on.
static void OnLoadedChanged(AdKind kind, bool isLoaded) {
    if (kind == AdKind::Rewarded) ThePace()->rewardedLoaded(isLoaded);
}

namespace Dravik {

bool IsInterstitialAvailable() { return IsLoaded(AdKind::Interstitial); }
bool IsRewardedVideoAvailable() { return IsLoaded(AdKind::Rewarded); }

// The first one waits for the session to have lasted a while; later ones for time or for finished games.
bool AreInterstitialDisplayConditionsMet() {
    const auto rules = GetItemOrDefault<AdFrequencyConfiguration>();
    const Pace& pace = *ThePace();
    const double now = DelayClock::Now();
    // This pause outranks all that follows: with 30 seconds set, an interstitial 10 seconds after
    // a rewarded video is refused however many games were finished.
    if (pace.lastRewarded >= 0 && now - pace.lastRewarded < rules.delayInSecondsBetweenRewardedVideoAndInterstitial)
        return false;
    // Either is enough: with 60 seconds and 3 games set, an ad 20 seconds after the last one is
    // allowed once 3 games have finished since.
    if (pace.lastInterstitial >= 0)
        return now - pace.lastInterstitial >= rules.delayInSecondsBetweenInterstitialAds ||
               SdkSession::GamesFinished() - pace.gamesBefore >= rules.maxGamesBetweenInterstitialAds;
    // Until one was ever shown, two waits must both be over: the time played and the time since
    // the pace began. Afterwards only the second is checked, with its own delay.
    const bool wasEverShown = Preferences::GetInt(everShownKey) == 1;
    if (!wasEverShown && SdkSession::SecondsPlayed() < rules.cumulativeDelayInSecondsBeforeFirstInterstitialAd)
        return false;
    return now - pace.start >= (wasEverShown ? rules.delayInSecondsBeforeSessionFirstInterstitialAd
                                             : rules.delayInSecondsBeforeFirstInterstitialAd);
}

void ShowInterstitial(Callback<void(bool)> callback, bool ignoreConditions, const std::string& interstitialType) {
    // ignoreConditions lifts the pace only; premium users and subscribers get no interstitial
    // either way.
    if (IsPremiumOrHasOngoingSubscriptions() || (!ignoreConditions && !AreInterstitialDisplayConditionsMet()))
        return MainThread::Post([callback] { callback(false); });
    Show(AdKind::Interstitial, interstitialType, [callback](bool wasShown) {
        // Only a shown ad moves the pace, so a failed try doesn't delay the next. The marks are
        // posted while the callback is called directly, so the callback must not count on them
        // being set.
        if (wasShown)
            MainThread::Post([] {
                ThePace()->lastInterstitial = DelayClock::Now();
                ThePace()->gamesBefore = SdkSession::GamesFinished();
                Preferences::SetInt(everShownKey, 1);
                SaveOrLog();
            });
        callback(wasShown);
    });
}

void ShowRewardedVideo(Callback<void(bool)> callback, const std::string& rewardedType) {
    Show(AdKind::Rewarded, rewardedType, [callback](bool isEarned) {
        // The pause before an interstitial counts from this answer, whether or not the reward was
        // earned.
        MainThread::Post([] { ThePace()->lastRewarded = DelayClock::Now(); });
        callback(isEarned);
    });
}

void OnRewardedVideoButtonShown(const std::string& rewardedType) {
    TrackCustomEventWithContext("rv_trigger", JsonValue::Object({{"rewarded_type", rewardedType}}), "impression");
}

Event<bool>& RewardedVideoLoaded() {
    // While no mediation is registered the flag stays unset, so a later call tries again.
    if (auto ads = DravikServices::TryGet<IAdMediation>(); ads && !ThePace()->isListening) {
        ThePace()->isListening = true;
        ads->onLoadedChanged.Add(&OnLoadedChanged);
    }
    return ThePace()->rewardedLoaded;
}
}
