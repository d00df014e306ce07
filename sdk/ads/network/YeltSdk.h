#pragma once
#include <optional>
#include <string>

namespace Mavrin::YELT {

namespace YeltVersion {
constexpr const char* Plugin = "3.0.0";
constexpr const char* AndroidSdk = "4.29.1";    // that the bridge is made for
}

// The publisher's own ad network. Only the SDK's adapter drives it, from the main thread; answers come through
// YeltSdkCallbacks. Without the plug-in every call does nothing and every question is answered no.
class YeltSdk {
public:
    static std::string PluginVersion() { return YeltVersion::Plugin; }

    static void Initialize();                   // reaches the plug-in once in a run
    static bool IsSdkInitialized();
    static void SetSdkParameter(const std::string& key, const std::string& value);
    static void SetTestAdsEnabled(bool isEnabled);
    static void SetDebugModeEnabled(bool isEnabled);
    static void SetPublisherSignal(const std::string& key, const std::string& value);
    static void SetPublisherSignals(const std::string& json);
    static std::optional<std::string> LogSdkStateSnapshot();

    static void LoadInterstitial();
    static bool IsInterstitialReady();
    static void ShowInterstitial();             // who calls has asked before whether it is ready
    static void LoadRewardedAd();
    static bool IsRewardedAdReady();
    static void ShowRewardedAd();
};

// Testers' switches; stored, and applied again at each start.
class YeltPreferences {
public:
    static bool IsTestAdsEnabled();
    static void SetTestAdsEnabled(bool isEnabled);
    static bool IsDebugModeEnabled();
    static void SetDebugModeEnabled(bool isEnabled);
};
}
