/*
 * Tests how a call that the server refuses as unauthenticated gets a usable session and goes out
 * again. RecoveryTest signs in as user-1 and revokes the access tokens, so the next call starts a
 * recovery; Hold and Release stop it at a chosen point while the test interferes. Outcomes are
 * read from stored tokens, call counts, the listener's record and the diagnostics snapshot. The
 * last test needs finer control and puts Scripted in place of both the session layer and the
 * channel.
 */
#include "backend/accounts/AccountService.h"
#include "backend/core/Errors.h"
#include "backend/identity/IdentityService.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/standin/StandInAccounts.h"
#include "engine/async/DelayClock.h"
#include "nakama.pb.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using Handler = NakamaAuthenticationHandler;
using Interceptor = SessionRecoveryInterceptor;
using Path = SessionRecoveryDebugPath;
using Replay = SessionReplayDebugResult;

namespace {
// Signed in, and the server no longer accepts the access token.
struct RecoveryTest : SessionTest {
    // The checks below rely on this sign-in: it makes the account user-1, and it is the one
    // AuthenticateDevice call that they count where no second device sign-in may happen.
    explicit RecoveryTest(Adjust adjust = nullptr) : SessionTest(std::move(adjust)) {
        REQUIRE(SignIn() == "user-1");
        backend.RevokeTokens();
    }
    static Task<Account> Call(CancellationToken token = {}) {
        return NakamaPackage::AccountService()->GetCurrentAccountAsync(token);
    }
    // Ends comes first, so the error is read only from a call that has ended. Unauthenticated is
    // the call's own error; a timeout or a failed refresh behind it must not show up here in its
    // place.
    static bool IsRefused(const Task<Account>& call) {
        return Ends(call) && HasStatus(call.Error(), StatusCode::Unauthenticated);
    }
    static SessionRecoveryDebugSnapshot Snapshot() { return NakamaPackage::SessionRecoveryDebugService()->Snapshot(); }
    // The constructor has revoked only the access tokens. With the refresh tokens gone as well, a
    // recovery has just the device's sign-in left.
    void RejectRefresh() { backend.RevokeTokens(StandInBackend::TokenUse::Refresh); }
    // Makes the refresh answer with any player the test likes, with an access token for an hour
    // (3600 seconds) and a refresh token for a day (86400). The message is turned into bytes here
    // and captured by value, because the handler runs long after the local session is gone.
    void RefreshGives(const std::string& userId, bool withRefreshToken = true) {
        nakama::api::Session session;
        session.set_token(backend.MakeToken(userId, 3600));
        if (withRefreshToken) session.set_refresh_token(backend.MakeToken(userId, 86400));
        session.set_user_id(userId);
        backend.OnBytes("SessionRefresh", [bytes = session.SerializeAsString()](const ReceivedCall&) { return bytes; });
    }
    static constexpr const char* method = "AccountService/GetAccount";
};

// A session layer and a channel that the test answers by hand.
struct Scripted final : ISessionRecovery, ISessionProvider {
    std::string UserId() const override { return "me"; }
    std::optional<std::string> AuthToken() const override { return "old"; }
    std::optional<std::string> RefreshToken() const override { return {}; }
    bool IsAuthenticated() const override { return true; }
    // Hands out a task that the test completes by hand. Copies of a TaskSource share their state,
    // so the captured copy cancels the same task; the registration is held in a member to outlast
    // this method.
    Task<SessionPtr> EnsureFreshSessionAsync(CancellationToken token) override {
        stay = token.OnCancel([source = recovery] { source.TrySetCancelled(); });
        return recovery.Task();
    }
    AsyncUnaryCall Send(UnaryCall call) {
        NakamaMetadata number;
        // Taken before the push, so the first call is number 0 and its replay number 1. Headers
        // and trailers both carry the number, which is how the test tells whose answer reached the
        // caller.
        number.Add("call", std::to_string(sent.size()));
        sent.push_back(std::move(call));
        return {answers.emplace_back().Task(), Task<NakamaMetadata>::FromResult(number), [] { return RpcStatus(); },
            [number] { return number; }, [this] { disposed++; }};
    }
    TaskSource<SessionPtr> recovery;
    CancellationCallback stay;
    std::vector<UnaryCall> sent;
    std::vector<TaskSource<std::shared_ptr<const Message>>> answers;
    int disposed = 0;
};
}

// Takes a list and not a map, so that a test can give the same key twice.
static NakamaMetadata HeadersOf(std::initializer_list<NakamaMetadata::Entry> entries) {
    NakamaMetadata headers;
    for (const auto& [key, value] : entries) headers.Add(key, value);
    return headers;
}

TEST_CASE("ten calls with a broken token cause one refresh and ten replays") {
    SessionTest game;
    std::string reason;
    const auto debug = NakamaPackage::SessionRecoveryDebugService();
    CHECK_FALSE(debug->TryInvalidateAccessToken(reason));
    CHECK(reason == "No authenticated session.");
    game.SignIn();
    REQUIRE(debug->TryInvalidateAccessToken(reason));
    CHECK(debug->Snapshot().accessTokenInvalidated);

    game.backend.Hold("SessionRefresh");  // until all ten have been refused, however busy the machine is
    std::vector<Task<Account>> calls;
    for (int i = 0; i < 10; i++) calls.push_back(RecoveryTest::Call());
    REQUIRE(game.WaitsAtServer());
    // The refresh is still held, so breaking tokens now would interfere with a flight that ten
    // calls wait for; the service has to say no.
    CHECK_FALSE(debug->TryInvalidateAccessAndRefreshTokens(reason));
    CHECK(reason == "A session recovery is already running.");
    game.backend.Release();
    for (const Task<Account>& call : calls) CHECK(ResultOf(call).user->id == "user-1");

    CHECK(game.Count("SessionRefresh") == 1);
    // Ten refused first tries and ten replays. The test stops here if the count is off, as the
    // next line reads the last call received.
    REQUIRE(game.Count(RecoveryTest::method) == 20);
    // The last call to arrive is a replay, and it must carry the token the refresh stored, not the
    // broken one.
    CHECK(game.backend.Calls().back().Header("authorization") == "Bearer " + game.Stored(Handler::TokenKey));
    const SessionRecoveryDebugSnapshot after = debug->Snapshot();
    CHECK(after.lastRecoveryPath == Path::Refresh);
    CHECK(after.lastReplayResult == Replay::Succeeded);
    CHECK(after.lastReplayMethod == "/nakama.api.AccountService/GetAccount");
    CHECK(after.accessTokenExpirationUnixTimeSeconds > DateTime::UtcNow().UnixSeconds());
    // The mark belonged to the replaced token; the session from the refresh starts without it.
    CHECK_FALSE(after.accessTokenInvalidated);
    CHECK_FALSE(after.recoveryInProgress);
    CHECK(game.listener->Heard() == "");
    CHECK(game.Problems() == "");
}

TEST_CASE("a call that is refused only after the refresh takes the new token, and causes no second refresh") {
    RecoveryTest game;
    game.backend.Hold("SessionRefresh");
    const auto first = game.Call();
    REQUIRE(game.WaitsAtServer());
    // The first call already waits for the refresh. The second one leaves with the old token and
    // is held at the server, so that its refusal can be made to arrive after the new session is
    // in.
    game.backend.Hold(game.method);
    const auto second = game.Call();
    REQUIRE(game.WaitsAtServer(2));
    game.backend.Release("SessionRefresh");
    // Three are the first try of each call and the replay of the first. Reaching that count proves
    // the new session is installed before the second call is let go and refused.
    REQUIRE(RunUntil([&] { return game.Count(game.method) == 3; }));  // the first one goes out again
    game.backend.Release();
    CHECK(ResultOf(first).user->id == "user-1");
    CHECK(ResultOf(second).user->id == "user-1");
    CHECK(game.Count("SessionRefresh") == 1);
}

TEST_CASE("a call that is refused only after a refresh goes out again, though the newer session has ended, too") {
    RecoveryTest game;
    game.backend.Hold(game.method);
    const auto slow = game.Call();
    REQUIRE(game.WaitsAtServer());
    // Refreshes without any call having been refused, while the slow one is still on its way with
    // the old token.
    ResultOf(DravikServices::Get<ISessionRecovery>()->EnsureFreshSessionAsync({}));
    game.backend.RevokeTokens();                // as a server does that was started anew
    game.backend.Release();
    CHECK(ResultOf(slow).user->id == "user-1");
    // The first try had the old token, the second took the newer one that was already there, and
    // the third followed a real recovery. Of the two refreshes, the test asked for one and the
    // second refusal caused the other.
    CHECK(game.Count(game.method) == 3);
    CHECK(game.Count("SessionRefresh") == 2);
    CHECK(game.Snapshot().lastReplayResult == Replay::Succeeded);
}

TEST_CASE("a rejected refresh goes on to the device's sign-in; any other failure doesn't") {
    RecoveryTest game;
    // doctest runs the test from the top for each subcase, so each has its own game and its own
    // token here.
    const std::string refreshToken = game.Stored(Handler::RefreshTokenKey);
    SUBCASE("rejected") {
        game.RejectRefresh();
        CHECK(ResultOf(game.Call()).user->id == "user-1");
        CHECK(game.Snapshot().lastRecoveryPath == Path::DeviceAuthentication);
        CHECK(game.listener->Heard() == "");
    }
    // The device's sign-in would be the next step but is barred, so the recovery fails for good
    // and the listener hears why. The count of 1 is the constructor's sign-in.
    SUBCASE("rejected while automatic sign-in is off") {
        game.RejectRefresh();
        NakamaAutoAuthSuppress::SetSuppressed(true);
        CHECK(game.IsRefused(game.Call()));
        CHECK(game.listener->Heard() == "not recovered: Auto-auth is suppressed until explicit login.");
        CHECK(game.Stored(Handler::RefreshTokenKey) == "");
        CHECK(game.Count("AuthenticateDevice") == 1);
    }
    // An unreachable server says nothing about the refresh token, so the token is kept and no
    // device sign-in is tried. The refusal is used up by the first refresh, and the one for the
    // second call gets through.
    SUBCASE("no network, and the next call tries anew") {
        game.backend.Refuse("SessionRefresh", StatusCode::Unavailable);
        CHECK(game.IsRefused(game.Call()));
        CHECK(game.listener->Heard().starts_with("not recovered: RpcException"));
        CHECK(game.Stored(Handler::RefreshTokenKey) == refreshToken);
        CHECK(ResultOf(game.Call()).user->id == "user-1");
        CHECK(game.Count("AuthenticateDevice") == 1);
    }
    // Here the refresh succeeds as a call but brings nothing to install. The caller sees only his
    // own refusal; the reason is found in the snapshot.
    SUBCASE("an answer without a session") {
        game.backend.OnBytes("SessionRefresh", [](const ReceivedCall&) { return ""; });
        CHECK(game.IsRefused(game.Call()));
        CHECK(game.Snapshot().lastRecoveryFailure == "Session refresh returned an unusable session.");
    }
    SUBCASE("an answer without a refresh token keeps the old one") {
        game.RefreshGives("user-1", false);
        CHECK(ResultOf(game.Call()).user->id == "user-1");
        CHECK(game.Stored(Handler::RefreshTokenKey) == refreshToken);
    }
    // In the test before this one a call went out three times, as its second try used a token that
    // was already there. Here the second try follows a refresh made for it, so another refusal is
    // final and the count stays at 2.
    SUBCASE("a replay that is refused is the last try") {
        game.backend.Refuse(game.method, StatusCode::Unauthenticated, "", 5);
        CHECK(game.IsRefused(game.Call()));
        CHECK(game.Count(game.method) == 2);
        CHECK(game.Snapshot().lastReplayResult == Replay::Failed);
    }
}

TEST_CASE("a call is never replayed for another player, and all hear of him before the caller hears anything") {
    RecoveryTest game;
    // The refresh answers with the account of somebody else, user-2, though user-1 made the call.
    game.RefreshGives(game.backend.Service<StandInAccounts>().FindOrCreate({"email", "other@example.com"}));
    const auto identity = DravikServices::Get<IIdentityService>();
    const std::string installation = identity->GetInstallationId();
    const CancellationToken oldScope = game.listener->scope;
    // The listener's hook returns this task, so the change of player stays half done until a
    // subcase settles it.
    const TaskSource<void> hook;
    game.listener->hook = [hook] { return hook.Task(); };

    const auto call = game.Call();
    // The new player is already installed and announced, the old scope cancelled and the
    // installation id changed, yet the caller must go on waiting while a hook runs. For the same
    // reason the recovery still counts as running.
    CHECK_FALSE(Ends(call, 1));
    CHECK(game.listener->Heard() == "hook user-2 recovered");
    CHECK(game.listener->Tracked() == "user-2");
    CHECK(oldScope.IsCancelled());
    CHECK(identity->GetInstallationId() != installation);
    CHECK(game.Snapshot().recoveryInProgress);

    // The recovery itself succeeds and user-2 stays, but the waiting call belonged to user-1, so
    // it ends with its first error.
    SUBCASE("the hooks end") {
        hook.TrySetResult();
        CHECK(game.IsRefused(call));
        CHECK(game.listener->Heard() == "completed user-2");
        CHECK(game.Snapshot().lastReplayResult == Replay::RefusedIdentityMismatch);
    }
    // Data of the previous player may be left over when a hook fails, so user-2 isn't kept either.
    SUBCASE("a hook fails, so nobody stays signed in") {
        hook.TrySetException(Exception("no disk"));
        CHECK(game.IsRefused(call));
        CHECK(game.listener->Heard() == "not recovered: Recovered-session cleanup failed: no disk");
        CHECK_FALSE(game.api->IsUserAuthenticated());
    }
    // A cancelled hook is not a failed one: the call is still refused, but user-2 remains signed
    // in.
    SUBCASE("a hook that a reset cancels logs nobody out") {
        game.api->Reset();
        hook.TrySetCancelled();
        CHECK(game.IsRefused(call));
        CHECK(game.api->UserId() == "user-2");
    }
    // Holds for all three subcases: the first try is the only one the server ever saw.
    CHECK(game.Count(game.method) == 1);
}

TEST_CASE("where the change to a recovered player fails, the device signs in again by itself") {
    RecoveryTest game([](NakamaSettingsAsset& settings) { settings.autoAuth = true; });
    game.RefreshGives(game.backend.Service<StandInAccounts>().FindOrCreate({"email", "other@example.com"}));
    game.listener->hook = [] { return Task<void>::FromException(Exception("no disk")); };
    CHECK(game.IsRefused(game.Call()));
    CHECK_FALSE(game.api->IsUserAuthenticated());
    // Nobody is signed in at this point, so the failing hook is gone before the automatic sign-in
    // completes. That sign-in goes by the device and brings back user-1, not the user-2 of the
    // refresh.
    game.listener->hook = nullptr;
    CHECK(RunUntil([&] { return game.api->IsUserAuthenticated(); }, 1));
    CHECK(game.api->UserId() == "user-1");
}

TEST_CASE("a logout during a recovery leaves nobody signed in") {
    RecoveryTest game;
    // The subcases only choose where the flight stands when the logout comes; the steps after them
    // are shared.
    SUBCASE("before the call is refused") { game.backend.Hold(game.method); }
    SUBCASE("in the refresh") { game.backend.HoldAnswer("SessionRefresh"); }
    SUBCASE("in the device's sign-in") {
        game.RejectRefresh();
        game.backend.HoldAnswer("AuthenticateDevice");
    }
    const auto call = game.Call();
    REQUIRE(game.WaitsAtServer());
    ResultOf(game.api->LogoutAsync());
    // Lets the answer arrive after the logout. A session that it brings must not be installed any
    // more.
    game.backend.Release();
    CHECK(game.IsRefused(call));
    // Gives late work a second to do harm before the checks look.
    game.Pass(1);
    CHECK_FALSE(game.api->IsUserAuthenticated());
    CHECK(game.Stored(Handler::RefreshTokenKey) == "");
    CHECK(game.listener->Heard() == "logout");
    CHECK(game.Snapshot().lastRecoveryPath == Path::None);
}

TEST_CASE("a session installed during a recovery wins, and the waiting call goes out with it") {
    RecoveryTest game;
    // Without the newer session, this rejected refresh would lead on to the device's sign-in. The
    // session saved meanwhile makes that needless, and the flight ends as Superseded.
    game.RejectRefresh();
    game.backend.Hold("SessionRefresh");
    const auto call = game.Call();
    REQUIRE(game.WaitsAtServer());
    const auto newer = std::make_shared<Session>(game.backend.MakeToken("user-1", 3600), "newer", "user-1");
    game.api->SaveSessionInfo(newer);
    game.backend.Release();
    CHECK(ResultOf(call).user->id == "user-1");
    CHECK(game.Stored(Handler::RefreshTokenKey) == "newer");
    CHECK(game.Snapshot().lastRecoveryPath == Path::Superseded);
}

TEST_CASE("who stops waiting for a recovery gets his call's own error, and disturbs nobody") {
    RecoveryTest game([](NakamaSettingsAsset& settings) { settings.initTimeoutMs = 4000; });
    game.backend.Hold("SessionRefresh");
    const CancellationSource impatient;
    // Both calls wait for the same held refresh, but only the first has a token that can be
    // cancelled.
    const auto first = game.Call(impatient.Token()), second = game.Call();
    REQUIRE(game.WaitsAtServer());
    impatient.Cancel();
    CHECK(game.IsRefused(first));
    // Cancelling one waiter must not cancel the shared recovery under the other.
    CHECK_FALSE(second.IsCompleted());
    SUBCASE("the server answers") {
        game.backend.Release();
        CHECK(ResultOf(second).user->id == "user-1");
    }
    SUBCASE("it never does") {
        // A little more than the 4000 ms set above, so the recovery's own time limit ends the
        // wait. The caller gets his refusal; the timeout is told only in the snapshot.
        CHECK(Ends(second, 4.2));
        CHECK(game.IsRefused(second));
        CHECK(Contains(game.Snapshot().lastRecoveryFailure, "Operation timed out after 4000ms."));
    }
}

TEST_CASE("a recovery that a listener to the failed one asks for starts after the listener") {
    // Static, because the listener is turned into a plain function pointer by the + and so can't
    // capture anything.
    static Task<SessionPtr> second;
    static double secondsInListener;
    RecoveryTest game;
    const auto recovery = DravikServices::Get<ISessionRecovery>();
    // Statics survive from one subcase to the next, so the task of the previous run has to be
    // cleared.
    second = {};
    recovery->onSessionRecoveryFailed.Add(+[](const std::string&) {
        // Asks only once; otherwise a second failure would call the listener again and start yet
        // another recovery.
        if (second.IsSet()) return;
        second = DravikServices::Get<ISessionRecovery>()->EnsureFreshSessionAsync();
        // Moves the clock while the listener is still running. After 0 seconds the second recovery
        // still gets its session, after 61 it ends without one.
        DelayClock::Advance(secondsInListener);
    });
    SUBCASE("soon") { secondsInListener = 0; }
    SUBCASE("too late") { secondsInListener = 61; }
    // Only the first refresh is refused, so the second recovery can succeed if it is in time.
    game.backend.Refuse("SessionRefresh", StatusCode::Internal);
    CHECK_FALSE(ResultOf(recovery->EnsureFreshSessionAsync()));
    CHECK(bool(ResultOf(second)) == (secondsInListener == 0));
}

TEST_CASE("only calls with the session's own token are recovered, and never those that make sessions") {
    const NakamaMetadata own = HeadersOf({{"authorization", "bearer t"}});
    // Each row has the method, the call's headers, the session's token and whether to recover.
    // "bearer" matches in any case, but the token must match exactly, so "t" is not "T".
    // AuthenticateGift shows that a name beginning with Authenticate isn't enough to bar a call of
    // another service. Two authorization headers are refused even when they agree.
    const std::tuple<const char*, NakamaMetadata, const char*, bool> cases[] = {
        {"/nakama.api.Nakama/Echo", own, "t", true},
        {"/nakama.api.Gifts/AuthenticateGift", own, "t", true},
        {"/nakama.api.Nakama/AuthenticateDevice", own, "t", false},
        {"/nakama.api.Nakama/SessionRefresh", own, "t", false},
        {"/nakama.api.Nakama/OnSessionInit", own, "t", false},
        {"/nakama.api.Nakama/Echo", own, "T", false},
        {"/nakama.api.Nakama/Echo", HeadersOf({{"authorization", "Bearer "}}), "", false},
        {"/nakama.api.Nakama/Echo", HeadersOf({{"authorization", "Basic t"}}), "t", false},
        {"/nakama.api.Nakama/Echo", HeadersOf({{"authorization", "Bearer t"}, {"Authorization", "Bearer t"}}), "t",
            false},
        {"/nakama.api.Nakama/Echo", {}, "t", false},
        {"", own, "t", false},
    };
    for (const auto& [method, headers, token, isRecovered] : cases)
        CHECK(Interceptor::ShouldRecover(method, headers, token) == isRecovered);

    // Both spellings of the old header go, and a single one with the new token comes first;
    // version is kept and the time is added at the end.
    const NakamaMetadata source = HeadersOf({{"Authorization", "a"}, {"version", "1"}, {"authorization", "b"}});
    CHECK(Interceptor::ReplaceReplayHeaders(source, "new", "7").Entries() ==
          HeadersOf({{"authorization", "Bearer new"}, {"version", "1"}, {"sentat", "7"}}).Entries());
}

TEST_CASE("the caller holds one call, whichever of the two answers") {
    AccountTest game({.hasServer = false});
    const auto other = std::make_shared<Scripted>();
    bool isStillInstalled = true;
    // The third argument plays the session layer: start sends the replay, and the result then says
    // whether the session is still installed. The last one makes reports that throw, so every
    // subcase that reports a result also shows that this can't spoil the call.
    const auto interceptor = std::make_shared<Interceptor>(
        other, other,
        [&](const SessionPtr& session, const Interceptor::ReplayStart& start) {
            start(session->token);
            return isStillInstalled;
        },
        [] { return "7"; }, 60000,
        [](const std::string&) { return [](Replay, const std::string&) { throw Exception("a faulty report"); }; });
    const AsyncUnaryCall call = interceptor->AsyncUnary(
        {.method = "/service/Ask", .headers = HeadersOf({{"authorization", "Bearer old"}}), .timeoutSeconds = 2},
        [&](UnaryCall request) { return other->Send(std::move(request)); });
    other->answers[0].TrySetException(RpcException({StatusCode::Unauthenticated, "expired"}));
    // Uses up 1.5 of the call's 2 seconds, which leaves the 0.5 that the subcases below work with.
    CHECK_FALSE(Ends(call.response, 1.5));
    // The first try has ended, but the call the caller holds has not, so no status may be had yet.
    CHECK_THROWS_WITH(call.getStatus(), "Status can only be accessed once the call has finished.");
    const auto recover = [&] { other->recovery.TrySetResult(std::make_shared<Session>("new", "", "me")); };

    // The number of the sent call whose answer the caller should get: 0, the refused first try,
    // unless the replay wins.
    std::string answeredBy = "0";
    SUBCASE("the replay, which has what is left of the time") {
        recover();
        REQUIRE(RunUntil([&] { return other->sent.size() == 2; }));
        // The replay gets 2 - 1.5 = 0.5 seconds, not a fresh 2, so recovering never makes a call
        // last longer than its caller allowed.
        CHECK(*other->sent[1].timeoutSeconds == doctest::Approx(0.5));
        other->answers[1].TrySetResult(nullptr);
        answeredBy = "1";
    }
    // Waits 0.6 seconds, just past the 0.5 that are left.
    SUBCASE("the deadline ends the wait") { CHECK(Ends(call.response, 0.6)); }
    SUBCASE("the caller drops it") { call.dispose(); }
    SUBCASE("the recovery throws") { other->recovery.TrySetException(Exception("broken")); }
    // The replay is already sent when the session turns out to be gone. It is disposed, and the
    // caller gets the first error.
    SUBCASE("the session changes as the replay starts") {
        isStillInstalled = false;
        recover();
        CHECK(RunUntil([&] { return other->disposed == 1; }));
    }
    REQUIRE(Ends(call.response, 0.1));
    // Compares the error object itself: the caller gets the very one of the first try, not a new
    // one with a similar text.
    CHECK(call.response.Error() == (answeredBy == "0" ? other->answers[0].Task().Error() : nullptr));
    // Headers and trailers must come from the same call as the answer, never a mixture of the two.
    CHECK(*ResultOf(call.responseHeaders).Find("call") == answeredBy);
    CHECK(*call.getTrailers().Find("call") == answeredBy);
}
