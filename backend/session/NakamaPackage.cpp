#include "backend/session/NakamaPackage.h"

#include "backend/accounts/AccountService.h"
#include "backend/accounts/PlayerProfileService.h"
#include "backend/accounts/PresenceService.h"
#include "backend/core/GrpcChannel.h"
#include "backend/core/GrpcRequestTracker.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaApiService.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "backend/session/NakamaAuthenticatorProvider.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "backend/session/ServerClients.h"
#include "backend/session/Waits.h"
#include "engine/base/EnumName.h"
#include "engine/scene/Run.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include "sdk/TrustedTimeService.h"
#include <algorithm>
#include <ranges>

namespace Nakama {

namespace {
// What all instances share.
struct Lifecycle {
    std::weak_ptr<NakamaPackage> owner;  // of the registrations, until its teardown has ended
    Task<void> shutdownCompletion = Task<void>::FromResult();
    NakamaAuthenticationHandler::Authenticators customAuthenticators;
};
}
static constinit PerRun<Lifecycle> lifecycle;

NakamaPackage::NakamaPackage(Callback<INakamaSettings()> settingsLoader, std::vector<NakamaModule> newModules)
    : loadSettings(std::move(settingsLoader)), modules(std::move(newModules)) {
    if (!loadSettings) throw ArgumentNullException("loadSettings");
    std::ranges::sort(modules, {}, &NakamaModule::name);
}

void NakamaPackage::RegisterAuthenticator(std::shared_ptr<INakamaAuthenticator> authenticator) {
    if (authenticator) lifecycle->customAuthenticators.push_back(std::move(authenticator));
}

std::shared_ptr<INakamaApiService> NakamaPackage::ApiService() { return DravikServices::Get<INakamaApiService>(); }
std::shared_ptr<IAccountService> NakamaPackage::AccountService() { return DravikServices::Get<IAccountService>(); }
std::shared_ptr<IPlayerProfileService> NakamaPackage::PlayerProfileService() {
    return DravikServices::Get<IPlayerProfileService>();
}
std::shared_ptr<IPlayerProfileDebugService> NakamaPackage::PlayerProfileDebugService() {
    return DravikServices::Get<IPlayerProfileDebugService>();
}
std::shared_ptr<ILegacyMigrationDebugService> NakamaPackage::LegacyMigrationDebugService() {
    return DravikServices::Get<ILegacyMigrationDebugService>();
}
std::shared_ptr<ISessionRecoveryDebugService> NakamaPackage::SessionRecoveryDebugService() {
    return DravikServices::Get<ISessionRecoveryDebugService>();
}

// ---- Putting it together

void NakamaPackage::Initialize() {
    if (const std::shared_ptr<NakamaPackage> owner = lifecycle->owner.lock()) {
        if (owner->state == State::TearingDown)
            throw InvalidOperationException(
                "Nakama shutdown is still running. Await NakamaPackage.ShutdownCompletion before reinitializing.");
        throw InvalidOperationException(owner.get() == this
                                            ? "This NakamaPackage instance is already initializing or initialized."
                                            : "A NakamaPackage instance is already initializing or initialized.");
    }
    lifecycle->owner = shared_from_this();
    state = State::Initializing;
    try {
        NakamaLogger::Server().Info("Initializing");
        Compose();
        for (const NakamaModule& module : modules) module.initialize();
    } catch (...) {
        BeginOwnedShutdown();
        throw;
    }
    state = State::Running;
}

template <class T> void NakamaPackage::AddOwnedService(const std::shared_ptr<std::type_identity_t<T>>& service) {
    DravikServices::Add<T>(service);
    ownedRegistrations.push_back([service] {
        if (DravikServices::TryGet<T>() == service) DravikServices::Remove<T>();
    });
}

static NakamaAuthenticationHandler::Authenticators GameAuthenticators() {
    auto all = NakamaAuthenticatorProvider::LoadGeneratedAuthenticators();
    all.insert(all.end(), lifecycle->customAuthenticators.begin(), lifecycle->customAuthenticators.end());
    return all;
}

// The recovery comes last and so sees a call first: to the tracker a replay is a call of its own.
static void AddInterceptors(INakamaServer& server, const NakamaSettingsAsset& settings,
    const std::shared_ptr<NakamaAuthenticationHandler>& handler, std::shared_ptr<ITrustedTimeService> trustedTime) {
    if (settings.enableProfiler || settings.enableTraceLogs)
        server.AddInterceptor(std::make_shared<GrpcRequestTracker>(nullptr, settings.enableTraceLogs));
    const std::weak_ptr weak = handler;
    server.AddInterceptor(std::make_shared<SessionRecoveryInterceptor>(
        handler, handler,
        [weak](const SessionPtr& recovered, const SessionRecoveryInterceptor::ReplayStart& start) {
            const auto held = weak.lock();
            return held && held->TryStartSessionReplay(recovered, start);
        },
        [trustedTime] { return std::to_string(trustedTime->Timestamp()); },
        NakamaSettings::ResolveInitTimeoutMs(settings.initTimeoutMs),
        [weak](const std::string& method) {
            const auto held = weak.lock();
            return held ? held->BeginReplayDebug(method) : nullptr;
        }));
}

static void RegisterClients(INakamaServer& server) {
    server.RegisterClient<IAccountClient>(MakeAccountClient());
    server.RegisterClient<INakamaApiClient>(MakeNakamaApiClient());
    server.RegisterClient<IUserClient>(MakeUserClient());
    server.RegisterClient<IOmbrelClient>(MakeOmbrelClient());
    server.RegisterClient<IUpdateCheckClient>(MakeUpdateCheckClient());
    server.RegisterClient<IPlayerProfileClient>(MakePlayerProfileClient());
    server.RegisterClient<IPresenceClient>(MakePresenceClient());
}

static Task<void> OnLogout() {
    if (const auto profiles = DravikServices::TryGet<IPlayerProfileService>()) profiles->ClearCache();
    return Task<void>::FromResult();
}

void NakamaPackage::Compose() {
    const INakamaSettings settings = loadSettings();
    SettingsLoadGuard::ThrowIfNull(settings, "Mavrin > Nakama", "NakamaSettings");
    DravikServices::Get<IAppLifecycleService>();  // the modules need it
    const auto identity = DravikServices::Get<IIdentityService>();
    const auto trustedTime = DravikServices::Get<ITrustedTimeService>();
    const auto keychain = DravikServices::Get<IKeychainService>();
    const auto connectivity = DravikServices::Get<IConnectivityService>();

    const auto connection = std::make_shared<NakamaServer>(std::make_shared<GrpcChannelFactory>(), trustedTime);
    RegisterClients(*connection);
    const auto trackers = std::make_shared<NakamaTrackerRegistry>();
    AddOwnedService<NakamaTrackerRegistry>(trackers);
    const auto profiles =
        std::make_shared<Nakama::PlayerProfileService>(connection->GetClient<IPlayerProfileClient>(), settings);
    authHandler = std::make_shared<NakamaAuthenticationHandler>(
        connection, settings, identity, keychain, trackers, connectivity, GameAuthenticators(), profiles);
    connection->SetSessionProvider(authHandler);
    server = connection;
    AddOwnedService<INakamaServer>(server);
    AddInterceptors(*server, *settings, authHandler, trustedTime);

    const auto accountClient = server->GetClient<IAccountClient>();
    const auto api = NakamaApiService::Create({server, settings, identity, server->GetClient<INakamaApiClient>(),
        accountClient, server->GetClient<IUpdateCheckClient>(), authHandler, trackers, connectivity, profiles});
    AddOwnedService<IAccountService>(
        std::make_shared<Nakama::AccountService>(accountClient, [connection] { return connection->UserId(); }));
    AddOwnedService<INakamaApiService>(api);
    AddOwnedService<ISessionRecovery>(api);
    AddOwnedService<IPlayerProfileService>(profiles);
    AddOwnedService<IPlayerProfileDebugService>(profiles);
    AddOwnedService<ILegacyMigrationDebugService>(api);
    AddOwnedService<ISessionRecoveryDebugService>(api);
    const auto presence =
        std::make_shared<PresenceService>(server->GetClient<IPresenceClient>(), identity, settings, api);
    AddOwnedService<IPresenceService>(presence);
    apiService = api;
    profileService = profiles;
    presenceService = presence;

    if (settings->enableFcm)
        NakamaLogger::Fcm().Warn(
            "'Enable FCM' is on in NakamaSettings but WITH_FIREBASE_MESSAGING is not defined "
            "for this build; the FCM services are not compiled in");
    api->onLogout.Add(&OnLogout);
}

// ---- Taking it apart; no failure stops that

Task<void> NakamaPackage::ShutdownCompletion() { return lifecycle->shutdownCompletion; }

void NakamaPackage::Shutdown() {
    LogCategory& log = NakamaLogger::Server();
    switch (state) {
        case State::Idle:
            return log.Info(
                "NakamaPackage.Shutdown ignored because this instance does not own the current registrations.");
        case State::Initializing:
            return log.Info("NakamaPackage.Shutdown ignored because initialization is still running.");
        case State::TearingDown: return log.Info("NakamaPackage.Shutdown ignored because teardown is already running.");
        case State::Running: return BeginOwnedShutdown();
    }
}

void NakamaPackage::BeginOwnedShutdown() {
    state = State::TearingDown;
    const TaskSource<void> completion;
    lifecycle->shutdownCompletion = completion.Task();
    ShutdownOwnedServicesAsync(completion).Forget("Shutdown of the account");
}

static void DisposeOwnedService(const std::shared_ptr<IDisposable>& service, const std::string& name) {
    try {
        if (service) service->Dispose();
    } catch (...) {
        NakamaLogger::Server().Exception(
            std::current_exception(), name + " disposal failed; continuing package shutdown");
    }
}

Task<void> NakamaPackage::ShutdownOwnedServicesAsync(TaskSource<void> completion) {
    try {
        if (authHandler) authHandler->Close();
        if (apiService) apiService->onLogout.Remove(&OnLogout);
        DisposeOwnedService(presenceService, "IPresenceService");
        auto stopped = ShutdownInDependencyOrderAsync();
        co_await stopped;
        if (authHandler) authHandler->Reset();  // what still runs for this session ends
    } catch (...) {
        NakamaLogger::Server().Exception(std::current_exception(), "NakamaPackage shutdown failed");
    }
    DisposeOwnedService(profileService, "IPlayerProfileService");
    for (const Callback<void()>& removeIfOwned : ownedRegistrations | std::views::reverse) removeIfOwned();
    ownedRegistrations.clear();
    server = nullptr;
    authHandler = nullptr;
    apiService = nullptr;
    profileService = presenceService = nullptr;
    state = State::Idle;
    lifecycle->owner.reset();
    completion.TrySetResult();
}

static Task<void> AwaitAndLogFailures(std::vector<AnyTask> tasks, const char* message) {
    auto ended = WhenEnded(WhenAll(tasks));
    co_await ended;
    for (const AnyTask& task : tasks)
        if (task.IsFailed()) NakamaLogger::Server().Exception(task.Error(), message);
}

// The live events still write to the storage as they stop, and the storage to the server.
Task<void> NakamaPackage::ShutdownInDependencyOrderAsync() {
    using enum ModuleName;
    std::vector<AnyTask> liveOps;
    for (ModuleName name : {BattlePass, DailyRewards, Gifts, LavaQuest, StreakTournament, FeatureInstance})
        liveOps.push_back(StartModuleShutdown(name));
    auto stopped = AwaitAndLogFailures(liveOps, "LiveOps module shutdown failed; continuing storage/server teardown");
    co_await stopped;
    stopped = AwaitAndLogFailures(
        {StartModuleShutdown(Storage)}, "StorageModule shutdown failed; continuing server teardown");
    co_await stopped;
    if (!server) co_return;
    stopped =
        AwaitAndLogFailures({server->ShutdownAsync()}, "INakamaServer shutdown failed; package teardown continues");
    co_await stopped;
}

Task<void> NakamaPackage::StartModuleShutdown(ModuleName name) const {
    const auto module = std::ranges::find(modules, name, &NakamaModule::name);
    try {
        const Task<void> stopping = module != modules.end() ? module->shutdown() : Task<void>();
        return stopping.IsSet() ? stopping : Task<void>::FromResult();
    } catch (...) {
        return Task<void>::FromException(InvalidOperationException(
            EnumName(name) + "Module shutdown threw synchronously.", std::current_exception()));
    }
}

// ---- In a run of the game

// The first frames belong to the menu, which waits for no account. A server that couldn't be reached is tried again
// later, for a phone keeps the game open for days.
static Task<void> SignInBesideTheMenu(std::shared_ptr<INakamaApiService> api) {
    constexpr int framesOfTheMenu = 3;
    constexpr double secondsToNextStart = 5 * 60;
    const auto threads = GrpcChannelFactory::StartThreads();
    for (int frame = 0; frame <= framesOfTheMenu; frame++) co_await Yield();
    while (!NakamaAutoAuthSuppress::IsSuppressed() && DravikServices::TryGet<INakamaApiService>() == api) {
        auto signingIn = api->InitializeAsync();
        const NakamaInitResult result = (co_await signingIn)->result;
        const bool isOutOfReach =
            result == NakamaInitResult::ConnectionFailed || result == NakamaInitResult::AuthenticationFailed;
        if (!isOutOfReach) co_return;
        auto pause = Delay(secondsToNextStart);
        co_await pause;
        if (!api->LastInitResult() || api->IsUserAuthenticated()) co_return;  // the player has logged out, or in
    }
}

static void SignInAfterFailedCleanup(const std::string& reason) {
    if (reason.starts_with(ISessionRecovery::CleanupFailedReason))
        SignInBesideTheMenu(NakamaPackage::ApiService()).Forget("Automatic sign-in");
}

void AutoAuthNakamaPackage::Initialize() {
    DravikServices::Get<ISessionRecovery>()->onSessionRecoveryFailed.Add(&SignInAfterFailedCleanup);
    if (NakamaAutoAuthSuppress::IsSuppressed())
        return NakamaLogger::Auth().Info(
            "Auto Auth skipped: suppressed until explicit InitializeAsync / StartAuthentificationForDevice "
            "(LogoutAsync with suppressAutoAuthUntilExplicitLogin).");
    SignInBesideTheMenu(NakamaPackage::ApiService()).Forget("Automatic sign-in");
}

// Late, so that all who choose a server or change the settings have had their turn.
static StartupHook registerPackage(StartupPhase::BeforeSplash, 100, "backend package", [] {
    const auto registry = DravikServices::TryGet<IPackageRegistry>();
    if (!registry) return;
    if (!registry->TryGetPackage<NakamaPackage>()) registry->AddPackage(std::make_shared<NakamaPackage>());
    const INakamaSettings settings = NakamaSettings::Load();
    if (settings && settings->autoAuth && !registry->TryGetPackage<AutoAuthNakamaPackage>())
        registry->AddPackage(std::make_shared<AutoAuthNakamaPackage>());
});

}
