#pragma once
#include "sdk/ads/network/IYeltPlugin.h"

// Stands in for the ad network's plug-in: notes its calls, always has an ad, and reports from a worker thread.
// One for each run.
class StandInAdPlugin final : public Mavrin::YELT::IYeltPlugin {
public:
    static constexpr double revenue = 0.25;     // of each ad

    void Initialize(Callback<void(const std::string&)> newOnEvent) override;
    JsonValue CallStatic(const std::string& method, const std::vector<JsonValue>& arguments) override;

    // For scripts and tests.
    bool rewardsUser = true;
    bool reportsEnd = true;                     // of each ad; a blocked one never does
    std::vector<std::string> calls;             // "setTestMode false"; without questions and signals
    std::string signals;                        // the last ones
    void Report(const std::string& eventJson) const { onEvent(eventJson); }  // once it is initialised; on this thread

private:
    void ReportLater(std::vector<std::string> eventNames) const;

    Callback<void(const std::string&)> onEvent;
    bool hasInterstitial = false, hasRewarded = false;
};
