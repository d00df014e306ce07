/*
 * Runs the whole SDK in a test game whose time moves when a test passes it, and checks what the
 * game sees through the Dravik functions. The hook given to a game puts in a test's own services
 * or answers, so a test can slow down, break or steer one part of the start. Restarts show what is
 * kept between runs, through the Blackboard and the remote records. Several helpers keep static
 * state that outlives a game, so the tests set it anew before they use it.
 */
#include "sdk/Dravik.h"

#include "engine/async/Task.h"
#include "engine/base/LogWatch.h"
#include "sdk/Blackboard.h"
#include "sdk/DravikServices.h"
#include "sdk/LogCategory.h"
#include "sdk/PackageRegistry.h"
#include "sdk/PlatformUtils.h"
#include "sdk/SdkTest.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include <doctest/doctest.h>

namespace {
// Counts its calls, so that a test can tell a result that came once from one that came twice.
struct Boot {
    void OnReady(const DravikInitCallbackResult& result) {
        calls++;
        country = result.countryCode;
    }
    int calls = 0;
    std::string country;
};

// Throws while it starts, to show that the packages after it still get their turn.
class QuizPackage final : public IPackage {
public:
    std::string Name() const override { return "quiz"; }
    std::string DisplayName() const override { return "Quiz"; }
    PackageVersion Version() const override { return {1, 0, 0}; }
    int Priority() const override { return 5; }
    void Initialize() override { throw InvalidOperationException("no questions"); }
};
// Answers after 12 seconds, which is later than the ten that a start waits for it.
class SlowConfiguration final : public IRemoteConfiguration {
public:
    Task<std::map<std::string, std::string>> Fetch() override {
        auto way = Delay(12);
        co_await way;
        std::map<std::string, std::string> items;
        items["AdFrequencyConfiguration"] = R"({ "maxGamesBetweenInterstitialAds": 9 })";
        items["RemoteMavrinServerTime"] = R"({ "serverTimeUnix": 1798272000 })";
        co_return items;
    }
};
}

TEST_CASE("the SDK's packages start in order, also when one fails, and a late subscriber still gets the result") {
    LogWatch log(LogLevel::Debug);
    SdkTest game(
        "empty_offline", [] { DravikServices::Get<IPackageRegistry>()->AddPackage(std::make_shared<QuizPackage>()); });
    const size_t sdk = log.lines.find("Initializing package io.mavrin.dravik"),
                 quiz = log.lines.find("Initializing package quiz"),
                 shop = log.lines.find("Initializing package io.mavrin.purchasing");
    // The last comparison is needed because npos is the largest value: a missing shop line would
    // still count as being after the quiz. The first two lines can't be missing when both "less
    // than" checks hold.
    CHECK((sdk < quiz && quiz < shop && shop != log.lines.npos));
    CHECK(log.Has("Failed to initialize package quiz: InvalidOperationException: no questions"));

    Boot early, late;
    // Subscribes before there is a result, so the handler is stored and called when the start
    // ends.
    Dravik::SubscribeOnInitFinishedEvent(&early, &Boot::OnReady);
    CHECK(early.calls == 0);
    game.Pass(0.2);
    // The result is there by now, so the handler is called within the subscription itself. The
    // further second shows that no second call follows for either of them.
    Dravik::SubscribeOnInitFinishedEvent(&late, &Boot::OnReady);
    game.Pass(1);
    CHECK(early.calls == 1);
    CHECK(late.calls == 1);
    CHECK(late.country == "NL");
}

TEST_CASE("remote records come as fresh copies, or with their defaults when nothing arrived") {
    // Asks again at each call, as an item is a copy that doesn't follow later changes.
    const auto pauses = [] {
        return Dravik::GetItemOrDefault<AdFrequencyConfiguration>().delayInSecondsBetweenRewardedVideoAndInterstitial;
    };
    SUBCASE("without a network") {
        SdkTest game("empty_offline");
        game.Pass(0.2);
        CHECK(Dravik::InitResult() != nullptr);
        CHECK_FALSE(Dravik::GetItem<AdFrequencyConfiguration>());
        // The record's own default, as nothing was delivered and no earlier start has left
        // anything.
        CHECK(pauses() == 5);
        CHECK(OmbrelManager::GetItemsJson().empty());
    }
    SUBCASE("as a list of one row") {
        // Declared before the game, so the folder outlives the game that reads from it.
        TestFolder folder;
        Files::Write(folder.path + "/rows.json",
            R"({ "AdFrequencyConfiguration": [{ "delayInSecondsBetweenRewardedVideoAndInterstitial": 80 }] })");
        Files::Write(folder.path + "/none.json", R"({ "AdFrequencyConfiguration": [] })");
        SdkTest rows(folder.path + "/rows.json");
        rows.Pass(0.2);
        CHECK(pauses() == 80);
        // The new file is chosen before the restart, because it is the next start that reads it.
        // An empty list then counts as no record, and the 80 of the run before does not come back
        // either.
        StandInRemote::Choose(folder.path + "/none.json");
        rows.Restart();
        rows.Pass(0.2);
        CHECK_FALSE(Dravik::GetItem<AdFrequencyConfiguration>());
    }
    SUBCASE("from a file that a script names") {
        TestFolder folder;
        Files::Write(folder.path + "/slow.json",
            R"({ "AdFrequencyConfiguration": { "delayInSecondsBetweenRewardedVideoAndInterstitial": 90 } })");
        SdkTest game(folder.path + "/slow.json");
        game.Pass(0.2);
        CHECK(pauses() == 90);
        // The file gives the pause alone, so the other field keeps its default of 3.
        CHECK(Dravik::GetItem<AdFrequencyConfiguration>()->maxGamesBetweenInterstitialAds == 3);
        CHECK(OmbrelManager::GetItemsJson().contains("AdFrequencyConfiguration"));
    }
}

TEST_CASE("a slow configuration service delays the start for ten seconds, and is heard at the next one") {
    SdkTest game(
        "everything_on", [] { DravikServices::Add<IRemoteConfiguration>(std::make_shared<SlowConfiguration>()); });
    // The first round expects the default 3: the start gives up at ten seconds, so there is no
    // result at 9 but there is one at 13. The answer that came at 12 no longer changes that run,
    // but it is kept, and the second round finds its 9 although the service is just as slow again.
    for (const int mostGames : {3, 9}) {
        game.Pass(9);
        CHECK(Dravik::InitResult() == nullptr);
        game.Pass(4);
        REQUIRE(Dravik::InitResult() != nullptr);
        CHECK(Dravik::GetItemOrDefault<AdFrequencyConfiguration>().maxGamesBetweenInterstitialAds == mostGames);
        game.Restart();
    }
}

TEST_CASE("who leaves the game during its first start finds the remote settings on the return") {
    SdkTest game(
        "everything_on", [] { DravikServices::Add<IRemoteConfiguration>(std::make_shared<SlowConfiguration>()); });
    game.Pass(1);
    // The game is left one second into a fetch of twelve, with the start still waiting.
    game.run->Pause(true);
    // Seconds that pass during the pause. The body runs once for each subcase, so the change in
    // the second one doesn't reach the first.
    double away = 10;
    SUBCASE("soon") {}
    SUBCASE("much later, when the time that the service told is long over") {
        // One single frame of an hour, unlike Pass, so the fetch and the start's time limit both
        // run out in the same step.
        game.run->Frame(3600);                  // the phone has stood still
        away = 0;
    }
    game.Pass(away);
    game.run->Pause(false);
    // In the first subcase 1 + 10 + 2 = 13 seconds have gone by, enough for the answer at 12. The
    // 9 below shows that the ten-second limit did not end the wait while the player was away.
    game.Pass(2);
    REQUIRE(Dravik::InitResult() != nullptr);
    CHECK(Dravik::GetItemOrDefault<AdFrequencyConfiguration>().maxGamesBetweenInterstitialAds == 9);
    // The server's time is expected after the short absence and must be gone after the long one,
    // while the other record stays in both.
    CHECK(OmbrelManager::GetItemsJson().contains("RemoteMavrinServerTime") == (away > 0));
}

TEST_CASE("the law's question is asked once, with the privacy events around it") {
    SdkTest game("everything_on", [] {
        StandIns::Privacy().region.mustAsk = true;
        StandIns::Privacy().answer = {.ads = false, .analytics = true};
        StandIns::Privacy().seconds = 3;
    });
    // Static, because handlers without a capture can't reach locals, and set to zero by hand,
    // because statics keep their values.
    static int opened, closed;
    opened = closed = 0;
    // The plus turns the lambda into a plain function pointer, the form that a free handler has to
    // have.
    Dravik::SubscribeToOnPrivacyOpened(+[] { opened++; });
    Dravik::SubscribeToOnPrivacyClosed(+[] { closed++; });
    // The question is still open after 2 of its 3 seconds, so there is no result yet; at 3.5 it is
    // answered.
    game.Pass(2);
    CHECK(Dravik::InitResult() == nullptr);
    game.Pass(1.5);
    REQUIRE(Dravik::InitResult());
    CHECK_FALSE(Dravik::InitResult()->adsConsentGranted);
    CHECK(Dravik::InitResult()->analyticsConsentGranted);
    CHECK(opened == 1);
    CHECK(closed == 1);

    game.KillAndRestart();
    game.Pass(0.2);
    REQUIRE(Dravik::InitResult());              // not asked again
    // The fallback is true, so a false here can come from nothing but the stored answer.
    CHECK_FALSE(Blackboard::Get("adsConsentGiven", true));

    int ended = 0;
    // Subscribed again for the new run. The total of 2 below, one from each run, shows that the
    // handler of the run before is no longer called.
    Dravik::SubscribeToOnPrivacyOpened(+[] { opened++; });
    Dravik::ShowGDPRSettings([&] { ended++; });
    game.Pass(3.5);
    CHECK(ended == 1);
    CHECK(opened == 2);
}

namespace {
// A player who closes the privacy screen as it is, or whose screen breaks.
struct UntouchedScreen final : IPrivacyScreen {
    // Asks at the start in the broken case alone; otherwise the screen appears when the settings
    // are opened.
    PrivacyRegion Region() override { return {.mustAsk = isBroken}; }
    Task<PrivacyConsent> Show(PrivacyConsent present) override {
        shown++;
        // The failure travels inside the task, so it reaches whoever awaits the answer and not the
        // caller of Show.
        return isBroken ? Task<PrivacyConsent>::FromException(IOException("no form"))
                        : Task<PrivacyConsent>::FromResult(present);
    }
    // Static, as the hook makes the screen and the test holds no pointer to it.
    static inline bool isBroken = false;
    static inline int shown = 0;
};
}

TEST_CASE("a look at the privacy settings withdraws no consent, and a question that broke is asked again") {
    const auto hasConsent = [] {
        // Falls back to false, so a consent that was never stored counts as missing.
        return Blackboard::Get("adsConsentGiven", false) && Blackboard::Get("analyticsConsentGiven", false);
    };
    UntouchedScreen::shown = 0;
    for (const bool isBroken : {false, true}) {
        // Set before the game is made, because its start already asks the screen for the region.
        UntouchedScreen::isBroken = isBroken;
        SdkTest game("everything_on", [] { DravikServices::Add<IPrivacyScreen>(std::make_shared<UntouchedScreen>()); });
        game.Pass(0.2);
        if (isBroken) game.Restart();
        else Dravik::ShowGDPRSettings();
        game.Pass(0.2);
        REQUIRE(Dravik::InitResult());
        CHECK(hasConsent() == !isBroken);
        // The count runs on over both rounds: the settings show the screen once, then the start
        // and the restart ask once each, which makes 1 + 2 = 3. A failed question is therefore not
        // taken for an answer.
        CHECK(UntouchedScreen::shown == (isBroken ? 3 : 1));
    }
}

namespace {
// A phone's own service that collects crashes.
struct CrashReports final : IDiagnosticsService, ILogAdapter, std::enable_shared_from_this<CrashReports> {
    bool EnableLogTimestamps() const override { return false; }
    bool RuntimeDebugLogsEnabled() const override { return false; }
    LogVerbosity Verbosity() const override { return LogVerbosity::Error; }
    std::vector<std::shared_ptr<ILogAdapter>> Adapters() const override {
        // The cast is needed because Adapters is const, while the list holds adapters that can be
        // written to.
        return {std::const_pointer_cast<CrashReports>(shared_from_this())};
    }
    // A category that writes to all channels includes the remote one, so its lines arrive here.
    LogChannelType ChannelFilter() const override { return LogChannelType::Remote; }
    void Write(const LogCategory&, const LogEntry& entry) override { lines += entry.Text() + "\n"; }
    static inline std::string lines;
    static inline bool isOnPhone = false;
};
// The hook is registered for the whole test program, so the flag keeps the service out of the
// other tests.
StartupHook registerReports{StartupPhase::Earliest, -1000, "a phone's crash reports", [] {
                                if (CrashReports::isOnPhone)
                                    DravikServices::Add<IDiagnosticsService>(std::make_shared<CrashReports>());
                            }};
}

TEST_CASE("exceptions reach the crash reports that a phone brings along") {
    CrashReports::isOnPhone = true;
    SdkTest game;
    // Cleared as soon as the game has started, so that later starts don't add the service; the one
    // already added stays for this run.
    CrashReports::isOnPhone = false;
    Dravik::LogException(std::make_exception_ptr(IOException("disk full")));
    // The category's name is followed by one colon and the error, because a line without a message
    // gives up the colon of its own.
    CHECK(CrashReports::lines == "Dravik.Core: IOException: disk full\n");
}

static std::vector<std::string> heard;
// Joins name, data and context with spaces, the shape that the comparisons below rely on.
static void Hear(const AnalyticsEvent& event) {
    heard.push_back(event.name + " " + event.data.ToText() + " " + event.context.ToText());
}

TEST_CASE("levels, transactions and custom events reach the analytics with what the game told") {
    LogWatch log(LogLevel::Debug);
    heard.clear();
    SdkTest game;
    Dravik::AnalyticsEvents().Add(&Hear);
    GameStartedParameters start;
    start.level = "12";
    // Called before the start has ended. The log complains, yet the event is not lost: it is the
    // first of the four heard below.
    Dravik::OnGameStarted(start);
    CHECK(log.Has("OnGameStarted was called too early"));
    game.Pass(0.2);

    GameFinishedParameters end;
    end.level = "12";
    end.status = true;
    end.movesUsed = 8;
    // The context travels beside the data and not in it, so it is the end of the line that is
    // heard.
    end.eventContextProperties = JsonValue::Object({{"streak", 2}});
    Dravik::OnGameFinished(end);
    ItemTransactionParameters spent({"Coins", ItemType::soft_currency}, 900, TransactionType::Out);
    spent.balance = 100;
    Dravik::OnItemTransaction(spent);
    Dravik::TrackCustomEventWithContext("shop_open", JsonValue::Object({{"scene", "menu"}}));

    // Stops the test here when an event is missing, before the list is read by index.
    REQUIRE(heard.size() == 4);
    CHECK(heard[0].starts_with("game_start {\"level\":\"12\",\"ordinal\":0,\"loop\":1"));
    CHECK(heard[1].find("\"status\":true") != std::string::npos);
    CHECK(heard[1].find("\"moves_used\":8") != std::string::npos);
    CHECK(heard[1].ends_with("{\"streak\":2}"));
    CHECK(heard[2].find("\"transaction_type\":\"out\"") != std::string::npos);
    // A custom event has no data of its own, which reads as null; what the game gave is the
    // context.
    CHECK(heard[3] == "shop_open null {\"scene\":\"menu\"}");

    // The totals must outlast the run: this is the second session, and the one finished game was
    // won, so the rate is 1.
    game.Restart();
    game.Pass(0.2);
    auto params = DvkParamsBridge::GetDvkParamsAsync();
    // Must be complete at once, since no time passes between the call and this check.
    REQUIRE(params.IsSucceeded());
    const std::map<std::string, std::string>& known = params.Result();
    CHECK(known.size() == 18);
    CHECK(known.at("sessions_count") == "2");
    CHECK(known.at("games_count") == "1");
    CHECK(known.at("win_rate") == "1");
    CHECK(known.at("level") == "12");
    CHECK(known.at("session_id") == Blackboard::Get<std::string>("sessionId", ""));

    game.Pass(60);
    CHECK(Blackboard::Get("sessionLength", 0) == 60);
    CHECK(Blackboard::Get<std::string>("deviceConnectivity", "") == "Connected");
    // The change is expected in the Blackboard at once, without any time passing.
    StandIns::SetOnline(false);
    CHECK(Blackboard::Get<std::string>("deviceConnectivity", "") == "Disconnected");
}
