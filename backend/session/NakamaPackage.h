#pragma once
#include "backend/core/NakamaApi.h"
#include "backend/core/NakamaModule.h"
#include "sdk/PackageRegistry.h"

namespace Nakama {

class IAccountService;
class IDisposable;
class INakamaServer;
class IPlayerProfileDebugService;
class IPlayerProfileService;
class NakamaAuthenticationHandler;

struct PackageInfo {
    static constexpr const char *Name = "io.mavrin.nakama", *DisplayName = "Mavrin Nakama", *VersionRaw = "0.9.2";
    static PackageVersion Version() { return PackageVersion::Parse(VersionRaw); }
};

// Puts the online account together, enters its services in DravikServices and starts its modules, all in
// one go and without the network; takes it apart again in the order of its dependencies. It adds itself to
// the SDK's packages. Made with make_shared; only one runs at a time.
class NakamaPackage final : public IPackage, public std::enable_shared_from_this<NakamaPackage> {
public:
    static constexpr int BootPriority = 100;
    explicit NakamaPackage(Callback<INakamaSettings()> loadSettings = &NakamaSettings::Load,
        std::vector<NakamaModule> modules = ModuleEntry::All());

    std::string Name() const override { return PackageInfo::Name; }
    std::string DisplayName() const override { return PackageInfo::DisplayName; }
    PackageVersion Version() const override { return PackageInfo::Version(); }
    int Priority() const override { return BootPriority; }
    void Initialize() override;  // when it throws, what it had made is taken apart again
    void Shutdown() override;  // only begins that…
    static Task<void> ShutdownCompletion();  // …and this ends with it, never as a failure

    // Before the packages start.
    static void RegisterAuthenticator(std::shared_ptr<INakamaAuthenticator> authenticator);

    // Each throws while the package doesn't run.
    static std::shared_ptr<INakamaApiService> ApiService();
    static std::shared_ptr<IAccountService> AccountService();
    static std::shared_ptr<IPlayerProfileService> PlayerProfileService();
    static std::shared_ptr<IPlayerProfileDebugService> PlayerProfileDebugService();
    static std::shared_ptr<ILegacyMigrationDebugService> LegacyMigrationDebugService();
    static std::shared_ptr<ISessionRecoveryDebugService> SessionRecoveryDebugService();

private:
    enum class State { Idle, Initializing, Running, TearingDown };
    void Compose();
    template <class T> void AddOwnedService(const std::shared_ptr<std::type_identity_t<T>>& service);
    void BeginOwnedShutdown();
    Task<void> ShutdownOwnedServicesAsync(TaskSource<void> completion);
    Task<void> ShutdownInDependencyOrderAsync();
    Task<void> StartModuleShutdown(ModuleName name) const;

    const Callback<INakamaSettings()> loadSettings;
    std::vector<NakamaModule> modules;
    State state = State::Idle;
    std::vector<Callback<void()>> ownedRegistrations;  // each removes its service, if that is still the registered one
    std::shared_ptr<INakamaServer> server;
    std::shared_ptr<NakamaAuthenticationHandler> authHandler;
    std::shared_ptr<INakamaApiService> apiService;
    std::shared_ptr<IDisposable> profileService, presenceService;
};

// Starts the sign-in after all other packages, and doesn't wait for it. Added when the settings ask for that.
class AutoAuthNakamaPackage final : public IPackage {
public:
    std::string Name() const override { return "io.mavrin.nakama.AutoAuth"; }
    std::string DisplayName() const override { return "Nakama Auto Auth"; }
    PackageVersion Version() const override { return PackageInfo::Version(); }
    int Priority() const override { return INT32_MAX; }
    void Initialize() override;
};

}
