// The two halves of the publisher signals. Both live for the run, and exist only with the player's consent.
#pragma once
#include "engine/base/JsonValue.h"
#include "sdk/ads/network/YeltPublisherSignals.h"

namespace Mavrin::YELT::Internal {

constexpr const char* engineVersion = "1.0";
constexpr size_t SESSION_CAPACITY = 20;         // entries of each list

// Null stands for unknown, in stored records as in signals.
inline JsonValue OrNull(const std::string& text) { return text.empty() ? JsonValue() : JsonValue(text); }
template <class T> JsonValue OrNull(const std::optional<T>& value) { return value ? JsonValue(*value) : JsonValue(); }
JsonValue WithoutNulls(JsonValue map);
JsonValue ReadStored(const char* key);          // null when it is missing or unreadable

// App, player and session.
class YeltAppSignalsCollector {
public:
    explicit YeltAppSignalsCollector(std::shared_ptr<IYeltAppContextProvider> provider);
    JsonValue Signals() const;

    void CountGame(const YeltGameOutcome& outcome);
    void SetAttribution(const YeltAttributionData& attribution);
    void RefreshPremiumAndPurchases();
    YeltPerfMetrics perfMetrics;

private:
    const std::shared_ptr<IYeltAppContextProvider> provider;
    const DateTime startTime = DateTime::UtcNow();
    const std::string hostVersion = provider->GetHostVersion(), userId = provider->GetUserId(),
                      appStoreId = provider->GetAppleStoreId();
    const std::optional<DateTime> firstAppLaunchDate = provider->GetFirstAppLaunchDate();
    const std::optional<int> appOpenCountSinceInstall = provider->GetAppLaunchCount(),
                             initialGameCount = provider->GetGameCount();
    std::string previousSessionStartDate;
    int playTime = 0, gameWonCount = 0;
    JsonValue attributionData;                  // as it is stored
    std::optional<bool> isPremiumUser;
    std::vector<YeltUserPurchase> userPurchases;
};

// The ads of this run, of the run before, and the first ones ever.
class YeltAdsSignalsCollector {
public:
    // What is known of one format, and of its latest ad.
    struct FormatState {
        const char* placement;
        const char* clickCountKey;
        int loadedIndex = 1, clickCount = 0;
        double sessionRevenue = 0, totalRevenue = 0, cpm = 0;
        std::string impressionId = "", reviewCreativeId = "", promotedAppId = "";
        bool isClicked = false;
    };

    explicit YeltAdsSignalsCollector(std::shared_ptr<IYeltAppContextProvider> provider);
    JsonValue Signals() const;
    FormatState& Of(YeltAdFormat format) { return format == YeltAdFormat::Interstitial ? fs : rv; }

    void OnLoadRequest(YeltAdFormat format, const std::string& adId);
    void OnLoaded(YeltAdFormat format, const YeltLoadedAdData& ad);
    void OnShown(YeltAdFormat format);
    void OnClicked(YeltAdFormat format);
    void OnClosed(YeltAdFormat format, const YeltClosedAdData& ad);

private:
    void Remember(const JsonValue& ad);

    const std::shared_ptr<IYeltAppContextProvider> provider;
    FormatState fs{"fs", "fs_click_count_key"}, rv{"rv", "rv_click_count_key"};
    int loadRequestCount = 0;
    std::string currentAdId;
    bool isRvSkipped = false;
    std::vector<JsonValue> firstSessionAdsList, activeSessionAdsQueue;  // records as they are stored, oldest first
    JsonValue prevSessionAdsList;  // as it is sent
};
}
