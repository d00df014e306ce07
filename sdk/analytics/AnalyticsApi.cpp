/*
 * Sends batches of ready-made JSON events by HTTP POST and records how each batch fared.
 * SendEvents moves to the main thread, where the settings live, and starts the Post coroutine
 * there. Post waits for the transport, turns exceptions into a response without a status, hands
 * the outcome to the caller's completion on a worker, and then writes the event history.
 */
#include "sdk/analytics/AnalyticsApi.h"

#include "engine/async/Worker.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/PerRun.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsLogger.h"
#include "sdk/util/Extensions.h"

namespace {
constexpr const char* tag = "Analytics - Sender";

struct Sender {
    std::string gatewayUrl, proxyServer;
    HttpTransport httpClientOverride, defaultHttpClient;
};
PerRun<Sender> sender;

HttpRequest RequestFor(const std::vector<std::string>& events, const std::string& bundleId) {
    std::string body = "[";
    // The events are JSON already and are joined as they are: two of them give [{…},{…}], none
    // gives []. The first is known by its address, so the loop must go by reference.
    for (const std::string& event : events) body += (&event == events.data() ? "" : ",") + event;
    return {.method = "POST",
        .address = sender->gatewayUrl,
        .body = body + "]",
        .headers = {{"Content-Type", "application/json"}, {"Charset", "UTF-8"}, {"X-Mavrin-App", bundleId}}};
}

// Gives a readable reason for the log and the history; a status that isn't listed, such as 418,
// becomes "HTTP status 418".
std::string ReasonPhrase(int status) {
    switch (status) {
        case 400: return "Bad Request";
        case 401: return "Unauthorized";
        case 403: return "Forbidden";
        case 404: return "Not Found";
        case 429: return "Too Many Requests";
        case 500: return "Internal Server Error";
        case 502: return "Bad Gateway";
        case 503: return "Service Unavailable";
        default: return "HTTP status " + std::to_string(status);
    }
}

void CompleteSendLogsOnMainThread(const std::vector<std::string>& events, const HttpResponse& response) {
    AnalyticsEventLogger& history = AnalyticsEventLogger::GetInstance();
    // Status 0 means that no answer came, so this is tested before success, and the history gets
    // the text of the exception or the transport's error.
    if (response.status == 0) return history.LogEventsSentError(events, response.error);
    AnalyticsLogger::WrappedLog(tag, Format("Response: status {0}", response.status));
    if (response.IsSuccess()) {
        AnalyticsLogger::WrappedLog(tag, Format("Successfully pushed {0} events", events.size()));
        return history.LogEventsSentSuccessfully(events);
    }
    const std::string reason = ReasonPhrase(response.status);
    std::string name = reason;                  // "BadRequest"
    std::erase(name, ' ');
    AnalyticsLogger::WrappedLog(tag, Format("Error when sending events: {0} {1}", name, reason));
    // The gateway's own explanation is preferred; the reason phrase stands in when the body is
    // empty.
    history.LogEventsSentError(events, response.body.empty() ? reason : response.body);
}

// Takes its parameters by value because they must last in the coroutine until the answer is there.
Task<void> Post(std::vector<std::string> events, std::string bundleId, AnalyticsApi::Completion onComplete) {
    AnalyticsLogger::WrappedLog(tag, Format("Send {0} event(s)", events.size()));
    HttpResponse response;
    try {
        auto answer =
            AnalyticsApi::DefaultMavrinAnalyticsHttpClient()(RequestFor(events, bundleId), CancellationToken());
        response = co_await answer;
    } catch (const OperationCanceledException& error) {
        // A cancelled request is an ordinary failure for the caller and the history, but unlike
        // other exceptions it isn't reported through LogException.
        response.error = error.what();
    } catch (const std::exception& error) {
        response.error = error.what();
        Dravik::LogException(std::current_exception());
    }
    const std::optional<int> status = response.status ? std::optional(response.status) : std::nullopt;
    // Started before the history is written, so the completion can't count on finding the batch
    // there.
    Worker::Start([onComplete, succeeded = response.IsSuccess(), status] { onComplete(succeeded, status); });
    CompleteSendLogsOnMainThread(events, response);
}
}

void AnalyticsApi::SetAnalyticsGatewayUrl(std::string address) { sender->gatewayUrl = std::move(address); }
const std::string& AnalyticsApi::AnalyticsGatewayUrl() { return sender->gatewayUrl; }
void AnalyticsApi::SetProxyServer(std::string address) { sender->proxyServer = std::move(address); }
const std::string& AnalyticsApi::ProxyServer() { return sender->proxyServer; }
void AnalyticsApi::SetHttpClient(HttpTransport client) { sender->httpClientOverride = std::move(client); }

HttpTransport AnalyticsApi::DefaultMavrinAnalyticsHttpClient() {
    // A client that was set always wins, and while it is there the default one isn't built.
    // Setting an empty client brings the default back.
    if (sender->httpClientOverride) return sender->httpClientOverride;
    if (!sender->defaultHttpClient)
        sender->defaultHttpClient = [proxy = sender->proxyServer](HttpRequest request, CancellationToken token) {
            request.proxy = proxy;
            return Http::Send(std::move(request), std::move(token));
        };
    return sender->defaultHttpClient;
}

void AnalyticsApi::SendEvents(std::vector<std::string> events, std::string bundleId, Completion onComplete) {
    // The settings are read only after this hop, so an address set before the posted call runs
    // still counts for this batch.
    DravikMainThreadExecutor::Execute(
        [events = std::move(events), bundleId, onComplete] { Post(events, bundleId, onComplete).Forget(tag); });
}
