#include "tests/backend/OnlineTest.h"

#include "generic.pb.h"
#include <doctest/doctest.h>

using namespace Nakama;

// The exact list of ips that the Echo answer must bring back in the first case; one more entry
// would fail the comparison.
static const std::vector<std::string> local{"127.0.0.1"};

namespace {
// Takes its time, so that a start can be caught on its way.
struct SlowClient : INakamaClient, IInitializableAsync {
    // Setup lasts until the test completes the gate. If it never does, the start can end only by
    // being cancelled or superseded.
    Task<void> InitializeAsync(std::shared_ptr<INakamaServer>) override { return gate.Task(); }
    TaskSource<void> gate;
};
}

TEST_CASE("who asks for the server that is being started joins, another server wins") {
    OnlineTest game;
    StandInBackend other;
    const auto slow = std::make_shared<SlowClient>();
    game.server->RegisterClient(slow);
    // Nothing is awaited between the two requests, and the slow client keeps the first start open,
    // so the second finds it still on its way.
    auto first = game.server->InitializeAsync(game.At(game.backend)),
         joined = game.server->InitializeAsync(game.At(game.backend));
    // The joined request gets the very same task, so both callers see one outcome.
    CHECK(first == joined);
    auto newer = game.server->InitializeAsync(game.At(other));
    CHECK(game.Problems().find("Superseding in-flight initialization.") != std::string::npos);
    REQUIRE(Ends(first));
    CHECK(first.IsCancelled());
    // The gate opens only now, after the first start was seen to end. So superseding doesn't wait
    // for a client that is still being set up.
    slow->gate.TrySetResult();
    REQUIRE(Ends(newer));
    CHECK(newer.IsSucceeded());
    auto echo = game.Client<INakamaApiClient>()->EchoAsync();
    REQUIRE(Ends(echo));
    CHECK(echo.Result().ips == local);
    CHECK(other.Calls("Echo").size() == 1);

    auto late = game.server->InitializeAsync(game.At(game.backend));
    CHECK(late.IsSucceeded());                  // it is told, but nothing changes
    // The exact match works because reading the problems above already took the superseding
    // message out.
    CHECK(game.Problems() == "NakamaLogger.Server: Server already initialized\n");
    CHECK(game.server->ServerUrl() == other.Address());
    // Without this step the next start would be answered like the late one: success, but still the
    // other server.
    game.server->PrepareForReinitialization();
    REQUIRE(game.Connect());                    // in the middle of a run
    REQUIRE(Ends(game.Client<INakamaApiClient>()->EchoAsync()));
    // One, not two: the earlier Echo went to the other backend.
    CHECK(game.backend.Calls("Echo").size() == 1);
}

namespace {
// Throws straight out of the first phase, where the server carries on with the remaining clients.
struct BrokenClient : INakamaClient, IInitializable {
    void Initialize(const std::shared_ptr<INakamaServer>&) override { throw IOException("no memory card"); }
};
// Fails through its task in the second phase, which makes the whole start fail.
struct LateBrokenClient : INakamaClient, IPostInitializable {
    Task<void> PostInitializeAsync() override { return Task<void>::FromException(IOException("no profile")); }
};
struct Gate final : IInterceptor {
    Gate(std::string name, std::string& diary) : name(std::move(name)), diary(diary) {}
    void Start() override { diary += "start " + name + " "; }
    void Stop() override { diary += "stop " + name + " "; }
    AsyncUnaryCall AsyncUnary(UnaryCall call, const CallStage& next) override {
        diary += name + " ";
        // The name is written before the call is passed on, so the diary shows the way in, not the
        // order in which answers come back.
        return next(std::move(call));
    }
    std::string name;
    std::string& diary;
};
}

TEST_CASE("a client that fails leaves the others working, a failing second phase ends the start") {
    OnlineTest game;
    game.server->RegisterClient(std::make_shared<BrokenClient>());
    CHECK(game.Connect());
    // Kept in a variable because both checks need the text and reading it empties the store.
    const std::string problems = game.Problems();
    CHECK(problems.find("BrokenClient: IOException: no memory card") != std::string::npos);
    CHECK(problems.find("keeping channel so remaining clients can operate") != std::string::npos);
    CHECK(game.Client<INakamaApiClient>()->IsReady());

    // The server is already initialized, so this client is first set up by the start that follows.
    game.server->RegisterClient(std::make_shared<LateBrokenClient>());
    game.server->PrepareForReinitialization();
    auto started = game.server->InitializeAsync(game.At(game.backend));
    REQUIRE(Ends(started));
    CHECK(Describe(started.Error()) == "IOException: no profile");
    // A failed second phase leaves neither an initialized server nor a channel, although the first
    // phase had gone through.
    CHECK_FALSE(game.server->IsInitialized());
    CHECK_FALSE(game.server->Channel());
    // The typed client is still registered and can be asked, but it must report an ordinary
    // failure. A cancellation would look to callers like something they had wanted.
    auto echo = game.Client<INakamaApiClient>()->EchoAsync();   // the old connection is gone for good
    REQUIRE(Ends(echo));
    CHECK(echo.IsFailed());
    CHECK_FALSE(GrpcCallCancellation::IsCancellation(echo.Error()));        // nobody cancelled it

    // The client whose setup threw has stayed registered, so a second one without replace is
    // turned down.
    CHECK_THROWS_WITH(game.server->RegisterClient(std::make_shared<BrokenClient>()),
        "Client of type BrokenClient is already registered. Use replace=true to override.");
    CHECK(game.server->UnregisterClient<LateBrokenClient>());
    CHECK_THROWS_WITH(game.server->GetClient<LateBrokenClient>(), "No client registered for type LateBrokenClient");
    CHECK(game.Connect());                      // another try may work
}

TEST_CASE("a call passes the interceptor that came last first") {
    // Declared before the game and so destroyed after it: the gates hold a reference to this
    // string, and the server holds the gates.
    std::string diary;
    OnlineTest game;
    game.server->AddInterceptor(std::make_shared<Gate>("A", diary)).AddInterceptor(std::make_shared<Gate>("B", diary));
    REQUIRE(game.Connect());
    REQUIRE(Ends(game.Client<INakamaApiClient>()->EchoAsync()));
    // Start runs in the order of adding, which gives "start A start B ". The call then enters at
    // B, whose next stage is A, which adds "B A ".
    CHECK(diary == "start A start B B A ");
    diary.clear();
    REQUIRE(Ends(game.server->ShutdownAsync()));
    // Stopping keeps the order of adding as well; it isn't reversed.
    CHECK(diary == "stop A stop B ");
    CHECK(game.server->GetClients().empty());
}

TEST_CASE("an interceptor that throws fails the call's task") {
    struct Wall final : IInterceptor {
        AsyncUnaryCall AsyncUnary(UnaryCall, const CallStage&) override { throw IOException("no way"); }
    };
    OnlineTest game;
    game.server->AddInterceptor(std::make_shared<Wall>());
    REQUIRE(game.Connect());
    // No waiting is needed: the interceptor throws while the call is being made, so the returned
    // task has already failed.
    CHECK(Describe(game.Client<INakamaApiClient>()->EchoAsync().Error()) == "IOException: no way");
}

TEST_CASE("a shutdown doesn't hang on calls under way, nor on a start") {
    OnlineTest game;
    REQUIRE(game.Connect());
    game.backend.Hold("Echo");
    std::vector<Task<EchoResponse>> calls;
    for (int i = 0; i < 20; i++) calls.push_back(game.Client<INakamaApiClient>()->EchoAsync());
    // Waits until the backend holds all twenty, so that the shutdown meets calls that were really
    // sent.
    REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() == 20; }));

    // Nobody opens this client's gate, so the restart can't finish by itself and must be ended by
    // the shutdown.
    game.server->RegisterClient(std::make_shared<SlowClient>());
    game.server->PrepareForReinitialization();
    auto restart = game.server->InitializeAsync(game.At(game.backend));
    auto shutdown = game.server->ShutdownAsync();
    REQUIRE(Ends(shutdown));
    REQUIRE(Ends(restart));
    CHECK(restart.IsCancelled());
    for (const Task<EchoResponse>& call : calls) {
        REQUIRE(Ends(call));
        CHECK(GrpcCallCancellation::IsCancellation(call.Error()));
    }
}

TEST_CASE("under load, a cut connection fails its calls and the next ones work again") {
    OnlineTest game;
    REQUIRE(game.Connect());
    const auto client = game.Client<INakamaApiClient>();
    // Starts all the calls before it waits for the first, so they run side by side, and returns
    // how many succeeded.
    const auto ask = [&](int count) {
        std::vector<Task<EchoResponse>> calls;
        for (int i = 0; i < count; i++) calls.push_back(client->EchoAsync());
        int answered = 0;
        for (const Task<EchoResponse>& call : calls) {
            REQUIRE(Ends(call));
            answered += call.IsSucceeded();
        }
        return answered;
    };
    CHECK(ask(200) == 200);
    game.backend.Hold("Echo");
    std::vector<Task<EchoResponse>> delayed;
    for (int i = 0; i < 50; i++) delayed.push_back(client->EchoAsync());
    REQUIRE(RunUntil([&] { return game.backend.WaitingCalls() == 50; }));
    game.backend.Release();
    // The inner parentheses make this one boolean; doctest can't take an expression with && apart.
    for (const Task<EchoResponse>& call : delayed) CHECK((Ends(call) && call.IsSucceeded()));
    game.backend.Stop();
    CHECK(ask(10) == 0);
    game.backend.Start();
    // The backend is up again here, so the failure of the next call comes from being offline
    // alone.
    StandIns::SetOnline(false);
    CHECK(ask(1) == 0);
    StandIns::SetOnline(true);
    // The same client works again without a new initialization.
    CHECK(ask(200) == 200);
}

TEST_CASE("cookies of the server come back to it, on the same connection only") {
    OnlineTest game;
    REQUIRE(game.Connect());
    // Returns the cookie header the backend received. A cookie set by an answer can therefore show
    // up one call later at the earliest.
    const auto cookieOfNextCall = [&] {
        REQUIRE(Ends(game.Client<INakamaApiClient>()->EchoAsync()));
        return game.backend.Calls().back().Header("cookie");
    };
    game.backend.SetCookie("room=7; Path=/");
    CHECK(cookieOfNextCall() == "none");
    CHECK(cookieOfNextCall() == "room=7");
    game.backend.SetCookie("room=; Path=/; Max-Age=0");
    // The deletion travels with this call's answer: the request still carries room=7, and the next
    // one has nothing.
    CHECK(cookieOfNextCall() == "room=7");
    CHECK(cookieOfNextCall() == "none");
    game.backend.SetCookie("seat=3; Path=/nakama.api.Other");
    // This call merely fetches the cookie. Its path doesn't cover Echo, so the next call goes
    // without it.
    cookieOfNextCall();
    CHECK(cookieOfNextCall() == "none");
    // Without a Path attribute the cookie must still come back to the method that set it.
    game.backend.SetCookie("seat=4");
    cookieOfNextCall();
    CHECK(cookieOfNextCall() == "seat=4");
    game.backend.SetCookie("seat=5");
    game.backend.Refuse("Echo", StatusCode::Unavailable);
    cookieOfNextCall();
    CHECK(cookieOfNextCall() == "seat=5");      // also that of a refusal
    // The new initialization gets a channel of its own, and the cookies of the former one don't
    // move over.
    game.server->PrepareForReinitialization();
    REQUIRE(game.Connect());
    CHECK(cookieOfNextCall() == "none");
}

TEST_CASE("a cookie stays with its own domain, and a secure one with encrypted connections") {
    // Attribute, whether the connection is encrypted, whether the cookie is kept. A leading dot
    // and capitals don't matter. ample.com ends the host's text but not at a dot, so it is
    // refused; com does match at a dot and is refused all the same.
    const std::tuple<const char*, bool, bool> cases[] = {{"Secure", true, true}, {"Secure", false, false},
        {"Domain=.Example.com", false, true}, {"Domain=api.example.com", true, true}, {"Domain=ample.com", true, false},
        {"Domain=other.org", true, false}, {"Domain=com", true, false}};
    for (const auto& [attribute, isEncrypted, isKept] : cases) {
        // A new jar for each row, so no cookie is left from the row before. Path=/ covers the
        // request, which leaves the decision to the attribute.
        CookieJar jar("api.example.com", isEncrypted);
        jar.Store(std::string("id=7; Path=/; ") + attribute, "/a/b");
        CHECK_MESSAGE(jar.HeaderFor("/a/b") == (isKept ? "id=7" : ""), std::string(attribute));
    }
}

TEST_CASE("an answer without a message fails, an empty message doesn't") {
    OnlineTest game;
    REQUIRE(game.Connect());
    const auto check = [&] {
        return ResultOf(game.Client<IUpdateCheckClient>()->UpdateCheck(MobilePlatform::Android, "1"));
    };
    game.backend.AnswerWithoutMessage("UpdateCheck/UpdateCheck");
    CHECK_THROWS_WITH(check(), doctest::Contains("Internal"));
    // Zero bytes are a valid protobuf message with its fields at their defaults, so this parses,
    // and the result reads as Force.
    game.backend.OnBytes("UpdateCheck/UpdateCheck", [](const ReceivedCall&) { return std::string(); });
    CHECK(check().action == UpdateCheckAction::Force);
}

TEST_CASE("a call that is cancelled beforehand is never sent") {
    OnlineTest game;
    REQUIRE(game.Connect());
    // This is the one call counted at the end. It also shows that the connection works, so that
    // the cancelled token alone stops the others.
    REQUIRE(Ends(game.Client<INakamaApiClient>()->EchoAsync()));
    CancellationSource source;
    source.Cancel();
    for (int i = 0; i < 20; i++) {
        auto echo = game.Client<INakamaApiClient>()->EchoAsync(source.Token());
        REQUIRE(Ends(echo));
        CHECK(GrpcCallCancellation::IsCancellation(echo.Error()));
    }
    CHECK(game.backend.Calls().size() == 1);
}

TEST_CASE("a call gives up at its time limit, and an encrypted address isn't spoken to in the clear") {
    OnlineTest game;
    REQUIRE(game.Connect());
    game.backend.Hold("Echo");
    // Built by hand, since the test sets its own time limit and reads the raw status.
    UnaryCall call;
    call.method = "/nakama.api.Nakama/Echo";
    call.request = std::make_shared<nakama::api::ServerTime>();
    call.newResponse = []() -> std::shared_ptr<Message> { return std::make_shared<nakama::api::EchoResponse>(); };
    call.timeoutSeconds = 30;
    // The call is passed without being moved, because it is used again below with another limit.
    const AsyncUnaryCall running = game.server->Channel()(call);
    // There is no status before the call has ended; asking early throws.
    CHECK_THROWS_AS(running.getStatus(), InvalidOperationException);
    REQUIRE(Ends(running.response));
    CHECK(running.getStatus().code == StatusCode::DeadlineExceeded);

    // Cuts off the four letters of "http" and keeps the rest, so the same plain backend is
    // addressed as an encrypted one.
    const auto encrypted = GrpcChannelFactory().CreateChannel("https" + game.backend.Address().substr(4));
    call.timeoutSeconds = 5;
    const AsyncUnaryCall refused = encrypted->AsyncUnary(call);
    REQUIRE(Ends(refused.response));
    CHECK(refused.getStatus().code == StatusCode::Unavailable);
    // Still just the held call from above: the refused one never arrived as an Echo.
    CHECK(game.backend.Calls("Echo").size() == 1);
}

TEST_CASE("a damaged token or cookie fails its call at most, not the game") {
    OnlineTest game;
    REQUIRE(game.Connect());
    // A line break can't stand in a header value, so the call must fail before anything is sent.
    game.player->token = "torn\ntoken";
    auto account = game.Client<IAccountClient>()->GetAccountAsync();
    REQUIRE(Ends(account));
    CHECK(
        Describe(account.Error()) ==
        "RpcException: Status(StatusCode=\"Internal\", Detail=\"The header 'authorization' has characters that can't be sent.\")");
    CHECK(game.backend.Calls().empty());

    CookieJar jar("example.com", true);
    // The value has two bytes outside ASCII. The jar offers no header for it, so later calls
    // aren't spoilt by it.
    jar.Store("name=J\xC3\xB6rg; Path=/", "/nakama.api.Nakama/Echo");
    CHECK(jar.HeaderFor("/nakama.api.Nakama/Echo") == "");
}
