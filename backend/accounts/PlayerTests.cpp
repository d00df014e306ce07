#include "backend/accounts/PlayerProfileService.h"
#include "backend/accounts/PresenceService.h"
#include "backend/accounts/UserService.h"
#include "backend/standin/StandInAccounts.h"
#include "playerprofile.pb.h"
#include "presence.pb.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
namespace wire = nakama::api;

namespace {
const char *const ownCall = "PlayerProfile/GetPlayerProfile",
                  *const othersCall = "PlayerProfile/GetPlayerProfilesWithFallback",
                  *const updateCall = "PlayerProfile/UpdatePlayerProfile", *const pingCall = "Presence/PresencePing";

struct ProfileTest : SessionTest {
    explicit ProfileTest(int ttlSeconds = 5)
        : SessionTest(
              [ttlSeconds](NakamaSettingsAsset& settings) { settings.playerProfileCacheTtlSeconds = ttlSeconds; }) {}
    std::string Add(const std::string& name) {
        StandInAccounts& accounts = backend.Service<StandInAccounts>();
        const std::string userId = accounts.FindOrCreate({"device", name});
        accounts.state.accounts[userId].displayName = name;
        return userId;
    }
    std::string OwnName() { return ResultOf(profiles->GetPlayerProfileAsync()).Value()->displayName; }
    std::shared_ptr<IPlayerProfileService> profiles = DravikServices::Get<IPlayerProfileService>();
};

struct PresenceTest : SessionTest {
    explicit PresenceTest(bool beats = true)
        : SessionTest([beats](NakamaSettingsAsset& settings) { settings.enableAutoPresence = beats; }) {}
    void Hint(int64_t seconds) {
        backend.On<wire::PresencePingReq, wire::PresencePingResp>(
            pingCall, [seconds](auto&, auto& answer, auto&) { answer.set_next_ping_in_secs(seconds); });
    }
    std::string Pings() {  // their statuses as digits, since the last question
        std::string digits;
        for (const auto calls = backend.Calls(pingCall); seen < calls.size(); seen++) {
            wire::PresencePingReq ping;
            ping.ParseFromString(calls[seen].request);
            digits += std::to_string(ping.status());
        }
        return digits;
    }
    std::string PingsWithin(double seconds) {
        Pass(seconds);
        return Pings();
    }
    static std::shared_ptr<PresenceService> Presence() {
        return std::static_pointer_cast<PresenceService>(DravikServices::Get<IPresenceService>());
    }
    size_t seen = 0;
};

// A server whose answers to updates come when the test says so.
struct SlowUpdates final : IPlayerProfileClient {
    SlowUpdates() { MarkReady(); }
    Task<std::optional<PlayerData>> GetPlayerProfileAsync(CancellationToken) override { throw Exception("Not asked."); }
    Task<PlayerProfiles> GetPlayerProfilesAsync(std::vector<std::string>, CancellationToken) override {
        return Task<PlayerProfiles>::FromResult(PlayerProfiles());
    }
    Task<PlayerProfiles> GetPlayerProfilesWithFallbackAsync(std::vector<std::string>, CancellationToken) override {
        return Task<PlayerProfiles>::FromResult(PlayerProfiles());
    }
    Task<void> DebugUpdateBadgeAsync(std::string, int, std::string, int, int, CancellationToken) override {
        return Task<void>::FromResult();
    }
    Task<UpdatePlayerProfileResponse> UpdatePlayerProfileAsync(PlayerProfileChange change, CancellationToken) override {
        updates.emplace_back(change, TaskSource<UpdatePlayerProfileResponse>());
        return updates.back().second.Task();
    }
    void Answer(size_t update) {
        PlayerData profile;
        profile.displayName = *updates[update].first.displayName;
        updates[update].second.TrySetResult(UpdatePlayerProfileResponse{profile});
    }
    std::vector<std::pair<PlayerProfileChange, TaskSource<UpdatePlayerProfileResponse>>> updates;
};

template <class T> auto CodeOf(const Task<T>& task) { return ResultOf(task).Error().Code(); }
}

TEST_CASE("those who ask for the own profile share one fetch, which ends only when all have given up") {
    ProfileTest game;
    CHECK(CodeOf(game.profiles->GetPlayerProfileAsync()) == PlayerProfileError::NotReady);
    CHECK(ResultOf(game.profiles->GetPlayerProfilesForUsersAsync({})).IsSuccess());
    const std::string userId = game.SignIn();
    game.Problems();
    game.backend.Hold(ownCall);
    const CancellationSource one, two;
    const auto first = game.profiles->GetPlayerProfileAsync(one.Token()),
               second = game.profiles->GetPlayerProfileAsync(two.Token());
    REQUIRE(game.WaitsAtServer());
    one.Cancel();
    SUBCASE("one") {
        game.backend.Release();
        CHECK(ResultOf(first).Value()->id == userId);
        CHECK(ResultOf(second).Value()->id == userId);
        game.OwnName();
        CHECK(game.Count(ownCall) == 1);
    }
    SUBCASE("both") {
        two.Cancel();
        const auto late = game.profiles->GetPlayerProfileAsync();
        CHECK(CodeOf(first) == PlayerProfileError::Cancelled);
        CHECK(CodeOf(second) == PlayerProfileError::Cancelled);
        game.backend.Release();
        CHECK(ResultOf(late).IsSuccess());
    }
    CHECK(game.Problems() == "");
}

TEST_CASE("an old answer never overwrites a newer profile, nor fills a cache that was cleared") {
    ProfileTest game;
    game.SignIn();
    game.backend.Refuse(ownCall, StatusCode::Unavailable);
    CHECK(CodeOf(game.profiles->GetPlayerProfileAsync()) == PlayerProfileError::RequestFailed);
    game.backend.HoldAnswer(ownCall);
    const auto overtaken = game.profiles->GetPlayerProfileAsync();
    REQUIRE(game.WaitsAtServer());
    ResultOf(game.profiles->UpdatePlayerProfileAsync({.displayName = "Ann"}));
    game.backend.Release();
    CHECK(ResultOf(overtaken).Value()->displayName == "Ann");
    CHECK(ResultOf(game.profiles->UpdatePlayerProfileAsync({.displayName = ""})).Value().result ==
          UpdatePlayerProfileResult::InvalidDisplayName);
    CHECK(game.OwnName() == "Ann");
    CHECK(game.Count(ownCall) == 2);

    game.backend.HoldAnswer(updateCall);
    const auto update = game.profiles->UpdatePlayerProfileAsync({.countryCode = "NL"});
    REQUIRE(game.WaitsAtServer());
    CHECK(game.backend.Calls(updateCall).back().request == "\x22\x04\x0a\x02NL");
    game.profiles->ClearCache();
    game.backend.Release();
    CHECK(ResultOf(update).IsSuccess());
    CHECK(game.OwnName() == "Ann");
    CHECK(game.Count(ownCall) == 3);
}

TEST_CASE("of two profile updates that overlap, the later one is kept") {
    ProfileTest game;
    game.SignIn();
    const auto client = std::make_shared<SlowUpdates>();
    const auto profiles = std::make_shared<PlayerProfileService>(client, NakamaSettings::Load());
    const auto first = profiles->UpdatePlayerProfileAsync({.displayName = "Ann"}),
               second = profiles->UpdatePlayerProfileAsync({.displayName = "Bea"});
    client->Answer(1);
    client->Answer(0);
    Ends(first);
    Ends(second);
    CHECK(ResultOf(profiles->GetPlayerProfileAsync()).Value()->displayName == "Bea");
}

TEST_CASE("profiles of others, and that somebody has none, are remembered for their time") {
    ProfileTest game;
    game.SignIn();
    const std::string ann = game.Add("Ann"), bob = game.Add("Bob");
    const auto one = game.profiles->GetPlayerProfilesForUsersAsync({bob, "nobody", ann}),
               same = game.profiles->GetPlayerProfilesForUsersAsync({ann, bob, "nobody"});
    CHECK(ResultOf(one).Value().size() == 2);
    CHECK(ResultOf(same).Value().at(bob).displayName == "Bob");
    CHECK(ResultOf(game.profiles->GetPlayerProfileForUserAsync(ann)).Value()->displayName == "Ann");
    const ProfileResult nobody = ResultOf(game.profiles->GetPlayerProfileForUserAsync("nobody"));
    CHECK((nobody.IsSuccess() && !nobody.Value()));
    CHECK(game.Count(othersCall) == 1);

    ResultOf(DravikServices::Get<IPlayerProfileDebugService>()->DebugUpdateBadgeAsync(ann, 1, "spring", 2, 3));
    game.profiles->EvictFromCache(ann);
    CHECK(ResultOf(game.profiles->GetPlayerProfilesForUsersAsync({ann, bob})).Value().at(ann).badge->tier == 2);
    CHECK(!Contains(game.backend.Calls(othersCall).back().request, bob));
    game.Pass(6);
    const auto again = game.profiles->GetPlayerProfileForUserAsync("nobody"),
               joined = game.profiles->GetPlayerProfileForUserAsync("nobody");
    Ends(again);
    CHECK(game.Count(othersCall) == 3);
}

TEST_CASE("without a lifetime nothing of others is kept; blank ids and a disposed service are refused") {
    ProfileTest game(0);
    game.SignIn();
    for (int i = 0; i < 2; i++) ResultOf(game.profiles->GetPlayerProfileForUserAsync("user-1"));
    CHECK(game.Count(othersCall) == 2);
    CHECK(ResultOf(game.profiles->GetPlayerProfilesForUsersAsync({"a", " "})).Error().Message() ==
          "userIds contains a null, empty, or whitespace entry at index 1.");
    CHECK(CodeOf(game.profiles->UpdatePlayerProfileAsync({.badgeIds = {""}})) == PlayerProfileError::InvalidArgument);
    CHECK_THROWS_AS(game.profiles->EvictFromCache(""), ArgumentException);

    game.backend.Hold(othersCall);
    const auto running = game.profiles->GetPlayerProfileForUserAsync("user-1");
    game.profiles->Dispose();
    CHECK(CodeOf(running) == PlayerProfileError::Cancelled);
    CHECK_THROWS_AS(game.profiles->ClearCache(), ObjectDisposedException);
    CHECK(game.profiles->GetPlayerProfilesForUsersAsync({}).IsFailed());
}

TEST_CASE("numbers in a profile that this build doesn't know count as the plain case") {
    ProfileTest game;
    game.SignIn();
    game.backend.On<wire::GetPlayerProfilesReq, wire::GetPlayerProfilesResp>(
        "PlayerProfile/GetPlayerProfiles", [](auto&, auto& answer, auto&) {
            wire::PlayerData& player = (*answer.mutable_player_profiles())["unasked"];
            player.set_subscription_type(wire::SubscriptionType(7));
            player.mutable_presence()->set_status(wire::PresenceStatus(9));
        });
    const auto client = DravikServices::Get<INakamaServer>()->GetClient<IPlayerProfileClient>();
    const PlayerData player = ResultOf(client->GetPlayerProfilesAsync({"ann"})).at("unasked");
    CHECK(player.subscriptionType == SubscriptionType::NoSub);
    CHECK(player.presence->status == PresenceStatus::Offline);
}

TEST_CASE("presence beats from the sign-in, an explicit ping postpones it, and it says offline before the logout") {
    PresenceTest game;
    game.Hint(5);
    CHECK(game.PingsWithin(1) == "");
    game.SignIn();
    CHECK(game.PingsWithin(0.5) == "1");
    game.Presence()->Ping(PresenceStatus::InLobby);
    CHECK(game.PingsWithin(2) == "");
    CHECK(game.PingsWithin(1) == "2");
    CHECK(ResultOf(game.Presence()->PingNowAsync(PresenceStatus::InGame)).IsSuccess());
    CHECK(game.PingsWithin(2.8) == "3");
    game.backend.Refuse(pingCall, StatusCode::Unavailable);
    CHECK(game.PingsWithin(3.5) == "33");

    ResultOf(game.api->LogoutAsync({}, true));
    CHECK(game.backend.Calls(pingCall).back().Header("authorization").starts_with("Bearer "));
    CHECK(game.PingsWithin(7) == "0");
    ResultOf(game.api->StartAuthentificationForDevice());
    CHECK(game.PingsWithin(0.5) == "1");
}

TEST_CASE("the next beat comes a little before the server wants it, within bounds") {
    PresenceTest game(false);
    game.SignIn();
    const std::pair<int64_t, int64_t> delays[] = {
        {0, 20}, {-5, 20}, {1, 1}, {3, 1}, {30, 28}, {62, 60}, {INT64_MAX, 60}};
    for (const auto& [hint, delay] : delays) {
        game.Hint(hint);
        ResultOf(game.Presence()->PingNowAsync(PresenceStatus(9)));
        CHECK(game.Presence()->NextDelaySeconds() == delay);
    }
    CHECK(game.Pings() == "0000000");
    game.Presence()->Ping(PresenceStatus::InGame);
    CHECK(game.Logged("auto presence is disabled"));
    ResultOf(game.api->LogoutAsync());
    CHECK(game.Pings() == "");
}

TEST_CASE("the beat can be given by something else than the timer") {
    PresenceTest game;
    const TaskSource<void> beat;
    double asked = 0;
    game.Presence()->delayAsyncOverride = [&asked, beat](double seconds, CancellationToken) {
        return std::exchange(asked, seconds) == 0 ? beat.Task() : TaskSource<void>().Task();
    };
    game.Hint(30);
    game.SignIn();
    CHECK(game.PingsWithin(100) == "1");
    CHECK(asked == 28);
    beat.TrySetResult();
    CHECK(game.PingsWithin(100) == "1");
}

TEST_CASE("at most one ping is on the wire, and a stalled one doesn't hold the logout up") {
    PresenceTest game;
    game.backend.Hold(pingCall);
    game.SignIn();
    const CancellationSource giveUp;
    const auto impatient = game.Presence()->PingNowAsync(PresenceStatus::InLobby, {}, giveUp.Token()),
               patient = game.Presence()->PingNowAsync(PresenceStatus::InGame);
    game.Pass(1);
    CHECK(game.backend.WaitingCalls() == 1);
    giveUp.Cancel();
    CHECK(CodeOf(impatient) == PresenceError::Cancelled);
    SUBCASE("answered") {
        game.backend.Release();
        CHECK(ResultOf(patient).IsSuccess());
        CHECK(game.Pings() == "13");
    }
    SUBCASE("never") { CHECK(Ends(game.api->LogoutAsync(), 6)); }
}

TEST_CASE("others see who is there and with which app, and a second installation is told of the first") {
    PresenceTest game(false);
    {
        UserService users(DravikServices::Get<INakamaServer>());
        CHECK_THROWS_WITH((void)users.GetCurrentUserAttributesAsync(), "No user is currently authenticated.");
        CHECK_THROWS_AS((void)users.GetLastActiveTimeAsync("ann"), InvalidOperationException);
        CHECK_THROWS_AS((void)users.GetClientAttributesAsync(""), ArgumentException);
    }
    const std::string userId = game.backend.Service<StandInAccounts>().newDevicesJoin = game.SignIn();
    ResultOf(game.Presence()->PingNowAsync(PresenceStatus::InGame, {{"level", "7"}}));

    game.SwitchTo(1);
    game.SignIn();
    CHECK(ResultOf(game.Presence()->PingNowAsync(PresenceStatus::Online)).Value().installationMutexStatus ==
          PresenceInstallationMutexStatus::Conflict);
    const PlayerData seen =
        *ResultOf(DravikServices::Get<IPlayerProfileService>()->GetPlayerProfileForUserAsync(userId)).Value();
    CHECK(seen.online);
    CHECK(seen.presence->metadata.at("level") == "7");
    UserService users(DravikServices::Get<INakamaServer>());
    CHECK(ResultOf(users.GetLastActiveTimeAsync(userId)).lastActiveTimeUnix == seen.lastActiveUnix);
    CHECK(ResultOf(users.GetCurrentUserAttributesAsync()).attributes->platform->platform == "android");
}
