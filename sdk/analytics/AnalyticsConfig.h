#pragma once
#include <string>
#include <vector>

// How events are kept and sent; a remote record.
struct AnalyticsConfig {
    int waitIntervalSeconds = 5;                // between two passes of the sender
    int maxNumberOfEventsPerFile = 50;
    std::string enabledEvents;                  // names, with | between them; empty: all
    int sessionIdRenewalIntervalInSeconds = 300;        // so long in the background ends a session
    int eventLifeTimeInDays = 7;                // a file that couldn't be sent for so long is dropped
    int fileIntervalInSeconds = 300;            // a file takes events for so long

    std::vector<std::string> EnabledEvents() const;
};
