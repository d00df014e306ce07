/*
 * Answers calls by their method names. Questions are answered at once from the fields, while load
 * and show calls change the flag of their kind of ad and send the matching events as JSON through
 * a worker. A show uses up the ad, so each needs a load before it.
 */
#include "sdk/standin/StandInAdPlugin.h"

#include "engine/async/Worker.h"
#include "sdk/ads/network/YeltSdk.h"

void StandInAdPlugin::Initialize(Callback<void(const std::string&)> newOnEvent) {
    calls.push_back("initialize");
    onEvent = std::move(newOnEvent);
    ReportLater({"OnSdkInitializedEvent"});
}

JsonValue StandInAdPlugin::CallStatic(const std::string& method, const std::vector<JsonValue>& arguments) {
    // The callback doubles as the mark of initialisation, so this is true even before the event
    // arrives.
    if (method == "isInitialized") return bool(onEvent);
    if (method == "isInterstitialReady") return hasInterstitial;
    if (method == "isRewardedAdReady") return hasRewarded;
    if (method == "logSdkDebugInfo")
        return std::string("Stand-in for version ") + Mavrin::YELT::YeltVersion::AndroidSdk + ", signals: " + signals;
    if (method == "setPublisherSignals") {
        signals = arguments.at(0).AsText();
        return nullptr;
    }
    calls.push_back(method);
    for (const JsonValue& argument : arguments)
        calls.back() += " " + (argument.IsText() ? argument.AsText() : argument.ToText());
    // Before Initialize a call is noted, but loads nothing.
    if (!onEvent) return nullptr;

    // Cuts off "load" or "show": "showInterstitial" becomes "OnInterstitial", and with its ending
    // "OnInterstitialDisplayedEvent".
    const std::string prefix = "On" + method.substr(4);
    bool& hasAd = method.ends_with("Interstitial") ? hasInterstitial : hasRewarded;
    if (method.starts_with("load")) {
        hasAd = true;
        ReportLater({prefix + "LoadedEvent"});
    } else if (method.starts_with("show") && std::exchange(hasAd, false)) {
        std::vector<std::string> events{prefix + "DisplayedEvent", prefix + "ImpressionEvent"};
        if (reportsEnd) events.push_back(prefix + "HiddenEvent");
        ReportLater(std::move(events));
    }
    return nullptr;
}

void StandInAdPlugin::ReportLater(std::vector<std::string> eventNames) const {
    // Works on copies, so a later change of rewardsUser doesn't touch events on their way. One job
    // sends the whole list, which keeps its order.
    Worker::Start([onEvent = onEvent, eventNames = std::move(eventNames), rewardUser = rewardsUser] {
        for (const std::string& name : eventNames)
            onEvent(JsonValue::Object({{"name", name}, {"isSuccessfullyInitialized", true}, {"revenue", revenue},
                                          {"creativeId", "stand-in"}, {"rewardUser", rewardUser}})
                    .ToText());
    });
}
