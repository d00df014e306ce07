/*
 * Filters messages by one level for the whole process and hands the rest to the host's logger or
 * the engine's log. Level and logger are atomics, so one thread can swap them while another logs,
 * and a startup hook resets both.
 */
#include "sdk/ads/network/YeltLogger.h"

#include "engine/base/Log.h"
#include "engine/scene/Run.h"

namespace Mavrin::YELT {
namespace {
constexpr const char* tag = "[YeltSdk]";

// Not PerRun: the plug-in's thread logs, too.
constinit std::atomic<YeltLogLevel> currentLogLevel = YeltLogLevel::Debug;
constinit std::atomic<std::shared_ptr<IYeltCustomLogger>> customLogger;

StartupHook reset(StartupPhase::Earliest, 0, "ad network's log", [] {
    currentLogLevel = YeltLogLevel::Debug;
    customLogger = std::shared_ptr<IYeltCustomLogger>();
});
}

void YeltLogger::Log(const std::string& message, YeltLogLevel level) {
    // The levels rise from None to Debug: at Warning, errors and warnings pass and debug messages
    // are dropped.
    if (CurrentLogLevel() == YeltLogLevel::None || CurrentLogLevel() < level) return;
    // The local pointer keeps the logger alive through the call, even if SetCustomLogger replaces
    // it meanwhile.
    if (const auto sink = CustomLogger()) return sink->Log(tag, message, level);
    if (level == YeltLogLevel::None) return;
    const FormatArgument parts[] = {tag, message};
    WriteLog({.level = level == YeltLogLevel::Error     ? LogLevel::Error
                       : level == YeltLogLevel::Warning ? LogLevel::Warning
                                                        : LogLevel::Info,
        .origin = LogOrigin::AdNetwork,
        .pattern = "{0} {1}",
        .arguments = parts});
}

YeltLogLevel YeltLogger::CurrentLogLevel() { return currentLogLevel; }
void YeltLogger::SetCurrentLogLevel(YeltLogLevel level) { currentLogLevel = level; }
std::shared_ptr<IYeltCustomLogger> YeltLogger::CustomLogger() { return customLogger; }
void YeltLogger::SetCustomLogger(std::shared_ptr<IYeltCustomLogger> sink) { customLogger = std::move(sink); }
}
