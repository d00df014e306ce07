/*
 * Tests the trusted clock against a scripted network: Servers answers from a map, Lifecycle lets a
 * test raise frames by hand, and Clock ties them to a Run whose device time begins at a fixed
 * instant. The cases move time on through Pass, then compare the timestamp, the trust flag, the
 * addresses asked and the logged problems.
 */
#include "sdk/TrustedTimeService.h"

#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Run.h"
#include "sdk/AppServices.h"
#include "sdk/standin/StandIns.h"
#include <doctest/doctest.h>
#include <map>

namespace {
class Lifecycle final : public IAppLifecycleService {
public:
    Object* HostObject() override { return nullptr; }
};

// Answers with the texts of the test, and fails where there is none.
class Servers final : public ITrustedTimeProvider {
public:
    Task<std::string> GetDateHeader(std::string address) override { return Answer(address); }
    Task<std::string> GetServerTime(std::string address) override { return Answer(address); }
    std::map<std::string, std::string> answers;
    std::string asked;

private:
    Task<std::string> Answer(const std::string& address) {
        asked += address + " ";
        // An address without a text gives a failed task instead of a throw from the call, as the
        // provider's contract has it.
        if (!answers.contains(address)) return Task<std::string>::FromException(IOException("no route"));
        return Task<std::string>::FromResult(answers[address]);
    }
};

constexpr int64_t start = 1798272000;           // 2026-12-26T08:00:00Z
struct Clock : Run {
    Clock() : Run({.firstScene = "", .isHeadless = true, .startTicks = DateTime::FromUnixSeconds(start).Ticks()}) {
        Make();
    }
    ~Clock() { SetLogHandler(before); }
    // Also plays a restart: the service is built anew while the run and its preferences stay.
    void Make() {
        servers->asked.clear();
        time = std::make_shared<TrustedTimeService>(lifecycle, network, servers,
            TrustedTimeSettings{.firstAddress = "first", .secondAddress = "second", .serverAddress = "own"});
    }
    void Pass(float seconds) {
        lifecycle->updated(seconds);
        // Several rounds, so that a chain of up to three awaited sources is through before the
        // checks.
        for (int i = 0; i < 5; i++) MainThread::Pump();
    }
    std::shared_ptr<Lifecycle> lifecycle = std::make_shared<Lifecycle>();
    std::shared_ptr<StandInConnectivity> network = std::make_shared<StandInConnectivity>();
    std::shared_ptr<Servers> servers = std::make_shared<Servers>();
    std::shared_ptr<TrustedTimeService> time;
    std::string problems;
    // Last of the members, so that problems exists before the handler writes to it; the destructor
    // puts the old handler back before the members go.
    LogHandler before = SetLogHandler([this](const LogEntry& entry) {
        if (entry.level >= LogLevel::Warning) problems += entry.Text() + "\n";
    });
};
}

TEST_CASE("the timestamp comes from the first source that answers and goes on with the frames") {
    Clock clock;
    CHECK(clock.time->Timestamp() == start);    // the device's, for now
    CHECK_FALSE(clock.time->Trusted());
    clock.servers->answers["second"] = "Sat, 26 Dec 2026 09:30:00 GMT";
    // The reset's 14400 s plus 0.5 pass the limit, so this frame asks. The answer, 09:30, is 5400
    // s after the start at 08:00.
    clock.Pass(0.5f);
    CHECK(clock.time->Trusted());
    CHECK(clock.time->Timestamp() == start + 5400);
    CHECK(
        clock.problems == "CoreLogger.Core: [TrustedTime] ERROR in Trusted Time from first: no route. Falling back.\n");
    clock.Pass(10.5f);
    CHECK(clock.time->Timestamp() == start + 5410);
    CHECK(clock.servers->asked == "first second ");
    // The counter already holds 10.5 s, so this takes it to 14410.5, over the limit.
    clock.Pass(14400);                          // four hours later it asks again
    CHECK(clock.servers->asked == "first second first second ");

    clock.network->SetState(NetworkState::Disconnected);
    clock.network->SetState(NetworkState::Connected);
    CHECK_FALSE(clock.time->Trusted());
    // The reset left 14400 on the counter; had it stayed, the timestamp would be start + 20400.
    clock.time->SetSyncedTime(start + 6000);    // the answer to an earlier question
    CHECK(clock.time->Timestamp() == start + 6000);
}

TEST_CASE("the publisher's own server is the last source, and only a sound answer counts") {
    struct {
        const char *answer, *problem;
    } const cases[] = {
        {R"({"epoch_seconds": 1798272777})", ""},
        {R"({"epoch_seconds": 0})", R"(ERROR invalid epoch settings in Mavrin response: {"epoch_seconds": 0})"},
        {"<html>", "ERROR parsing Mavrin response: <html>. Exception: "},
        {nullptr, "ERROR in Mavrin Trusted Time: no route"},
    };
    for (const auto& [answer, problem] : cases) {
        Clock clock;
        clock.servers->answers["first"] = "yesterday";
        if (answer) clock.servers->answers["own:7350/v2/server_time"] = answer;
        clock.Pass(0.01f);
        // An empty problem is found in any text, so for the good answer the two checks below
        // decide.
        CHECK(clock.problems.find(problem) != std::string::npos);
        CHECK(clock.time->Trusted() == !*problem);
        // When all sources fail, the device's time stays in force; the good answer lies 777 s
        // after it.
        CHECK(clock.time->Timestamp() == (*problem ? start : 1798272777));
    }
}

TEST_CASE("a tester's offset moves the calendar but not the timestamp, and survives a restart") {
    Clock clock;
    const auto hoursAhead = [&] { return (clock.time->UtcNow() - DateTime::UtcNow()).TotalHours(); };
    clock.time->SetOffset(TimeSpan::FromHours(1));
    CHECK(hoursAhead() == 0);                   // not switched on
    clock.time->SetDebugOverrideDateTime(true);
    clock.Make();
    CHECK(hoursAhead() == doctest::Approx(1));
    CHECK(clock.time->Timestamp() == start);
    CHECK(Preferences::GetText("TrustedTime_offset") == "3600");

    // SetOffset takes any span; it is the UtcNow inside hoursAhead that drops this one, so the
    // checks after it depend on that call. 4000 / 365 is 10.958.
    clock.time->SetOffset(TimeSpan::FromDays(4000));
    CHECK(hoursAhead() == 0);
    CHECK(clock.problems.find("Time debug offset is too large (10.95") != std::string::npos);
    CHECK_FALSE(Preferences::HasKey("TrustedTime_offset"));
}

TEST_CASE("time left is told as a clock counts down, and ends at zero") {
    Clock clock;
    // 3725 s are 1 h, 2 min and 5 s. No frame has passed, so the timestamp is still the device's.
    CHECK(clock.time->GetRemainingTimeFormatted(start + 3725, "HH:mm:ss") == "01:02:05");
    CHECK(clock.time->GetRemainingTimeFormatted(start - 5, "HH:mm:ss") == "00:00:00");
    CHECK(clock.time->IsExpired(start - 1));
    // The moment itself hasn't expired yet, as the comparison is strict.
    CHECK_FALSE(clock.time->IsExpired(start));
    // Fractions of a second are cut off, not rounded.
    CHECK(clock.time->TimestampFromNow(1.9) == start + 1);
}
