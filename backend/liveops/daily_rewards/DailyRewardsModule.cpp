/*
 * Builds the daily rewards services from the settings, registers them and takes them down again.
 * After a sign-in, the callback starts a background run that goes through
 * InitializeAfterAuthenticationAsync to RunFor, whose callbacks fill the association cache, bind
 * container ids and sync. The registered service is the shared state: Initialize uses it to detect
 * a repeated call, and the sign-in path works only while it is registered.
 */
#include "backend/liveops/daily_rewards/DailyRewardsModule.h"

#include "backend/core/NakamaModule.h"
#include "backend/liveops/common/LiveOpsModules.h"
#include "backend/liveops/daily_rewards/DailyRewardAnalytics.h"
#include "backend/liveops/daily_rewards/DailyRewardsClients.h"
#include "backend/liveops/daily_rewards/DailyRewardsDebugService.h"
#include "backend/liveops/daily_rewards/DailyRewardsService.h"

namespace Nakama::DailyRewards {

// A static object, so its constructor hands over both functions without a call from elsewhere.
static ModuleEntry entry({ModuleName::DailyRewards, &DailyRewardsModule::Initialize, &DailyRewardsModule::Shutdown});
// Passed to every InitializeOncePerUser call here, so overlapping starts meet at the same guard.
static PerRun<InFlightTaskGuard> inFlightInitAfterAuth;

static LogCategory& Log() { return DailyRewardsLogger::Service(); }

// ---- After a sign-in

static Task<void> SyncAllOrLogAsync(std::shared_ptr<IDailyRewardsService> service, CancellationToken token) {
    // The service is held by value in this coroutine, which keeps it alive until the sync has
    // ended.
    auto syncing = service->SyncAllAsync(token);
    const Outcome<bool> synced = co_await syncing;
    // There are three results: an error goes to the shared failure handling, false means that the
    // bindings changed during the sync and is just logged, and true needs no message.
    if (synced.IsFailure()) LogOrThrowSyncFailure("SyncAllAsync", synced.Error(), Log());
    else if (!synced.Value())
        Log().WarnFormat("Post-auth sync: {0}", DailyRewardsService::DroppedBindingSnapshotMessage);
}

static PostAuthRun RunFor(const std::shared_ptr<IDailyRewardsService>& service,
    const std::shared_ptr<DailyRewardFeatureInstanceAssociationCache>& associations, const std::string& userId,
    const CancellationToken& token) {
    // The lambdas own the service and the association cache through shared pointers, so both
    // outlive this function. The bind callback ignores its token because BindContainerIds takes
    // none; the sync callback uses the token it is handed, not the one stored in the run.
    return {.moduleName = "Daily Rewards",
        .featureId = DailyRewardsModule::FeatureId,
        .userId = userId,
        .listFeatureInstances = PostAuthInitializationHelper::ListOf(DravikServices::TryGet<IFeatureInstanceService>()),
        .updateAssociationCache = [associations](
                                      const ContainerEntries& entries) { associations->UpdateFromList(entries); },
        .bindContainerIds = [service](std::vector<std::string> ids,
                                CancellationToken) { return service->BindContainerIds(ids); },
        .applyEmptyOnlineSnapshot = PostAuthInitializationHelper::EmptySnapshotOf(
            std::dynamic_pointer_cast<IEmptyOnlineSnapshotApplier>(service)),
        .syncAllAsync = [service](CancellationToken own) { return SyncAllOrLogAsync(service, own); },
        .getContainerCount = [service] { return int(service->Containers().size()); },
        .policy = PostAuthModulePolicy(&Log),
        .token = token,
        .isCurrentUser = CurrentUserTest(userId)};
}

Task<void> DailyRewardsModule::InitializeAfterAuthenticationAsync(std::string userId, CancellationToken token) {
    return InitializeOncePerUser<IDailyRewardsService, IDailyRewardFeatureInstanceAssociationCache>(
        *inFlightInitAfterAuth, userId, token, &Log,
        "IDailyRewardsService is not registered (Daily Rewards disabled, DailyRewardsModule.Initialize was not run, or DailyRewardsModule.Shutdown was called).",
        [=](auto service, auto associations) {
            // userId and token are captured as copies, so the callback stays valid after this
            // function has returned.
            return PostAuthInitializationHelper::RunAsync(RunFor(service, associations, userId, token));
        });
}

static Task<void> OnPostAuthenticationCompleted(std::string userId, bool, CancellationToken sessionToken) {
    Log().Info("Post-auth: syncing for user " + userId);
    return InitializeAfterAuthenticationInBackgroundAsync(
        &DailyRewardsModule::InitializeAfterAuthenticationAsync, userId, sessionToken, &Log);
}

// ---- Start and end

void DailyRewardsModule::Initialize() {
    // Makes a second call harmless: the existing service keeps its bindings, and no second set of
    // clients is registered.
    if (DravikServices::IsRegistered<IDailyRewardsService>()) return Log().Info("Module already initialized, skipping");
    const IDailyRewardsSettings settings = DailyRewardsSettingsAsset::Load();
    // Both settings checks come before the first registration, so stopping here leaves nothing
    // half registered.
    SettingsLoadGuard::ThrowIfNull(settings, "Mavrin > Nakama > Daily Rewards", "DailyRewardsSettings");
    if (!settings->enabled) return Log().Info("Module disabled via settings, skipping initialization");

    const auto server = DravikServices::Get<INakamaServer>();
    const auto client = MakeDailyRewardsClient();
    const auto debugClient = MakeDailyRewardsDebugClient();
    server->RegisterClient(client);
    server->RegisterClient(debugClient);

    // The concrete type is kept because the debug service below also needs the hooks, which are
    // not registered in DravikServices.
    const auto service = DailyRewardsService::Create(client, server, DravikServices::Get<IStorageService>());
    const auto associations = std::make_shared<DailyRewardFeatureInstanceAssociationCache>();
    const auto trackers = std::make_shared<DailyRewardTrackerRegistry>();
    DravikServices::Add<IDailyRewardsService>(service);
    DravikServices::Add<IDailyRewardTrackerRegistry>(trackers);
    DravikServices::Add<IDailyRewardFeatureInstanceAssociationCache>(associations);
    DravikServices::Add<IDailyRewardsImpressionApi>(
        std::make_shared<DailyRewardsImpressionApi>(trackers, associations));
    DravikServices::Add<IDailyRewardsDebugService>(
        std::make_shared<DailyRewardsDebugService>(debugClient, service, service));
    // Comes after the registrations because the sign-in callback looks the services up.
    if (settings->autoInitializeOnAuth) SubscribeAutoInitialization(&OnPostAuthenticationCompleted, Log());
    Log().Info("Module registered");
}

Task<void> DailyRewardsModule::Shutdown() {
    // Goes first so that a sign-in during the shutdown starts no new run.
    UnsubscribePostAuthentication(&OnPostAuthenticationCompleted);
    const auto service = DravikServices::TryGet<IDailyRewardsService>();
    // The shutdown is called before the services are removed. With the module disabled there is no
    // service, and a finished task stands in for its end.
    const Task<void> ending = service ? service->ShutdownAsync() : Task<void>::FromResult();
    DravikServices::Remove<IDailyRewardsImpressionApi>();
    DravikServices::Remove<IDailyRewardTrackerRegistry>();
    DravikServices::Remove<IDailyRewardFeatureInstanceAssociationCache>();
    DravikServices::Remove<IDailyRewardsDebugService>();
    DravikServices::Remove<IDailyRewardsService>();
    // The server may already be gone when the module ends, so its absence is accepted.
    if (const auto server = DravikServices::TryGet<INakamaServer>()) {
        server->UnregisterClient<IDailyRewardsClient>();
        server->UnregisterClient<IDailyRewardsDebugClient>();
    }
    return ending;
}

}
