/*
 * Wraps the run's log handler in one that asks ShouldLog about each entry first, and puts the old
 * handler back when the run's Filter is destroyed.
 */
#include "app/startup/MavrinOnlyLogHandler.h"

#include "app/startup/InitializeManager.h"
#include "engine/async/MainThread.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include <atomic>

static std::atomic<bool> passesAll = false;     // the hub's switch, for lines of worker threads

namespace {
struct Filter {
    LogHandler before = CurrentLogHandler();    // of the run
    Filter() {
        // The handler captures its own copy of the previous one, so it doesn't depend on the
        // Filter's address.
        SetLogHandler([before = before](const LogEntry& entry) {
            if (MavrinOnlyLogHandler::ShouldLog(entry)) before(entry);
        });
    }
    ~Filter() { SetLogHandler(before); }
};
PerRun<Filter> filter;
}

void MavrinOnlyLogHandler::Install() {
    passesAll = false;
    // A repeated call finds the filter already there, so lines aren't filtered twice.
    filter.Get();
}

static bool NamesPublisher(std::string_view text) {
    return ContainsIgnoringCase(text, "mavrin") || ContainsIgnoringCase(text, "adquality");
}

bool MavrinOnlyLogHandler::ShouldLog(const LogEntry& entry) {
    if (entry.level == LogLevel::Exception || entry.origin != LogOrigin::Game) return true;
    // The hub is read on the main thread only; other threads go by the value last stored there.
    if (MainThread::IsCurrent()) {
        const InitializeManager* hub = InitializeManager::instance;
        passesAll = hub && hub->isDebuggerActive;
    }
    if (passesAll) return true;
    const std::string text = entry.Text();
    return NamesPublisher(text) || ContainsIgnoringCase(text, "yelt") ||
           (entry.object && NamesPublisher(ReadableName(typeid(*entry.object))));
}
