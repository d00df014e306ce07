/*
 * Takes the plug-in's events as JSON text, picks the matching static event by name and calls its
 * subscribers. Most events wait in YeltMainThreadExecutor for a frame on the main thread; the two
 * impression events run at once on the thread that brought them. Who gets an event is settled when
 * it arrives, not when it is delivered. A startup hook clears the subscribers.
 */
#include "sdk/ads/network/YeltSdkCallbacks.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/JsonValue.h"
#include "engine/scene/Run.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltMainThreadExecutor.h"
#include "sdk/ads/network/YeltSdkUtils.h"

namespace Mavrin::YELT {
using namespace YeltSdkUtils;

// Being constinit, the events are ready before dynamic initialisation begins, so static objects
// elsewhere can use them whatever their order.
constinit YeltEvent<bool> YeltSdkCallbacks::OnSdkInitialized;
constinit YeltFormatEvents<> YeltSdkCallbacks::Interstitial;
constinit YeltFormatEvents<bool> YeltSdkCallbacks::Rewarded;

namespace {
// A call of the present subscribers with copies of the arguments; none when there are no subscribers.
Callback<void()> Delivery(const auto& event, const auto&... args) {
    // A copy of the list: who subscribes after this misses the event, and who leaves before the
    // frame comes is still called.
    const auto subscribers = event.Subscribers();
    if (subscribers.empty()) return nullptr;
    // Five pass in silence and the sixth brings the warning, but all of them are still called.
    if (subscribers.size() > 5)
        YeltLogger::LogWarning("Event " + subscribers.back().name + " has too many subscribers (>5)");
    // The arguments are captured by value because they are locals of ForwardEvent, gone by the
    // time the queue is drained. A subscriber that throws ends the loop, and those behind it miss
    // this event.
    return [subscribers, args...] {
        for (const auto& subscriber : subscribers) subscriber.handler(args...);
    };
}

void Queue(const auto& event, const auto&... args) {
    YeltMainThreadExecutor::ExecuteOnUpdate(Delivery(event, args...));
}

void RaiseHere(const YeltEvent<const YeltAdInfo&>& event, const YeltAdInfo& ad) try {
    // Subscribers run on the caller's thread here, so they can't count on the main thread.
    if (const Callback<void()> deliver = Delivery(event, ad)) deliver();
} catch (...) {
    YeltLogger::LogError(Format("Error in event: {0}, {1}", ad.name, Describe(std::current_exception())));
}

// Does what Queue does, and logs the parameters if somebody is subscribed. ForwardEvent passes
// true when the event has no rewardUser field, so a reward is withheld just on an explicit false.
void QueueRewardedHidden(bool rewardUser, const YeltAdInfo& ad) {
    const Callback<void()> deliver = Delivery(YeltSdkCallbacks::Rewarded.OnAdHidden, rewardUser, ad);
    if (deliver)
        YeltLogger::LogDebug(Format("Invoking event: {0}. Params: {1}, {2}", ad.name, rewardUser, ad.ToText()));
    YeltMainThreadExecutor::ExecuteOnUpdate(deliver);
}

void Clear(auto& format) {
    // These four share one type, so one list of pointers holds them. OnAdLoadFailed carries an
    // error and the rewarded OnAdHidden an extra flag, so both are cleared by themselves.
    for (auto* event : {&format.OnAdLoaded, &format.OnAdDisplayed, &format.OnAdClicked, &format.OnAdImpression})
        event->Clear();
    format.OnAdLoadFailed.Clear();
    format.OnAdHidden.Clear();
}

StartupHook reset(StartupPhase::Earliest, 0, "ad network's events", [] {
    YeltSdkCallbacks::OnSdkInitialized.Clear();
    Clear(YeltSdkCallbacks::Interstitial);
    Clear(YeltSdkCallbacks::Rewarded);
});
}

std::string YeltAdInfo::ToText() const {
    return Format("[YeltAdInfo: name={0}, id={1}, adFormat={2}, revenue={3}, creativeId={4}]", name, id, adFormat,
        revenue, creativeId);
}

std::string YeltErrorInfo::ToText() const { return Format("[ErrorInfo code: {0}, message: {1}]", code, message); }

void YeltSdkCallbacks::ForwardEvent(const std::string& eventJson) {
    // Empty text isn't parsed; it becomes an empty value, which the check for an object turns
    // away.
    const JsonValue event = eventJson.empty() ? JsonValue() : JsonValue::Parse(eventJson);
    if (!event.IsObject()) return YeltLogger::LogError("Failed to forward event due to invalid event data");
    const std::string name = GetStringFromDictionary(event, "name");
    if (name.empty()) return YeltLogger::LogError("Event name is missing in the forwarded event data");

    const YeltAdInfo ad{name, GetStringFromDictionary(event, "id"), GetStringFromDictionary(event, "adFormat"),
        GetDoubleFromDictionary(event, "revenue"), GetStringFromDictionary(event, "creativeId")};
    // Built for each named event, though just the load failures use it; a missing errorCode reads
    // -1.
    const YeltErrorInfo error{
        GetIntFromDictionary(event, "errorCode", -1), GetStringFromDictionary(event, "errorMessage")};

    if (name == "OnSdkInitializedEvent")
        Queue(OnSdkInitialized, GetBoolFromDictionary(event, "isSuccessfullyInitialized"));
    else if (name == "OnInterstitialLoadedEvent") Queue(Interstitial.OnAdLoaded, ad);
    else if (name == "OnInterstitialLoadFailedEvent") Queue(Interstitial.OnAdLoadFailed, error);
    else if (name == "OnInterstitialDisplayedEvent") Queue(Interstitial.OnAdDisplayed, ad);
    else if (name == "OnInterstitialClickedEvent") Queue(Interstitial.OnAdClicked, ad);
    else if (name == "OnInterstitialImpressionEvent") RaiseHere(Interstitial.OnAdImpression, ad);
    else if (name == "OnInterstitialHiddenEvent") Queue(Interstitial.OnAdHidden, ad);
    else if (name == "OnRewardedAdLoadedEvent") Queue(Rewarded.OnAdLoaded, ad);
    else if (name == "OnRewardedAdLoadFailedEvent") Queue(Rewarded.OnAdLoadFailed, error);
    else if (name == "OnRewardedAdDisplayedEvent") Queue(Rewarded.OnAdDisplayed, ad);
    else if (name == "OnRewardedAdClickedEvent") Queue(Rewarded.OnAdClicked, ad);
    else if (name == "OnRewardedAdImpressionEvent") RaiseHere(Rewarded.OnAdImpression, ad);
    else if (name == "OnRewardedAdHiddenEvent")
        QueueRewardedHidden(GetBoolFromDictionary(event, "rewardUser", true), ad);
    else YeltLogger::LogWarning("Unknown YELT Ads event fired: " + name);
}
}
