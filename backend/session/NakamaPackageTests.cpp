#include "backend/accounts/AccountService.h"
#include "backend/core/NakamaServer.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"
#include "backend/liveops/lava_quest/LavaQuestFeature.h"
#include "backend/liveops/streak_tournament/StreakTournamentFeature.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "backend/standin/StandInAccounts.h"
#include "backend/storage/CloudStorageSettings.h"
#include "backend/storage/IStorageService.h"
#include "engine/base/Content.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>
#include <filesystem>

using namespace Nakama;

namespace {
// Modules that note what is done to them.
struct Modules {
    // Shared by all cases and not emptied between them, so a case calls Done() once before the
    // part it wants to check.
    static inline std::vector<std::string> done;
    // Reading also empties the list, so each check sees just what was added since the last one.
    static std::string Done() { return Join(std::exchange(done, {}), " "); }

    template <ModuleName name> static void Start() { done.push_back(EnumName(name)); }
    // The wait makes overlap visible: a module whose stop begins before Gifts has ended gets its
    // entry in ahead of "(stopped)". After the wait, "(no server)" would show that the server lost
    // its clients while a module was still stopping. If no server is registered, nothing more is
    // noted.
    template <ModuleName name> static Task<void> Stop() {
        done.push_back("-" + EnumName(name));
        co_await Seconds(1);
        if (!DravikServices::IsRegistered<INakamaServer>()) co_return;
        if (DravikServices::Get<INakamaServer>()->GetClients().empty()) done.push_back("(no server)");
        if (name == ModuleName::Gifts) done.push_back("(stopped)");
    }
    template <ModuleName name> static NakamaModule Sound() { return {name, &Start<name>, &Stop<name>}; }
};

// A second implementation, to be registered over the package's own.
struct OtherRecovery final : ISessionRecovery {
    Task<SessionPtr> EnsureFreshSessionAsync(CancellationToken) override { co_return nullptr; }
};

// While it lives, the working folder has a "content" of its own: the game's settings files, less one.
class SettingsWithout {
public:
    explicit SettingsWithout(const std::string& name) {
        const std::string settings = folder.path + "/content/settings";
        std::filesystem::create_directories(settings);
        std::filesystem::copy(Content::FullPath("settings"), settings);
        // remove() returns false for a file that isn't there, so a misspelt name fails here
        // instead of leaving the settings complete.
        REQUIRE(std::filesystem::remove(settings + "/" + name + ".json"));
        // Comes last: if a step above throws, the destructor doesn't run, and the working folder
        // must not have changed by then.
        std::filesystem::current_path(folder.path);
    }
    // Goes back before the members are destroyed, so the process no longer stands in the folder
    // when that goes.
    ~SettingsWithout() { std::filesystem::current_path(usual); }

private:
    TestFolder folder;
    // Initialized before the constructor's body runs, so it holds the folder from before the
    // change.
    std::filesystem::path usual = std::filesystem::current_path();
};
}

// The instance the registry holds, whether it runs or not: after a shutdown the same one is found
// and started again.
static std::shared_ptr<NakamaPackage> RunningPackage() {
    return DravikServices::Get<IPackageRegistry>()->TryGetPackage<NakamaPackage>();
}

static void ShutDown(NakamaPackage& package) {
    package.Shutdown();
    // The completion is static, so it is waited for without naming the instance.
    ResultOf(NakamaPackage::ShutdownCompletion());
}

// A sample, not the full list. ISessionRecovery isn't in it, so a replacement that rightly stays
// registered doesn't count.
static bool IsAnythingRegistered() {
    return DravikServices::IsRegistered<INakamaApiService>() || DravikServices::IsRegistered<INakamaServer>() ||
           DravikServices::IsRegistered<IAccountService>() || DravikServices::IsRegistered<NakamaTrackerRegistry>();
}

TEST_CASE("sign in, log out, sign in, shut down and start again, with no secret in the log") {
    // With trace logs on, the search for secrets at the end covers those lines too.
    SessionTest game([](NakamaSettingsAsset& settings) { settings.enableTraceLogs = true; });
    const auto migration = NakamaPackage::LegacyMigrationDebugService();
    std::vector<std::string> secrets = {StandInBackend::serverKey, migration->CurrentDeviceId(), "an-old-device"};
    // Called after each step that can change the tokens, since the store only holds the latest
    // pair.
    const auto noteTokens = [&] {
        secrets.push_back(game.Stored(NakamaAuthenticationHandler::TokenKey));
        secrets.push_back(game.Stored(NakamaAuthenticationHandler::RefreshTokenKey));
    };
    CHECK(game.SignIn() == "user-1");
    noteTokens();
    // With its tokens revoked, the next call can only succeed on a renewed session, whose tokens
    // must stay out of the log as well.
    game.backend.RevokeTokens(StandInBackend::TokenUse::Any);
    CHECK(ResultOf(migration->GetLinkedDeviceIdsAsync()) == std::vector{migration->CurrentDeviceId()});
    noteTokens();
    // After this logout the same game signs in as a new user, whereas the shutdown and restart
    // below keep user-2.
    ResultOf(game.api->LogoutAsync({}, false, true));
    CHECK(game.SignIn() == "user-2");
    noteTokens();
    secrets.push_back(migration->CurrentDeviceId());

    ShutDown(*RunningPackage());
    CHECK_FALSE(IsAnythingRegistered());
    CHECK(game.listener->scope.IsCancelled());
    RunningPackage()->Initialize();
    CHECK(ResultOf(NakamaPackage::ApiService()->InitializeAsync())->userId == "user-2");

    // Fetched again, as the one from before belongs to the services that were taken apart.
    const auto again = NakamaPackage::LegacyMigrationDebugService();
    CHECK(ResultOf(again->EnsureAccountForDeviceIdAsync("an-old-device")) == "user-3");
    CHECK(again->SetLegacyDeviceId("an-old-device"));
    CHECK(again->SeededLegacyDeviceId() == "an-old-device");
    // Making user-3 for the old device id must not change who is signed in.
    CHECK(NakamaPackage::ApiService()->UserId() == "user-2");
    // Shows that the log is really being captured; otherwise the absence of secrets below would
    // prove nothing.
    CHECK(game.Logged("resolves to user 'user-3'"));
    for (const std::string& secret : secrets) CHECK_FALSE(game.Logged(secret));
}

TEST_CASE("a returning player keeps the account of his old device id") {
    SessionTest game;
    game.SignIn();
    const auto before = NakamaPackage::LegacyMigrationDebugService();
    // Creates the account the old device id leads to, so that there is something to migrate to
    // after the switch.
    const std::string oldUser = ResultOf(before->EnsureAccountForDeviceIdAsync("an-old-device"));
    game.SwitchTo(1);
    const auto migration = NakamaPackage::LegacyMigrationDebugService();
    REQUIRE(migration->SetLegacyDeviceId("an-old-device"));
    REQUIRE(migration->SetLegacyMigrationComplete(false));
    // Static because the handler is a plain function pointer and can't capture. It would keep its
    // value between runs, hence the separate reset.
    static int attempts;
    attempts = 0;
    game.api->onLegacyMigrationAttempted.Add(+[](const LegacyMigrationDiagnostics&) { attempts++; });

    CHECK(game.Initialize().userId == oldUser);
    CHECK(game.listener->Heard() == "finished, hook " + oldUser + " new, completed " + oldUser + ", Success");
    CHECK(attempts == 1);
    CHECK(migration->LastAttempt()->result == LegacyMigrationResult::Migrated);
    // Exactly one: the current device id was linked to the old account, and not twice.
    CHECK(std::ranges::count(ResultOf(migration->GetLinkedDeviceIdsAsync()), migration->CurrentDeviceId()) == 1);
}

TEST_CASE("modules start in their order and stop in theirs, storage and server last, whoever fails") {
    using enum ModuleName;
    SessionTest game;
    CHECK_THROWS_WITH(
        RunningPackage()->Initialize(), "This NakamaPackage instance is already initializing or initialized.");
    // Listed out of order on purpose, so that the package has to sort them. The last two fail to
    // stop in different ways: BattlePass throws before there is a task, LavaQuest returns a task
    // that has failed.
    const auto package = std::make_shared<NakamaPackage>(&NakamaSettings::Load,
        std::vector<NakamaModule>{Modules::Sound<Gifts>(), Modules::Sound<FeatureInstance>(), Modules::Sound<Storage>(),
            {BattlePass, &Modules::Start<BattlePass>, []() -> Task<void> { throw Exception("at once"); }},
            {LavaQuest, &Modules::Start<LavaQuest>, [] { return Task<void>::FromException(Exception("later")); }}});
    // Refused because another instance runs. Shutting down this one, which never started, must
    // then leave the running one's services alone.
    CHECK_THROWS_WITH(package->Initialize(), "A NakamaPackage instance is already initializing or initialized.");
    package->Shutdown();
    CHECK(IsAnythingRegistered());
    ShutDown(*RunningPackage());

    Modules::Done();
    package->Initialize();
    CHECK(Modules::Done() == "Storage FeatureInstance BattlePass LavaQuest Gifts");
    const auto replacement = std::make_shared<OtherRecovery>();
    // Takes the place of the package's own service. The teardown must see that and leave it
    // registered.
    DravikServices::Add<ISessionRecovery>(replacement);
    // Weak, so that the test itself doesn't keep the server alive.
    const std::weak_ptr<INakamaServer> server = DravikServices::Get<INakamaServer>();
    ResultOf(NakamaPackage::ApiService()->InitializeAsync());

    package->Shutdown();
    // Gifts alone takes a second to stop, so the teardown is surely still under way here.
    CHECK_THROWS_WITH(package->Initialize(), doctest::Contains("Nakama shutdown is still running."));
    // A second Shutdown during the first does no harm; both end with the same completion.
    ShutDown(*package);
    // FeatureInstance begins while Gifts is still stopping, but Storage waits until Gifts has
    // ended. "(stopped)" also shows that the server was still registered then, and the two
    // failures held nobody up.
    CHECK(Modules::Done() == "-Gifts -FeatureInstance (stopped) -Storage");
    CHECK(game.Logged("BattlePassModule shutdown threw synchronously."));
    CHECK(game.Logged("later"));
    CHECK_FALSE(IsAnythingRegistered());
    CHECK(DravikServices::Get<ISessionRecovery>() == replacement);
    CHECK(RunUntil([&] { return server.expired(); }, 1));  // nothing holds itself alive
}

TEST_CASE("a start that fails leaves nothing registered, and who took the facade meanwhile gets a failure") {
    using enum ModuleName;
    SessionTest game;
    ShutDown(*RunningPackage());
    Modules::Done();
    SUBCASE("no settings") {
        const auto package =
            std::make_shared<NakamaPackage>([] { return nullptr; }, std::vector{Modules::Sound<Storage>()});
        CHECK_THROWS_WITH(package->Initialize(), doctest::Contains("Mavrin > Nakama"));
        ResultOf(NakamaPackage::ShutdownCompletion());
        // There is no "Storage" before it: a module is stopped even when its start was never
        // reached, so a stop function has to cope with that.
        CHECK(Modules::Done() == "-Storage");
    }
    SUBCASE("the last module") {
        const auto package = std::make_shared<NakamaPackage>(&NakamaSettings::Load,
            std::vector<NakamaModule>{{Gifts, [] { throw Exception("no settings"); }, &Modules::Stop<Gifts>}});
        CHECK_THROWS_WITH(package->Initialize(), "no settings");
        // The teardown is still waiting for Gifts, so the facade can be fetched. Its start ends
        // with an unsuccessful result, not an exception.
        CHECK_FALSE(ResultOf(NakamaPackage::ApiService()->InitializeAsync())->IsSuccess());
        ResultOf(NakamaPackage::ShutdownCompletion());
        CHECK(game.backend.Calls().empty());
    }
    CHECK_FALSE(IsAnythingRegistered());
}

TEST_CASE("without the settings file of one module the whole account doesn't start") {
    // The settings stay cached once loaded, so each file comes with the function that makes the
    // next start read it again.
    const std::pair<std::string, void (*)()> files[] = {{"CloudStorageSettings", &CloudStorageSettings::ClearCache},
        {"DailyRewardsSettings", &DailyRewards::DailyRewardsSettingsAsset::ClearCache},
        {"BattlePassSettings", &BattlePass::BattlePassSettingsAsset::ClearCache},
        {"LavaQuestSettings", &LavaQuest::LavaQuestSettingsAsset::ClearCache},
        {"StreakTournamentSettings", &StreakTournament::StreakTournamentSettingsAsset::ClearCache}};
    SessionTest game;
    for (const auto& [name, forget] : files) {
        CAPTURE(name);
        ShutDown(*RunningPackage());
        forget();
        {
            // Lives only for this block: the full settings must be back before the start at the
            // end of the round.
            const SettingsWithout missing(name);
            const std::string message = name + " settings not found in this build";
            CHECK_THROWS_WITH(RunningPackage()->Initialize(), doctest::Contains(message.c_str()));
        }
        // The failed start has begun a teardown, and Initialize is refused until that is over.
        ResultOf(NakamaPackage::ShutdownCompletion());
        CHECK_FALSE(IsAnythingRegistered());
        CHECK_FALSE(DravikServices::IsRegistered<IStorageService>());
        RunningPackage()->Initialize();
    }
    // Five shutdowns, failed starts and restarts, and not one of them went to the network.
    CHECK(game.backend.Calls().empty());
    CHECK(ResultOf(NakamaPackage::ApiService()->InitializeAsync())->IsSuccess());
}

TEST_CASE("a shutdown ends a start wherever that waits, and nothing signs in after it") {
    // Four points at which a start can hang: offline, two held answers, and the pause before a
    // retry.
    for (const std::string place : {"the network", "Echo", "AuthenticateDevice", "the back-off"}) {
        CAPTURE(place);
        SessionTest game;
        if (place == "the network") StandIns::SetOnline(false);
        else if (place == "the back-off") game.backend.Refuse("AuthenticateDevice", StatusCode::Unavailable);
        else game.backend.HoldAnswer(place);
        const auto start = game.api->InitializeAsync();
        // Makes sure the start is really waiting when the shutdown comes.
        CHECK_FALSE(Ends(start, 0.5));
        ShutDown(*RunningPackage());
        // Counted before the held answer and the network come back, so that a call made by a start
        // which carried on would show.
        const size_t calls = game.backend.Calls().size();
        game.backend.Release();
        StandIns::SetOnline(true);
        CHECK(ResultOf(start)->result == NakamaInitResult::Cancelled);
        // Time for a late retry to come through.
        game.Pass(3);
        CHECK_FALSE(game.api->IsUserAuthenticated());
        CHECK(game.backend.Calls().size() == calls);
    }
}

TEST_CASE("the facade asks the server only when it is ready") {
    SessionTest game;
    CHECK_FALSE(ResultOf(game.api->IsServerReachableAsync()));
    // No ResultOf here: these two must throw without any waiting.
    CHECK_THROWS_WITH(game.api->GetServerVersionAsync().Forget(), "INakamaApiClient is not initialized.");
    CHECK_THROWS_WITH(
        game.api->UpdateCheckAsync(MobilePlatform::Ios, "1").Forget(), "IUpdateCheckClient is not initialized.");
    // Here the call itself returns normally and the failure sits in the task, so it only appears
    // at Result().
    const auto unlinked = game.api->ForceUnlinkDeviceAsync();
    CHECK_THROWS_WITH(unlinked.Result(), "IAccountClient is not initialized.");

    game.SignIn();
    CHECK(ResultOf(game.api->IsServerReachableAsync()));
    CHECK(ResultOf(game.api->GetServerTimeAsync()).epochSeconds == DateTime::UtcNow().UnixSeconds());
    CHECK(ResultOf(game.api->MigrateGoogleProviderAsync()).status == GoogleMigrationStatus::NotNeeded);
    CHECK_THROWS_WITH(ResultOf(game.api->AuthenticateWithPlatformAsync(NakamaLoginType::Apple, "token")),
        "Authenticator for Apple is not available.");
    ResultOf(game.api->RequestEmailAuthenticationCodeAsync("player@example.com"));
    // The code leads to another account, which is returned without replacing the signed-in player,
    // still user-1.
    CHECK(ResultOf(game.api->AuthenticateWithEmailCodeAsync("player@example.com", "123456"))->userId == "user-2");
    CHECK(game.api->UserId() == "user-1");

    StandIns::SetOnline(false);
    const int probes = game.Count("Echo");
    CHECK_FALSE(ResultOf(game.api->IsServerReachableAsync()));
    // Offline, the answer is no without a further Echo.
    CHECK(game.Count("Echo") == probes);
}

TEST_CASE(
    "where a build has a Google provider, each sign-in looks after the player's Google link until it is settled") {
    constexpr auto google = NakamaLoginType::GoogleSignIn;
    SessionTest game([](NakamaSettingsAsset&) { NakamaGoogleProviderConfig::PretendProvider(google); });
    game.backend.Refuse("AccountService/GetAccount", StatusCode::Cancelled);  // as good as a failure: tried again
    const std::string userId = game.SignIn();
    // Lets the refused lookup finish before the link exists, so that only a later sign-in can find
    // it.
    game.Pass(1);
    game.backend.Service<StandInAccounts>().Link(userId, {"google", "elsewhere"});
    const auto isKnown = [&] { return game.api->GetCachedLinkedProviders().IsLinked(google); };
    CHECK(!isKnown());
    for (int signIn = 0; signIn < 3; signIn++) {
        ResultOf(game.api->StartAuthentificationForDevice());
        game.Pass(1);
        CHECK(isKnown());
    }
    // One is the refused lookup, the other the one that found the link in the loop's first round.
    // Rounds two and three don't ask again.
    CHECK(game.Count("AccountService/GetAccount") == 2);
    ResultOf(game.api->LogoutAsync());
    CHECK(!isKnown());
}
