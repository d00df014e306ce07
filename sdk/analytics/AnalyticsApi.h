#pragma once
#include "engine/platform/Http.h"
#include <optional>

// Posts batches of events to the publisher's gateway. Its settings last for the run and belong to the main thread.
class AnalyticsApi {
public:
    using Completion = Callback<void(bool succeeded, std::optional<int> status)>;       // no status: no answer

    static void SetAnalyticsGatewayUrl(std::string address);
    static const std::string& AnalyticsGatewayUrl();
    static void SetProxyServer(std::string address);            // counts until the first batch has left
    static const std::string& ProxyServer();
    static void SetHttpClient(HttpTransport client);            // in place of the default one and its proxy
    static HttpTransport DefaultMavrinAnalyticsHttpClient();

    // From any thread; returns at once and never fails. The completion runs on a worker thread.
    static void SendEvents(std::vector<std::string> events, std::string bundleId, Completion onComplete);
};
