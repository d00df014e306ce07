/*
 * Drives the live-ops clock and the weekly schedule through a headless run in which both the
 * device's clock and the server's are made up. ClockRun gives the device clock a change of its own
 * and puts Answer in place of the network; Frame moves the monotonic clock on. The device starts
 * on Monday, 5 January 2026, at 10:00, while the web answer says 12:00, which shows whose time is
 * in use. Device change, counters and answering address are shared by all cases, so each begins
 * with a ClockRun that sets them anew.
 */
#include "app/startup/InitializeManager.h"
#include "engine/platform/Http.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Object.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include <doctest/doctest.h>
#include <limits>

static int64_t deviceChange = 0, resyncs = 0, requests = 0;
static std::string answeredFrom;
static void CountResync() { resyncs++; }

static Task<HttpResponse> Answer(HttpRequest, CancellationToken) {
    // Counted on sending, while the answer comes a frame later, so a case can look at a request
    // still under way.
    requests++;
    co_await NextFrame();
    HttpResponse response{
        .status = 204, .address = answeredFrom, .headers = {{"date", "Mon, 05 Jan 2026 12:00:00 GMT"}}};
    co_return response;
}

namespace {
// A run whose player can change the device clock, and whose network tells a time of its own.
struct ClockRun {
    Run run{{.firstScene = "", .isHeadless = true, .startTicks = DateTime(2026, 1, 5, 10, 0, 0).Ticks()}};
    ClockRun() {
        deviceChange = resyncs = requests = 0;
        answeredFrom = "https://time.example/generate_204";
        SetDeviceClock([] {
            return DateTime(2026, 1, 5, 10, 0, 0).Ticks() + deviceChange * TimeSpan::TicksPerSecond +
                   Time::MonotonicTicks();
        });
        Http::SetTransport(&Answer);
        OfferPopupTime::OnServerTimeResynced->Add(&CountResync);
    }
    ~ClockRun() {
        Http::SetTransport(&Http::Offline);
        SetDeviceClock(nullptr);
    }
    void LetTestersIn() {
        auto* hub = Object::Create("Hub")->AddComponent<InitializeManager>();
        InitializeManager::instance = hub;
        hub->isDebuggerActive = true;
    }
};
}

TEST_CASE("trusted time goes on by itself, whatever the player does to the device clock") {
    ClockRun game;
    int64_t now = 1;
    CHECK_FALSE(OfferPopupTime::TryGetTrustedUnixNowSeconds(now));
    CHECK(now == 0);
    OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(0, "");
    CHECK(resyncs == 0);
    OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(2'000'000'000, "");
    CHECK(resyncs == 1);
    deviceChange = 86400;
    game.run.Frame(2.9f);
    CHECK(OfferPopupTime::TryGetTrustedUnixNowSeconds(now));
    // 2.9 seconds count as 2. UtcNow has them too, plus the day by which the device clock was
    // moved: 2'000'000'000 + 86'400 + 2.
    CHECK(now == 2'000'000'002);
    CHECK(OfferPopupTime::UnixNowSeconds() == 2'000'086'402);
    game.run.Frame(0.1f);
    CHECK(OfferPopupTime::OfferUnixNowSeconds() == 2'000'000'003);
    answeredFrom = "http://portal.example/login";
    Object::Create("Clock")->AddComponent<ServerTimeAppLifecycle>();
    game.run.Pause(true);
    game.run.Pause(false);                      // back from the settings, without a network
    // No frame follows the return, so the sync it starts can't have answered: the day's jump is
    // taken out with the sample held since the start.
    CHECK(OfferPopupTime::UnixNowSeconds() == 2'000'000'003);
}

TEST_CASE("a web server's date sets the clock, but only over HTTPS, and is asked for seldom") {
    ClockRun game;
    answeredFrom = "http://portal.example/login";           // a hotel's network
    OfferPopupTime::RequestServerTimeSync(false);
    game.run.Frame(0.1f);
    game.run.Frame(0.1f);
    int64_t now;
    CHECK_FALSE(OfferPopupTime::TryGetTrustedUnixNowSeconds(now));
    OfferPopupTime::EnsureTrustedServerSyncStarted();       // not again within half a minute …
    OfferPopupTime::EnsureServerSyncStarted();              // … or six hours
    CHECK(requests == 1);
    // Past the half minute since the first attempt, though far from six hours: the trusted sync
    // may ask again, the ordinary one not yet.
    game.run.Frame(30);
    answeredFrom = "https://time.example/generate_204";
    OfferPopupTime::EnsureTrustedServerSyncStarted();
    OfferPopupTime::RequestServerTimeSync(true);            // one is on its way
    CHECK(requests == 2);
    // Frames of no length let the answer in without moving the time, so exactly 12:00:00 can be
    // expected.
    game.run.Frame(0);
    game.run.Frame(0);
    CHECK(OfferPopupTime::OfferUtcNow() == DateTime(2026, 1, 5, 12, 0, 0));
    CHECK(resyncs == 1);
    game.run.Pause(true);
    game.run.Pause(false);
    // Nothing in this run listens for the pause yet, and the six hours aren't over, so the count
    // stays at 2.
    OfferPopupTime::EnsureServerSyncStarted();
    CHECK(requests == 2);
    game.run.Frame(6 * 3600);
    OfferPopupTime::EnsureServerSyncStarted();
    CHECK(requests == 3);
    game.run.Frame(0);
    game.run.Frame(0);
    Object::Create("Clock")->AddComponent<ServerTimeAppLifecycle>();
    game.run.Pause(true);
    game.run.Pause(false);                      // its clock may have been changed meanwhile
    CHECK(requests == 4);
}

TEST_CASE("a web server's date that the phone has slept over is asked for again") {
    ClockRun game;
    OfferPopupTime::RequestServerTimeSync(true);
    // Two hours pass in this frame, far over the 10 seconds allowed: the first answer is dropped
    // and a second request goes out at once.
    game.run.Frame(7200);
    int64_t now;
    CHECK_FALSE(OfferPopupTime::TryGetTrustedUnixNowSeconds(now));
    CHECK(requests == 2);
    game.run.Frame(0.1f);
    CHECK(OfferPopupTime::TryGetTrustedUnixNowSeconds(now));
}

TEST_CASE("testers move the clock only while they are let in") {
    ClockRun game;
    OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(2'000'000'000, "");
    OfferPopupTime::DebugSkipDays(0);
    CHECK(resyncs == 1);
    OfferPopupTime::DebugSkipDays(1);
    CHECK(resyncs == 2);
    CHECK(Preferences::GetText("OfferPopup_DebugOffsetSeconds") == "86400");
    CHECK(OfferPopupTime::UnixNowSeconds() == 2'000'086'400);
    // UtcNow always carries the testers' offset, live-ops time only once there is a hub with its
    // debugger active.
    CHECK(OfferPopupTime::OfferUnixNowSeconds() == 2'000'000'000);
    game.LetTestersIn();
    CHECK(OfferPopupTime::OfferUnixNowSeconds() == 2'000'086'400);
    // On top of the day already set this saturates at the largest int64_t; both clocks then stop
    // in the year 9999.
    OfferPopupTime::DebugAddOffsetSeconds(std::numeric_limits<int64_t>::max());
    CHECK(OfferPopupTime::OfferUnixNowSeconds() == 253'402'300'799);
    CHECK(OfferPopupTime::UtcNow().Year() == 9999);
    OfferPopupTime::DebugResetTimeOffset();
    CHECK(OfferPopupTime::OfferUnixNowSeconds() == 2'000'000'000);
    CHECK_FALSE(Preferences::HasKey("OfferPopup_DebugOffsetSeconds"));
}

TEST_CASE("race and journey take turns by weekday") {
    ClockRun game;                              // a Monday
    const char* race = LiveOpsScheduleManager::RACE;
    const char* journey = LiveOpsScheduleManager::JOURNEY;
    CHECK_FALSE(LiveOpsScheduleManager::IsFeatureScheduledNow(race));

    LiveOpsScheduleManager::Initialize("", "Anything");
    CHECK(LiveOpsScheduleManager::LastLoadSource() == "Local Defaults (JSON Empty)");
    // With the defaults the race runs on to midnight at the start of the next Monday, and the
    // journey is off today.
    CHECK(LiveOpsScheduleManager::GetCurrentScheduleWindowEndUnix(race) ==
          DateTime(2026, 1, 12, 0, 0, 0, DateKind::Utc).UnixSeconds());
    CHECK_FALSE(LiveOpsScheduleManager::IsFeatureScheduledNow(journey));

    // Monday is in both lists and goes to the race. A leading space and the case of a day's name
    // don't matter, but "Sat" isn't taken for Saturday. The race's three days end at midnight
    // before Thursday, 8 January.
    LiveOpsScheduleManager::Initialize(
        R"({"isRotationEnabled":true,"glimraRaceDays":[" monday","Tuesday","WEDNESDAY"],"glimraJourneyDays":["Monday","Friday","Sat"]})",
        "Remote");
    CHECK(LiveOpsScheduleManager::LastLoadSource() == "Remote");
    CHECK(LiveOpsScheduleManager::GetActiveFeatureNow() == race);
    CHECK(LiveOpsScheduleManager::GetCurrentScheduleWindowEndUnix("GlimraRace") ==
          DateTime(2026, 1, 8, 0, 0, 0, DateKind::Utc).UnixSeconds());
    CHECK(LiveOpsScheduleManager::GetCurrentScheduleWindowEndUnix(journey) == 0);
    CHECK_FALSE(LiveOpsScheduleManager::IsFeatureScheduledOnDay(journey, DayOfWeek::Monday));
    CHECK(LiveOpsScheduleManager::IsFeatureScheduledOnDay(journey, DayOfWeek::Friday));
    CHECK_FALSE(LiveOpsScheduleManager::IsFeatureScheduledOnDay(journey, DayOfWeek::Saturday));
    CHECK(LiveOpsScheduleManager::IsFeatureScheduledOnDay("collection_bar", DayOfWeek::Thursday));

    CHECK_FALSE(LiveOpsScheduleManager::TryAdjustJourneyRacePresentationOffset(4 * 86400));
    game.LetTestersIn();
    // Monday plus four days is Friday, a day of the journey. Only the presentation clock moves;
    // the schedule itself still goes by Monday.
    CHECK(LiveOpsScheduleManager::TryAdjustJourneyRacePresentationOffset(4 * 86400));
    CHECK(LiveOpsScheduleManager::IsJourneyScheduledAtPresentationTime());
    CHECK_FALSE(LiveOpsScheduleManager::IsFeatureScheduledNow(journey));

    // Each text leaves a configuration in which the race runs this Monday, and the source doesn't
    // read "Remote", though that is the name passed in.
    for (const char* broken : {"no json", "{\"isRotationEnabled\":", "[]", "null"}) {
        LiveOpsScheduleManager::Initialize(broken, "Remote");
        CHECK(LiveOpsScheduleManager::IsScheduleTimeReady());
        CHECK(LiveOpsScheduleManager::IsFeatureScheduledNow(race));
        CHECK(LiveOpsScheduleManager::LastLoadSource() != "Remote");
    }
}
