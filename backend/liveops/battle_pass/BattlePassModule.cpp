/*
 * Connects the battle pass to the rest of the backend: it builds the clients, the service and the
 * debug service, registers them and takes them down again. Initialize must have run with the
 * module enabled before the work after sign-in can find a service. That work starts from the
 * sign-in event when the settings ask for it, and looks its services up in DravikServices. The
 * service, the impression API and the registry share one set of trackers and associations.
 */
#include "backend/liveops/battle_pass/BattlePassModule.h"

#include "backend/core/NakamaModule.h"
#include "backend/liveops/battle_pass/BattlePassAnalytics.h"
#include "backend/liveops/battle_pass/BattlePassClients.h"
#include "backend/liveops/battle_pass/BattlePassDebugService.h"
#include "backend/liveops/battle_pass/BattlePassPostAuthInitializationRunner.h"
#include "backend/liveops/battle_pass/BattlePassService.h"
#include "backend/liveops/common/LiveOpsModules.h"
#include "sdk/AppServices.h"
#include "sdk/TrustedTimeService.h"

namespace Nakama::BattlePass {

// Registers the module's start and stop functions during static initialization.
static ModuleEntry entry({ModuleName::BattlePass, &BattlePassModule::Initialize, &BattlePassModule::Shutdown});
// Shared by the calls of InitializeAfterAuthenticationAsync, which hand it to
// InitializeOncePerUser.
static PerRun<InFlightTaskGuard> inFlightInitAfterAuth;

static LogCategory& Log() { return BattlePassLogger::Service(); }

Task<void> BattlePassModule::InitializeAfterAuthenticationAsync(std::string userId, CancellationToken token) {
    return InitializeOncePerUser<IBattlePassService, IBattlePassFeatureInstanceAssociationCache>(*inFlightInitAfterAuth,
        userId, token, &Log,
        "IBattlePassService is not registered (Battle Pass disabled, BattlePassModule.Initialize was not run, or BattlePassModule.Shutdown was called).",
        [=](auto service, auto associations) {
            // The lambda copies the user id and token, so it doesn't depend on the caller's
            // variables.
            return BattlePassPostAuthInitializationRunner::RunAsync(service,
                DravikServices::TryGet<IFeatureInstanceService>(), associations, DefaultFeatureId, userId, token,
                CurrentUserTest(userId));
        });
}

static Task<void> OnPostAuthenticationCompleted(std::string userId, bool, CancellationToken sessionToken) {
    Log().Info("Post-auth: resolving battle pass for user " + userId);
    return InitializeAfterAuthenticationInBackgroundAsync(
        &BattlePassModule::InitializeAfterAuthenticationAsync, userId, sessionToken, &Log);
}

void BattlePassModule::Initialize() {
    // Makes a second call harmless: without this return the clients would be registered again and
    // a second service built.
    if (DravikServices::IsRegistered<IBattlePassService>()) return Log().Info("Module already initialized, skipping");
    const IBattlePassSettings settings = BattlePassSettingsAsset::Load();
    SettingsLoadGuard::ThrowIfNull(settings, "Mavrin > Nakama > Battle Pass", "BattlePassSettings");
    // Leaves before anything is registered, so a disabled module has no service to look up.
    if (!settings->enabled) return Log().Info("Module disabled via settings, skipping initialization");

    const auto server = DravikServices::Get<INakamaServer>();
    const auto storage = DravikServices::Get<IStorageService>();
    const auto client = MakeBattlePassClient();
    const auto debugClient = MakeBattlePassDebugClient();
    server->RegisterClient(client);
    server->RegisterClient(debugClient);

    const auto associations = std::make_shared<BattlePassFeatureInstanceAssociationCache>();
    const auto trackers = std::make_shared<BattlePassTrackerRegistry>();
    const auto service = BattlePassService::Create(server, storage,
        {client, DravikServices::Get<IConnectivityService>(), DravikServices::TryGet<ITrustedTimeService>(), trackers,
            associations, DravikServices::TryGet<IFeatureInstanceService>()});
    // The service is passed twice, once to answer questions and once as the hooks that reach the
    // active handler, so both work on the same container.
    const auto debugService = std::make_shared<BattlePassDebugService>(debugClient, service, service);
    DravikServices::Add<IBattlePassService>(service);
    DravikServices::Add<IBattlePassTrackerRegistry>(trackers);
    DravikServices::Add<IBattlePassFeatureInstanceAssociationCache>(associations);
    DravikServices::Add<IBattlePassImpressionApi>(std::make_shared<BattlePassImpressionApi>(trackers, associations));
    DravikServices::Add<IBattlePassDebugService>(debugService);
    // The same debug object under a second type, for callers that just want to read.
    DravikServices::Add<IBattlePassDataInspection>(debugService);
    // Comes last, so that a sign-in handled from here on finds the services registered above.
    if (settings->autoInitializeOnAuth) SubscribeAutoInitialization(&OnPostAuthenticationCompleted, Log());
    Log().Info("Module registered");
}

Task<void> BattlePassModule::Shutdown() {
    // Comes first, so no new sign-in starts work while the services are being taken down.
    UnsubscribePostAuthentication(&OnPostAuthenticationCompleted);
    DravikServices::Remove<IBattlePassImpressionApi>();
    DravikServices::Remove<IBattlePassTrackerRegistry>();
    DravikServices::Remove<IBattlePassFeatureInstanceAssociationCache>();
    if (const auto service = DravikServices::TryGet<IBattlePassService>()) {
        auto ending = service->ShutdownAsync();
        // The service stays registered, and its clients stay with the server, until its own
        // shutdown has finished; removing them earlier would take them away while it may still
        // need them.
        co_await ending;
        DravikServices::Remove<IBattlePassService>();
        DravikServices::Remove<IBattlePassDebugService>();
        DravikServices::Remove<IBattlePassDataInspection>();
    }
    // Done even when no service was registered, but skipped when the server itself is already
    // gone.
    if (const auto server = DravikServices::TryGet<INakamaServer>()) {
        server->UnregisterClient<IBattlePassClient>();
        server->UnregisterClient<IBattlePassDebugClient>();
    }
}

}
