#pragma once
#include "engine/base/Log.h"
#include "sdk/util/LazyRef.h"
#include <atomic>
#include <string>
#include <vector>

class LogCategory;

enum class LogVerbosity { Debug, Info, Warning, Error };        // lines below it are dropped
enum class LogChannelType { None = 0, Local = 1, Remote = 2, All = 3 };

// Takes the lines of the SDK and the backend packages to one place, such as the platform's log.
class ILogAdapter {
public:
    virtual ~ILogAdapter() = default;
    virtual LogChannelType ChannelFilter() const = 0;  // gets the lines of categories that write to all of these
    virtual void Write(const LogCategory& category, const LogEntry& entry) = 0;  // from any thread
};

// The SDK's settings for what is logged and to where. Without one every line goes to the platform's log.
class IDiagnosticsService {
public:
    virtual ~IDiagnosticsService() = default;
    virtual bool EnableLogTimestamps() const = 0;
    virtual bool RuntimeDebugLogsEnabled() const = 0;  // off: only errors and exceptions
    virtual LogVerbosity Verbosity() const = 0;
    virtual std::vector<std::shared_ptr<ILogAdapter>> Adapters() const = 0;  // beside the platform's log
};

// A named stream of log lines; logging never fails its caller. Made by a LogContext, kept for the
// process, used from any thread. The …Format forms fill patterns, the others take texts as they are.
class LogCategory {
public:
    explicit LogCategory(std::string name, LogChannelType channelType = LogChannelType::All);

    const std::string& Name() const { return name; }  // "NakamaLogger.Server"
    LogChannelType ChannelType() const { return channelType; }
    std::atomic<bool> enabled = true;  // off: only errors and exceptions

    LogVerbosity Verbosity() const;
    bool AreRuntimeLogsEnabled() const;
    bool ShouldNotLogDebug() const { return Verbosity() > LogVerbosity::Debug; }  // asked before costly texts are made
    bool ShouldNotTagInfo() const { return Verbosity() > LogVerbosity::Info; }
    bool ShouldNotTagWarning() const { return Verbosity() > LogVerbosity::Warning; }
    std::string TimeStamp() const;  // local time of day, made anew at most once a second
    std::string FormatMessage(std::string_view message) const;

    void Debug(std::string_view message) const { Write(LogLevel::Debug, "", message); }
    void Info(std::string_view message) const { Write(LogLevel::Info, "", message); }
    void Warn(std::string_view message) const { Write(LogLevel::Warning, "", message); }
    void Error(std::string_view message) const { Write(LogLevel::Error, "", message); }
    void Exception(const std::exception_ptr& error, std::string_view message = "") const {
        Write(LogLevel::Exception, "", message, error);
    }

    void DebugTag(std::string_view tag, std::string_view message) const { Write(LogLevel::Debug, tag, message); }
    void InfoTag(std::string_view tag, std::string_view message) const { Write(LogLevel::Info, tag, message); }
    void WarnTag(std::string_view tag, std::string_view message) const { Write(LogLevel::Warning, tag, message); }
    void ErrorTag(std::string_view tag, std::string_view message) const { Write(LogLevel::Error, tag, message); }
    void ExceptionTag(std::string_view tag, const std::exception_ptr& error, std::string_view message = "") const {
        Write(LogLevel::Exception, tag, message, error);
    }

    template <class... Args> void DebugFormat(std::string_view pattern, const Args&... args) const {
        WriteFormat(LogLevel::Debug, nullptr, pattern, args...);
    }
    template <class... Args> void InfoFormat(std::string_view pattern, const Args&... args) const {
        WriteFormat(LogLevel::Info, nullptr, pattern, args...);
    }
    template <class... Args> void WarnFormat(std::string_view pattern, const Args&... args) const {
        WriteFormat(LogLevel::Warning, nullptr, pattern, args...);
    }
    template <class... Args> void ErrorFormat(std::string_view pattern, const Args&... args) const {
        WriteFormat(LogLevel::Error, nullptr, pattern, args...);
    }
    template <class... Args>
    void ExceptionFormat(const std::exception_ptr& error, std::string_view pattern, const Args&... args) const {
        WriteFormat(LogLevel::Exception, error, pattern, args...);
    }

    // Makes the exception and logs it; nothing is thrown.
    template <class T, class... Args> void ThrowOrLog(Args&&... args) const {
        Exception(std::make_exception_ptr(T(std::forward<Args>(args)...)));
    }

private:
    void Write(LogLevel level, std::string_view tag, std::string_view message,
        const std::exception_ptr& error = nullptr) const;
    void WriteList(LogLevel level, std::string_view pattern, std::span<const FormatArgument> arguments,
        const std::exception_ptr& error) const;
    template <class... Args>
    void WriteFormat(
        LogLevel level, const std::exception_ptr& error, std::string_view pattern, const Args&... args) const {
        const FormatArgument list[] = {FormatArgument(args)..., FormatArgument(0)};
        WriteList(level, pattern, std::span(list, sizeof...(args)), error);
    }

    std::string name;
    LogChannelType channelType;
};

// Makes the log categories of one package and keeps them, each once, for as long as it lives:
// usually a static of the package. Use: log.GetOrCreateCategory("Server")->Info("ready");
class LogContext {
public:
    explicit LogContext(std::string name);
    ~LogContext();
    LogContext(const LogContext&) = delete;
    LazyRef<LogCategory>& GetOrCreateCategory(
        const std::string& category, LogChannelType channelType = LogChannelType::All);

private:
    std::string name;
    struct Categories* categories;
};

// The SDK core's own lines.
class CoreLogger {
public:
    static LogCategory& Core();
};
