/*
 * Writes the analytics code's messages, errors and exceptions to one log category under the
 * caller's tag, and separately keeps the outcome of recent batches in memory. Both outcome methods
 * end in Remember, which stores an empty error for a success and the given text for a failure.
 */
#include "sdk/analytics/AnalyticsLogger.h"

#include "engine/base/PerRun.h"
#include "sdk/DravikLog.h"

static constexpr size_t mostBatches = 20;
static constexpr const char* provider = "MavrinAnalytics";

static LogCategory& Log() { return DravikLog("Analytics"); }

void AnalyticsLogger::WrappedLog(const std::string& tag, const std::string& message) { Log().InfoTag(tag, message); }
void AnalyticsLogger::WrappedLogError(const std::string& tag, const std::string& message) {
    Log().ErrorTag(tag, message);
}
void AnalyticsLogger::WrappedCustomLogException(const std::string& tag, const std::exception_ptr& error) {
    Log().ExceptionTag(tag, error, "Exception happened on Analytics Module: ");
}

AnalyticsEventLogger& AnalyticsEventLogger::GetInstance() {
    static PerRun<AnalyticsEventLogger> instance;
    return instance;
}

void AnalyticsEventLogger::LogEventsSentSuccessfully(const std::vector<std::string>& events) {
    Remember({provider, events, ""});
}
void AnalyticsEventLogger::LogEventsSentError(const std::vector<std::string>& events, const std::string& error) {
    Remember({provider, events, error});
}

void AnalyticsEventLogger::Remember(Batch batch) {
    // A full list drops its front entry, the oldest, before the new one goes in, so it never
    // exceeds 20.
    if (batches.size() == mostBatches) batches.erase(batches.begin());
    batches.push_back(std::move(batch));
}
