#include "backend/identity/Authenticators.h"
#include "backend/identity/DeviceBridge.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/standin/StandInAccounts.h"
#include "engine/base/EnumName.h"
#include "engine/base/LogWatch.h"
#include "engine/base/Text.h"
#include "tests/backend/OnlineTest.h"
#include "tests/backend/ScriptedSignIn.h"
#include <doctest/doctest.h>

using namespace Nakama;
using enum LinkResult;
using Info = NakamaAuthenticatorInfo;
using Type = NakamaLoginType;

namespace {
struct AuthenticatorTest : OnlineTest {
    AuthenticatorTest() {
        Connect();
        SignIn(accounts.FindOrCreate({"device", "phone"}));
    }
    AuthenticatorPtr Make(Type type) { return NakamaAuthenticatorFactory::Create(type, settings, identity); }
    template <class T> Task<LinkResult> Link(const T& method, Info info) {
        return method->LinkAsync(Client<IAccountClient>(), std::move(info), {});
    }
    template <class T> Task<SessionPtr> Authenticate(const T& method, Info info) {
        return method->AuthenticateAsync(Client<INakamaApiClient>(), std::move(info), {});
    }
    // Takes the last path segment of each new call and moves seen past it, so a second question
    // right after the first gives an empty string.
    std::string Methods() {  // that were called since the last question
        std::vector<std::string> names;
        for (const auto calls = backend.Calls(); seen < calls.size(); seen++)
            names.push_back(Split(calls[seen].method, "/").back());
        return Join(names, " ");
    }

    StandInAccounts& accounts = backend.Service<StandInAccounts>();
    std::shared_ptr<NakamaSettingsAsset> settings = std::make_shared<NakamaSettingsAsset>();
    std::shared_ptr<ScriptedProvider> platform = std::make_shared<ScriptedProvider>("Google");
    // Members are built in the order of declaration, so platform has to stand above identity,
    // which takes it here.
    std::shared_ptr<IIdentityService> identity =
        std::make_shared<IdentityService>(platform, DravikServices::Get<IKeychainService>());
    size_t seen = 0;
};

struct Custom final : DeviceNakamaAuthenticator {
    Custom(std::string id, AuthenticatorTest& game)
        : DeviceNakamaAuthenticator(game.settings, game.identity), id(std::move(id)) {}
    std::string AuthenticatorId() const override { return id; }
    // Counts the call and then throws, to show that one failing cache doesn't keep the manager
    // from reaching the others.
    void InvalidateLinkedCache() override {
        invalidations++;
        throw IOException("broken");
    }
    std::string id;
    int invalidations = 0;
};

// Gives an empty string for a task that ended without an error, and the Google table takes that as
// success before it reads the result.
std::string ErrorOf(const AnyTask& task) { return Ends(task) ? Describe(task.Error()) : "still running"; }
}

TEST_CASE("the registry has the built-in methods, and a custom one replaces its namesake under both keys") {
    AuthenticatorTest game;
    using Ids = std::vector<std::string>;
    const NakamaAuthProviderManager plain(game.settings, game.identity);
    // The device method is missing from this list because it is the platform authenticator, which
    // has a getter of its own.
    CHECK(plain.GetAvailableAuthenticatorIds() == Ids{"EmailPassword", "EmailCode"});
    CHECK(plain.SupportedLoginTypes() == std::vector{Type::EmailPassword, Type::EmailCode});
    CHECK(plain.GetPlatformAuthenticator()->AuthenticatorId() == "Device");
    // The instance and the static question must agree on each type from 0 to 8, supported or not.
    for (int type = 0; type <= 8; type++)
        CHECK(plain.IsSupported(Type(type)) == NakamaAuthProviderManager::IsLoginTypeSupportedForPlatform(Type(type)));
    CHECK(!plain.IsSupported(Type::Device));
    CHECK(!plain.GetAuthenticator(Type::GoogleSignIn));

    const auto school = std::make_shared<Custom>("School", game), code = std::make_shared<Custom>("EmailCode", game),
               device = std::make_shared<Custom>("Device", game);
    // The null entry and the one with an empty id have to be skipped without an error, which
    // leaves three customs to register.
    const std::vector<AuthenticatorPtr> customs{school, nullptr, std::make_shared<Custom>("", game), code, device};
    const NakamaAuthProviderManager manager(game.settings, game.identity, customs);
    // The custom EmailCode takes the second place of the built-in one, School is added at the end,
    // and the custom Device stays out of the list as the built-in does.
    CHECK(manager.GetAvailableAuthenticatorIds() == Ids{"EmailPassword", "EmailCode", "School"});
    CHECK(NakamaAuthProviderManager::AvailableAuthenticatorIdsForPlatform(customs) ==
          manager.GetAvailableAuthenticatorIds());
    CHECK(manager.GetAuthenticator(Type::EmailCode) == code);
    CHECK(manager.GetAuthenticator("EmailCode") == code);
    CHECK(manager.GetPlatformAuthenticator() == device);
    manager.InvalidateLinkedCaches();
    // One call each makes three, although each of them throws, and none of the exceptions came out
    // of the manager.
    CHECK(school->invalidations + code->invalidations + device->invalidations == 3);
}

TEST_CASE("no method is built while the device has no id") {
    struct Locked final : FileDeviceBridge {
        Locked() : FileDeviceBridge("") {}
        bool OpenPreferences(const std::string&) override { return false; }
    };
    AuthenticatorTest game;
    // The bridge is replaced before a new identity service is made, since the one in the fixture
    // was built before the replacement.
    DravikServices::Add<IDeviceBridge>(std::make_shared<Locked>());
    const auto identity = std::make_shared<IdentityService>(DravikServices::Get<IKeychainService>());
    CHECK_THROWS_WITH_AS(
        NakamaAuthProviderManager(game.settings, identity), "Sticky Device Id is missing", MissingDeviceIdException);
    // The settings object is shared, so this changes what the next manager sees, and the same
    // identity is then enough to build it.
    game.settings->useStickyId = false;
    CHECK_NOTHROW(NakamaAuthProviderManager(game.settings, identity));
}

TEST_CASE(
    "the device signs in by its id, which never reaches the log, and won't turn a platform's token into a guest") {
    AuthenticatorTest game;
    // The watch starts before the method is made and takes in Debug lines, so the check for the id
    // covers the detailed log as well.
    const LogWatch log(LogLevel::Debug);
    const AuthenticatorPtr device = game.Make(Type::Device);
    // A token given to the device method is an error, and the empty list of calls shows that it is
    // raised before anything is sent.
    CHECK(Contains(ErrorOf(game.Authenticate(device, {.token = "google"})), "a platform token was provided"));
    CHECK(game.Methods() == "");
    const std::string userId = ResultOf(game.Authenticate(device, {}))->userId;
    CHECK(userId == game.accounts.UserOf({"device", game.identity->GetStickyId()}));
    // The request also carries this second id next to the one that picks the account.
    CHECK(Contains(game.backend.Calls().back().request, game.identity->GetMavrinId()));
    CHECK(log.Has("Authenticating with device ID: len=36"));
    CHECK(!log.Has(game.identity->GetStickyId()));
}

TEST_CASE("both e-mail methods know when one of them has linked or unlinked the address") {
    AuthenticatorTest game;
    const NakamaAuthProviderManager manager(game.settings, game.identity);
    const AuthenticatorPtr password = manager.GetAuthenticator(Type::EmailPassword),
                           code = manager.GetAuthenticator(Type::EmailCode);
    const auto client = game.Client<IAccountClient>();
    game.accounts.FindOrCreate({"email", "taken@example.com"});
    // An empty password ends the link with Fail and a taken address has a result of its own, while
    // an Internal error is thrown.
    CHECK(ResultOf(game.Link(password, Info::ForEmail("ann@example.com", ""))) == Fail);
    CHECK(ResultOf(game.Link(password, Info::ForEmail("taken@example.com", "secret"))) == AnotherAccountAlreadyExists);
    // A scripted refusal counts for one call: the same link succeeds further down without the
    // backend being healed.
    game.backend.Refuse("AccountService/LinkEmail", StatusCode::Internal);
    CHECK_THROWS_AS(ResultOf(game.Link(password, Info::ForEmail("ann@example.com", "secret"))), RpcException);
    CHECK(!code->IsLinked());

    CHECK(ResultOf(game.Link(password, Info::ForEmail("ann@example.com", "secret"))) == Success);
    // The password method made the link, yet the code method knows of it, because the manager
    // gives both the same cache.
    CHECK(code->IsLinked());
    CHECK(ResultOf(game.Authenticate(password, Info::ForEmail("ann@example.com", "secret")))->userId ==
          game.player->userId);
    // A method made by the factory has a cache of its own, so it learns of the link when it asks
    // the server and not before.
    const AuthenticatorPtr apart = game.Make(Type::EmailCode);
    CHECK(!apart->IsLinked());
    CHECK(ResultOf(apart->IsLinkedAsync(client, {})));

    game.backend.Refuse("AccountService/UnlinkEmail", StatusCode::Unavailable);
    // A failed unlink gives false and leaves the shared cache as it was, since the account still
    // has the address.
    CHECK(!ResultOf(code->UnlinkAsync(client, {}, {})));
    CHECK(password->IsLinked());
    CHECK(ResultOf(code->UnlinkAsync(client, {}, {})));
    CHECK(!password->IsLinked());
}

TEST_CASE("a code that isn't given is mailed and asked of the player, who may give up") {
    AuthenticatorTest game;
    const auto method = std::make_shared<EmailCodeNakamaAuthenticator>(game.settings, game.identity);
    const Info noCode = Info::ForEmailCode("ann@example.com", "");
    // With no verifier registered there is nobody to ask for a code: signing in throws, while
    // linking reports Fail.
    CHECK(Contains(ErrorOf(game.Authenticate(method, noCode)), "requires IEmailCodeVerifier"));
    CHECK(ResultOf(game.Link(method, noCode)) == Fail);
    // An empty address throws from the call itself and not from the returned task, so there is no
    // task to wait for.
    CHECK_THROWS_AS((void)method->RequestLinkCodeAsync(game.Client<IAccountClient>(), "", {}), ArgumentException);
    CHECK(game.Methods() == "");

    const auto player = std::make_shared<ScriptedVerifier>();
    DravikServices::Add<IEmailCodeVerifier>(player);
    // Until it has a code, the scripted player gives up, which signing in reports as an exception
    // and linking as Cancel. The mail has been requested by then, as the two calls show.
    CHECK(ErrorOf(game.Authenticate(method, noCode)) == "OperationCanceledException: Email verification cancelled.");
    CHECK(ResultOf(game.Link(method, noCode)) == Cancel);
    CHECK(game.Methods() == "AuthenticateEmailRequestCode LinkEmailRequestCode");

    player->code = game.accounts.emailCode;
    CHECK(ResultOf(game.Link(method, noCode)) == Success);
    CHECK(ResultOf(game.Authenticate(method, Info::ForEmailCode("ann@example.com", player->code)))->userId ==
          game.player->userId);
    // The sign-in brought its code along, so no AuthenticateEmailRequestCode stands before its
    // verification.
    CHECK(game.Methods() == "LinkEmailRequestCode LinkEmailVerifyCode AuthenticateEmailVerifyCode");
    // A call that the server ends as cancelled reads the same to the caller as a player who gives
    // up.
    game.backend.Refuse("AuthenticateEmailVerifyCode", StatusCode::Cancelled);
    CHECK(ErrorOf(game.Authenticate(method, noCode)) == "OperationCanceledException: Email verification cancelled.");
}

TEST_CASE("a Google token that is refused in one form is tried once in the other") {
    using enum StatusCode;
    using enum GoogleSignInTokenMode;
    // asIdToken and asCode are the statuses that the server gives to the two forms; forms lists
    // the expected calls in order, T for an ID token and C for a code. In the third row the ID
    // token gets Unauthenticated and the code OK, so linking and signing in must both call "TC"
    // and succeed.
    const struct {
        Type type;
        GoogleSignInTokenMode mode;
        StatusCode asIdToken, asCode;
        const char *forms, *link, *signIn;      // Play Games signs in with the code alone
    } cases[] = {{Type::GoogleSignIn, IdToken, OK, OK, "T", "Success", "ok"},
        {Type::GoogleSignIn, AuthCode, OK, OK, "C", "Success", "ok"},
        {Type::GoogleSignIn, IdToken, Unauthenticated, OK, "TC", "Success", "ok"},
        {Type::GoogleSignIn, AuthCode, OK, InvalidArgument, "CT", "Success", "ok"},
        {Type::GoogleSignIn, IdToken, InvalidArgument, Unauthenticated, "TC", "Fail", "error"},
        {Type::GoogleSignIn, IdToken, InvalidArgument, AlreadyExists, "TC", "AnotherAccountAlreadyExists", "error"},
        {Type::GoogleSignIn, IdToken, AlreadyExists, OK, "T", "AnotherAccountAlreadyExists", "error"},
        {Type::GoogleSignIn, IdToken, Cancelled, OK, "T", "Cancel", "error"},
        {Type::GoogleSignIn, IdToken, Unavailable, OK, "T", "error", "error"},
        {Type::GooglePlayGames, IdToken, OK, OK, "C", "Success", "ok"},
        {Type::GooglePlayGames, IdToken, OK, Unauthenticated, "CT", "Success", "error"},
        {Type::GooglePlayGames, IdToken, Internal, InvalidArgument, "CT", "Fail", "error"},
        {Type::GooglePlayGames, IdToken, OK, Unavailable, "C", "error", "error"}};
    AuthenticatorTest game;
    for (const auto& row : cases) {
        CAPTURE(&row - cases);
        GoogleSignInAuthConfig::TokenMode() = row.mode;
        // Some rows leave a refusal unused, such as the Internal one for AuthenticateGoogle, which
        // would otherwise still be waiting in the next row.
        game.backend.Heal();
        for (const std::string verb : {"AccountService/Link", "Authenticate"}) {
            if (row.asIdToken != OK) game.backend.Refuse(verb + "Google", row.asIdToken);
            if (row.asCode != OK) game.backend.Refuse(verb + "GoogleWithCode", row.asCode);
        }
        // The longer name is replaced first, since the shorter one is its beginning: "LinkGoogle
        // LinkGoogleWithCode" would otherwise end as "TTWithCode" and not as "TC". Asking also
        // moves the mark, so the link and the sign-in are counted apart.
        const auto forms = [&](const std::string& verb) {
            return Replace(
                Replace(Replace(game.Methods(), verb + "GoogleWithCode", "C"), verb + "Google", "T"), " ", "");
        };
        const AuthenticatorPtr method = game.Make(row.type);
        const auto link = game.Link(method, {.token = "g-1"});
        CHECK((ErrorOf(link).empty() ? EnumName(link.Result()) : "error") == row.link);
        CHECK(method->IsLinked() == (std::string(row.link) == "Success"));
        CHECK(forms("Link") == row.forms);
        CHECK(std::string(ErrorOf(game.Authenticate(method, {.token = "g-1"})).empty() ? "ok" : "error") == row.signIn);
        // When the code gets Unauthenticated, Play Games still links by the second form, but its
        // sign-in fails after one call.
        CHECK(forms("Authenticate") == (row.type == Type::GooglePlayGames ? "C" : row.forms));
    }
}

TEST_CASE("a Google method without a token asks the platform, whose refusal ends the link before any call") {
    AuthenticatorTest game;
    for (Type type : {Type::GooglePlayGames, Type::GoogleSignIn}) {
        const AuthenticatorPtr method = game.Make(type);
        // Drops the calls of the previous round, so that the empty list below speaks for this
        // method alone.
        game.Methods();
        // The platform reports a cancellation as text, and capitals must not matter. The next
        // answer has no such word and counts as Fail.
        game.platform->answer = UserAuthInfoResult::Failed("The user has CANCELLED");
        CHECK(ResultOf(game.Link(method, {})) == Cancel);
        game.platform->answer = UserAuthInfoResult::Failed("No network");
        CHECK(ResultOf(game.Link(method, {})) == Fail);
        CHECK(
            Contains(ErrorOf(game.Authenticate(method, {})), "Failed to refresh platform token for merge: No network"));
        // A successful answer with an empty token is treated like a refusal and must not reach the
        // server.
        game.platform->SignInAs("");
        CHECK(ResultOf(game.Link(method, {})) == Fail);
        CHECK(Contains(ErrorOf(game.Authenticate(method, {})), "empty platform token"));
        CHECK(game.Methods() == "");

        game.platform->SignInAs("g-1");
        CHECK(ResultOf(game.Link(method, {})) == Success);
        CHECK(ResultOf(game.Authenticate(method, {}))->userId == game.player->userId);
        // Unlinking lets the second method start, like the first, from an account without a Google
        // link.
        CHECK(ResultOf(method->UnlinkAsync(game.Client<IAccountClient>(), {}, {})));
        CHECK(!ResultOf(method->IsLinkedAsync(game.Client<IAccountClient>(), {})));
    }
}
