/*
 * Starts the synced storage, ties it to the session's events and takes it down again. After
 * Initialize a sign-in purges what another user left and then synchronises, while a logout or a
 * clear request goes through ClearAsync. With autoSyncOnAuth off, the sign-in handler is added
 * only once onSynced has been raised. Shutdown goes backwards: handlers first, then the
 * coordinator, the storage and the registrations.
 */
#include "backend/storage/StorageModule.h"

#include "backend/core/NakamaApi.h"
#include "backend/core/NakamaModule.h"
#include "backend/identity/IdentityService.h"
#include "backend/storage/StorageAutomaticBackingCoordinator.h"
#include "backend/storage/StorageService.h"

namespace Nakama {

static ModuleEntry entry({ModuleName::Storage, &StorageModule::Initialize, &StorageModule::Shutdown});

static PerRun<bool> autoSyncOnAuth;
static PerRun<std::shared_ptr<StorageAutomaticBackingCoordinator>> automaticBackingCoordinator;

static LogCategory& Log() { return CloudStorageLogger::Service(); }

// ---- Signing in

static Task<void> EnsureSyncedInBackgroundAsync(CancellationToken sessionToken) {
    // PurgeThenSyncAsync doesn't await this task, so its exceptions have to end here; a cancelled
    // attempt is expected and logged as mere information.
    try {
        auto synchronizing = StorageModule::Api()->EnsureSyncedAsync(sessionToken);
        co_await synchronizing;
    } catch (const OperationCanceledException&) {
        Log().Info("Post-auth storage sync was cancelled (account change, session teardown, or superseded attempt).");
    } catch (...) {
        Log().Exception(std::current_exception(),
            "Post-auth storage sync failed. Storage stays unsynced; WaitUntilSyncedAsync callers were released with SyncWaitResult.Failed and OnSyncFailed was raised.");
    }
}

static Task<void> PurgeThenSyncAsync(CancellationToken sessionToken) {
    // The purge is awaited before the synchronisation starts, and when it throws, none is started.
    // Another implementation gets only the warning, and its synchronisation still runs.
    if (const auto storage = std::dynamic_pointer_cast<StorageService>(StorageModule::Api())) {
        auto purging = storage->InvalidatePreviousUserDataAsync(sessionToken);
        co_await purging;
    } else
        Log().Warn(
            "Post-auth purge barrier skipped: the bound IStorageService is not StorageService. A replacement implementation must wipe previous-user local data before AuthComplete.");
    EnsureSyncedInBackgroundAsync(sessionToken).Forget();
}

// No coroutine itself, so the scope covers the call that makes the task and is gone when this
// function returns.
static Task<void> OnPostAuthenticationCompleted(std::string, bool, CancellationToken sessionToken) {
    const FlowScope detached;                   // a call inside the storage's lock may have caused this sign-in
    return PurgeThenSyncAsync(std::move(sessionToken));
}

// Runs on the first onSynced and takes itself off that event; from then on sign-ins synchronise.
// Removing before adding leaves one subscription even when the handler is already there.
static void OnEnableAutoSync() {
    if (const auto storage = DravikServices::TryGet<IStorageService>()) storage->onSynced.Remove(&OnEnableAutoSync);
    if (const auto api = DravikServices::TryGet<INakamaApiService>()) {
        api->onPostAuthentication.Remove(&OnPostAuthenticationCompleted);
        api->onPostAuthentication.Add(&OnPostAuthenticationCompleted);
    }
}

// ---- Logging out

static Task<void> ClearAsync(const char* failure) {
    try {
        // True wipes the local data, where Shutdown passes false to keep them. A failure is only
        // logged, so the code after the catch runs either way.
        auto shutdown = StorageModule::Api()->ShutdownAsync(true);
        co_await shutdown;
    } catch (...) {
        Log().Exception(std::current_exception(), failure);
    }
    // Needed only with autoSyncOnAuth off. The Remove drops a subscription that is still waiting
    // since Initialize.
    if (const auto storage = DravikServices::TryGet<IStorageService>(); storage && !*autoSyncOnAuth) {
        storage->onSynced.Remove(&OnEnableAutoSync);
        storage->onSynced.Add(&OnEnableAutoSync);
    }
}

static Task<void> OnLogout() { return ClearAsync("ShutdownAsync failed during logout"); }

static Task<void> OnClearLocalDataRequested() {
    auto clearing = ClearAsync("ShutdownAsync failed during ClearAllLocalDataAsync");
    co_await clearing;
    try {
        // ClearAsync has by now subscribed OnEnableAutoSync again where it's wanted, so an
        // onSynced raised by this call reaches it.
        auto synchronizing = StorageModule::Api()->SynchronizeAsync();
        co_await synchronizing;
    } catch (...) {
        Log().Exception(std::current_exception(), "SynchronizeAsync failed during ClearAllLocalDataAsync");
    }
}

// ---- Start and end

void StorageModule::Initialize() {
    const ICloudStorageSettings settings = CloudStorageSettings::Load();
    SettingsLoadGuard::ThrowIfNull(settings, "Mavrin > Nakama > Storage", "CloudStorageSettings");
    const std::shared_ptr<ISyncedStorageClient> client = MakeSyncedStorageClient();
    DravikServices::Get<INakamaServer>()->RegisterClient(client);

    const auto api = DravikServices::Get<INakamaApiService>();
    if (!DravikServices::IsRegistered<IStorageTypeRegistry>())      // what a test registered before stays
        DravikServices::Add<IStorageTypeRegistry>(std::make_shared<StorageTypeRegistry>());
    // One tracker registry goes both to DravikServices and to the service, so the two share their
    // trackers. Identity, file system and connectivity aren't added here and must be registered
    // before.
    const auto trackers = std::make_shared<StorageTrackerRegistry>();
    DravikServices::Add<IStorageTrackerRegistry>(trackers);
    const auto storage = std::make_shared<StorageService>(api, client, DravikServices::Get<IIdentityService>(),
        DravikServices::Get<ICompressedFileSystem>(), DravikServices::Get<IStorageTypeRegistry>(), settings, trackers,
        DravikServices::Get<IConnectivityService>());
    DravikServices::Add<IStorageService>(storage);

    api->onLogout.Add(&OnLogout);
    api->onClearLocalData.Add(&OnClearLocalDataRequested);
    autoSyncOnAuth = settings->autoSyncOnAuth;
    if (settings->autoSyncOnAuth) api->onPostAuthentication.Add(&OnPostAuthenticationCompleted);
    else storage->onSynced.Add(&OnEnableAutoSync);

    // Without automatic backing the coordinator stays null, which Shutdown allows for.
    if (!settings->enableAutomaticBacking) return;
    automaticBackingCoordinator = std::make_shared<StorageAutomaticBackingCoordinator>(
        storage, settings, DravikServices::Get<IAppLifecycleService>());
    automaticBackingCoordinator->Start();
}

Task<void> StorageModule::Shutdown() {
    // Off first, so that no sign-in or logout sets off new work on a storage that is shutting
    // down.
    if (const auto api = DravikServices::TryGet<INakamaApiService>()) {
        api->onPostAuthentication.Remove(&OnPostAuthenticationCompleted);
        api->onLogout.Remove(&OnLogout);
        api->onClearLocalData.Remove(&OnClearLocalDataRequested);
    }
    // Stops before the storage it was built on; the exchange leaves the field null.
    if (const auto coordinator = std::exchange(*automaticBackingCoordinator, nullptr)) coordinator->Dispose();
    if (const auto storage = DravikServices::TryGet<IStorageService>()) {
        storage->onSynced.Remove(&OnEnableAutoSync);
        try {
            auto shutdown = storage->ShutdownAsync(false);
            co_await shutdown;
            storage->Dispose();
        } catch (...) {
            Log().Exception(std::current_exception(), "Shutdown/Dispose failed during StorageModule.Shutdown");
        }
    }
    // Only now, since StorageModule::Api() needs the registration while the shutdown above is
    // awaited. The type registry goes even if it was there before Initialize.
    DravikServices::Remove<IStorageService>();
    DravikServices::Remove<IStorageTrackerRegistry>();
    DravikServices::Remove<IStorageTypeRegistry>();
    if (const auto server = DravikServices::TryGet<INakamaServer>()) server->UnregisterClient<ISyncedStorageClient>();
}

}
