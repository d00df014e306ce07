#pragma once
#include "engine/base/Callback.h"
#include "engine/base/JsonValue.h"
#include "sdk/SettingsAsset.h"
#include <map>

namespace Mavrin::YELT {
enum class YeltAdFormat;
}

namespace Mavrin::YELT::ContextSDK {

// The settings file holds the defaults; a remote record replaces all three values.
struct YeltContextSDKConfig : SettingsAsset<YeltContextSDKConfig> {
    static constexpr int DefaultDelay = 150;
    static YeltContextSDKConfig Current();

    bool enabled = true;
    std::string credential;                     // never logged
    int delay = DefaultDelay;                   // milliseconds
};

namespace YeltContextSDKTriggerNames {
constexpr const char* BeforeBidRequest = "before_bid_request";
constexpr const char* AdLoadRequest = "ad_load_request";
constexpr const char* AdLoaded = "ad_loaded";
constexpr const char* AdShown = "ad_shown";
constexpr const char* AdShowFailed = "ad_show_failed";
constexpr const char* AdClicked = "ad_clicked";
constexpr const char* AdClosed = "ad_closed";
constexpr const char* Unknown = "unknown";      // in place of an ad's id
}

// Measures the device's context at moments in an ad's life. An empty placement is none.
class IYeltContextSDK {
public:
    virtual ~IYeltContextSDK() = default;
    virtual void Initialize(const std::string& credential, int delay) = 0;
    // The answer comes from any thread, or never.
    virtual void GetSignals(const std::string& trigger, const std::string& adId, const std::string& placement,
        Callback<void(JsonValue signals)> onSignals) = 0;
    virtual JsonValue GetLatestSignals() = 0;
};

// Tells the platform's context SDK of ads, and keeps what it last answered. No platform has such an SDK yet, so its
// signals stay empty.
class YeltContextSDK {
public:
    YeltContextSDK();
    void Initialize(const YeltContextSDKConfig& config);
    void RefreshSignal(const std::string& trigger, const std::string& adId, const std::string& placement);
    void RefreshBeforeBid();
    JsonValue GetLatestSignals() const;

    static bool IsSdkInitialized() { return false; }
    static std::string SDKVersion() { return ""; }
    static const YeltContextSDKConfig& LoadedContextSDKConfig();
    static JsonValue LatestSignals();
    static std::string LatestPlacement();

private:
    std::unique_ptr<IYeltContextSDK> platformSdk;
    bool isInitialized = false;
};

// The moments in an ad's life at which the context is measured. The publisher signals own the one that there is.
class YeltContextSDKSignalsCollector {
public:
    void Initialize(const YeltContextSDKConfig& config) { contextSdk.Initialize(config); }
    void CollectAdLoadRequestSignals(YeltAdFormat format, const std::string& adId);
    void CollectAdLoadedSignals(YeltAdFormat format, const std::string& adId);
    void CollectAdShownSignals(YeltAdFormat format, const std::string& adId);
    void CollectAdShowFailedSignals(YeltAdFormat format, const std::string& adId);
    void CollectAdClickedSignals(YeltAdFormat format, const std::string& adId);
    void CollectAdClosedSignals(YeltAdFormat format, const std::string& adId);      // the next ad is bid for then
    JsonValue GetLatestSignals() const { return contextSdk.GetLatestSignals(); }

private:
    YeltContextSDK contextSdk;
};

namespace YeltContextSdkUtils {
// "TRUE", "42" and "1.5" lose their quotes.
JsonValue ConvertToTypedValues(const std::map<std::string, std::string>& texts);
}
}
