#include "backend/identity/Authenticators.h"
#include "backend/identity/DeviceBridge.h"
#include "backend/session/AuthFailures.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/standin/StandInAccounts.h"
#include "engine/async/DelayClock.h"
#include "engine/platform/Files.h"
#include "nakama.pb.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using Handler = NakamaAuthenticationHandler;

namespace {
// Signs the device in by hand, and takes no notice of its token.
struct StubbornAuthenticator final : INakamaAuthenticator {
    std::string AuthenticatorId() const override { return NakamaAuthenticatorIds::Device; }
    Task<SessionPtr> AuthenticateAsyncWithDeviceId(std::shared_ptr<INakamaApiClient>, CancellationToken) override {
        // The task stays open until a test completes its source in calls, whatever becomes of the
        // token. The length of calls is the number of sign-ins begun.
        return calls.emplace_back().Task();
    }
    Task<SessionPtr> AuthenticateAsync(
        std::shared_ptr<INakamaApiClient> client, NakamaAuthenticatorInfo, CancellationToken token) override {
        return AuthenticateAsyncWithDeviceId(client, token);
    }
    Task<LinkResult> LinkAsync(std::shared_ptr<IAccountClient>, NakamaAuthenticatorInfo, CancellationToken) override {
        co_return LinkResult::Fail;
    }
    Task<bool> UnlinkAsync(std::shared_ptr<IAccountClient>, NakamaAuthenticatorInfo, CancellationToken) override {
        co_return false;
    }
    Task<bool> IsLinkedAsync(std::shared_ptr<IAccountClient>, CancellationToken) override { co_return false; }
    bool IsLinked() const override { return false; }
    std::vector<TaskSource<SessionPtr>> calls;
};

// Its preferences can't be opened, which leaves the device's id unreadable and keeps
// AuthenticateDevice from being sent.
struct LockedDevice final : FileDeviceBridge {
    LockedDevice() : FileDeviceBridge("") {}
    bool OpenPreferences(const std::string&) override { return false; }
};

struct SlowKeychain final : IKeychainService {
    // Nobody keeps the source, so the task can't end, and both the time limit and the token are
    // ignored. The start has to give up by its own initTimeoutMs.
    Task<void> WaitForReady(int, CancellationToken) override { return TaskSource<void>().Task(); }
    std::string GetString(const std::string&, const std::string& fallback) override { return fallback; }
    void SetString(const std::string&, const std::string&) override {}
    void DeleteKey(const std::string&) override {}
};
}

// Makes a session without signing in: an access token for an hour and a refresh token for a day,
// both for the same user.
static SessionPtr SessionOf(StandInBackend& backend, const std::string& userId) {
    return std::make_shared<Session>(backend.MakeToken(userId, 3600), backend.MakeToken(userId, 86400), userId);
}

TEST_CASE("the first start signs the device in, and the next one needs no sign-in") {
    SessionTest game;
    const auto start = game.api->InitializeAsync();
    CHECK(game.api->InitializeAsync() == start);
    CHECK(game.api->IsInitializing());
    CHECK(ResultOf(start)->userId == "user-1");
    CHECK(game.listener->Heard() == "finished, hook user-1 new, completed user-1, Success");
    CHECK(game.listener->Tracked() == "first, new, user-1");
    CHECK(game.api->InitializeAsync().Result() == start.Result());
    CHECK(game.Stored(Handler::TokenKey) == game.api->AuthToken());
    CHECK(game.Count("OnSessionInit") == 1);

    AccountListener late;
    // Whoever subscribes after the end still hears the result, and within this call, since the
    // next line takes the subscription away again.
    game.api->SubscribeOnInitCompleted(&late, &AccountListener::OnResult);
    game.api->UnsubscribeOnInitCompleted(&late, &AccountListener::OnResult);
    CHECK(late.Heard() == "Success");

    game.Kill();
    CHECK(game.Initialize().userId == "user-1");
    CHECK(game.listener->Heard() == "finished, hook user-1 recovered, completed user-1, Success");
    CHECK(game.listener->Tracked() == "again, known, user-1");
    // The one device sign-in is from before the kill. The stored token was still good, so not even
    // a refresh was needed.
    CHECK(game.Count("AuthenticateDevice") == 1);
    CHECK(game.Count("SessionRefresh") == 0);
    CHECK(game.Problems() == "");
}

TEST_CASE("a stored session that is about to end is refreshed; the device signs in only when that fails") {
    SessionTest game;
    game.backend.tokenSeconds = 4 * 60;
    game.SignIn();
    const std::string first = game.Stored(Handler::TokenKey);
    game.Restart();
    // Counts the sign-in above, so a case that refreshes stays at 1 and one that falls back to the
    // device comes to 2.
    int signIns = 1;
    SUBCASE("refreshed") {}
    SUBCASE("refreshed without a new refresh token") {
        nakama::api::Session session;
        // This answer leaves out the refresh token. The check at the end that one is stored shows
        // that the old one must be kept.
        session.set_token(game.backend.MakeToken("user-1", 3600));
        session.set_user_id("user-1");
        game.backend.OnBytes(
            "SessionRefresh", [bytes = session.SerializeAsString()](const ReceivedCall&) { return bytes; });
    }
    SUBCASE("rejected") {
        game.backend.RevokeTokens(StandInBackend::TokenUse::Refresh);
        signIns++;
    }
    SUBCASE("answered with nothing") {
        // No bytes at all are a valid protobuf message with empty fields, so parsing succeeds and
        // the missing token has to be noticed afterwards.
        game.backend.OnBytes("SessionRefresh", [](const ReceivedCall&) { return ""; });
        signIns++;
    }
    CHECK(game.Initialize().userId == "user-1");
    CHECK(game.Count("SessionRefresh") == 1);
    CHECK(game.Count("AuthenticateDevice") == signIns);
    CHECK(game.Stored(Handler::TokenKey) != first);
    CHECK(game.Stored(Handler::RefreshTokenKey) != "");  // else the next start would have to sign in anew
    CHECK(game.Stored(Handler::TokenKey) == game.api->AuthToken());
}

TEST_CASE("stored tokens go only when the server has rejected these very ones") {
    // No retries, and AuthenticateDevice is refused below, so no new session can overwrite the
    // stored tokens before they are looked at.
    SessionTest game([](NakamaSettingsAsset& settings) { settings.maxAuthRetries = 0; });
    game.backend.tokenSeconds = 60;
    game.SignIn();
    game.Restart();
    std::string expected = game.Stored(Handler::RefreshTokenKey);
    game.backend.Refuse("AuthenticateDevice", StatusCode::Unavailable);
    game.backend.Hold("SessionRefresh");
    const auto start = game.api->InitializeAsync();
    REQUIRE(game.WaitsAtServer());
    game.backend.Refuse("SessionRefresh", StatusCode::Unauthenticated);

    SUBCASE("rejected") { expected = ""; }
    SUBCASE("no network") { game.backend.Refuse("SessionRefresh", StatusCode::Unavailable); }
    SUBCASE("others were stored meanwhile") {
        const SessionPtr newer = SessionOf(game.backend, "user-1");
        // The rejection is about the tokens that were sent; the newer ones, saved while it was on
        // its way, have to stay.
        game.api->SaveSessionInfo(newer);
        expected = newer->refreshToken;
    }
    game.backend.Release();
    CHECK(ResultOf(start)->result == NakamaInitResult::ConnectionFailed);
    CHECK(game.Stored(Handler::RefreshTokenKey) == expected);
}

// Only the device's ids lead back to the account then; the one of older builds, which nobody uses any more, must not
// be taken for it.
TEST_CASE("who lost a file of the game keeps the account, also when the stored session has ended") {
    SessionTest game;
    game.backend.tokenSeconds = 60;  // so that each start has to ask
    const std::string user = game.SignIn(), ids = game.SaveFolder() + "/backup/mavrin_identity.json";
    game.Pass(2);  // an account made afterwards is younger
    game.End();
    const auto losePreferences = [&] { REQUIRE(Files::Delete(game.SaveFolder() + "/preferences.db")); };
    bool isOldIdAsked = true;  // which makes an account that nobody needs
    SUBCASE("preferences") {
        losePreferences();
        isOldIdAsked = false;
    }
    SUBCASE("preferences, after an older build") {
        losePreferences();
        JsonValue stored = JsonValue::Parse(Files::Read(ids));
        // With this entry blank the old id is asked as well, which makes the second account.
        stored.Set("identity.migrated_to", "");
        Files::Write(ids, stored.ToText());
        SUBCASE("") {}
        SUBCASE("killed when the old id was signed in") {
            // With its tokens revoked this start has to sign in anew. It is broken off once
            // LinkDevice has reached the server, so the rounds below begin with the move to the
            // new ids half done.
            game.backend.RevokeTokens(StandInBackend::TokenUse::Any);
            game.Start();
            game.backend.Hold("AccountService/LinkDevice");
            const auto start = game.api->InitializeAsync();
            REQUIRE(game.WaitsAtServer());
            game.backend.Release();
            game.End(true);
        }
    }
    SUBCASE("ids, while the session was good") {
        // Not valid JSON, so this file is of no use. The start that follows still has a good
        // session; the tokens are revoked after it.
        Files::Write(ids, "{");
        game.Start();
        CHECK(game.SignIn() == user);
        game.End();
    }
    game.backend.RevokeTokens(StandInBackend::TokenUse::Any);
    // The second round starts from what the first has stored, so a way back that works for one
    // start wouldn't pass.
    for (int start = 0; start < 2; start++) {
        game.Start();
        CHECK(game.Initialize().userId == user);
        const auto& accounts = game.backend.Service<StandInAccounts>().state.accounts;
        CHECK(accounts.contains(user));
        CHECK((accounts.size() > 1) == isOldIdAsked);
        game.End();
    }
}

TEST_CASE("tokens of two players, left by a kill between the writes, don't make one session") {
    SessionTest game;
    const auto keychain = DravikServices::Get<IKeychainService>();
    // The refresh token's player gets an account here, the access token's doesn't. The refresh
    // token is expected to win, giving next and not "previous".
    const std::string next = game.backend.Service<StandInAccounts>().FindOrCreate({"email", "next@example.com"});
    keychain->SetString(Handler::TokenKey, game.backend.MakeToken("previous", 3600));
    keychain->SetString(Handler::RefreshTokenKey, game.backend.MakeToken(next, 86400));
    CHECK(game.Initialize().userId == next);
}

TEST_CASE("a sign-in that keeps failing is tried six times, and says why") {
    struct Case {
        StatusCode code;
        const char* detail;
        NakamaInitResult result;
        std::string errorCode;
    };
    // Internal gets DnsLookupFailed from the text of its detail, as the code says nothing of DNS.
    for (const Case& known :
        {Case{StatusCode::Unavailable, "", NakamaInitResult::ConnectionFailed, "NetworkUnavailable"},
            Case{StatusCode::Internal, "DNS is down", NakamaInitResult::ConnectionFailed, "DnsLookupFailed"},
            Case{StatusCode::PermissionDenied, "banned", NakamaInitResult::AuthenticationFailed, "AuthFailed"}}) {
        CAPTURE(known.errorCode);
        SessionTest game([](NakamaSettingsAsset& settings) { settings.authRetryBaseDelayMs = 200; });
        // A listener that throws must neither stop the retries nor keep the other listener from
        // hearing "failed".
        game.api->onAuthenticationFailed.Add(+[](const std::string&) { throw Exception("a faulty listener"); });
        game.backend.Refuse("AuthenticateDevice", known.code, known.detail, 100);
        const auto start = game.api->InitializeAsync();
        // True after the first attempt, while the task runs on through the retries and
        // LastInitResult() is still empty.
        REQUIRE(RunUntil([&] { return game.api->IsInitFinished(); }));
        CHECK(game.Count("AuthenticateDevice") == 1);  // who waits for the start needn't wait for the retries
        CHECK_FALSE(game.api->LastInitResult());

        const NakamaInitEventArgs end = *ResultOf(start);
        CHECK(end.result == known.result);
        CHECK(end.errorCode == known.errorCode);
        CHECK(end.errorMessage == "Device authentication retries exhausted (max retries: 5).");
        // The first attempt and five retries. The listener hears "failed" once more than that,
        // seven times.
        CHECK(game.Count("AuthenticateDevice") == 6);
        CHECK(std::ranges::count(game.listener->heard, "failed") == 7);
        // Attempts are numbered from 0, so the sixth is 5, as in "NetworkUnavailable 5".
        CHECK(game.listener->tracked.back() == known.errorCode + " 5");

        game.backend.Heal();
        CHECK(game.Initialize().IsSuccess());
    }
}

TEST_CASE("the start ends with the result that fits its failure") {
    // Puts the end in one line, "result code: message". A success leaves the last two blank, which
    // gives "Success : ". The start has to count as finished however it ends.
    const auto endOf = [](SessionTest& game) {
        const NakamaInitEventArgs end = game.Initialize();
        CHECK(game.api->IsInitFinished());
        return EnumName(end.result) + " " + end.errorCode + ": " + end.errorMessage;
    };
    SUBCASE("the server isn't up in time") {
        SessionTest game([](NakamaSettingsAsset& settings) {
            settings.initTimeoutMs = 2000;
            DravikServices::Add<IKeychainService>(std::make_shared<SlowKeychain>());
        });
        CHECK(endOf(game) == "ConnectionFailed ConnectionTimeout: Operation timed out after 2000ms.");
    }
    SUBCASE("there is no server") {
        SessionTest game;
        NakamaSettings::Load()->devServer = NakamaSettings::Load()->prodServer = {};
        CHECK(endOf(game) == "ConnectionFailed AuthFailed: Server URL cannot be null or empty");
    }
    SUBCASE("a probe that hangs costs five seconds and nothing else") {
        SessionTest game;
        // The probe gets no answer, so it has to give up by itself and let the sign-in go ahead.
        game.backend.Hold("Echo");
        CHECK(endOf(game) == "Success : ");
        CHECK(game.Logged("Warmup probe timed out after 5000ms"));
    }
    SUBCASE("the device's id can't be read") {
        SessionTest game([](auto&) { DravikServices::Add<IDeviceBridge>(std::make_shared<LockedDevice>()); });
        CHECK_FALSE(game.api->AreAuthenticatorsReady());
        CHECK(game.api->IsLoginTypeSupported(NakamaLoginType::EmailCode));
        CHECK(endOf(game).starts_with("ConnectionFailed ConnectionTimeout: Sticky id store not readable"));
        CHECK(game.Count("AuthenticateDevice") == 0);
    }
    SUBCASE("the server cancels the call") {
        SessionTest game;
        game.backend.Refuse("AuthenticateDevice", StatusCode::Cancelled);
        CHECK(endOf(game) == "Cancelled : ");
        CHECK(game.listener->Tracked() == "first");
    }
    SUBCASE("the server answers with an empty session") {
        SessionTest game([](NakamaSettingsAsset& settings) { settings.maxAuthRetries = 1; });
        game.backend.OnBytes("AuthenticateDevice", [](const ReceivedCall&) { return ""; });
        CHECK(endOf(game).starts_with("AuthenticationFailed : Device authentication retries exhausted"));
    }
    SUBCASE("a hook throws") {
        SessionTest game;
        // Not a coroutine, so it throws at the call itself and doesn't return a failed task.
        game.listener->hook = []() -> Task<void> { throw Exception("no disk"); };
        AccountListener second;
        game.api->onPostAuthentication.Add(&second, &AccountListener::OnHook);
        CHECK(endOf(game) == "AuthenticationFailed : no disk");
        // The hook after the faulty one still runs, but "completed" is missing from what the first
        // listener hears.
        CHECK(second.Heard() == "hook user-1 new");
        CHECK(game.listener->Heard() == "finished, hook user-1 new, AuthenticationFailed");
    }
}

TEST_CASE("a start that its caller cancels is recorded; one that a reset overtakes isn't") {
    SessionTest game;
    game.backend.Hold("AuthenticateDevice");
    const CancellationSource caller;
    const auto start = game.api->InitializeAsync(caller.Token());
    REQUIRE(game.WaitsAtServer());

    const CancellationSource joiner;
    // Joins the start under way with a token of its own; cancelling that ends this task and leaves
    // the start running.
    const auto joined = game.api->StartAuthentificationForDevice(joiner.Token());
    joiner.Cancel();
    REQUIRE(Ends(joined));
    CHECK(joined.IsCancelled());
    CHECK(game.api->IsInitializing());

    // Stays empty for the reset, which ends the task as Cancelled but tells the listener nothing.
    std::string heard;
    SUBCASE("cancelled") {
        caller.Cancel();
        heard = "finished, Cancelled";
    }
    SUBCASE("reset") { game.api->Reset(); }
    CHECK(ResultOf(start)->result == NakamaInitResult::Cancelled);
    CHECK(game.listener->Heard() == heard);
    game.backend.Release();
    CHECK(game.Initialize().IsSuccess());
}

TEST_CASE("the start waits for its hooks, and a slow one is named in the log") {
    SessionTest game;
    const TaskSource<void> hook;
    // The copy in the lambda shares its state with hook, so completing hook below ends the task
    // that the start waits for.
    game.listener->hook = [hook] { return hook.Task(); };
    const auto start = game.api->InitializeAsync();
    // 29 seconds stay under the limit of 30000 ms, and 2 more pass it. The warning doesn't end the
    // wait.
    CHECK_FALSE(Ends(start, 29));
    CHECK(game.Problems() == "");
    CHECK_FALSE(Ends(start, 2));
    const std::string warning = game.Problems();
    CHECK(Contains(warning, "still running after 30000ms"));
    CHECK(Contains(warning, "SessionTest::OnStarted"));
    CHECK(game.listener->Heard() == "finished, hook user-1 new");
    hook.TrySetResult();
    CHECK(ResultOf(start)->IsSuccess());
    CHECK(game.listener->Heard() == "completed user-1, Success");
}

TEST_CASE("a start without network waits for it, gives up in time, and signs in when it comes back") {
    SessionTest game([](NakamaSettingsAsset& settings) {
        settings.maxAuthRetries = 2;
        settings.authRetryMaxDelayMs = 10000;
    });
    StandIns::SetOnline(false);
    const double began = DelayClock::Now();
    const auto start = game.api->InitializeAsync();
    SUBCASE("in the first wait") { game.Pass(3); }
    SUBCASE("between two attempts") { game.Pass(16); }
    SUBCASE("after the end") {
        CHECK(ResultOf(start)->result == NakamaInitResult::ConnectionFailed);
        // Three attempts with 10 seconds each, the cap on the delay, make 30. Were back-off and
        // network wait added up, it would take longer. The tolerance is 0.02 * (1 + 30), about 0.6
        // seconds.
        CHECK(DelayClock::Now() - began == doctest::Approx(30).epsilon(0.02));  // back-off and wait share each cycle
        game.Pass(20);
    }
    CHECK_FALSE(game.api->IsUserAuthenticated());
    StandIns::SetOnline(true);
    // Nothing here calls InitializeAsync again, so the sign-in has to follow from the network's
    // return, also after the start has ended in failure.
    CHECK(RunUntil([&] { return game.api->IsUserAuthenticated() && !game.api->IsInitializing(); }, 0.5));
    CHECK(game.api->LastInitResult()->IsSuccess());
}

TEST_CASE("a game that stays open signs in once a server is back that was out of reach at its start") {
    SessionTest game([](NakamaSettingsAsset& settings) { settings.autoAuth = true; });
    for (const StatusCode code : {StatusCode::Unavailable, StatusCode::Internal}) {
        CAPTURE(int(code));
        game.backend.Refuse("AuthenticateDevice", code, "", 100);
        game.Restart();
        game.Pass(600);
        CHECK_FALSE(game.api->IsUserAuthenticated());
        game.backend.Heal();
        SUBCASE("and the player waits for it") {
            game.Pass(400);
            CHECK(game.api->LastInitResult()->IsSuccess());
        }
        SUBCASE("but not after a logout") {
            // After the logout the same wait as above must bring no sign-in, though the server
            // would now accept one.
            ResultOf(game.api->LogoutAsync());
            game.Pass(400);
            CHECK_FALSE(game.api->IsUserAuthenticated());
        }
        game.listener->Heard();
        ResultOf(game.api->LogoutAsync());
    }
}

TEST_CASE("a device sign-in that was given up but still runs keeps a second one from starting") {
    const auto device = std::make_shared<StubbornAuthenticator>();
    SessionTest game([device](NakamaSettingsAsset& settings) {
        settings.initTimeoutMs = 3000;
        NakamaPackage::RegisterAuthenticator(device);
    });
    // The first attempt times out at 3000 ms, but its device call ignores the token and runs on.
    // The second is turned down because of that, hence the two entries 0 and 1 below.
    const NakamaInitEventArgs end = game.Initialize();
    CHECK(end.result == NakamaInitResult::ConnectionFailed);
    CHECK(end.errorMessage == ISessionRecovery::DeviceAuthStillRunningFailureReason);
    CHECK(game.listener->Tracked() == "first, ConnectionTimeout 0, ConnectionTimeout 1");

    const auto again = game.api->StartAuthentificationForDevice();
    CHECK_THROWS_AS(again.Result(), NativeDeviceAuthDrainTimeoutException);  // at once
    REQUIRE(device->calls.size() == 1);

    // The late answer installs nothing, but it ends the old call and so lets the next start ask
    // the device again.
    device->calls[0].TrySetResult(SessionOf(game.backend, "too late"));
    const auto start = game.api->InitializeAsync();
    REQUIRE(RunUntil([&] { return device->calls.size() == 2; }));
    CHECK_FALSE(game.api->IsUserAuthenticated());
    device->calls[1].TrySetResult(SessionOf(game.backend, "in time"));
    CHECK(ResultOf(start)->userId == "in time");
}

// Each step of the queue, one after the other.
static Task<void> LogOutAfter(int steps, std::shared_ptr<Handler> handler) {
    for (int i = 0; i < steps; i++) co_await Yield();
    NakamaAutoAuthSuppress::SetSuppressed(true);
    handler->Logout(false);
}

TEST_CASE("a sign-in whose answer has come installs nothing after a logout, at whatever step that comes") {
    SessionTest game;
    const auto device = std::make_shared<StubbornAuthenticator>();
    const auto handler = std::make_shared<Handler>(DravikServices::Get<INakamaServer>(), NakamaSettings::Load(),
        DravikServices::Get<IIdentityService>(), DravikServices::Get<IKeychainService>(),
        std::make_shared<NakamaTrackerRegistry>(), nullptr, Handler::Authenticators{device}, nullptr);
    std::set<NakamaInitResult> results;
    // Moves the logout one step further with each round, from before the answer is worked on to
    // after the start has ended.
    for (int steps = 0; steps < 25; steps++) {
        CAPTURE(steps);
        device->calls.clear();
        const auto start = handler->InitializeAsync();
        REQUIRE(RunUntil([&] { return !device->calls.empty(); }));
        device->calls[0].TrySetResult(SessionOf(game.backend, "late"));
        REQUIRE(Ends(WhenAll(start, LogOutAfter(steps, handler))));
        results.insert(start.Result()->result);
        // Holds even where the start ended as Success, as the logout then takes the session away
        // again. Either way no refresh token may stay behind and the suppression mustn't be
        // lifted.
        CHECK_FALSE(handler->IsUserAuthenticated());
        CHECK_FALSE(handler->IsInitFinished());
        CHECK(game.Stored(Handler::RefreshTokenKey) == "");
        CHECK(NakamaAutoAuthSuppress::IsSuppressed());
    }
    // Success means that the logout came after the end, Cancelled that it came in between. Both
    // have to turn up, else 25 steps wouldn't span the sign-in.
    CHECK(results == std::set{NakamaInitResult::Success, NakamaInitResult::Cancelled});  // all steps were passed
}

TEST_CASE("failures of a sign-in are told apart by their whole chain") {
    using Classifier = AuthNetworkFailureClassifier;
    const auto rpc = [](StatusCode code) { return std::make_exception_ptr(RpcException({code, ""})); };
    const auto wrapped = [](const char* message, std::exception_ptr inner = nullptr) {
        return std::make_exception_ptr(Exception(message, inner));
    };
    const auto cleanup = std::make_exception_ptr(InvalidOperationException("Handle is not initialized."));
    // Code and transience are judged apart: Unknown is "AuthFailed" and yet transient. The lookup
    // text wins over "timed out" in the same message, whatever its capitals, and a "Timeout"
    // outside wins over Unavailable inside.
    const std::tuple<std::exception_ptr, std::string, bool> cases[] = {
        {rpc(StatusCode::DeadlineExceeded), "ConnectionTimeout", true},
        {rpc(StatusCode::Unknown), "AuthFailed", true},
        {rpc(StatusCode::Unauthenticated), "AuthFailed", false},
        {wrapped("Failed To Lookup host: timed out"), "DnsLookupFailed", true},
        {wrapped("sign-in", std::make_exception_ptr(IOException("reset"))), "NetworkUnavailable", true},
        {wrapped("Timeout", rpc(StatusCode::Unavailable)), "ConnectionTimeout", true},
        {cleanup, "AuthFailed", false},
    };
    for (const auto& [error, code, isTransient] : cases) {
        CHECK(Classifier::NormalizeErrorCode(error) == code);
        CHECK(Classifier::IsLikelyTransientNetworkFailure(error) == isTransient);
    }
    // The failure sits in the second branch and one level down, so looking at the first inner
    // error wouldn't find it.
    CHECK(Classifier::IsTransientHttpHandlerCleanupFailure(
        std::make_exception_ptr(AggregateException({wrapped("other"), wrapped("outer", cleanup)}))));
    CHECK_FALSE(Classifier::IsTransientHttpHandlerCleanupFailure(wrapped("Handle is not initialized")));
    CHECK(Classifier::Summarize(nullptr) == "Unknown");
    // Names the innermost failure and stops at its first line break.
    CHECK(Classifier::Summarize(wrapped("outer", wrapped("one\r\ntwo"))) == "Exception: one");
    // "Exception: " has 11 bytes, which makes 199 with the 188 letters. The emoji takes 4 bytes in
    // UTF-8; it is dropped whole, so that no part of a character stays behind.
    CHECK(Classifier::Summarize(wrapped((std::string(188, 'a') + "😀").c_str())).size() == 199);
}
