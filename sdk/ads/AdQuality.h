#pragma once
#include "engine/base/Event.h"
#include <string>

struct AdIncident {
    std::string adFormat, unitId, creativeId;
};

// The service that watches ads, and takes one off the screen that misbehaves. Such an ad never reports its end.
class AdQuality {
public:
    static void ReportBlocked(AdIncident incident);         // for the platform, from any thread
    static Event<const AdIncident&>& OnAdBlocked();         // on the main thread
};
