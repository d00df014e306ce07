/*
 * Runs the event tracker inside a started SDK and judges it by what it leaves behind: the lines in
 * its event files, and the batches that reach an HTTP client or server held by the test. Starting
 * the SDK already records app_install and app_open, which is why 49 tracked events make 51 lines.
 * Track adds events, Tick gives the sender one period to work, then LinesPerFile or batches shows
 * the outcome. No gateway is set until a test asks for one. The privacy tests start from a bare
 * SdkTest, because the player's answer has to be arranged before the SDK starts.
 */
#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/platform/TestServer.h"
#include "engine/scene/Time.h"
#include "sdk/Dravik.h"
#include "sdk/PlatformUtils.h"
#include "sdk/SdkSession.h"
#include "sdk/SdkTest.h"
#include "sdk/analytics/AnalyticsApi.h"
#include "sdk/analytics/AnalyticsConfig.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/analytics/AnalyticsLogger.h"
#include "sdk/analytics/AnalyticsManager.h"
#include "sdk/analytics/KelEvent.h"
#include "sdk/analytics/Tracker.h"
#include "tests/play/FullDisk.h"
#include <algorithm>
#include <doctest/doctest.h>

namespace {
// An SDK that has started, and so has told of its installation and its opening.
struct TrackerTest : SdkTest {
    TrackerTest() { Begin(); }

    // Also needed after KillAndRestart, since the new run has to initialise again. It gives up
    // quietly after 100 rounds, and a start that never finished then shows in the test's own
    // checks.
    void Begin() {
        Pass(0.2);
        for (int i = 0; i < 100 && !Dravik::InitResult(); i++) {  // on a busy machine its threads come late
            Worker::WaitUntilIdle(10);
            Pass(0.05);
        }
    }

    // Static, like LinesPerFile, so that tests with their own SdkTest can use it without this
    // fixture's start.
    static void Track(int count = 1) {
        for (int i = 0; i < count; i++) Dravik::TrackCustomEventWithContext("shop_open", nullptr);
    }
    // Flushes first, because events may still be in memory. It counts line ends, so an event
    // without its closing '\n' would be missing from the sum. The tests compare the result in the
    // order of Files::List and expect the oldest file first.
    static std::vector<int> LinesPerFile() {
        Tracker::FlushPendingEvents();
        std::vector<int> counts;
        for (const FileInfo& file : Files::List(Tracker::SaveFolder()))
            counts.push_back(int(std::ranges::count(Files::Read(Tracker::SaveFolder() + file.name), '\n')));
        return counts;
    }
    // One period of the sender, with all that its threads hand to each other.
    void Tick() {
        run->Frame(5);
        // Work passes from worker to main thread and back more than once within a period: a file
        // is read, sent, answered and deleted. A single round could stop halfway and leave the
        // rest to the next tick.
        for (int i = 0; i < 4; i++) {
            Worker::WaitUntilIdle(10);
            MainThread::Pump();
        }
    }
    // Initialises the tracker a second time, now with an address. Events already in files stay
    // there and go out with the next ticks.
    void UseGateway() {
        Tracker::Initialise({}, "", "https://gateway.test/events");
        AnalyticsApi::SetHttpClient([this](HttpRequest request, CancellationToken) {
            // Recorded before the answer is chosen, so batches counts attempts: a file that is
            // refused and sent again appears twice.
            batches.push_back(JsonValue::Parse(request.body));
            if (isSlow) return answers.emplace_back().Task();
            return Task<HttpResponse>::FromResult(HttpResponse{.status = status});
        });
    }

    // Read at each request, so a test can change it midway and the next request gets the new
    // answer.
    int status = 200;
    bool isSlow = false;                        // then the test answers
    std::vector<TaskSource<HttpResponse>> answers;
    std::vector<JsonValue> batches;
};
}

TEST_CASE("an event is signed over its identity, in a fixed order and without what is unknown") {
    TrackerTest sdk;
    // Fixes created_at, which is part of the line compared below.
    Time::SetDeviceUtc(DateTime::Parse("2026-01-05T08:00:00Z").ToUtc());
    const KelEventBasicParameters basic{
        .bundleId = "com.mavrin.zubrik", .developerDeviceId = "d", .platform = "android", .signingKey = "a key"};
    // The session's three values come out as session_id "s", session_length 3 and session_count 1.
    // The null and the empty argument leave no key in the line, and the signing key itself isn't
    // written either. The comparison is on text, so a changed order of keys fails as well.
    const std::string line =
        KelEvent::Create("game_start", basic, {"s", 3, 1}, JsonValue::Object({{"level", "4"}}), nullptr, "", "7")
            .ToJson();
    CHECK(
        line ==
        R"({"id":"7","name":"game_start","type":"app","created_at":"2026-01-05T08:00:00.000Z","session_id":"s",)"
        R"("session_length":3,"session_count":1,"bundle_id":"com.mavrin.zubrik","app_open_count":0,"user_game_count":0,)"
        R"("developer_device_id":"d","android_scope":0,"ads_consent_given":false,"analytics_consent_given":false,)"
        R"("platform":"android","limit_ad_tracking":false,"tracking_id":"NmCbkTGGXjBhdpjdmI8eY4Dll6ZMIHu2Zvk8h4n6boc=",)"
        R"("data":{"level":"4"}})");
    CHECK(KelEvent::GetType("rv_click") == "impression");
    // A name without a type of its own falls back to "custom".
    CHECK(KelEvent::GetType("shop_open") == "custom");
}

TEST_CASE("an event's context keeps only plain values under plain names") {
    // Two of six survive. "Big" has a capital, "1st" begins with a digit, one value is null and
    // one is a list. The "null" under "_b" is text, so it stays.
    const JsonValue given = JsonValue::Parse(R"({"a_1":1,"Big":2,"1st":3,"none":null,"list":[],"_b":"null"})");
    CHECK(AnalyticsManager::ContextVariables(given).ToText() == R"({"a_1":1,"_b":"null"})");
    // When nothing is left the result is null, not an empty object.
    CHECK(AnalyticsManager::ContextVariables(JsonValue::Object({{"none", nullptr}})).IsNull());
}

TEST_CASE("an event file takes 50 events or 300 seconds, and without a gateway only waits for its end") {
    TrackerTest sdk;
    sdk.Track(49);
    // 2 events of the start + 49 = 51, so the first file closes at 50 and the last event opens a
    // second.
    CHECK(sdk.LinesPerFile() == std::vector{50, 1});
    // At 299 seconds the second file still takes an event and has 2. One second later it is too
    // old, and the next event opens a third.
    sdk.run->Frame(299);
    sdk.Track();
    sdk.run->Frame(1);
    sdk.Track();
    CHECK(sdk.LinesPerFile() == std::vector{50, 2, 1});

    // With a list of enabled events, shop_open is dropped and game_start is kept, so the third
    // file grows from 1 to 2 and not to 3.
    Tracker::Initialise({.enabledEvents = "game_start|game_finish"}, "", "");
    sdk.Track();
    Dravik::OnGameStarted({});
    sdk.Tick();
    CHECK(sdk.LinesPerFile() == std::vector{50, 2, 2});

    // Eight days put the two closed files past their lifetime. The file still being written is
    // spared, and the empty LastBatches shows that the others were deleted without being sent.
    Time::SetDeviceUtc(DateTime::UtcNow().AddDays(8));
    for (int i = 0; i < 16; i++) sdk.Tick();
    CHECK(sdk.LinesPerFile() == std::vector{2});        // the one in hand
    CHECK(AnalyticsEventLogger::GetInstance().LastBatches().empty());
}

TEST_CASE("a failing gateway is asked ever more rarely; what it takes or rejects is deleted") {
    TrackerTest sdk;
    sdk.UseGateway();
    sdk.status = 500;
    std::vector<int> askedAt;
    for (int tick = 1; tick <= 47; tick++) {
        sdk.Tick();
        if (sdk.batches.size() > askedAt.size()) askedAt.push_back(tick);
    }
    // The gaps are 2, 4, 8, 16 and 16 ticks: the wait doubles after each failure and stops growing
    // at 16 ticks, which is 80 seconds.
    CHECK(askedAt == std::vector{1, 3, 7, 15, 31, 47});
    // The same events are offered again, unchanged, after each failure.
    CHECK(sdk.batches.back() == sdk.batches.front());

    sdk.status = 200;
    // The last failure was at tick 47 and the wait is 16 ticks, so the next attempt falls on the
    // last tick of this loop. Fewer ticks would find the file still there.
    for (int tick = 0; tick < 16; tick++) sdk.Tick();
    CHECK(sdk.LinesPerFile().empty());

    sdk.status = 400;
    // One tick is enough for each file here: the success has ended the long wait, and a 400
    // doesn't start a new one.
    for (int tick = 0; tick < 2; tick++) {
        sdk.Track();
        sdk.Tick();
        CHECK(sdk.LinesPerFile().empty());
    }
    // 6 failures, 1 success and 2 rejections. A rejected file is not sent again.
    CHECK(sdk.batches.size() == 9);
}

TEST_CASE("what has gathered without a network leaves a few files at a time") {
    TrackerTest sdk;
    // Together with the 2 events of the start this makes 1000, which is exactly 20 full files.
    sdk.Track(20 * 50 - 2);
    sdk.UseGateway();
    sdk.isSlow = true;
    for (int tick = 0; tick < 3; tick++) sdk.Tick();
    // Without answers, three ticks bring 6 requests and not 20: files in flight hold back the
    // rest.
    CHECK(sdk.batches.size() == 6);
    // Has to come before the answers. Otherwise the requests that follow would wait in answers
    // too, with nobody left to answer them.
    sdk.isSlow = false;
    for (const TaskSource<HttpResponse>& answer : sdk.answers) answer.TrySetResult(HttpResponse{.status = 200});
    for (int tick = 0; tick < 4; tick++) sdk.Tick();
    CHECK(sdk.batches.size() == 20);
    CHECK(sdk.LinesPerFile().empty());
}

TEST_CASE("a disk that fills up cuts no event in two, and takes those that had to wait") {
    TrackerTest sdk;
    {
        const FullDisk disk;
        // No file may grow beyond 1500 bytes, which 60 events exceed, so writes begin to fail
        // partway. The hard limit stays as it was, because an ordinary process can't raise it
        // again.
        const rlimit someRoom{1500, disk.before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &someRoom);
        sdk.Track(60);
    }
    // FullDisk is gone by now, so this flush can write the events that found no room.
    Tracker::FlushPendingEvents();
    size_t count = 0;
    for (const FileInfo& file : Files::List(Tracker::SaveFolder()))
        for (const std::string& line : Split(Files::Read(Tracker::SaveFolder() + file.name), "\n", true)) {
            // A line cut off by the limit would not parse.
            CHECK_NOTHROW(JsonValue::Parse(line));
            count++;
        }
    // The 60 tracked events and the 2 of the start: none lost, none written twice.
    CHECK(count == 62);
}

TEST_CASE("events that were flushed outlive a kill, and a long pause begins a new session") {
    TrackerTest sdk;
    sdk.run->Pause(true);
    // One second over 300, enough for a new session and also for a new event file.
    sdk.run->Frame(301);
    sdk.run->Pause(false);
    sdk.Track();
    // The pause is what writes the event to its file; the kill that follows gives no other chance.
    sdk.run->Pause(true);
    sdk.KillAndRestart();
    sdk.Begin();
    sdk.UseGateway();
    sdk.Tick();
    // One file for each session: the start, the event after the long pause, and the second run.
    REQUIRE(sdk.batches.size() == 3);
    std::ranges::sort(sdk.batches, {}, [](const JsonValue& batch) {  // the files are read side by side
        return batch[0]["session_count"].AsInt();
    });
    CHECK(sdk.batches[0][0]["name"] == "app_install");
    CHECK(sdk.batches[1][0]["session_count"] == 2);
    CHECK(sdk.batches[1][0]["session_id"] != sdk.batches[0][0]["session_id"]);
    // The second run's first event is app_open, so the installation isn't reported again.
    CHECK(sdk.batches[2][0]["name"] == "app_open");
}

TEST_CASE("a player who never closes the app counts for the server as one who does") {
    TrackerTest sdk;
    Dravik::OnGameStarted({});
    sdk.run->Pause(true);
    // The pause is long enough for a second session, and the clock then moves on by a day. The
    // process stays the same, so the sessions and days grow while app_open_count stays 1.
    sdk.run->Frame(301);
    Time::SetDeviceUtc(DateTime::UtcNow().AddDays(1));
    sdk.run->Pause(false);
    const auto facts = DvkParamsBridge::GetDvkParamsAsync().Result();
    CHECK(facts.at("app_open_count") == "1");
    CHECK(facts.at("sessions_count") == "2");
    CHECK(facts.at("activity_days") == "2");
    CHECK(std::stoi(facts.at("last_active_since")) >= 86400);
    CHECK(SdkSession::SecondsInGame() < 60);    // the pause was no play
    Dravik::OnGameFinished({});
    CHECK(SdkSession::SecondsPlayed() < 60);
}

TEST_CASE("a game that the phone ends in the background still knows when the player left") {
    TrackerTest sdk;
    sdk.run->Frame(3600);
    const DateTime left = DateTime::UtcNow();
    sdk.run->Pause(true);
    sdk.run->Kill();
    sdk.run.reset();
    // Same save folder, with a clock that begins 60 seconds after the player left. Had only the
    // start of the first run been remembered, the answer would include its 3600 seconds.
    sdk.run.emplace(RunOptions{.firstScene = "",
        .saveFolder = sdk.folder.path,
        .isHeadless = true,
        .seed = 1,
        .startTicks = left.AddSeconds(60).Ticks()});
    CHECK(DvkParamsBridge::GetDvkParamsAsync().Result().at("last_active_since") == "60");
}

TEST_CASE("a player who refuses statistics and ads leaves no events, and nobody gets the advertising id") {
    SdkTest sdk("everything_on", [] {
        StandIns::Privacy().region.mustAsk = true;
        StandIns::Privacy().answer = {};
    });
    // Tracked while the privacy answer is still open, and again below once the SDK is ready.
    // Neither event may reach a file.
    TrackerTest::Track();
    sdk.Pass(0.5);
    REQUIRE(Dravik::InitResult());
    TrackerTest::Track();
    CHECK(TrackerTest::LinesPerFile().empty());
    CHECK(DvkParamsBridge::GetDvkParamsAsync().Result().at("advertising_id") == "");
}

TEST_CASE("who left the first start at the privacy screen, or refused there, still counts as installed, once") {
    SdkTest sdk("everything_on", [] {
        StandIns::Privacy().region.mustAsk = true;
        StandIns::Privacy().seconds = 1;
    });
    const auto toldOfInstallation = [&] {
        // Pausing writes out what is still in memory. The game stays paused, which does no harm as
        // a restart follows each time.
        sdk.run->Pause(true);
        std::string events;
        for (const FileInfo& file : Files::List(Tracker::SaveFolder()))
            events += Files::Read(Tracker::SaveFolder() + file.name);
        // A text with n occurrences splits into n + 1 pieces.
        return Split(events, "\"app_install\"").size() - 1;
    };
    // Nothing is done here, so the count and the restart below come while the privacy screen is
    // still open.
    SUBCASE("left") {}
    SUBCASE("refused, and agreed later") {
        StandIns::Privacy().answer = {};
        sdk.Pass(2);
        REQUIRE(Dravik::InitResult());
        StandIns::Privacy().answer = {.ads = true, .analytics = true};
        Dravik::ShowGDPRSettings();
        sdk.Pass(2);
    }
    CHECK(toldOfInstallation() == 0);
    for (int start = 2; start <= 3; start++) {
        sdk.KillAndRestart();
        sdk.Pass(2);
        REQUIRE(Dravik::InitResult());
        // Files outlive a restart, so the count covers the runs before as well. It is 1 after the
        // second start and still 1 after the third, because the installation isn't told again.
        CHECK(toldOfInstallation() == 1);
    }
}

TEST_CASE("a batch reaches a web server as one JSON list, and a refused connection has no status") {
    TaskSource<std::string> received;
    // Declared before the SDK and therefore destroyed after it, so the server is there for as long
    // as the SDK may send.
    const TestServer server([received](const std::string& request) {
        received.TrySetResult(request);
        return std::string("HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n");
    });
    TrackerTest sdk;
    Http::SetTransport(nullptr);
    Tracker::Initialise({}, "", server.address + "/events");
    sdk.Tick();
    // The file disappears only after the answer has been handled, so this also shows that a 204
    // counts as taken.
    REQUIRE(MainThread::PumpUntil([] { return Files::List(Tracker::SaveFolder()).empty(); }));
    const std::string request = received.Task().Result();
    CHECK(request.starts_with("POST /events "));
    for (const char* header :
        {"Content-Type: application/json\r", "Charset: UTF-8\r", "X-Mavrin-App: com.mavrin.zubrik\r"})
        CHECK(request.find(header) != request.npos);
    // The text parsed begins with the blank line after the headers, which JSON allows as white
    // space. Index 0 is app_install.
    CHECK(JsonValue::Parse(request.substr(request.find("\r\n\r\n")))[1]["name"] == "app_open");

    TaskSource<bool> failedWithoutStatus;
    // Nothing is expected to listen on this port, so the connection is refused before any HTTP
    // status exists.
    AnalyticsApi::SetAnalyticsGatewayUrl("http://127.0.0.1:1/");
    AnalyticsApi::SendEvents({"{}"}, "app",
        [=](bool succeeded, std::optional<int> status) { failedWithoutStatus.TrySetResult(!succeeded && !status); });
    REQUIRE(MainThread::PumpUntil([&] { return failedWithoutStatus.Task().IsCompleted(); }));
    CHECK(failedWithoutStatus.Task().Result());
}
