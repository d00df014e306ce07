#pragma once
#include <memory>
#include <string>

namespace Mavrin::YELT {

enum class YeltLogLevel { None, Error, Warning, Debug };

class IYeltCustomLogger {
public:
    virtual ~IYeltCustomLogger() = default;
    virtual void Log(const std::string& tag, const std::string& message, YeltLogLevel level) = 0;
};

// The log of the ad network's wrapper: into the host's sink, or without one into the engine's log. From any thread.
class YeltLogger {
public:
    static void Log(const std::string& message, YeltLogLevel level);
    static void LogError(const std::string& message) { Log(message, YeltLogLevel::Error); }
    static void LogError(const std::exception& error) { LogError(error.what()); }
    static void LogWarning(const std::string& message) { Log(message, YeltLogLevel::Warning); }
    static void LogDebug(const std::string& message) { Log(message, YeltLogLevel::Debug); }

    static YeltLogLevel CurrentLogLevel();
    static void SetCurrentLogLevel(YeltLogLevel level);
    static std::shared_ptr<IYeltCustomLogger> CustomLogger();
    static void SetCustomLogger(std::shared_ptr<IYeltCustomLogger> sink);
};
}
