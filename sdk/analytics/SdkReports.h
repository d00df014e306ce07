#pragma once
#include "engine/base/Event.h"
#include <optional>
#include <string>

// The campaign that brought this player.
struct AttributionInfo {
    std::string network, campaign, costType;
    std::optional<double> costAmount;
    std::string costCurrency;
};

// How smoothly the last level ran.
struct PerformanceMetrics {
    int badFrames = 0, terribleFrames = 0;
};

// What the parts of the SDK tell each other beside the ads, on the main thread. One for a run.
struct SdkReports {
    static SdkReports& Instance();

    Event<const AttributionInfo&> onAttributionChanged;         // raised by the platform's attribution service
    Event<const PerformanceMetrics&> onPerformanceMetrics;
};
