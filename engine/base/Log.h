#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Format.h"
#include <exception>

class Living;

enum class LogLevel : uint8_t { Debug, Info, Warning, Error, Exception };
enum class LogOrigin : uint8_t { Game, Sdk, AdNetwork, Engine };

// One line on its way to the log; texts live only as long as the call.
struct LogEntry {
    LogLevel level = LogLevel::Info;
    LogOrigin origin = LogOrigin::Game;
    std::string_view pattern;
    std::span<const FormatArgument> arguments;
    const Living* object = nullptr;             // the object concerned, or none
    std::exception_ptr error;                   // set for LogLevel::Exception
    std::string Text() const;                   // the filled pattern; a bad pattern stands as it is
};

// Set by whoever knows what a Living is: names an object in log lines by its path.
extern std::string (*describeObject)(const Living* object);

using LogHandler = Callback<void(const LogEntry&)>;

LogHandler CurrentLogHandler();                 // asked for first by a new one that wraps it: lines come at any time
LogHandler SetLogHandler(LogHandler handler);   // returns the one before; none: the console
void WriteLog(const LogEntry& entry);           // from any thread

template <class... Args>
void LogLine(LogLevel level, const Living* object, std::string_view pattern, const Args&... args) {
    if constexpr (sizeof...(Args) == 0) WriteLog({.level = level, .pattern = pattern, .object = object});
    else {
        const FormatArgument list[] = {FormatArgument(args)...};
        WriteLog({.level = level, .pattern = pattern, .arguments = list, .object = object});
    }
}
template <class... Args> void LogInfo(std::string_view pattern, const Args&... args) {
    LogLine(LogLevel::Info, nullptr, pattern, args...);
}
template <class... Args> void LogWarning(std::string_view pattern, const Args&... args) {
    LogLine(LogLevel::Warning, nullptr, pattern, args...);
}
template <class... Args> void LogError(std::string_view pattern, const Args&... args) {
    LogLine(LogLevel::Error, nullptr, pattern, args...);
}
void LogException(const std::exception_ptr& error, const Living* object = nullptr, std::string_view where = "");
void LogCaughtException(const Living* object = nullptr, std::string_view where = "");     // within a catch block
