#pragma once
#include <exception>
#include <string>
#include <vector>

// The log of everything that sends analytics; the tag names who writes.
class AnalyticsLogger {
public:
    static void WrappedLog(const std::string& tag, const std::string& message);
    static void WrappedLogError(const std::string& tag, const std::string& message);
    static void WrappedCustomLogException(const std::string& tag, const std::exception_ptr& error);
};

// Remembers what became of the batches of events that left, for testers. One for a run; main thread.
class AnalyticsEventLogger {
public:
    static AnalyticsEventLogger& GetInstance();
    void LogEventsSentSuccessfully(const std::vector<std::string>& events);     // each as JSON
    void LogEventsSentError(const std::vector<std::string>& events, const std::string& error);

    struct Batch {
        std::string provider;
        std::vector<std::string> events;
        std::string error;                      // empty: they arrived
    };
    const std::vector<Batch>& LastBatches() const { return batches; }           // newest last

private:
    void Remember(Batch batch);
    std::vector<Batch> batches;
};
