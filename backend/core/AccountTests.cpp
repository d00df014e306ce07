// The smaller pieces of the online account.
#include "backend/core/ConnectivityAwaiter.h"
#include "backend/core/NakamaApi.h"
#include "backend/core/NakamaLogger.h"
#include "backend/core/ObParams.h"
#include "backend/core/TrackerRegistry.h"
#include "backend/session/NakamaAuthenticatorProvider.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "engine/base/LogWatch.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include "sdk/SdkTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

TEST_CASE("the server in use is the custom one when it is complete, else that of the environment") {
    NakamaSettingsAsset settings;
    settings.devServer = {"dev", "k"};
    settings.prodServer = {"prod", "k"};
    settings.customEnvironments = {{"mine", "local", "k"}, {"mine", "second", "k"}, {"half", "local", ""}};
    struct {
        NakamaEnvironment environment;
        const char *custom, *host;
    } const cases[] = {{NakamaEnvironment::Development, "", "dev"}, {NakamaEnvironment::Production, "", "prod"},
        {NakamaEnvironment::Production, "mine", "local"}, {NakamaEnvironment::Production, "half", "prod"},
        {NakamaEnvironment::Development, "Mine", "dev"}};
    for (const auto& [environment, custom, host] : cases) {
        settings.environment = environment;
        settings.activeCustomEnvironmentName = custom;
        CHECK(settings.EnvironmentDefinition().host == host);
    }
    CHECK(NakamaSettings::ResolveInitTimeoutMs(0) == 60000);
    CHECK(NakamaSettings::ResolveInitTimeoutMs(1) == 1);
    LogWatch problems;
    CHECK_THROWS_AS(
        SettingsLoadGuard::ThrowIfNull(std::shared_ptr<NakamaSettingsAsset>(), "Mavrin > Nakama", "NakamaSettings"),
        InvalidOperationException);
    CHECK(problems.lines.starts_with("NakamaLogger.Build: NakamaSettings settings not found in this build"));
    CHECK(problems.lines.ends_with(" Configure via Project Settings > Mavrin > Nakama before building.\n"));
}

TEST_CASE("a tester's choice of server holds after a restart, until it is taken back") {
    SdkTest game;
    const auto environment = [] { return NakamaSettings::Load()->environment; };
    CHECK(environment() == NakamaEnvironment::Production);
    NakamaDebuggerEnvironmentSession::Commit(NakamaEnvironment::Development);
    game.KillAndRestart();
    CHECK(environment() == NakamaEnvironment::Development);
    NakamaDebuggerEnvironmentSession::CommitCustom("gone");     // no longer among the settings
    game.KillAndRestart();
    CHECK(environment() == NakamaEnvironment::Production);
    CHECK_FALSE(Preferences::HasKey("io.mavrin.nakama.debugger.customEnvironment.com.mavrin.zubrik"));
}

TEST_CASE("a secret is logged by its length and fingerprint alone") {
    CHECK(SecretLogFormat::Describe("abc") == "len=3 sha8=ba7816bf");
    CHECK(SecretLogFormat::Describe("😀").starts_with("len=2 "));
    CHECK(SecretLogFormat::Describe("") == "<empty>");
    CHECK(SecretLogFormat::Describe(std::nullopt) == "<null>");
}

TEST_CASE("facts about the player fill their fields, unknown ones go along") {
    LogWatch problems;
    const std::map<std::string, std::string> known{{"app_open_count", " 3 "}, {"dvk_version", "7"},
        {"sessions_count", "3"}, {"games_count", "12a"}, {"device_model", "m"}, {"device_manufacturer", "d"},
        {"days_since_install", "1"}, {"last_active_since", "0"}, {"activity_days", "2"}, {"adjust_ad_Id", "adj"},
        {"adjust_ad_id", "other"}, {"mood", "good"}};
    const auto build = [](std::map<std::string, std::string> facts) {
        ObParamsFactory::SetSource([facts] { return Task<ObParamsFactory::Params>::FromResult(facts); });
        return ObParamsFactory::GetDVKParamsAsync("server-user").Result();
    };
    const ObParams params = build(known);
    CHECK(params.userId == "server-user");
    CHECK(params.appOpenCount == 3);
    CHECK(params.gamesCount == 0);
    CHECK(params.adjustAdId == "adj");
    CHECK(params.customParams ==
          std::map<std::string, std::string>{{"adjust_ad_id", "other"}, {"games_count", "12a"}, {"mood", "good"}});
    CHECK(
        problems.lines ==
        "ObParamsFactory.ObParamsFactory: [ObParamsFactory] Missing value for key games_count or not an int\nObParamsFactory.ObParamsFactory: [ObParamsFactory] Missing value for key user_id\n");
    CHECK(build({{"user_id", "sdk-user"}}).userId == "sdk-user");
    ObParamsFactory::SetSource(nullptr);
}

TEST_CASE("a wait for the network ends with it, with its time, or with the caller's patience") {
    SdkTest game;
    const auto network = DravikServices::Get<IConnectivityService>();
    const auto wait = [&](CancellationToken token = {}) {
        return ConnectivityAwaiter::WaitForConnectedAsync(network, 1000, token);
    };
    CHECK(wait().IsSucceeded());
    StandIns::SetOnline(false);
    CancellationSource patience;
    auto first = wait(), second = wait(), third = wait(patience.Token());
    game.Pass(0.2);
    patience.Cancel();
    game.Pass(0.1);
    CHECK(third.IsCancelled());
    CHECK_FALSE(first.IsCompleted());
    StandIns::SetOnline(true);
    game.Pass(0.1);
    CHECK(first.IsSucceeded());
    StandIns::SetOnline(false);
    auto last = wait();
    game.Pass(0.9);
    CHECK_FALSE(last.IsCompleted());
    game.Pass(0.2);
    CHECK(last.IsSucceeded());                  // the time is over: no error
    CHECK(network->onConnectivityChanged.HandlerCount() == 2);  // those of the SDK itself
    StandIns::SetOnline(true);
    CHECK(wait(patience.Token()).IsCancelled());
}

namespace {
struct Watcher final : INakamaEventTracker {
    explicit Watcher(std::string& diary, bool isBroken = false) : diary(diary), isBroken(isBroken) {}
    void TrackAuthStarted(NakamaLoginType, bool) override { Note("started"); }
    void TrackAuthSuccess(NakamaLoginType, int, const std::string&, bool) override {}
    void TrackNakamaUserIdReceived(const std::string&, NakamaLoginType, bool) override {}
    void TrackAuthFailed(NakamaLoginType, const std::string& errorCode, const std::string&, int) override {
        Note(errorCode);
    }
    void TrackAccountLinkSuccess(NakamaLoginType) override {}
    void TrackAccountLinkFailed(NakamaLoginType) override {}
    void Note(const std::string& what) {
        if (isBroken) throw IOException("no disk");
        diary += what + " ";
    }
    std::string& diary;
    bool isBroken;
};
class WatcherRegistry final : public TrackerRegistryBase<Watcher> {
public:
    void NotifyWon() const {
        Dispatch([](Watcher& watcher) { watcher.Note("won"); }, "OnWon");
    }

private:
    void LogWarning(const std::string& message) const override { NakamaLogger::Server().Warn(message); }
};
}

TEST_CASE("a tracker that fails is logged, and the others still hear of the event") {
    LogWatch problems;
    std::string diary;
    NakamaTrackerRegistry signIn;
    signIn.Register(std::make_shared<Watcher>(diary, true));
    const auto good = std::make_shared<Watcher>(diary);
    signIn.Register(good);
    signIn.Register(good);                      // twice registered, twice told
    signIn.NotifyAuthFailed(NakamaLoginType::Device, "Timeout", "", 1);
    CHECK(diary == "Timeout Timeout ");
    CHECK(problems.Take() == "NakamaLogger.Auth: NakamaEventTracker failed on TrackAuthFailed: IOException: no disk\n");

    diary.clear();
    WatcherRegistry events;
    events.Register(std::make_shared<Watcher>(diary, true));
    events.Register(good);
    events.Register(good);
    CHECK(Contains(problems.Take(),
        "WatcherRegistry: tracker '(anonymous namespace)::Watcher' already registered; ignoring duplicate."));
    events.NotifyWon();
    CHECK(diary == "won ");
    CHECK(Contains(problems.lines, "Watcher failed on OnWon: IOException: no disk"));
}

TEST_CASE("the game's list of own sign-in methods is found, and a broken one stops nothing") {
    using List = AutoGeneratedNakamaAuthenticators::List;
    LogWatch problems;
    CHECK(NakamaAuthenticatorProvider::LoadGeneratedAuthenticators().empty());
    CHECK(problems.Take() == "");
    const AutoGeneratedNakamaAuthenticators broken([]() -> List { throw IOException("no disk"); });
    CHECK(NakamaAuthenticatorProvider::LoadGeneratedAuthenticators().empty());
    CHECK(Contains(problems.Take(), "falling back to empty list.: IOException: no disk"));
}

TEST_CASE("records of the account say what callers rely on") {
    CHECK(NakamaInitEventArgs(NakamaInitResult::ConnectionFailed, {}, "", "   ").errorMessage ==
          "Failed to connect to the Nakama server.");
    CHECK(NakamaInitEventArgs(NakamaInitResult::Cancelled, {}).errorMessage == "");
    const LinkedProvidersSnapshot linked(
        {NakamaLoginType::Apple, NakamaLoginType::Apple, NakamaLoginType::EmailCode}, {});
    CHECK(linked.Providers() == std::vector{NakamaLoginType::Apple, NakamaLoginType::EmailCode});
    CHECK_FALSE(linked.IsLinked(NakamaLoginType::Google));
    CHECK(FcmStatus{true, true, false, "secret"}.ToText() ==
          "IsReady=True HasToken=True IsTokenRegistered=False CanReceivePush=False");
    CHECK(Describe(AccountConflict().PreviewIncomingAsync().Error())
            .starts_with("InvalidOperationException: PreviewIncomingAsync is not available"));

    std::string problem;
    const Callback<void(const std::string&)> onInvalid = [&](const std::string& text) { problem = text; };
    CHECK(ImpressionSanitizer::SanitizePlacement("  ") == "main_menu");
    CHECK(ImpressionSanitizer::SanitizeImpressionTriggerType(" automatic ", onInvalid) == "automatic");
    CHECK(problem == "");
    CHECK(ImpressionSanitizer::SanitizeImpressionTriggerType(" Click ", onInvalid) == "click");
    CHECK(problem == "impressionTriggerType 'Click' is not a KEL enum value (automatic, click); coercing to 'click'.");
}
