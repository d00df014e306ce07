#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "sdk/Blackboard.h"
#include "sdk/Dravik.h"
#include "sdk/DravikServices.h"
#include "sdk/SdkTest.h"
#include "sdk/ads/AdQuality.h"
#include "sdk/ads/network/YeltContextSDK.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltPublisherSignals.h"
#include "sdk/ads/network/YeltSdk.h"
#include "sdk/ads/network/YeltSdkCallbacks.h"
#include "sdk/ads/network/YeltSdkUtils.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/analytics/SdkReports.h"
#include "sdk/debugger/Debugger.h"
#include "sdk/standin/StandInAdPlugin.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <thread>

using namespace Mavrin::YELT;

namespace {
using Signals = YeltPublisherSignals;
constexpr YeltAdFormat rv = YeltAdFormat::RewardedVideo, fs = YeltAdFormat::Interstitial;

// The preparation goes to the base, so a test can remove services or store values before the SDK
// starts; by the end of the constructor the start-up work has been given time to finish.
struct NetworkTest : SdkTest {
    explicit NetworkTest(Preparation preparation = nullptr) : SdkTest("everything_on", preparation) { Settle(); }
    // Lets workers and the main thread take turns. One frame may only hand work on to a worker,
    // whose result then needs a further frame, hence several rounds.
    void Settle() {
        for (int i = 0; i < 6; i++) {
            Worker::WaitUntilIdle(10);
            run->Frame(0.02f);
        }
    }
    static StandInAdPlugin& Plugin() { return StandIns::AdPlugin(); }
    // Compares the whole text, arguments included, so a call with another value isn't counted.
    static int Calls(const std::string& call) { return int(std::ranges::count(Plugin().calls, call)); }
    static JsonValue Sent() { return JsonValue::Parse(Plugin().signals); }
    // Sent gives the signals as they last went out; the load request makes them go out anew, with
    // all that happened since.
    static JsonValue SentNext() {
        Signals::OnAdLoadRequestEvent(fs, "next");
        return Sent();
    }
};

// Keeps the latest message only, so a check must come right after the event it is about.
struct Lines final : IYeltCustomLogger {
    static std::shared_ptr<Lines> Install() {
        const auto lines = std::make_shared<Lines>();
        YeltLogger::SetCustomLogger(lines);
        return lines;
    }
    void Log(const std::string&, const std::string& message, YeltLogLevel) override { last = message; }
    std::string last;
};

void WithoutMediation() { DravikServices::Remove<IAdMediation>(); }
}

TEST_CASE("the ad network is set up once with the stored switches, and beside a mediation isn't started") {
    NetworkTest sdk;
    // The whole list is compared, which also proves that no "initialize" was among the calls.
    CHECK(sdk.Plugin().calls ==
          std::vector<std::string>{"setTestMode false", "setVerboseLogging false", "setSdkParameter tcf_mode 1"});
    CHECK_FALSE(YeltSdk::IsSdkInitialized());
    REQUIRE(Debugger::Press("YELT Debugger/Enable Debug Mode"));
    REQUIRE(Debugger::Press("YELT Debugger/Copy SDK Info"));
    CHECK_FALSE(Device::Clipboard().empty());
    std::string delay;
    CHECK(Debugger::TextOf("ContextSDK Debugger/Delay", delay));
    CHECK(delay == "150 ms");

    sdk.Restart();
    sdk.Settle();
    // The list above has no such call, so it came after debug mode was switched on.
    CHECK(sdk.Calls("setSdkParameter diagnostic_sampling_percentage 100") == 1);
    YeltSdk::Initialize();
    // The second call must not reach the plug-in, as the count of 1 below shows.
    YeltSdk::Initialize();
    CHECK(sdk.Calls("initialize") == 1);
    CHECK(sdk.Calls("setSdkParameter enable_self_attribution_tracking true") == 2);
    sdk.Settle();
}

TEST_CASE("without its plug-in the ad network says no to everything") {
    NetworkTest sdk([] { DravikServices::Remove<IYeltPlugin>(); });
    YeltSdk::Initialize();
    YeltSdk::ShowRewardedAd();
    // The inner parentheses are needed, since doctest can't take apart an expression with ||.
    CHECK_FALSE((YeltSdk::IsSdkInitialized() || YeltSdk::IsInterstitialReady() || YeltSdk::LogSdkStateSnapshot()));
}

TEST_CASE("without a mediation the ad network alone loads, shows and pays") {
    NetworkTest sdk(&WithoutMediation);
    CHECK(Dravik::InitResult()->adsInitializedSuccessfully);
    std::string answers;
    for (bool rewards : {true, false}) {
        REQUIRE(Dravik::IsRewardedVideoAvailable());
        sdk.Plugin().rewardsUser = rewards;
        // The second press comes while the first ad is still up and is refused, before the first
        // is answered. So the rewarded round gives "-+" and the other "--".
        for (int press = 0; press < 2; press++)
            Dravik::ShowRewardedVideo([&](bool isEarned) { answers += isEarned ? '+' : '-'; }, "coins");
        sdk.Settle();
    }
    CHECK(answers == "-+--");
    // Four presses, but the two refused ones never reach the plug-in, so only two ads are counted
    // and paid.
    CHECK(sdk.Calls("showRewardedAd") == 2);
    CHECK(sdk.Sent()["rev_gen"]["rv"].AsDouble() == 2 * StandInAdPlugin::revenue);
    CHECK(sdk.Sent()["rv_count_since_install"] == 2);

    // An ad whose end is never reported keeps the next from being available, until the report of a
    // blocked ad releases it.
    sdk.Plugin().reportsEnd = false;
    Dravik::ShowRewardedVideo([](bool) {}, "coins");
    sdk.Settle();
    CHECK_FALSE(Dravik::IsRewardedVideoAvailable());
    AdQuality::ReportBlocked({.adFormat = "Rewarded"});
    CHECK(Dravik::IsRewardedVideoAvailable());  // the next one
}

TEST_CASE("the plug-in's events come in the next frame, in order; only impressions come on its own thread") {
    NetworkTest sdk;
    YeltSdk::Initialize();
    sdk.Settle();
    std::string heard;
    // The "!" marks what was heard off the main thread.
    const auto hear = [&](const std::string& what) { heard += what + (MainThread::IsCurrent() ? " " : "! "); };
    auto& events = YeltSdkCallbacks::Rewarded;
    events.OnAdImpression.Subscribe("paid", [&](const YeltAdInfo& ad) { hear(NumberText(ad.revenue)); });
    events.OnAdLoadFailed.Subscribe("failed", [&](const YeltErrorInfo& error) {
        hear(std::to_string(error.code));
        // Thrown on purpose: the events after this one must still arrive.
        throw InvalidOperationException("a subscriber's own fault");
    });
    events.OnAdHidden.Subscribe("hidden", [&](bool rewards, const YeltAdInfo&) { hear(rewards ? "reward" : "none"); });
    // Joined at once, so all three reports are in before the checks, and in a known order.
    std::jthread([plugin = &sdk.Plugin()] {
        plugin->Report(R"({"name":"OnRewardedAdLoadFailedEvent","errorCode":"many"})");
        plugin->Report(R"({"name":"OnRewardedAdClickedEvent"})");
        plugin->Report(R"({"name":"OnRewardedAdImpressionEvent","revenue":"0.25"})");
    }).join();
    sdk.Plugin().Report(R"({"name":"OnRewardedAdHiddenEvent"})");
    // Changes made between report and frame don't count: "hidden" is still heard though it has
    // left, and "too late" misses the click reported before it came.
    events.OnAdHidden.Unsubscribe("hidden");
    events.OnAdClicked.Subscribe("too late", [&](const YeltAdInfo&) { hear("click"); });
    CHECK(heard == "0.25! ");
    sdk.run->Frame(0.02f);
    // The error code "many" is no number and is heard as -1. The hidden event says nothing of a
    // reward and is heard as rewarded.
    CHECK(heard == "0.25! -1 reward ");

    const auto lines = Lines::Install();
    // Together with "too late" these make six subscribers, one above the limit. Equal names don't
    // replace each other, or the limit would not be reached.
    for (int i = 0; i < 5; i++) events.OnAdClicked.Subscribe("Sixth", [](const YeltAdInfo&) {});
    for (auto [event, line] : {std::pair("null", "Failed to forward event"), {"{}", "Event name is missing"},
             {"{", "Publisher callback execution failed: "}, {R"({"name":"Boo"})", "Unknown YELT Ads event fired: Boo"},
             {R"({"name":"OnRewardedAdClickedEvent"})", "Event Sixth has too many subscribers (>5)"}}) {
        sdk.Plugin().Report(event);
        CHECK(lines->last.starts_with(line));
    }
    YeltLogger::SetCurrentLogLevel(YeltLogLevel::Warning);
    YeltLogger::LogDebug("dropped");
    CHECK(lines->last != "dropped");
}

TEST_CASE("the plug-in's values are read however they are written") {
    const auto map = [](JsonValue value) { return JsonValue::Object({{"v", value}}); };
    // Spaces, thousands separators, a trailing minus, a currency sign, parentheses for negatives
    // and exponents are all understood. A real fraction, a double sign or a number too large for
    // an int gives the default, 9.
    for (auto [text, number] : {std::pair(" 1,250 ", 1250), {"3-", -3}, {"(¤7)", -7}, {"+2e2", 200}, {"4.0", 4},
             {"4.5", 9}, {"--1", 9}, {"", 9}, {"3e10", 9}})
        CHECK(YeltSdkUtils::GetIntFromDictionary(map(text), "v", 9) == number);
    CHECK_FALSE(YeltSdkUtils::GetBoolFromDictionary(map("FALSE"), "v", true));
    // The number 0 isn't taken for false, so the default comes back.
    CHECK(YeltSdkUtils::GetBoolFromDictionary(map(0), "v", true));
    CHECK(
        ContextSDK::YeltContextSdkUtils::ConvertToTypedValues({{"a", "TRUE"}, {"b", "42"}, {"c", "1.5"}, {"d", "abc"}})
            .ToText() == R"({"a":true,"b":42,"c":1.5,"d":"abc"})");
}

TEST_CASE("without consent the ad network hears three versions, and nothing is stored") {
    NetworkTest sdk([] {
        // Consent must be asked for but no answer is given, so the SDK has to act as if there were
        // none.
        StandIns::Privacy().region.mustAsk = true;
        StandIns::Privacy().answer = {};
    });
    Dravik::ShowRewardedVideo([](bool) {}, "coins");
    sdk.Pass(2);
    CHECK(sdk.SentNext().ToText() == R"({"plugin_version":"3.0.0","engine_version":"1.0","dravik_version":"7.4.0"})");
    CHECK(sdk.Calls("setSdkParameter tcf_mode 2") == 1);
    // These keys are written by the signal collectors when they run, so their absence shows that
    // nothing was recorded.
    for (const char* key : {"first_ad_sessions_key", "prev_ad_session_key", "total_ads_revenue_key",
             "rv_click_count_key", "session_start_date_key"})
        CHECK_FALSE(Preferences::HasKey(key));
}

TEST_CASE("signals tell of games, campaign and each ad once, from its load to its close") {
    NetworkTest sdk([] { StandIns::Ads().hasAds = false; });
    CHECK(sdk.Sent()["fs_load_index"] == 1);
    Dravik::OnGameStarted({});
    // One frame of seven seconds serves two checks below: the play time of 7 and the single
    // terrible frame.
    sdk.run->Frame(7);
    Dravik::OnGameFinished({.status = true});
    SdkReports::Instance().onAttributionChanged({.network = "radio"});
    Blackboard::Set("adid", "the attribution's id");
    Signals::OnAdLoadedEvent(rv, {"a", "net", 0.25, "film"});
    CHECK(ContextSDK::YeltContextSDK::LatestPlacement() == "rv");
    Signals::OnAdShowEvent(rv, "a");
    Signals::OnAdRevenuePaidEvent(rv, "a", 0.5);
    Signals::OnAdClickedEvent(rv, "a");
    AdQuality::ReportIncident(
        {.adFormat = "Rewarded", .reportReasons = {"USER_DEFINED_APP"}, .userDefinedApplication = "com.other"});
    // Closed twice on purpose: the second close must merge into the same record and not add
    // another.
    for (int i = 0; i < 2; i++) Signals::OnAdHiddenEvent(rv, {{.id = "a"}, 30, true});
    CHECK(ContextSDK::YeltContextSDK::LatestPlacement() == "");

    const JsonValue sent = sdk.SentNext();
    JsonValue ad = sent["last_x_session_desc"][0];
    // The date depends on when the test runs, so it is taken out before the texts are compared.
    ad.Remove("date");
    // The cpm stays at the 0.25 of the load although 0.5 was paid, because a merge fills only what
    // is still null.
    CHECK(ad.ToText() ==
          R"({"placement":"rv","crea_id":"film","ad_network":"net","cpm":0.25,"duration":30,"is_shown":1,)"
          R"("is_clicked":1,"is_skipped":0,"promoted_app_id":"com.other"})");
    CHECK(sent["last_x_session_desc"].Count() == 1);
    CHECK(sent["rev_gen"]["rv"].AsDouble() == 1);
    CHECK(sent["game_count"] == 1);
    CHECK(sent["game_count_success"] == 1);
    CHECK(sent["play_time"] == 7);
    CHECK(sent["perf_metrics"]["terrible_frames"] == 1);
    CHECK(sent["contextsdk_signals"].ToText() == "{}");
    CHECK(sent["mmp_id"] == "the attribution's id");
    CHECK_FALSE(sent.Find("appstore_id"));

    // A new run must read back what the last one stored: its ads and its start now appear as the
    // previous ones.
    sdk.Restart();
    sdk.Settle();
    CHECK(sdk.Sent()["attribution"].ToText() == R"({"network":"radio"})");
    CHECK(sdk.Sent()["prev_x_session_desc"] == sent["last_x_session_desc"]);
    CHECK(sdk.Sent()["prev_session_start_date"] == sent["session_start_date"]);
    CHECK(
        (sdk.Sent()["rev_gen_since_install"]["rv"].AsDouble() == 1 && sdk.Sent()["rv_click_count_since_install"] == 1));
}

TEST_CASE("signals keep the first twenty ads and the last twenty, whatever was stored") {
    NetworkTest sdk([] {
        StandIns::Ads().hasAds = false;
        // Broken JSON, which must be read as an empty list and not stop the start.
        Preferences::SetText("first_ad_sessions_key", "[{");
    });
    for (int i = 1; i <= 21; i++)
        Signals::OnAdLoadedEvent(fs, {.id = std::to_string(i), .creativeId = std::to_string(i)});
    const JsonValue sent = sdk.Sent();
    // Of 21 ads the first list keeps 1 to 20 and refuses the last, while the other drops the
    // oldest and keeps 2 to 21.
    CHECK((sent["first_x_session_desc"].Count() == 20 && sent["first_x_session_desc"][19]["crea_id"] == "20"));
    CHECK((sent["last_x_session_desc"].Count() == 20 && sent["last_x_session_desc"][0]["crea_id"] == "2"));
    // The index is 1 before any load, and 21 loads bring it to 22.
    CHECK(sent["fs_load_index"] == 22);
}
