/*
 * Turns static methods into named calls on the plug-in, with JSON values as arguments, through one
 * bridge object for the run. The plug-in is looked up when that object is built; if there is none,
 * Call gives back an empty value. Events travel the other way, through the callback handed over in
 * Initialize, into YeltSdkCallbacks. The testers' switches are separate: setting one writes a
 * preference and doesn't reach the plug-in.
 */
#include "sdk/ads/network/YeltSdk.h"

#include "engine/base/PerRun.h"
#include "engine/platform/Preferences.h"
#include "sdk/DravikServices.h"
#include "sdk/ads/network/IYeltPlugin.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltMainThreadExecutor.h"
#include "sdk/ads/network/YeltSdkCallbacks.h"

namespace Mavrin::YELT {
namespace {
constexpr const char* testAdsKey = "yelt_test_ads_enabled";
constexpr const char* debugModeKey = "yelt_debug_mode_enabled";

// The way to the plug-in, which is looked for at the first call.
class YeltSdkAndroid {
public:
    // The plugin field has its value before this body runs, so the check is sound and the error is
    // logged once for each bridge.
    YeltSdkAndroid() {
        if (!plugin) YeltLogger::LogError("The ad network's plug-in wasn't found.");
    }

    void Initialize() try {
        // The flag is set before the plug-in is called, so an initialization that throws isn't
        // tried again in this run.
        if (std::exchange(isInitialized, true)) return;
        // Comes before the plug-in starts: the executor holds queued events back until it is
        // initialised.
        YeltMainThreadExecutor::InitializeIfNeeded();
        if (plugin) plugin->Initialize(&HandleEventBackgroundCallback);
    } catch (const std::exception& error) {
        YeltLogger::LogError(std::string("YeltSdkInitializer initialization failed: ") + error.what());
    }

    JsonValue Call(const char* method, const std::vector<JsonValue>& arguments = {}) const {
        return plugin ? plugin->CallStatic(method, arguments) : JsonValue();
    }

private:
    // Nothing may be thrown into the plug-in.
    static void HandleEventBackgroundCallback(const std::string& eventJson) try {
        YeltSdkCallbacks::ForwardEvent(eventJson);
    } catch (const std::exception& error) {
        YeltLogger::LogError(std::string("Publisher callback execution failed: ") + error.what());
    }

    const std::shared_ptr<IYeltPlugin> plugin = DravikServices::TryGet<IYeltPlugin>();
    bool isInitialized = false;
};
PerRun<YeltSdkAndroid> platformSdk;
}

void YeltSdk::Initialize() {
    // Sent ahead of the plug-in's own start. Unlike that start, it goes out again at each call of
    // this method.
    SetSdkParameter("enable_self_attribution_tracking", "true");
    platformSdk->Initialize();
}

bool YeltSdk::IsSdkInitialized() { return platformSdk->Call("isInitialized").AsBool(); }
void YeltSdk::SetSdkParameter(const std::string& key, const std::string& value) {
    platformSdk->Call("setSdkParameter", {key, value});
}
void YeltSdk::SetTestAdsEnabled(bool isEnabled) { platformSdk->Call("setTestMode", {JsonValue(isEnabled)}); }

void YeltSdk::SetDebugModeEnabled(bool isEnabled) {
    platformSdk->Call("setVerboseLogging", {JsonValue(isEnabled)});
    // Switching debug off sends no sampling value.
    if (isEnabled) SetSdkParameter("diagnostic_sampling_percentage", "100");
}

void YeltSdk::SetPublisherSignal(const std::string& key, const std::string& value) {
    platformSdk->Call("setPublisherSignal", {key, value});
}
void YeltSdk::SetPublisherSignals(const std::string& json) { platformSdk->Call("setPublisherSignals", {json}); }

std::optional<std::string> YeltSdk::LogSdkStateSnapshot() {
    const JsonValue text = platformSdk->Call("logSdkDebugInfo");
    // Keeps an empty text apart from no text: the empty value that Call gives without a plug-in
    // becomes nullopt.
    return text.IsText() ? std::optional(text.AsText()) : std::nullopt;
}

void YeltSdk::LoadInterstitial() { platformSdk->Call("loadInterstitial"); }
bool YeltSdk::IsInterstitialReady() { return platformSdk->Call("isInterstitialReady").AsBool(); }
void YeltSdk::ShowInterstitial() { platformSdk->Call("showInterstitial"); }
void YeltSdk::LoadRewardedAd() { platformSdk->Call("loadRewardedAd"); }
bool YeltSdk::IsRewardedAdReady() { return platformSdk->Call("isRewardedAdReady").AsBool(); }
void YeltSdk::ShowRewardedAd() { platformSdk->Call("showRewardedAd"); }

// Just a stored 1 means on; the setter below turns true into 1 and false into 0.
bool YeltPreferences::IsTestAdsEnabled() { return Preferences::GetInt(testAdsKey) == 1; }
void YeltPreferences::SetTestAdsEnabled(bool isEnabled) { Preferences::SetInt(testAdsKey, isEnabled); }
bool YeltPreferences::IsDebugModeEnabled() { return Preferences::GetInt(debugModeKey) == 1; }
void YeltPreferences::SetDebugModeEnabled(bool isEnabled) { Preferences::SetInt(debugModeKey, isEnabled); }
}
