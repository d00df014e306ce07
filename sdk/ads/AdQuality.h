#pragma once
#include "engine/base/Event.h"
#include <string>
#include <vector>

// What the service found wrong with one ad.
struct AdIncident {
    std::string adFormat, unitId, creativeId, impressionId;
    std::vector<std::string> reportReasons;
    std::string userDefinedApplication;         // that the ad promotes
};

// The service that watches ads, and takes one off the screen that misbehaves. Such an ad never reports its end.
class AdQuality {
public:
    static void ReportBlocked(AdIncident incident);         // for the platform, from any thread
    static void ReportIncident(AdIncident incident);        // the same for an ad that may stay
    static Event<const AdIncident&>& OnAdIncident();        // both on the main thread
    static Event<const AdIncident&>& OnAdBlocked();
};
