#pragma once
#include <string>
#include <vector>

struct AnalyticsConfig;
class KelEvent;
class PersistableAnalyticsEvent;

// Keeps events in files, one a line, until the gateway has them: a timer sends the files from a worker thread,
// and waits longer after each failure. Files outlive the run. Called from the main thread; never fails its caller.
class Tracker {
public:
    // Without a gateway nothing is sent, and files only wait for the end of their lifetime.
    static void Initialise(
        const AnalyticsConfig& config, const std::string& proxyServer, const std::string& gatewayUrl);
    static void Start();                        // the timer
    static void Stop();
    static void TrackEvent(const KelEvent& event);
    static void TrackEventOptimized(const PersistableAnalyticsEvent& event);
    static void FlushPendingEvents();           // to the file

    static std::string SaveFolder();
};

// What becomes of a file that the gateway will never take.
class KelRejectedEventFileHandler {
public:
    static void HandleBadRequest(const std::string& path, const std::vector<std::string>& events);  // from any thread
    static void HandleBadRequestOnMainThread(const std::string& path, const std::vector<std::string>& events);
};
