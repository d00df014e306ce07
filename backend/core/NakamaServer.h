#pragma once
#include "backend/core/Calls.h"
#include "backend/core/NakamaSettings.h"
#include "backend/core/ObParams.h"
#include "engine/base/Event.h"
#include <typeindex>

class ITrustedTimeService;

namespace Nakama {

class INakamaServer;

// ---- What the server drives on each new connection

// A typed client of one of the server's services, ready once it has been set up for the first time.
class INakamaClient {
public:
    virtual ~INakamaClient() = default;
    bool IsReady() const { return isReady; }
    // Called once: when the client gets ready, or now when it is.
    template <class T, class Base> void AddOnIsReady(T* owner, void (Base::*method)()) {
        isReady ? (owner->*method)() : onIsReady.Add(owner, method);
    }
    template <class T, class Base> void RemoveOnIsReady(T* owner, void (Base::*method)()) {
        onIsReady.Remove(owner, method);
    }

protected:
    void MarkReady() {
        if (std::exchange(isReady, true)) return;
        std::exchange(onIsReady, {})();
    }

private:
    bool isReady = false;
    Event<> onIsReady;
};

class IInitializable {
public:
    virtual ~IInitializable() = default;
    virtual void Initialize(const std::shared_ptr<INakamaServer>& server) = 0;
};
class IInitializableAsync {
public:
    virtual ~IInitializableAsync() = default;
    virtual Task<void> InitializeAsync(std::shared_ptr<INakamaServer> server) = 0;
};
class IPostInitializable {                      // after all clients were set up
public:
    virtual ~IPostInitializable() = default;
    virtual Task<void> PostInitializeAsync() = 0;
};
class IDisposable {
public:
    virtual ~IDisposable() = default;
    virtual void Dispose() = 0;
};

// Stands in the way of every call. The one added last sees a call first.
class IInterceptor {
public:
    virtual ~IInterceptor() = default;
    virtual void Start() {}                     // at the end of each initialization
    virtual void Stop() {}
    virtual AsyncUnaryCall AsyncUnary(UnaryCall call, const CallStage& next) { return next(std::move(call)); }
};

class ISessionProvider {
public:
    virtual ~ISessionProvider() = default;
    virtual std::string UserId() const = 0;                     // empty without a session, like the tokens
    virtual std::optional<std::string> AuthToken() const = 0;
    virtual std::optional<std::string> RefreshToken() const = 0;
    virtual bool IsAuthenticated() const = 0;
};

// A connection to one server, for one initialization.
class INakamaChannel {
public:
    virtual ~INakamaChannel() = default;
    virtual AsyncUnaryCall AsyncUnary(UnaryCall call) = 0;
    virtual Task<void> ShutdownAsync() = 0;     // cancels what is under way and waits for its end
};
class INakamaChannelFactory {
public:
    virtual ~INakamaChannelFactory() = default;
    virtual std::shared_ptr<INakamaChannel> CreateChannel(const std::string& serverUrl) = 0;
};

// ---- The server

// The one connection of the online account. Each initialization has a channel of its own, and the newest
// one wins. Typed clients are found by their interface. Main thread.
class INakamaServer {
public:
    virtual ~INakamaServer() = default;
    virtual CallStage Channel() const = 0;      // none while there is no connection
    virtual std::string ServerUrl() const = 0;
    virtual std::string UserId() const = 0;
    virtual std::optional<std::string> AuthToken() const = 0;
    virtual bool IsAuthenticated() const = 0;
    virtual bool IsInitialized() const = 0;

    // Who asks for the server that is being started joins that start; another one ends it as cancelled.
    virtual Task<void> InitializeAsync(NakamaEnvironmentDefinition environment) = 0;
    virtual void PrepareForReinitialization() = 0;              // before a change of server
    virtual Task<void> ShutdownAsync() = 0;
    // From the next initialization on.
    virtual INakamaServer& AddInterceptor(std::shared_ptr<IInterceptor> interceptor) = 0;

    // A client that comes after the server was initialized is set up at the next initialization.
    template <class T> void RegisterClient(std::shared_ptr<T> client, bool replace = false) {
        AddClient(typeid(T), std::move(client), replace);
    }
    template <class T> std::shared_ptr<T> TryGetClient() const {  // or none
        return std::dynamic_pointer_cast<T>(FindClient(typeid(T)));
    }
    template <class T> std::shared_ptr<T> GetClient() const {
        if (auto client = TryGetClient<T>()) return client;
        ThrowNoClient(typeid(T));
    }
    template <class T> bool HasClient() const { return FindClient(typeid(T)) != nullptr; }
    template <class T> bool UnregisterClient() { return RemoveClient(typeid(T)); }
    virtual std::vector<std::shared_ptr<INakamaClient>> GetClients() const = 0;

    // Headers of a call: of the player (with this token, else the session's; an empty one sends none), or of the app.
    virtual NakamaMetadata GetUserMetadata(const std::optional<std::string>& token = {}) const = 0;
    virtual NakamaMetadata GetServerMetadata() const = 0;
    virtual Task<ObParams> GetDVKParamsAsync() const = 0;

protected:
    virtual void AddClient(const std::type_info& type, std::shared_ptr<INakamaClient> client, bool replace) = 0;
    virtual std::shared_ptr<INakamaClient> FindClient(const std::type_info& type) const = 0;
    virtual bool RemoveClient(const std::type_info& type) = 0;
    [[noreturn]] static void ThrowNoClient(const std::type_info& type);
};

class NakamaServer final : public INakamaServer, public std::enable_shared_from_this<NakamaServer> {
public:
    NakamaServer(
        std::shared_ptr<INakamaChannelFactory> createChannel, std::shared_ptr<ITrustedTimeService> trustedTimeService);
    ~NakamaServer() override;
    void SetSessionProvider(std::weak_ptr<ISessionProvider> provider) { sessionProvider = std::move(provider); }
    const std::string& ServerKey() const { return environment.serverKey; }

    CallStage Channel() const override { return channel; }
    std::string ServerUrl() const override { return environment.host; }
    std::string UserId() const override;
    std::optional<std::string> AuthToken() const override;
    bool IsAuthenticated() const override;
    bool IsInitialized() const override { return isInitialized; }
    Task<void> InitializeAsync(NakamaEnvironmentDefinition environment) override;
    void PrepareForReinitialization() override;
    Task<void> ShutdownAsync() override;
    INakamaServer& AddInterceptor(std::shared_ptr<IInterceptor> interceptor) override;
    std::vector<std::shared_ptr<INakamaClient>> GetClients() const override;
    NakamaMetadata GetUserMetadata(const std::optional<std::string>& token) const override;
    NakamaMetadata GetServerMetadata() const override;
    Task<ObParams> GetDVKParamsAsync() const override { return ObParamsFactory::GetDVKParamsAsync(UserId()); }

private:
    using Self = std::shared_ptr<NakamaServer>;
    struct Start;  // one initialization
    static Task<void> Run(Self self, std::shared_ptr<Start> start);
    static Task<void> Connect(Self self, std::shared_ptr<Start> start);
    static Task<void> SetUpClients(Self self, std::shared_ptr<Start> start);
    static Task<void> Finish(Self self, std::shared_ptr<Start> start);
    static Task<void> ShutDown(Self self);
    std::shared_ptr<INakamaChannel> TakeChannel();
    void Cancel();
    NakamaMetadata Headers(const std::optional<std::string>& authorization) const;

    void AddClient(const std::type_info& type, std::shared_ptr<INakamaClient> client, bool replace) override;
    std::shared_ptr<INakamaClient> FindClient(const std::type_info& type) const override;
    bool RemoveClient(const std::type_info& type) override {
        return std::erase_if(clients, [&](const auto& entry) { return entry.first == type; }) > 0;
    }

    std::shared_ptr<INakamaChannelFactory> channelFactory;
    std::shared_ptr<ITrustedTimeService> trustedTime;
    std::string applicationVersion;
    std::weak_ptr<ISessionProvider> sessionProvider;
    // By interface, in order of registration.
    std::vector<std::pair<std::type_index, std::shared_ptr<INakamaClient>>> clients;
    std::vector<std::shared_ptr<IInterceptor>> interceptors;

    NakamaEnvironmentDefinition environment;  // of the newest initialization
    std::shared_ptr<Start> start;  // the newest one, until it is superseded or cancelled
    Task<void> initializeTask;
    std::shared_ptr<INakamaChannel> rawChannel;
    CallStage channel;  // the same behind all interceptors
    bool isInitialized = false;
};

}
