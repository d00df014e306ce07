#include "backend/standin/StandInAccounts.h"

#include "engine/async/DelayClock.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "tests/backend/OnlineTest.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

using namespace Nakama;

// An exception other than RpcException isn't caught and fails the test, so a wrong kind of error
// can't pass as a status.
static StatusCode CodeOf(const AnyTask& task) {
    REQUIRE(Ends(task));
    if (task.IsSucceeded()) return StatusCode::OK;
    try {
        std::rethrow_exception(task.Error());
    } catch (const RpcException& refusal) {
        return refusal.Code();
    }
}
static SessionPtr SignIn(OnlineTest& game, const std::string& device) {
    const SessionPtr session = ResultOf(game.Client<INakamaApiClient>()->AuthenticateDeviceAsync(device, ""));
    // Calls that are given no token then act as this user.
    game.player->token = session->token;
    return session;
}

TEST_CASE("the stand-in lets nobody in without the right key or token") {
    OnlineTest game;
    // Connecting with a wrong key need only end; the refusal is looked for at the first sign-in.
    REQUIRE(Ends(game.server->InitializeAsync({game.backend.Address(), "wrong"})));
    const auto api = game.Client<INakamaApiClient>();
    CHECK(CodeOf(api->AuthenticateDeviceAsync("phone", "")) == StatusCode::Unauthenticated);
    game.server->PrepareForReinitialization();
    REQUIRE(game.Connect());
    const SessionPtr session = SignIn(game, "phone");
    const auto ask = [&](std::string token) {
        return CodeOf(game.Client<IAccountClient>()->GetAccountAsync({}, token));
    };

    CHECK(ResultOf(game.Client<IAccountClient>()->GetAccountAsync()).user->id == session->userId);
    // In turn: no token, one that isn't signed, a changed signature, a refresh token used for
    // access, and a token for the right user from another server, whose random key differs.
    for (const std::string& token : {std::string(), std::string("a.b.c"), session->token + "x", session->refreshToken,
             StandInBackend().MakeToken(session->userId, 60)})
        CHECK(ask(token) == StatusCode::Unauthenticated);
    CHECK(CodeOf(api->SessionRefreshAsync(session->token)) == StatusCode::Unauthenticated);

    // Revokes access tokens alone by default, so the refresh token can still fetch a new one.
    game.backend.RevokeTokens();
    CHECK(ask(session->token) == StatusCode::Unauthenticated);
    const SessionPtr renewed = ResultOf(api->SessionRefreshAsync(session->refreshToken));
    CHECK(ask(renewed->token) == StatusCode::OK);
    // A day beyond the 30 days of a refresh token, and far beyond the hour of an access token.
    game.backend.clockOffset = TimeSpan::FromDays(31);
    CHECK(ask(renewed->token) == StatusCode::Unauthenticated);
    CHECK(CodeOf(api->SessionRefreshAsync(renewed->refreshToken)) == StatusCode::Unauthenticated);
}

TEST_CASE("the stand-in holds several methods, loses answers and survives its handlers") {
    OnlineTest game;
    REQUIRE(game.Connect());
    const auto api = game.Client<INakamaApiClient>();
    StandInAccounts& accounts = game.backend.Service<StandInAccounts>();

    // The two kinds of hold side by side: Echo waits before its handler, the sign-in after it.
    // That is why "user-1" exists below while both calls still count as waiting.
    game.backend.Hold("Echo");
    game.backend.HoldAnswer("AuthenticateDevice");
    auto echo = api->EchoAsync();
    auto first = api->AuthenticateDeviceAsync("first", "");
    CHECK_FALSE(Ends(echo, 10));
    CHECK(game.backend.WaitingCalls() == 2);
    CHECK(accounts.UserOf({"device", "first"}) == "user-1");
    game.backend.Release("AuthenticateDevice");
    CHECK(CodeOf(first) == StatusCode::OK);
    CHECK_FALSE(echo.IsCompleted());
    // Breaks the connection of the call still held, which ends it as Unavailable instead of
    // leaving it open.
    game.backend.Stop();
    CHECK(CodeOf(echo) == StatusCode::Unavailable);
    game.backend.Start();

    // The client sees a failure though the account was made, as when a connection drops after the
    // server has done its work.
    game.backend.LoseAnswer("AuthenticateDevice");
    CHECK(CodeOf(api->AuthenticateDeviceAsync("second", "")) == StatusCode::Unavailable);
    CHECK(accounts.UserOf({"device", "second"}) == "user-2");

    // Takes the place of the present handler. The exception is no RpcException, so Answer reports
    // it as Internal.
    game.backend.OnBytes("Version", [](const ReceivedCall&) -> std::string { throw std::out_of_range("oops"); });
    CHECK(CodeOf(api->GetVersionAsync()) == StatusCode::Internal);
}

TEST_CASE("the held clock never outruns an answer, and moves on where the server holds it") {
    OnlineTest game;
    REQUIRE(game.Connect());
    const auto api = game.Client<INakamaApiClient>();
    for (int i = 0; i < 50; i++) {
        const CancellationSource limit(5);
        auto echo = api->EchoAsync(limit.Token());
        // The frame is longer than the limit of 5. If the clock moved before the answer was in,
        // the call would be cancelled; fifty rounds give such a race a chance to show.
        game.run->Frame(10);
        REQUIRE(echo.IsSucceeded());
    }
    game.backend.Hold("Echo");
    const double start = DelayClock::Now();
    const CancellationSource limit(5);
    CHECK(CodeOf(api->EchoAsync(limit.Token())) == StatusCode::Cancelled);
    // With the server holding the call, the clock has to reach the limit by itself. The tolerance
    // comes to about 0.12.
    CHECK(DelayClock::Now() - start == doctest::Approx(5).epsilon(0.02));
    CHECK(game.backend.WaitingCalls() == 0);
}

TEST_CASE("the server outlives its devices, and with a file the process") {
    OnlineTest game;
    REQUIRE(game.Connect());
    Preferences::SetInt("mine", 1);
    const std::string userId = SignIn(game, "phone")->userId;
    game.SwitchTo(1);
    // Preferences belong to a device, accounts to the server: the second device starts empty and
    // signs in as another user.
    CHECK_FALSE(Preferences::HasKey("mine"));
    CHECK(SignIn(game, "tablet")->userId != userId);
    game.SwitchTo(0);
    game.Kill();
    CHECK(Preferences::HasKey("mine"));
    CHECK(SignIn(game, "phone")->userId == userId);

    const auto connect = [&](const StandInBackend& backend) {
        game.server->PrepareForReinitialization();
        REQUIRE(Ends(game.server->InitializeAsync(game.At(backend))));
    };
    const std::string file = game.SaveFolder() + "/server.json";
    {
        // The inner scope destroys this server before the next one reads its file.
        StandInBackend kept(file);
        connect(kept);
        SignIn(game, "phone");
    }
    StandInBackend again(file);
    connect(again);
    // No new sign-in: the token from the first server is accepted because the signing key and the
    // eras came back with the file.
    CHECK(ResultOf(game.Client<IAccountClient>()->GetAccountAsync()).devices.at(0).id == "phone");

    // One text is cut off, the other is whole JSON without a signing key. Both must be moved aside
    // unchanged, not overwritten.
    for (const char* text : {"{ \"signingKey\": \"12", "{ \"notes\": \"of somebody else\" }"}) {
        Files::Write(file, text);
        StandInBackend(file).Stop();
        CHECK(Files::Read(file + ".damaged") == text);
    }
}

TEST_CASE("a scripted game signs in only where it is given a server") {
    TestGame game({.scene = ""});
    CHECK_FALSE(NakamaSettings::Load()->autoAuth);
    game.Do("server");
    game.Start();
    CHECK(NakamaSettings::Load()->autoAuth);
    CHECK(NakamaSettings::Load()->EnvironmentDefinition().host == game.options.server->Address());
}
