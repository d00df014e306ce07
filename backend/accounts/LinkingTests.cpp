#include "backend/accounts/AccountService.h"
#include "backend/accounts/LinkedAuthProvidersCache.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/accounts/NakamaLinkingHandler.h"
#include "backend/core/NakamaServer.h"
#include "backend/identity/DeviceMigrators.h"
#include "backend/identity/IdentityPackage.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/standin/StandInAccounts.h"
#include "backend/storage/StorageModule.h"
#include "tests/backend/ScriptedSignIn.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using enum LinkResult;
using Type = NakamaLoginType;
using Group = AuthIdentityGroup;
using Trigger = GoogleMigrationTrigger;

namespace {
// The registry of a build with both Google providers.
struct WithGoogle final : NakamaAuthProviderManager {
    // Both authenticators are made here whatever the build offers, because the migration cases
    // link through one and move to the other.
    WithGoogle() : NakamaAuthProviderManager(NakamaSettings::Load(), IdentityPackage::IdentityService()) {
        for (Type type : {Type::GooglePlayGames, Type::GoogleSignIn})
            google[type] =
                NakamaAuthenticatorFactory::Create(type, NakamaSettings::Load(), IdentityPackage::IdentityService());
    }
    AuthenticatorPtr GetAuthenticator(Type type) const override {
        return google.contains(type) ? google.at(type) : NakamaAuthProviderManager::GetAuthenticator(type);
    }
    std::map<Type, AuthenticatorPtr> google;
};

// Writes down what events and trackers are told of links.
struct LinkListener final : INakamaEventTracker {
    void OnLinked(LinkResult result) { heard.push_back(EnumName(result)); }
    void OnUnlinked(bool success) { heard.push_back(success ? "unlinked" : "still linked"); }
    // The sign tells a tracker call from an event, so a failed link reads "-GooglePlayGames Fail"
    // and shows their order too.
    void TrackAccountLinkSuccess(Type type) override { heard.push_back("+" + EnumName(type)); }
    void TrackAccountLinkFailed(Type type) override { heard.push_back("-" + EnumName(type)); }
    // Reports about signing in are dropped, so that heard holds nothing but links.
    void TrackAuthStarted(Type, bool) override {}
    void TrackAuthSuccess(Type, int, const std::string&, bool) override {}
    void TrackNakamaUserIdReceived(const std::string&, Type, bool) override {}
    void TrackAuthFailed(Type, const std::string&, const std::string&, int) override {}
    std::vector<std::string> heard;
};

// A signed-in player, and a linking handler of the test's own that knows Google.
struct LinkingTest : SessionTest {
    // The lambda captures the parameter and not platform, because the base class is built before
    // that member exists.
    explicit LinkingTest(std::shared_ptr<ScriptedProvider> provider = std::make_shared<ScriptedProvider>("Google"))
        : SessionTest([provider](NakamaSettingsAsset&) { IdentityPackage::RegisterAuthProvider(provider); }),
          platform(provider) {
        platform->SignInAs("ann-token");
        Open();
    }
    void Open() {
        // Runs again after a Kill. The handler and its registries are new each time, while links
        // is shared and goes on collecting.
        userId = SignIn();
        const auto trackers = std::make_shared<NakamaTrackerRegistry>();
        trackers->Register(links);
        const std::shared_ptr<NakamaAuthProviderManager> methods = std::make_shared<WithGoogle>();
        linking = std::make_shared<NakamaLinkingHandler>(
            DravikServices::Get<INakamaServer>(), [methods] { return methods; }, trackers);
        linking->onAccountLinked.Add(links, &LinkListener::OnLinked);
        linking->onAccountUnlinked.Add(links, &LinkListener::OnUnlinked);
    }
    void OnEnding() override {
        // Let go before the base class ends, as the handler was built on the server object of that
        // session.
        linking = nullptr;
        SessionTest::OnEnding();
    }
    // Empties the list as it reads it, so a check sees just what came since the last call.
    std::string Heard() { return Join(std::exchange(links->heard, {}), " "); }
    std::vector<Type> Known() const { return linking->GetCachedLinkedProviders().Providers(); }
    Task<GoogleMigrationResult> Migrate(Type target, Trigger trigger = Trigger::Manual) {
        return linking->MigrateGoogleProviderAsync(target, {}, trigger);
    }

    StandInAccounts& accounts = backend.Service<StandInAccounts>();
    std::shared_ptr<ScriptedProvider> platform;
    // Default initializers run before the constructor's body, so the listener exists when Open
    // registers it.
    std::shared_ptr<LinkListener> links = std::make_shared<LinkListener>();
    std::shared_ptr<NakamaLinkingHandler> linking;
    std::string userId;
};
}

TEST_CASE("each outcome of a link has its event, its tracker call, its pending conflict and its record") {
    const struct {
        StatusCode answer;
        LinkResult result;
        // {0} stands for the login type: the Fail row expects "-EmailCode Fail" for EmailCode. A
        // conflict or a cancel reaches the event but no tracker.
        const char* heard;
    } cases[] = {{StatusCode::AlreadyExists, AnotherAccountAlreadyExists, "AnotherAccountAlreadyExists"},
        {StatusCode::Cancelled, Cancel, "Cancel"}, {StatusCode::Internal, Fail, "-{0} Fail"},
        {StatusCode::OK, Success, "+{0} Success"}};
    LinkingTest game;
    for (Type type : {Type::GooglePlayGames, Type::EmailPassword, Type::EmailCode})
        for (const auto& row : cases) {
            CAPTURE(EnumName(type) + " " + row.heard);
            // Completes the name of the server's method, for example
            // AccountService/LinkEmailVerifyCode for EmailCode.
            const std::string method = type == Type::GooglePlayGames ? "GoogleWithCode"
                                       : type == Type::EmailCode     ? "EmailVerifyCode"
                                                                     : "Email";
            if (row.answer != StatusCode::OK) game.backend.Refuse("AccountService/Link" + method, row.answer);
            const auto link = type == Type::GooglePlayGames ? game.linking->LinkAccountAsync(type)
                              : type == Type::EmailCode
                                  ? game.linking->LinkEmailAccountWithCodeAsync("ann@example.com", "123456")
                                  : game.linking->LinkEmailAccountAsync("ann@example.com", "hunter2");
            CHECK(ResultOf(link) == row.result);
            CHECK(game.Heard() == Format(row.heard, EnumName(type)));
            CHECK(game.linking->GetCachedLinkedProviders().IsLinked(type) == (row.result == Success));
            const LinkInfoPtr conflict = game.linking->lastLinkInfo;
            // The first row leaves a conflict, so the later ones also prove that a server's answer
            // of another kind clears it.
            REQUIRE((conflict != nullptr) == (row.result == AnotherAccountAlreadyExists));
            if (!conflict) continue;
            CHECK(conflict->token + conflict->verificationCode == "");  // spent
            CHECK(conflict->userId + conflict->email ==
                  (type == Type::GooglePlayGames ? "owner of ann" : "ann@example.com"));
            // A typed password stays in the conflict, unlike the token and the code.
            CHECK(conflict->password == (type == Type::EmailPassword ? "hunter2" : ""));
        }
    for (const char* secret : {"hunter2", "123456", "ann-token"}) CHECK(!game.Logged(secret));
}

TEST_CASE(
    "a link that can't be tried raises nothing; a platform's screen that is closed does, and keeps the conflict") {
    LinkingTest game;
    // Put there by hand; the last check compares pointers, so even an equal copy in its place
    // would fail.
    const LinkInfoPtr conflict = game.linking->lastLinkInfo = std::make_shared<NakamaAuthenticatorInfo>();
    // The email types fail here because this call has no room for an address with its password or
    // code.
    for (Type type : {Type::Device, Type::EmailPassword, Type::EmailCode, Type::Apple}) {
        CHECK(ResultOf(game.linking->LinkAccountAsync(type)) == Fail);
        CHECK(!ResultOf(game.linking->UnlinkAccountAsync(type)));
    }
    // WithGoogle is given to the fixture's own handler and not to game.api, so this link can't use
    // its authenticators.
    CHECK(ResultOf(game.api->LinkAccountAsync(Type::GoogleSignIn)) == Fail);
    CHECK(!ResultOf(game.linking->IsPlatformLinkedAsync()));
    CHECK(game.Heard() == "");

    // The platform reports both endings as Failed, and the message alone makes this one a Cancel
    // and the next a Fail.
    game.platform->answer = UserAuthInfoResult::Failed("Canceled by the user");
    CHECK(ResultOf(game.linking->LinkAccountAsync(Type::GooglePlayGames)) == Cancel);
    game.platform->answer = UserAuthInfoResult::Failed("No network");
    CHECK(ResultOf(game.linking->LinkAccountAsync(Type::GooglePlayGames)) == Fail);
    CHECK(game.Heard() == "Cancel -GooglePlayGames Fail");
    CHECK(game.linking->lastLinkInfo == conflict);
}

TEST_CASE("a link that ends late leaves the conflict of a later one alone") {
    LinkingTest game;
    // Gives the address to another account, so that linking it below runs into a conflict.
    game.accounts.FindOrCreate({"email", "taken@example.com"});
    // Keeps the Google link waiting, so that it starts before the email link but ends after it.
    game.backend.Hold("AccountService/LinkGoogleWithCode");
    const CancellationSource giveUp;
    const auto slow = game.linking->LinkAccountAsync(Type::GooglePlayGames, giveUp.Token());
    CHECK(ResultOf(game.linking->LinkEmailAccountAsync("taken@example.com", "secret")) == AnotherAccountAlreadyExists);
    SUBCASE("cancelled") { giveUp.Cancel(); }
    SUBCASE("linked") { game.backend.Release(); }
    REQUIRE(Ends(slow));
    // A link that ends normally clears the conflict, as the first case shows. This one must not,
    // because the conflict was set by a link that began later.
    REQUIRE(game.linking->lastLinkInfo);
    CHECK(game.linking->lastLinkInfo->email == "taken@example.com");
}

TEST_CASE("what began for one user is neither linked to the next nor noted for it") {
    LinkingTest game;
    // With a screen set, the platform's sign-in waits until TrySetResult is called on it.
    game.platform->screen.emplace();
    const auto atScreen = game.linking->LinkAccountAsync(Type::GooglePlayGames);
    game.backend.HoldAnswer("AccountService/LinkEmail");
    const auto onWire = game.linking->LinkEmailAccountAsync("ann@example.com", "secret");
    REQUIRE(game.WaitsAtServer());
    // Falls between the two halves of both links: one still waits for the player, the other has
    // already been sent.
    game.linking->ResetSessionState();
    game.platform->screen->TrySetResult(game.platform->answer);
    game.backend.Release();
    // The token arrived after the reset, so it must not be sent, and the server knows no owner for
    // it below.
    CHECK(ResultOf(atScreen) == Cancel);
    // The server did link the address, so the caller hears Success, but the record now belongs to
    // the next user and stays empty.
    CHECK(ResultOf(onWire) == Success);
    CHECK(game.accounts.UserOf({"google", "ann-token"}) == "");
    CHECK(game.Known().empty());
    CHECK(!game.linking->IsLinked(Type::EmailPassword));
}

TEST_CASE("an unlink forgets the whole group, unless it fails") {
    LinkingTest game;
    // Linking the second Google provider adds to the first instead of replacing it. With the email
    // code that makes the three known providers checked below.
    for (Type type : {Type::GooglePlayGames, Type::GoogleSignIn}) ResultOf(game.linking->LinkAccountAsync(type));
    CHECK(game.Logged("but it was previously linked via GooglePlayGames"));
    ResultOf(game.linking->RequestEmailLinkCodeAsync("ann@example.com"));
    ResultOf(game.linking->LinkEmailAccountWithCodeAsync("ann@example.com", "123456"));
    game.Heard();
    game.backend.Refuse("AccountService/UnlinkGoogle", StatusCode::Unavailable);
    // The refused call must leave the record whole, since the server still has the link.
    CHECK(!ResultOf(game.linking->UnlinkAccountAsync(Type::GoogleSignIn)));
    CHECK(game.Known().size() == 3);
    CHECK(ResultOf(game.linking->UnlinkAccountAsync(Type::GoogleSignIn)));
    // GoogleSignIn was named, but GooglePlayGames goes as well, because the server holds one
    // Google identity for both.
    CHECK(game.Known() == std::vector{Type::EmailCode});
    // True although the address was linked by code: this question goes by the group, while the
    // snapshot's IsLinked goes by the provider.
    CHECK(ResultOf(game.linking->IsLinkedAsync(Type::EmailPassword)));
    CHECK(ResultOf(game.linking->UnlinkEmailAccountAsync()));
    CHECK(game.linking->GetCachedLinkedProviders().LinkedGroups().empty());
    CHECK(game.Heard() == "still linked unlinked unlinked");
}

TEST_CASE("the record follows the account: groups come and go, and another Google account is noticed once") {
    LinkingTest game;
    ResultOf(game.linking->LinkEmailAccountAsync("ann@example.com", "secret"));
    // A reference into the server's own state, so that assigning to it changes the account behind
    // the handler's back.
    auto& logins = game.accounts.state.accounts[game.userId].logins;
    logins = {{"google", "first"}, {"apple", "a"}};
    game.backend.Refuse("AccountService/GetAccount", StatusCode::Unavailable);
    // When the account can't be fetched the record answers as it stands, so the email that the
    // server has dropped still shows.
    CHECK(ResultOf(game.linking->GetLinkedProvidersAsync(true)).IsLinked(Type::EmailPassword));
    const LinkedProvidersSnapshot snapshot = ResultOf(game.linking->GetLinkedProvidersAsync(true));
    // The account names Google and Apple but not the method that linked them, so the groups are
    // taken over and the providers stay empty.
    CHECK(snapshot.Providers().empty());
    CHECK(snapshot.LinkedGroups() == std::vector{Group::Google, Group::Apple});
    // The group is linked without a known provider, which counts as a mismatch and keeps the
    // automatic migration from being skipped.
    CHECK(game.linking->GetProviderTransition(Type::GoogleSignIn).IsProviderMismatch());
    CHECK(!ResultOf(game.linking->ShouldSkipAutoGoogleMigrationAsync(Type::GoogleSignIn)));

    logins = {{"google", "second"}};
    // The id goes from "first" to "second". The refresh stores the new one, so the next call finds
    // them equal and reports nothing.
    CHECK(ResultOf(game.linking->RefreshProviderTransitionAsync(Type::GoogleSignIn)).accountChanged);
    CHECK(!ResultOf(game.linking->RefreshProviderTransitionAsync(Type::GoogleSignIn)).accountChanged);
    logins = {};
    CHECK(!ResultOf(game.linking->RefreshProviderTransitionAsync(Type::GoogleSignIn)).RequiresAttention());
    // The refresh has just seen an account without Google and noted it in
    // googleReconcileCompleted, so there is nothing left to migrate.
    CHECK(ResultOf(game.linking->ShouldSkipAutoGoogleMigrationAsync(Type::GoogleSignIn)));
}

TEST_CASE("the record outlives a crash, stays on the device, and is never written over unread") {
    LinkingTest game;
    ResultOf(game.linking->LinkAccountAsync(Type::GooglePlayGames));
    game.Kill();
    // The new handler hasn't read the record yet. With the storage shut down below, its first
    // attempt comes with the next link and fails.
    game.Open();
    ResultOf(StorageModule::Api()->WaitUntilSyncedAsync());
    ResultOf(StorageModule::Api()->ShutdownAsync(false));
    const auto link = game.linking->LinkEmailAccountAsync("ann@example.com", "secret");
    REQUIRE(RunUntil([&] { return game.Logged("Failed to load linked providers cache"); }));
    // What the device holds from before the crash, and what it must still hold if the record can't
    // be read.
    std::vector<Type> stored{Type::GooglePlayGames};
    SUBCASE("readable at the second try") {
        // Once the storage can be read again, the link is added to the old record, so both
        // providers are stored.
        ResultOf(StorageModule::Api()->SynchronizeAsync());
        stored.push_back(Type::EmailPassword);
    }
    // The link still succeeds and is known in memory, but it isn't stored: a record with the email
    // alone would wipe out GooglePlayGames.
    SUBCASE("not readable") {}
    CHECK(ResultOf(link) == Success);
    CHECK(game.linking->GetCachedLinkedProviders().IsLinked(Type::EmailPassword));

    game.Kill();
    game.Open();
    CHECK(ResultOf(game.linking->GetLinkedProvidersAsync(false)).Providers().empty());  // nothing has loaded it yet
    CHECK(ResultOf(game.linking->GetLinkedProvidersAsync(true)).Providers() == stored);
    // KnownProviders is a key of the stored record, so finding it in a request would mean that the
    // record had been sent.
    for (const ReceivedCall& call : game.backend.Calls()) CHECK(!Contains(call.request, "KnownProviders"));
}

TEST_CASE("two links that end together are both noted") {
    LinkingTest game;
    // Both start before either is waited for, so they note their provider in the same record at
    // nearly the same time. If each stored its own copy, the later one would drop the other's
    // provider.
    const auto google = game.linking->LinkAccountAsync(Type::GooglePlayGames),
               email = game.linking->LinkEmailAccountAsync("ann@example.com", "secret");
    CHECK(ResultOf(google) == Success);
    CHECK(ResultOf(email) == Success);
    CHECK(game.Known().size() == 2);
    game.Kill();
    game.Open();
    CHECK(ResultOf(game.linking->GetLinkedProvidersAsync(true)).Providers().size() == 2);
}

TEST_CASE("a link that couldn't be stored isn't lost with the next one") {
    LinkingTest game;
    ResultOf(StorageModule::Api()->WaitUntilSyncedAsync());
    ResultOf(StorageModule::Api()->ShutdownAsync(false));
    // The result tells of the server's link, so it is Success even though the record can't be
    // stored now.
    CHECK(ResultOf(game.linking->LinkAccountAsync(Type::GooglePlayGames)) == Success);
    ResultOf(StorageModule::Api()->SynchronizeAsync());
    // This link has to write the Google provider too, which until now was known in memory alone.
    // The check after the restart would otherwise find one provider.
    CHECK(ResultOf(game.linking->LinkEmailAccountAsync("ann@example.com", "secret")) == Success);
    CHECK(game.Known().size() == 2);
    game.Kill();
    game.Open();
    CHECK(ResultOf(game.linking->GetLinkedProvidersAsync(true)).Providers().size() == 2);
}

TEST_CASE("a link that ends while the account is asked for stays noted") {
    LinkingTest game;
    // The account is asked for before the link is made. An answer without the email, taken over as
    // it is, would have Reconcile remove the new group.
    game.backend.HoldAnswer("AccountService/GetAccount");
    const auto asking = game.linking->GetLinkedProvidersAsync(true);
    REQUIRE(game.WaitsAtServer());
    CHECK(ResultOf(game.linking->LinkEmailAccountAsync("ann@example.com", "secret")) == Success);
    game.backend.Release();
    CHECK(ResultOf(asking).IsLinked(Type::EmailPassword));
}

TEST_CASE("second names in a stored record are read and unknown ones skipped; an unset creation time is none") {
    LinkedAuthProvidersCache cache;
    cache.knownProviders = {"Google", "Pigeon", "Email", "GooglePlayGames"};
    // "Google" and "GooglePlayGames" stand for the same value, which the snapshot shows once.
    // "Email" reads as EmailPassword, and "Pigeon" is dropped.
    CHECK(cache.BuildSnapshot().Providers() == std::vector{Type::GooglePlayGames, Type::EmailPassword});
    // Zero seconds means that no time was set, while one second already counts as a real time.
    CHECK(!AccountCreatedAt::ToNullable(DateTime::FromUnixSeconds(0)));
    CHECK(AccountCreatedAt::ToNullable(DateTime::FromUnixSeconds(1)));
}

TEST_CASE("the Google link moves to this build's provider") {
    using enum GoogleMigrationStatus;
    LinkingTest game;
    CHECK(ResultOf(game.Migrate(Type::GoogleSignIn)).status == NotNeeded);
    // A target outside the Google group is handed back as its own origin.
    CHECK(ResultOf(game.Migrate(Type::Apple)).from == Type::Apple);
    ResultOf(game.linking->LinkAccountAsync(Type::GooglePlayGames));
    game.Heard();
    // The providers do differ here, but an automatic request puts the move off; the manual ones
    // below carry it out.
    CHECK(ResultOf(game.Migrate(Type::GoogleSignIn, Trigger::Automatic)).status == Deferred);
    // From here on the platform signs in another Google account, so a move changes the identity as
    // well as the provider.
    game.platform->SignInAs("bob-token");

    SUBCASE("once, for two who ask together") {
        const auto first = game.Migrate(Type::GoogleSignIn), second = game.Migrate(Type::GoogleSignIn);
        CHECK(ResultOf(first).DidMigrate());
        CHECK(first.Result().accountChanged);
        // The second request finds the move done by the first, so it doesn't unlink and link
        // again.
        CHECK(ResultOf(second).status == NotNeeded);
        CHECK(game.Known() == std::vector{Type::GoogleSignIn});
        CHECK(game.accounts.UserOf({"google", "bob-token"}) == game.userId);
    }
    SUBCASE("not without a token") {
        game.platform->answer = UserAuthInfoResult::Failed("cancelled");
        CHECK(ResultOf(game.Migrate(Type::GoogleSignIn)).status == Failed);
        // The token has to be fetched before the old link is removed, or a closed screen would
        // cost the player the Google login.
        CHECK(game.accounts.UserOf({"google", "ann-token"}) == game.userId);
    }
    SUBCASE("a re-link that is refused leaves the account without Google, and the record says so") {
        // With bob-token owned by another account, the unlink goes through but the new link is
        // refused. The record must then show no Google group.
        game.accounts.FindOrCreate({"google", "bob-token"});
        CHECK(ResultOf(game.Migrate(Type::GoogleSignIn)).status == Failed);
        CHECK(!game.linking->GetProviderTransition(Type::GoogleSignIn).groupLinked);
        // Unlike a refused link, a refused move offers no conflict to resolve.
        CHECK(!game.linking->lastLinkInfo);
    }
    // Checked after each subcase: moves raise no link events and no tracker calls, whether they
    // succeed or fail.
    CHECK(game.Heard() == "");
}

TEST_CASE("a Google link made elsewhere is adopted without a new link") {
    LinkingTest game;
    game.accounts.Link(game.userId, {"google", "elsewhere"});
    CHECK(ResultOf(game.Migrate(Type::GoogleSignIn)).status == GoogleMigrationStatus::NotNeeded);
    CHECK(game.linking->IsLinked(Type::GoogleSignIn));
    CHECK(game.Known() == std::vector{Type::GoogleSignIn});
    // Neither count can be negative, so a sum of zero means that the player saw no screen and
    // nothing was unlinked.
    CHECK(game.platform->asked + game.Count("AccountService/UnlinkGoogle") == 0);
}

TEST_CASE("the account service changes one thing at a time, and a deleted account takes its pending unlink along") {
    SessionTest game;
    const auto service = DravikServices::Get<IAccountService>();
    // Nobody is signed in yet. This call throws on the spot, while the deletion returns a task
    // that has failed.
    CHECK_THROWS_AS((void)service->GetCurrentAccountAsync(), InvalidOperationException);
    CHECK(service->DeleteCurrentAccountAsync().IsFailed());
    const std::string userId = game.SignIn();
    ResultOf(service->UpdateDisplayNameAsync("Ann"));
    ResultOf(service->UpdateAvatarAsync("ann.png"));
    // Copied out, because the account it belongs to is a temporary. The name must have survived
    // the avatar's update.
    const User user = *ResultOf(service->GetCurrentAccountAsync()).user;
    CHECK(user.displayName + " " + user.avatarUrl == "Ann ann.png");

    const std::string other = game.backend.Service<StandInAccounts>().FindOrCreate({"email", "old@example.com"});
    CHECK(ResultOf(service->MergeFromAccountAsync(game.backend.MakeToken(other, 60))).account->email ==
          "old@example.com");
    // Noted for this very user, so it is dropped only if the service asks for the right id and
    // passes it on after the deletion.
    StickyIdDeviceMigrator(IdentityPackage::IdentityService(), NakamaSettings::Load()).NotePendingUnlink("old", userId);
    CHECK(ResultOf(service->DeleteCurrentAccountAsync()).success);
    CHECK(StickyIdDeviceMigrator::PendingUnlink() == "");
}
