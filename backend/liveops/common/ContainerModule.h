// How the streak tournament and the lava quest start with the account, follow a sign-in, and stop.
#pragma once
#include "backend/liveops/common/ContainerService.h"
#include "backend/liveops/common/LiveOpsModules.h"

namespace Nakama {

// After a sign-in: binds the player's containers, and syncs them once within a deadline.
template <class Feature> struct ContainerPostAuthRunner {
    using Service = std::shared_ptr<typename Feature::Service>;
    static constexpr const char* ModuleName = Feature::Name;
    // Ticks, so 5 seconds. The limit covers the whole SyncAllAsync round, not each container by
    // itself.
    static constexpr TimeSpan DefaultSyncRoundTimeout{5 * TimeSpan::TicksPerSecond};

    // The directory, the association cache and the test may be none.
    static Task<void> RunAsync(Service service, std::shared_ptr<IFeatureInstanceService> directory,
        std::shared_ptr<typename Feature::AssociationCache> associationCache, std::string featureId, std::string userId,
        CancellationToken token, Callback<bool()> isCurrentUser, TimeSpan syncRoundTimeout = DefaultSyncRoundTimeout) {
        // RunAsync is no coroutine, so the missing service is handed back as a failed task: a
        // caller meets it where it awaits, like other failures of the run.
        if (!service) return Task<void>::FromException(ArgumentNullException("service"));
        // The callbacks capture by value because this function returns as soon as the helper hands
        // over its task. Their copies of the shared pointers keep service and cache alive until
        // the run has let go of them.
        return PostAuthInitializationHelper::RunAsync({.moduleName = ModuleName,
            .featureId = featureId,
            .userId = userId,
            .listFeatureInstances = PostAuthInitializationHelper::ListOf(directory),
            .updateAssociationCache =
                [=](const ContainerEntries& entries) {
                    // Without a cache the list is just dropped; binding doesn't depend on it.
                    if (associationCache) associationCache->UpdateFromList(entries);
                },
            .bindContainerIds = [=](std::vector<std::string> ids,
                                    CancellationToken own) { return service->BindContainerIds(ids, own); },
            .applyEmptyOnlineSnapshot = PostAuthInitializationHelper::EmptySnapshotOf(service),
            .syncAllAsync = [=](CancellationToken own) { return SyncAllOrLogAsync(service, own, syncRoundTimeout); },
            .getContainerCount = [=] { return int(service->Containers().size()); },
            .policy = PostAuthModulePolicy(&Feature::Log),
            .token = token,
            .isCurrentUser = isCurrentUser});
    }

    // What the next sync may mend is only logged.
    static Task<void> SyncAllOrLogAsync(Service service, CancellationToken token, TimeSpan deadline) {
        // Cancelled by the caller's token or by the deadline, whichever comes first. The checks
        // below tell the two apart.
        const CancellationSource limit = LimitOf(token, deadline);
        // Starts as Cancelled so that a sync that ends by throwing and one that answers Cancelled
        // reach the same branch below.
        typename Feature::Service::template Outcome<Round> outcome = Feature::Code::Cancelled;
        try {
            auto syncing = service->SyncAllAsync(limit.Token());
            outcome = co_await syncing;
        } catch (const OperationCanceledException&) {
            // A cancellation that came neither from the caller nor from the deadline isn't this
            // round's to swallow.
            if (!limit.IsCancelled()) throw;
        }
        // Must come before the outcome is looked at: when the caller cancels, limit counts as
        // cancelled too, and a sign-out would be logged as a missed deadline. It throws even if
        // the round has succeeded.
        token.ThrowIfCancelled();
        if (outcome.IsSuccess()) WarnOfGaps(outcome.Value());
        else if (outcome.Error().Code() == Feature::Code::Cancelled && limit.IsCancelled())
            Feature::Log().WarnFormat(
                "Post-auth SyncAllAsync stopped after the {0:0.###}s round deadline.", deadline.TotalSeconds());
        else LogOrThrowSyncFailure("SyncAllAsync", outcome.Error(), Feature::Log());
    }

private:
    using Round = typename ContainerService<Feature>::SyncAllResult;
    // CancelAfter takes seconds, hence the conversion: 50,000,000 ticks become 5.
    static CancellationSource LimitOf(const CancellationToken& token, TimeSpan deadline) {
        const CancellationSource limit{token};
        limit.CancelAfter(deadline.TotalSeconds());
        return limit;
    }
    // A successful outcome can still have gaps. The two statuses exclude each other, but the
    // cached count is tested on its own: PartialFailure with one failure and two cached containers
    // gives two warnings.
    static void WarnOfGaps(const Round& round) {
        if (round.status == Feature::SyncAllStatus::BindingsDropped)
            Feature::Log().Warn("Post-auth SyncAllAsync completed with bindings dropped during the sync pass.");
        if (round.status == Feature::SyncAllStatus::PartialFailure)
            Feature::Log().WarnFormat(
                "Post-auth SyncAllAsync completed with partial failure ({0} container(s) failed).",
                round.failures.size());
        if (!round.cachedContainerIds.empty())
            Feature::Log().WarnFormat(
                "Post-auth SyncAllAsync used cached data for {0} container(s); those snapshots are not server-authoritative.",
                round.cachedContainerIds.size());
    }
};

// Base of a package's facade, which adds its Initialize.
template <class Feature> class ContainerModule {
public:
    using Service = typename Feature::Service;
    static constexpr const char* FeatureId = Feature::Id;
    static std::shared_ptr<Service> Api() { return DravikServices::Get<Service>(); }
    static bool TryGetApi(std::shared_ptr<Service>& service) { return DravikServices::TryGet(service); }

    // Both the game's own call and the sign-in handler come through here, so they share one guard.
    // The directory is looked up when a run starts, not when the module registers, and may be
    // none.
    static Task<void> InitializeAfterAuthenticationAsync(std::string userId, CancellationToken token = {}) {
        return InitializeOncePerUser<Service, typename Feature::AssociationCache>(*inFlightInitAfterAuth, userId, token,
            &Feature::Log, Feature::NotRegistered, [=](auto service, auto cache) {
                return ContainerPostAuthRunner<Feature>::RunAsync(service,
                    DravikServices::TryGet<IFeatureInstanceService>(), cache, FeatureId, userId, token,
                    CurrentUserTest(userId));
            });
    }

    static Task<void> Shutdown() {
        // First, so that a sign-in during the wait below can't start another initialization
        // through this handler.
        UnsubscribePostAuthentication(&OnPostAuthenticationCompleted);
        DravikServices::Remove<typename Feature::ImpressionApi>();
        DravikServices::Remove<typename Feature::TrackerRegistry>();
        DravikServices::Remove<typename Feature::AssociationCache>();
        // The service stays registered until ShutdownAsync has ended. Until then SettingsIfDue
        // still finds it and turns a new start away, so two services never overlap.
        if (const auto service = DravikServices::TryGet<Service>()) {
            auto stopping = service->ShutdownAsync();
            co_await stopping;
            DravikServices::Remove<Service>();
            DravikServices::Remove<typename Feature::DebugService>();
            Feature::Log().Info("Module shut down");
        }
        // The clients go last, so the service's shutdown runs while they are still registered.
        // This doesn't hang on the service having been found: clients registered without one are
        // removed as well.
        if (const auto server = DravikServices::TryGet<INakamaServer>()) {
            server->template UnregisterClient<typename Feature::Client>();
            server->template UnregisterClient<typename Feature::DebugClient>();
        }
    }

protected:
    // None when the module is not to start.
    static std::shared_ptr<typename Feature::Settings> SettingsIfDue(const char* menuPath, const char* displayName) {
        // The registered service is the mark of a started module. It is tested before the settings
        // are loaded, so a repeated Initialize does nothing but log.
        if (DravikServices::IsRegistered<Service>()) {
            Feature::Log().Info("Module already initialized, skipping");
            return nullptr;
        }
        const auto settings = Feature::Settings::Load();
        // Has to precede the read of enabled. Missing settings are an error, while disabled ones
        // quietly give none.
        SettingsLoadGuard::ThrowIfNull(settings, menuPath, displayName);
        if (settings->enabled) return settings;
        Feature::Log().Info("Module disabled via settings, skipping initialization");
        return nullptr;
    }

    // The trusted time may be none.
    static ContainerParts<Feature> RegisterClients(
        std::shared_ptr<typename Feature::Client> client, std::shared_ptr<typename Feature::DebugClient> debugClient) {
        const auto server = DravikServices::Get<INakamaServer>();
        server->RegisterClient(client);
        server->RegisterClient(debugClient);
        // Filled by position, so the order must match the fields of ContainerParts.
        // delayBeforeAttempt is left empty, which makes RetryRules use InlineRetryPolicy. A
        // trusted time of none passes here, but Checked tests for it when a handler is built, so
        // it has to be filled in before that.
        return {client, server, DravikServices::Get<IStorageService>(), DravikServices::TryGet<ITrustedTimeService>(),
            DravikServices::Get<IConnectivityService>(), std::make_shared<typename Feature::TrackerRegistry>(),
            std::make_shared<typename Feature::AssociationCache>()};
    }

    static std::shared_ptr<Service> RegisterService(const ContainerParts<Feature>& parts) {
        using ImpressionApi = typename Feature::ImpressionApi;
        const auto service = std::make_shared<Service>(parts);
        DravikServices::Add<Service>(service);
        // The same registry and cache that the service holds in its parts, not new ones: what a
        // post-auth run writes into the cache is also what the ImpressionApi sees.
        DravikServices::Add<typename Feature::TrackerRegistry>(parts.trackerRegistry);
        DravikServices::Add<typename Feature::AssociationCache>(parts.featureInstanceCache);
        DravikServices::Add<ImpressionApi>(
            std::make_shared<ImpressionApi>(parts.trackerRegistry, parts.featureInstanceCache));
        return service;
    }

    // Belongs after RegisterService, since the handler subscribed here works on the registered
    // service. Without the subscription, the game has to call InitializeAfterAuthenticationAsync
    // itself after a sign-in.
    static void FinishInitialization(bool autoInitializeOnAuth) {
        if (autoInitializeOnAuth) SubscribeAutoInitialization(&OnPostAuthenticationCompleted, Feature::Log());
        Feature::Log().Info("Module registered");
    }

private:
    // Shutdown unsubscribes by this same function pointer, so it has to stay a static function,
    // not a lambda.
    static Task<void> OnPostAuthenticationCompleted(std::string userId, bool, CancellationToken sessionToken) {
        Feature::Log().Info("Post-auth: syncing for user " + userId);
        return InitializeAfterAuthenticationInBackgroundAsync(
            &InitializeAfterAuthenticationAsync, userId, sessionToken, &Feature::Log);
    }

    // As a static of a template it exists once for each Feature: an initialization of the streak
    // tournament doesn't hold up one of the lava quest.
    static inline PerRun<InFlightTaskGuard> inFlightInitAfterAuth;
};

}
