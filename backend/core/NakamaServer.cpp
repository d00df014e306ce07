/*
 * Runs the connection to the backend: opens a channel, wraps it in the interceptors, sets up the
 * registered clients and ends it all in ShutdownAsync. One start is current at a time, held in
 * start; Run takes it through Connect, SetUpClients and Finish. These steps call Check after they
 * have waited, so a start that was cancelled or replaced stops before it changes the shared state
 * again. Clients and interceptors should be added before InitializeAsync, because the call chain
 * and the client list are read during the start.
 */
#include "backend/core/NakamaServer.h"

#include "backend/core/NakamaLogger.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "sdk/PlatformUtils.h"
#include "sdk/TrustedTimeService.h"
#include <cmath>

namespace Nakama {

void INakamaServer::ThrowNoClient(const std::type_info& type) {
    throw InvalidOperationException("No client registered for type " + ShortName(type));
}

// It is superseded as soon as the server's newest start is another one.
struct NakamaServer::Start {
    NakamaEnvironmentDefinition environment;
    CancellationSource cancellation;
    TaskSource<void> completion;
    std::shared_ptr<INakamaChannel> channel;    // its own

    void Check(const NakamaServer& server) const {
        cancellation.Token().ThrowIfCancelled();
        // Compares the object and not its environment, so two starts for the same host still count
        // as different ones.
        if (server.start.get() != this) throw OperationCanceledException("NakamaServer initialization was superseded.");
    }
};

NakamaServer::NakamaServer(
    std::shared_ptr<INakamaChannelFactory> createChannel, std::shared_ptr<ITrustedTimeService> trustedTimeService)
    : channelFactory(std::move(createChannel)),
      trustedTime(std::move(trustedTimeService)),
      applicationVersion(PlatformUtils::Version()) {
    // Tests the members, because the parameters have been moved from and are null by now.
    if (!channelFactory) throw ArgumentNullException("createChannel");
    if (!trustedTime) throw ArgumentNullException("trustedTimeService");
}

NakamaServer::~NakamaServer() {
    Cancel();
    // A destructor can't wait, so the shutdown goes on by itself. After ShutdownAsync there is no
    // channel left here.
    if (rawChannel) rawChannel->ShutdownAsync().Forget("Backend channel");
}

std::string NakamaServer::UserId() const {
    // The provider is held weakly: once it is gone, the user id is empty, the token absent and
    // IsAuthenticated false.
    const auto session = sessionProvider.lock();
    return session ? session->UserId() : "";
}
std::optional<std::string> NakamaServer::AuthToken() const {
    const auto session = sessionProvider.lock();
    return session ? session->AuthToken() : std::nullopt;
}
bool NakamaServer::IsAuthenticated() const {
    const auto session = sessionProvider.lock();
    return session && session->IsAuthenticated();
}

// ---- Clients and interceptors

INakamaServer& NakamaServer::AddInterceptor(std::shared_ptr<IInterceptor> interceptor) {
    if (!interceptor) throw ArgumentNullException("interceptor");
    interceptors.push_back(std::move(interceptor));
    return *this;
}

void NakamaServer::AddClient(const std::type_info& type, std::shared_ptr<INakamaClient> client, bool replace) {
    if (!client) throw ArgumentNullException("client");
    for (auto& [known, old] : clients) {
        if (known != type) continue;
        if (!replace)
            throw InvalidOperationException(
                "Client of type " + ShortName(type) + " is already registered. Use replace=true to override.");
        // Replaces in place, so the new client keeps its predecessor's turn in the order of
        // initialization.
        old = std::move(client);
        return;
    }
    clients.emplace_back(type, std::move(client));
}

std::shared_ptr<INakamaClient> NakamaServer::FindClient(const std::type_info& type) const {
    for (const auto& [known, client] : clients)
        if (known == type) return client;
    return nullptr;
}

// A copy that shares ownership, so the callers' loops stay valid when a client adds another or the
// list is cleared meanwhile.
std::vector<std::shared_ptr<INakamaClient>> NakamaServer::GetClients() const {
    std::vector<std::shared_ptr<INakamaClient>> all;
    for (const auto& [type, client] : clients) all.push_back(client);
    return all;
}

// ---- Headers

NakamaMetadata NakamaServer::Headers(const std::optional<std::string>& authorization) const {
    NakamaMetadata headers;
    if (authorization) headers.Add("authorization", *authorization);
    headers.Add("version", applicationVersion);
    headers.Add("platform", "android");
    headers.Add("sentat", std::to_string(trustedTime->Timestamp()));
    return headers;
}

NakamaMetadata NakamaServer::GetUserMetadata(const std::optional<std::string>& token) const {
    // An empty token is not a missing one: no token falls back to the session's, "abc" gives
    // "Bearer abc", and "" sends no authorization header at all.
    const std::string bearer = token ? *token : AuthToken().value_or("");
    return Headers(bearer.empty() ? std::nullopt : std::optional("Bearer " + bearer));
}

NakamaMetadata NakamaServer::GetServerMetadata() const {
    // Basic authentication joins user and password with a colon; the key is the user and the
    // password is empty, so the key "k" is sent as the Base64 of "k:", "azo=". The environment is
    // the one that Connect stored last.
    return Headers("Basic " + Crypto::Base64(environment.serverKey + ":"));
}

// ---- Initialization

void NakamaServer::Cancel() {
    // Clears start before cancelling, so code that wakes up through the cancellation already finds
    // no current start. The local pointer keeps the object alive meanwhile.
    if (const std::shared_ptr<Start> cancelled = std::exchange(start, nullptr)) cancelled->cancellation.Cancel();
}

std::shared_ptr<INakamaChannel> NakamaServer::TakeChannel() {
    // Drops the call chain too, as its innermost stage holds the channel. The caller now has to
    // shut the channel down; a second call gets null.
    channel = nullptr;
    return std::exchange(rawChannel, nullptr);
}

Task<void> NakamaServer::InitializeAsync(NakamaEnvironmentDefinition requested) {
    // Bad arguments come back as a failed task and not as an exception from the call itself.
    if (requested.host.empty())
        return Task<void>::FromException(ArgumentException("Server URL cannot be null or empty", "host"));
    if (requested.serverKey.empty())
        return Task<void>::FromException(ArgumentException("Server key cannot be null or empty", "serverKey"));
    // Returns success even when another environment is requested. To change it, call
    // PrepareForReinitialization or ShutdownAsync first.
    if (isInitialized) {
        NakamaLogger::Server().Warn("Server already initialized");
        return Task<void>::FromResult();
    }
    if (initializeTask.IsSet() && !initializeTask.IsCompleted()) {
        // start is null after PrepareForReinitialization, though the old task may still be winding
        // down; such a task is not joined.
        if (start && start->environment == requested) {
            NakamaLogger::Server().Debug("Server initialization already in progress, awaiting existing task.");
            return initializeTask;
        }
        if (start)
            NakamaLogger::Server().Error("InitializeAsync env mismatch while in flight: in-flight host='" +
                                         start->environment.host + "', requested host='" + requested.host +
                                         "'. Superseding in-flight initialization.");
        else NakamaLogger::Server().Info("Superseding in-flight initialization after PrepareForReinitialization.");
        Cancel();
    }
    const std::shared_ptr<Start> accepted = std::make_shared<Start>();
    accepted->environment = std::move(requested);
    // Set before Run, whose first step is a Check that compares against it.
    start = accepted;
    initializeTask = accepted->completion.Task();
    Run(shared_from_this(), accepted).Forget("Start of the backend server");
    // The task of this very start; initializeTask could already belong to another one if something
    // during Run asked for a new start.
    return accepted->completion.Task();
}

Task<void> NakamaServer::Run(Self self, std::shared_ptr<Start> start) {
    // Kept for later, since co_await isn't allowed inside a catch block and the clean-up below has
    // to wait.
    std::exception_ptr problem;
    auto connected = Connect(self, start);
    try {
        co_await connected;
        auto clients = SetUpClients(self, start);
        co_await clients;
        auto finished = Finish(self, start);
        co_await finished;
    } catch (...) {
        problem = std::current_exception();
    }
    if (!problem) {
        start->completion.TrySetResult();
        co_return;
    }
    // Its channel goes with it, unless a newer start has it in hand already.
    if (start->channel) {
        // Installed and still current: taken out and shut down here. Installed but no longer
        // current: left for the next TakeChannel, in Connect, ShutDown or the destructor's place.
        // Not installed: shut down here.
        const bool isInstalled = self->rawChannel == start->channel;
        if (isInstalled && self->start == start) self->TakeChannel();
        if (!isInstalled || !self->rawChannel) {
            auto shutdown = start->channel->ShutdownAsync();
            co_await shutdown;
        }
    }
    if (self->start == start) self->Cancel();                   // ends what still waits for that
    start->completion.TrySetException(problem);                 // cancelled, when that is what it says
}

Task<void> NakamaServer::Connect(Self self, std::shared_ptr<Start> start) {
    start->Check(*self);
    self->environment = start->environment;
    // The old channel is closed before the new one is made. That wait can be long enough for
    // another start to take over, hence the Check after it.
    if (const std::shared_ptr<INakamaChannel> old = self->TakeChannel()) {
        auto shutdown = old->ShutdownAsync();
        co_await shutdown;
        start->Check(*self);
    }
    // Stored in the start first, so Run can close it if a later step throws.
    start->channel = self->channelFactory->CreateChannel(start->environment.host);
    CallStage stage = [channel = start->channel](UnaryCall call) { return channel->AsyncUnary(std::move(call)); };
    // Each round wraps the chain built so far. With A and then B added, a call goes through B,
    // then A, then the channel, so the last one added sees it first.
    for (const std::shared_ptr<IInterceptor>& interceptor : self->interceptors)
        stage = [interceptor, next = stage](UnaryCall call) { return interceptor->AsyncUnary(std::move(call), next); };
    self->rawChannel = start->channel;
    self->channel = stage;
}

// Waits for all of them; gives up when the start is cancelled, while they go on.
static Task<void> AwaitAllUnlessCancelled(std::vector<AnyTask> tasks, CancellationToken token) {
    auto all = WhenAll(std::move(tasks));
    // Never ends by itself, only through the token, so WhenAny returns when the tasks are done or
    // the start is cancelled.
    auto cancelled = Delay(INFINITY, token);
    auto first = WhenAny(all, cancelled);
    co_await first;
    token.ThrowIfCancelled();
    // Passes on a failure of the tasks, which WhenAny doesn't report.
    co_await all;
}

Task<void> NakamaServer::SetUpClients(Self self, std::shared_ptr<Start> start) {
    bool isFaulty = false;
    std::vector<AnyTask> tasks;
    const std::vector<std::shared_ptr<INakamaClient>> clients = self->GetClients();
    for (const std::shared_ptr<INakamaClient>& client : clients) {
        // Checked for each client, because initializing the one before may have cancelled or
        // replaced this start.
        start->Check(*self);
        const std::string name = ReadableName(typeid(*client));
        NakamaLogger::Server().InfoFormat("Initializing client {0}", name);
        try {
            // A client with both interfaces is only initialized the asynchronous way. Those tasks
            // are collected and awaited together; a quick client is finished before the next
            // begins.
            if (auto* slow = dynamic_cast<IInitializableAsync*>(client.get()))
                tasks.push_back(slow->InitializeAsync(self));
            else if (auto* quick = dynamic_cast<IInitializable*>(client.get())) quick->Initialize(self);
        } catch (...) {
            NakamaLogger::Server().ExceptionFormat(std::current_exception(), "Failed to initialize client {0}", name);
            // One broken client doesn't end the start: the others go on, and it is reported at the
            // end.
            isFaulty = true;
        }
    }
    if (!tasks.empty()) {
        auto all = AwaitAllUnlessCancelled(std::move(tasks), start->cancellation.Token());
        try {
            co_await all;
        } catch (const OperationCanceledException&) {
            // A cancellation isn't counted as a broken client; it goes up to Run and ends the
            // start.
            throw;
        } catch (...) {
            NakamaLogger::Server().Exception(std::current_exception(), "Failed to initialize async clients");
            isFaulty = true;
        }
    }
    start->Check(*self);
    if (isFaulty)
        NakamaLogger::Server().Error(
            "Failed to initialize some clients; keeping channel so remaining clients can operate. Some features might not work as expected!");
}

Task<void> NakamaServer::Finish(Self self, std::shared_ptr<Start> start) {
    std::vector<AnyTask> tasks;
    for (const std::shared_ptr<INakamaClient>& client : self->GetClients())
        if (auto* post = dynamic_cast<IPostInitializable*>(client.get())) tasks.push_back(post->PostInitializeAsync());
    if (!tasks.empty()) {
        auto all = AwaitAllUnlessCancelled(std::move(tasks), start->cancellation.Token());
        // Unlike in SetUpClients, an exception from a client here fails the whole start.
        co_await all;
    }
    start->Check(*self);
    // A copy, so an interceptor whose Start adds another one doesn't disturb the loop.
    const std::vector<std::shared_ptr<IInterceptor>> interceptors = self->interceptors;
    for (const std::shared_ptr<IInterceptor>& interceptor : interceptors) interceptor->Start();
    // Start may have cancelled or replaced this start, which then must not mark the server as
    // ready.
    start->Check(*self);
    self->isInitialized = true;
}

// Leaves the channel open; the next Connect or ShutDown takes and closes it.
void NakamaServer::PrepareForReinitialization() {
    isInitialized = false;
    Cancel();
}

// ---- The end

Task<void> NakamaServer::ShutdownAsync() { return ShutDown(shared_from_this()); }

Task<void> NakamaServer::ShutDown(Self self) {
    // Two rounds: the first ends the running start, the second one that was begun while the first
    // was awaited. A round with nothing running is skipped.
    for (const char* pattern : {"In-flight InitializeAsync ended during ShutdownAsync: {0}",
             "Superseded InitializeAsync ended during ShutdownAsync: {0}"}) {
        self->PrepareForReinitialization();
        Task<void> running = self->initializeTask;
        if (!running.IsSet() || running.IsCompleted()) continue;
        try {
            co_await running;
        } catch (...) {
            NakamaLogger::Server().DebugFormat(pattern, Describe(std::current_exception()));
        }
    }
    // From the outside in: interceptors stop, clients are disposed, and the channel closes last.
    // The clients are then forgotten and must be added again before a new start, while the
    // interceptors stay registered.
    for (const std::shared_ptr<IInterceptor>& interceptor : self->interceptors) interceptor->Stop();
    for (const std::shared_ptr<INakamaClient>& client : self->GetClients())
        if (auto* disposable = dynamic_cast<IDisposable*>(client.get())) disposable->Dispose();
    self->clients.clear();
    if (const std::shared_ptr<INakamaChannel> last = self->TakeChannel()) {
        auto shutdown = last->ShutdownAsync();
        co_await shutdown;
    }
    self->isInitialized = false;
}

}
