/*
 * Checks which log lines a category lets through, how their text is built and where they go, and
 * that a lazily made value is built once under concurrent access. A trap replaces the platform's
 * log handler for the length of a test, while a fake diagnostics service supplies switches and a
 * remote adapter that the test can alter and read. Trap and service must be set up before the
 * category logs, because the checks compare the lines collected there.
 */
#include "sdk/LogCategory.h"

#include "engine/base/Exceptions.h"
#include "engine/base/PerRun.h"
#include "sdk/DravikServices.h"
#include <doctest/doctest.h>
#include <thread>

namespace {
// Collects what reaches the platform's log while it lives.
struct LogTrap {
    LogTrap() {
        BeginNewRun();
        // The handler holds a pointer to this object, so the trap has to stay where it was built
        // until the destructor has put the earlier handler back.
        before = SetLogHandler([this](const LogEntry& entry) {
            lines.push_back(entry.Text());
            levels.push_back(entry.level);
        });
    }
    ~LogTrap() {
        SetLogHandler(before);
        BeginNewRun();
    }
    LogHandler before;
    std::vector<std::string> lines;
    std::vector<LogLevel> levels;
};

struct RemoteAdapter : ILogAdapter {
    LogChannelType ChannelFilter() const override { return LogChannelType::Remote; }
    void Write(const LogCategory&, const LogEntry& entry) override { lines.push_back(entry.Text()); }
    std::vector<std::string> lines;
};

struct Diagnostics : IDiagnosticsService {
    bool EnableLogTimestamps() const override { return timestamps; }
    bool RuntimeDebugLogsEnabled() const override { return runtimeLogs; }
    LogVerbosity Verbosity() const override { return verbosity; }
    std::vector<std::shared_ptr<ILogAdapter>> Adapters() const override { return {remote}; }
    bool timestamps = false, runtimeLogs = true;
    LogVerbosity verbosity = LogVerbosity::Debug;
    // Adapters() hands out this same object, which lets a test read what was written to the remote
    // channel.
    std::shared_ptr<RemoteAdapter> remote = std::make_shared<RemoteAdapter>();
};
}

TEST_CASE("before diagnostics are there, everything is logged under the category's full name") {
    LogTrap log;
    LogContext context("Nakama");
    auto server = context.GetOrCreateCategory("Server").Reference();
    // Debug takes its text literally, so the braces survive; InfoFormat on the next line is the
    // one that fills placeholders in.
    server->Debug("ready {0}");
    server->InfoFormat("{0} of {1}", 3, "five");
    server->WarnTag("Retry", "again");
    CHECK(log.lines == std::vector<std::string>{
                           "Nakama.Server: ready {0}", "Nakama.Server: 3 of five", "Nakama.Server: [Retry] again"});
    CHECK(log.levels == std::vector{LogLevel::Debug, LogLevel::Info, LogLevel::Warning});
    // Asking again with another channel returns the same object, so the channel given later has no
    // effect on it.
    CHECK(context.GetOrCreateCategory("Server", LogChannelType::None).Reference() == server);  // the first one stays
}

TEST_CASE("verbosity and switches drop lines, but never errors") {
    LogTrap log;
    auto diagnostics = std::make_shared<Diagnostics>();
    DravikServices::Add<IDiagnosticsService>(diagnostics);
    LogCategory category("Auth");

    diagnostics->verbosity = LogVerbosity::Warning;
    category.Info("info");
    category.Warn("warning");
    diagnostics->runtimeLogs = false;
    category.Warn("warning");
    diagnostics->runtimeLogs = true;
    diagnostics->verbosity = LogVerbosity::Debug;
    category.enabled = false;
    category.Info("info");
    category.Error("error");
    category.ThrowOrLog<InvalidOperationException>("odd");
    // Three of six calls get through: the first warning, the error and the exception. Verbosity
    // drops the first info, the runtime switch drops the second warning, and the disabled category
    // drops the second info.
    CHECK(log.lines.size() == 3);
    CHECK(log.lines[1] == "Auth: error");
    CHECK(log.levels[2] == LogLevel::Exception);
    CHECK(log.lines[2].find("InvalidOperationException: odd") != std::string::npos);
}

TEST_CASE("a line reaches the adapters whose channel its category writes to") {
    LogTrap log;
    auto diagnostics = std::make_shared<Diagnostics>();
    DravikServices::Add<IDiagnosticsService>(diagnostics);
    LogCategory("Remote", LogChannelType::Remote).Info("a");
    LogCategory("Local", LogChannelType::Local).Info("b");
    LogCategory("Both").Info("c");
    LogCategory("None", LogChannelType::None).Info("d");
    // A category made without a channel writes to both sides, which is why "c" is in both lists
    // and "d" in neither.
    CHECK(diagnostics->remote->lines == std::vector<std::string>{"Remote: a", "Both: c"});
    CHECK(log.lines == std::vector<std::string>{"Local: b", "Both: c"});

    diagnostics->timestamps = true;
    LogCategory("Both").Info("c");
    // The time of day differs from run to run, so the length is compared, 18 characters here, and
    // not the text.
    CHECK(log.lines.back().size() == std::string("[12:34:56] Both: c").size());
    CHECK(log.lines.back().starts_with("["));
}

TEST_CASE("a category without a name is called Unknown, and that is logged") {
    LogTrap log;
    CHECK(LogCategory(" ").Name() == "Unknown");
    CHECK(log.levels == std::vector{LogLevel::Exception});
}

TEST_CASE("a lazy value is made once, even when several threads ask for it") {
    std::atomic<int> made = 0;
    LazyRef<int> number([&] {
        // Yielding inside the factory gives the other threads a chance to ask while the value is
        // still being made.
        std::this_thread::yield();
        return std::make_shared<int>(++made);
    });
    CHECK_FALSE(number.IsValueCreated());
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) threads.emplace_back([&] { number.Reference(); });
    for (std::thread& thread : threads) thread.join();
    CHECK(made == 1);
    // After a reset the factory runs again at the next request, which takes the counter from 1 to
    // 2.
    number.Reset();
    CHECK(*number.Reference() == 2);
}
