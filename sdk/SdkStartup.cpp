/*
 * Sets up the SDK's services, starts its packages, and passes the engine's pause, focus, frame and
 * quit signals on to the lifecycle service. A start-up hook in the earliest phase registers the
 * services and the registry, and a later hook starts the packages that were added by then.
 * Quitting runs the same path backwards: listeners are told, then packages are shut down and
 * forgotten.
 */
#include "sdk/SdkStartup.h"

#include "engine/base/TypeTable.h"
#include "engine/platform/Http.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include "sdk/LogCategory.h"
#include "sdk/PackageRegistry.h"
#include "sdk/SettingsAsset.h"
#include "sdk/TrustedTimeService.h"
#include "sdk/standin/StandIns.h"

namespace {
// These defaults apply when no settings can be loaded.
struct DiagnosticsSettings : SettingsAsset<DiagnosticsSettings> {
    bool enableLogTimestamps = false, runtimeDebugLogsEnabled = true;
    LogVerbosity verbosity = LogVerbosity::Info;
};
class DiagnosticsService final : public IDiagnosticsService {
public:
    bool EnableLogTimestamps() const override { return settings->enableLogTimestamps; }
    bool RuntimeDebugLogsEnabled() const override { return settings->runtimeDebugLogsEnabled; }
    LogVerbosity Verbosity() const override { return settings->verbosity; }
    std::vector<std::shared_ptr<ILogAdapter>> Adapters() const override { return {}; }

private:
    std::shared_ptr<DiagnosticsSettings> settings =
        DiagnosticsSettings::Load() ? DiagnosticsSettings::Load() : std::make_shared<DiagnosticsSettings>();
};

class AppLifecycleService final : public IAppLifecycleService {
public:
    // Made at the first request and kept when scenes change; if the object is gone by a later
    // request, a new one is made.
    Object* HostObject() override {
        if (!host) {
            host = Object::Create("Dravik");
            host->KeepAcrossScenes();
        }
        return host;
    }

private:
    Ref<Object> host;
};

class HttpTimeProvider final : public ITrustedTimeProvider {
public:
    // The address is taken by value because the coroutine may go on after the caller's string has
    // ended. A failed request comes out as an IOException when the task is awaited.
    Task<std::string> GetDateHeader(std::string address) override {
        auto answer = Http::Head(address);
        co_await answer;
        const HttpResponse& response = answer.Result();
        if (!response.IsSuccess()) throw IOException(Reason(response));
        co_return response.Header("date");
    }
    Task<std::string> GetServerTime(std::string address) override {
        auto answer = Http::Get(address);
        co_await answer;
        if (!answer.Result().IsSuccess()) throw IOException(Reason(answer.Result()));
        co_return answer.Result().body;
    }

private:
    static std::string Reason(const HttpResponse& response) {
        // Status 0 means that no HTTP answer came, so the error text of the request is used;
        // otherwise the text is like "HTTP status 503".
        return response.status ? "HTTP status " + std::to_string(response.status) : response.error;
    }
};
}
RECORD_TABLE(DiagnosticsSettings, FIELD(enableLogTimestamps), FIELD(runtimeDebugLogsEnabled), FIELD(verbosity));

// Starting and shutting down aren't part of the interface, hence the cast. The result is null when
// no registry, or one of another type, is registered, and the callers then do nothing.
static std::shared_ptr<PackageRegistry> Registry() {
    return std::dynamic_pointer_cast<PackageRegistry>(DravikServices::TryGet<IPackageRegistry>());
}

void SdkStartup::RegisterServices() {
    // A diagnostics service that was registered earlier, such as a phone's own, is kept.
    if (!DravikServices::IsRegistered<IDiagnosticsService>())
        DravikServices::Add<IDiagnosticsService>(std::make_shared<DiagnosticsService>());
    DravikServices::Add<IAppLifecycleService>(std::make_shared<AppLifecycleService>());
    // Has to come before the time service, whose construction asks for the connectivity service.
    StandIns::Register();
    const std::shared_ptr<TrustedTimeSettings> sources = TrustedTimeSettings::Load();
    DravikServices::Add<ITrustedTimeService>(std::make_shared<TrustedTimeService>(
        DravikServices::Get<IAppLifecycleService>(), DravikServices::Get<IConnectivityService>(),
        std::make_shared<HttpTimeProvider>(), sources ? *sources : TrustedTimeSettings()));

    const auto registry = std::make_shared<PackageRegistry>();
    // The registry is still waiting, so packages added here or by later hooks don't start until
    // StartPackages.
    DravikServices::Add<IPackageRegistry>(registry);
    AddSdkPackages(*registry);
}

void SdkStartup::StartPackages() {
    if (auto registry = Registry()) registry->Initialize();
}

void SdkStartup::ShutDown() {
    // Told first, while the packages are still running and can be used by the listeners.
    if (auto lifecycle = DravikServices::TryGet<IAppLifecycleService>()) lifecycle->quitting();
    if (auto registry = Registry()) {
        registry->Shutdown();
        // Must follow Shutdown, because it also clears the list of started packages that Shutdown
        // works through.
        registry->Reset();
    }
}

// ---- In a run of the game

static StartupHook registerServices(StartupPhase::Earliest, -900, "SDK services", [] {
    SdkStartup::RegisterServices();
    // The service is looked up at the time of the signal, so the handler captures nothing and the
    // plus sign can turn it into a plain function pointer.
    Run::pauseChanged->Add(+[](bool isPaused) { DravikServices::Get<IAppLifecycleService>()->pauseChanged(isPaused); });
    Run::focusChanged->Add(
        +[](bool isFocused) { DravikServices::Get<IAppLifecycleService>()->focusChanged(isFocused); });
    Run::quitting->Add(&SdkStartup::ShutDown);
});
static StartupHook startPackages(StartupPhase::PackagesStart, 0, "SDK packages", [] {
    if (!Preferences::IsSaveOutOfReach()) SdkStartup::StartPackages();  // they would take the player for a new one
});

static FrameStep tellFrame(FramePhase::Frame, 10, "SDK", [] {
    // Frames may also run while no services are registered, so a missing one is passed over. The
    // delta is the unscaled one, so slowing or stopping the game's time doesn't affect it.
    if (auto lifecycle = DravikServices::TryGet<IAppLifecycleService>()) lifecycle->updated(Time::UnscaledDelta());
});
static FrameStep tellLateFrame(FramePhase::LateFrame, 10, "SDK", [] {
    if (auto lifecycle = DravikServices::TryGet<IAppLifecycleService>()) lifecycle->lateUpdated(Time::UnscaledDelta());
});
