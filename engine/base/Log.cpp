/*
 * Passes each log entry to the one handler in force, the console until another is set. WriteLog
 * fetches the handler under a lock and calls it with the lock released. An entry stays unformatted
 * until its Text is asked for.
 */
#include "engine/base/Log.h"

#include "engine/base/Exceptions.h"
#include <cstdio>
#include <mutex>

std::string (*describeObject)(const Living* object) = nullptr;

std::string LogEntry::Text() const {
    std::string text;
    try {
        text = FormatList(pattern, arguments);
    } catch (const FormatException&) {
        text = pattern;
    }
    if (!error) return text;
    return text.empty() ? DescribeFully(error) : text + ": " + DescribeFully(error);
}

static void WriteToConsole(const LogEntry& entry) {
    // Indexed by LogLevel, so the order must match the enum.
    static constexpr const char* levels[] = {"debug: ", "", "warning: ", "error: ", "exception: "};
    std::string line = levels[int(entry.level)] + entry.Text();
    if (entry.object && describeObject) line += " [" + describeObject(entry.object) + "]";
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);       // one call, so that lines of several threads stay whole
}

namespace {
struct Log {
    std::mutex lock;
    LogHandler handler = &WriteToConsole;
};
}
static Log& TheLog() {
    static Log& log = *new Log;                 // never destroyed: the last line may come late
    return log;
}

LogHandler CurrentLogHandler() {
    Log& log = TheLog();
    std::lock_guard guard(log.lock);
    return log.handler;
}

LogHandler SetLogHandler(LogHandler handler) {
    Log& log = TheLog();
    std::lock_guard guard(log.lock);
    return std::exchange(log.handler, handler ? std::move(handler) : LogHandler(&WriteToConsole));
}

// As the lock is free by then, a handler may itself log or swap handlers without a deadlock. If it
// throws, the line goes to the console.
void WriteLog(const LogEntry& entry) {
    try {
        CurrentLogHandler()(entry);
    } catch (...) {
        WriteToConsole(entry);
    }
}

void LogException(const std::exception_ptr& error, const Living* object, std::string_view where) {
    // An argument and not the pattern, so that braces in it stay plain text.
    const FormatArgument arguments[] = {where};
    WriteLog({.level = LogLevel::Exception,
        .pattern = where.empty() ? "" : "{0}",
        .arguments = arguments,
        .object = object,
        .error = error});
}

void LogCaughtException(const Living* object, std::string_view where) {
    // Null outside a catch block; Text then gives only the place.
    LogException(std::current_exception(), object, where);
}
