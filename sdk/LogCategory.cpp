/*
 * Turns calls on a category into log entries, drops those below the wanted level, and hands the
 * rest to the platform's log and then to the adapters of the diagnostics service. That service is
 * looked up anew for each line, so it may come and go with the runs while the categories stay.
 * Categories are found by package and part, each level with a lock of its own.
 */
#include "sdk/LogCategory.h"

#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "sdk/DravikLog.h"
#include "sdk/DravikServices.h"
#include <map>
#include <mutex>

namespace {
// The platform's log: it always exists and takes what categories write locally.
class EngineLogAdapter final : public ILogAdapter {
public:
    LogChannelType ChannelFilter() const override { return LogChannelType::Local; }
    void Write(const LogCategory&, const LogEntry& entry) override {
        LogEntry text = entry;
        // The error is passed on by itself below, so it is taken out of the copy before the text
        // is made, or it would appear twice.
        text.error = nullptr;
        const std::string filled = text.Text();
        const FormatArgument arguments[] = {filled};
        WriteLog({.level = entry.level,
            .origin = LogOrigin::Sdk,
            .pattern = "{0}",
            .arguments = arguments,
            .error = entry.error});
    }
};
}

// True when "all" has each bit of "part": All (3) includes Remote (2), but Local (1) does not. An
// adapter that filters for All thus gets no lines from a category that is merely local.
static bool Includes(LogChannelType all, LogChannelType part) { return (int(all) & int(part)) == int(part); }

LogCategory::LogCategory(std::string newName, LogChannelType channelType)
    : name(std::move(newName)), channelType(channelType) {
    // A blank name is replaced and the error logged, not thrown, so making a category doesn't fail
    // its caller.
    if (name.find_first_not_of(" \t\r\n") != name.npos) return;
    name = "Unknown";
    LogException(std::make_exception_ptr(ArgumentException("Category name cannot be null or whitespace", "name")));
}

LogVerbosity LogCategory::Verbosity() const {
    auto diagnostics = DravikServices::TryGet<IDiagnosticsService>();
    return diagnostics ? diagnostics->Verbosity() : LogVerbosity::Debug;
}

bool LogCategory::AreRuntimeLogsEnabled() const {
    if (!enabled) return false;
    auto diagnostics = DravikServices::TryGet<IDiagnosticsService>();
    return !diagnostics || diagnostics->RuntimeDebugLogsEnabled();
}

std::string LogCategory::TimeStamp() const {
    static std::mutex lock;
    static DateTime madeAt;
    static std::string text;
    std::lock_guard guard(lock);
    const DateTime now = DateTime::UtcNow();
    // Also made anew when the clock was set back, or the old text would stay until the clock
    // caught up. A text made at 12:00:05.2 still serves at 12:00:06.1, so it may lag by up to a
    // second.
    if (now < madeAt || now - madeAt >= TimeSpan::FromSeconds(1)) {
        text = now.ToLocal().ToText("HH:mm:ss");
        madeAt = now;
    }
    return text;
}

std::string LogCategory::FormatMessage(std::string_view message) const {
    auto diagnostics = DravikServices::TryGet<IDiagnosticsService>();
    std::string text = diagnostics && diagnostics->EnableLogTimestamps() ? "[" + TimeStamp() + "] " : "";
    return text.append(name).append(": ").append(message);
}

void LogCategory::Write(
    LogLevel level, std::string_view tag, std::string_view message, const std::exception_ptr& error) const {
    // An error without any text gets an empty pattern, which WriteList treats on its own. Tag and
    // message are arguments and not part of the pattern, so braces in them stay as they are:
    // "Shop" and "open" give "[Shop] open".
    if (tag.empty() && message.empty() && error) return WriteFormat(level, error, "");
    if (tag.empty()) return WriteFormat(level, error, "{0}", message);
    WriteFormat(level, error, "[{0}] {1}", tag, message);
}

void LogCategory::WriteList(LogLevel level, std::string_view pattern, std::span<const FormatArgument> arguments,
    const std::exception_ptr& error) const {
    // Errors and exceptions pass whatever the settings say. The comparison by number needs
    // LogVerbosity and LogLevel to count their levels alike.
    if (level < LogLevel::Error && (int(Verbosity()) > int(level) || !AreRuntimeLogsEnabled())) return;
    std::string message = FormatMessage(pattern);
    // With an empty pattern the text is just the name and its ": ", so "Dravik.Core: " becomes
    // "Dravik.Core".
    if (pattern.empty()) message.resize(message.size() - 2);    // the error follows, after a colon of its own
    const LogEntry entry = {
        .level = level, .origin = LogOrigin::Sdk, .pattern = message, .arguments = arguments, .error = error};

    static EngineLogAdapter platform;
    if (Includes(channelType, platform.ChannelFilter())) platform.Write(*this, entry);
    auto diagnostics = DravikServices::TryGet<IDiagnosticsService>();
    if (!diagnostics) return;
    for (const std::shared_ptr<ILogAdapter>& adapter : diagnostics->Adapters()) {
        if (!Includes(channelType, adapter->ChannelFilter())) continue;
        // One adapter's failure keeps the line neither from the other adapters nor from returning
        // to the caller.
        try {
            adapter->Write(*this, entry);
        } catch (...) {
            LogCaughtException(nullptr, "A log adapter failed");
        }
    }
}

// A map, because callers keep references to its values, and these stay valid while others are
// added.
struct Categories {
    std::mutex lock;
    std::map<std::string, LazyRef<LogCategory>> byName;
};

LogContext::LogContext(std::string newName) : name(std::move(newName)), categories(new Categories) {}
LogContext::~LogContext() { delete categories; }

LazyRef<LogCategory>& LogContext::GetOrCreateCategory(const std::string& category, LogChannelType channelType) {
    std::lock_guard guard(categories->lock);
    const std::string fullName = name + "." + category;
    // An existing entry is left as it is, so the channel type of the first call for a category
    // holds. The lambda copies what it needs, as it may run after this method has returned.
    return categories->byName
        .try_emplace(category, [fullName, channelType] { return std::make_shared<LogCategory>(fullName, channelType); })
        .first->second;
}

LogCategory& PackageLog(const std::string& package, const std::string& part) {
    static std::mutex lock;
    // Never destroyed, so lines written while the process ends still find their category.
    static auto& packages = *new std::map<std::string, LogContext>;
    std::lock_guard guard(lock);
    // The second "package" builds the LogContext in place, which is needed because it can't be
    // copied.
    return *packages.try_emplace(package, package).first->second.GetOrCreateCategory(part).Reference();
}

LogCategory& CoreLogger::Core() { return PackageLog("CoreLogger", "Core"); }
