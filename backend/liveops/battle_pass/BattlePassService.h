/*
 * Declares the service that turns a list of container mappings into handlers, syncs them with the
 * server and raises the pass's events. The game talks to it through IBattlePassService, and the
 * package's own classes through the hooks. Control starts with a bind, which makes the handlers; a
 * sync then brings data for them, and claims and purchases work on the active container. Calls
 * made before a bind has given the service an active container have nothing to work on, so the
 * order bind, sync, claim matters.
 */
#pragma once
#include "backend/liveops/battle_pass/BattlePassContainerHandler.h"
#include "backend/liveops/instances/PostAuthInitializationHelper.h"
#include <set>

namespace Nakama::BattlePass {

using BattlePassHandlerPtr = std::shared_ptr<BattlePassContainerHandler>;

// The service's side for its own package.
class IBattlePassServiceHooks {
public:
    virtual ~IBattlePassServiceHooks() = default;
    virtual void EnsureAuthenticated() const = 0;  // both throw InvalidOperationException
    virtual void EnsureInitialized() = 0;
    virtual std::string ActiveInstanceId() = 0;
    virtual void ProcessDataUpdate(const std::string& instanceId, BattlePassSnapshot data) = 0;
    virtual Task<Outcome<BattlePassDataPtr>> UnlockTrackInternalAsync(
        std::string trackId, CancellationToken token = {}) = 0;
    virtual BattlePassHandlerPtr GetActiveHandler() = 0;
};

// Owns a handler for each bound container and the two records that they share. The module makes one and ends it.
class BattlePassService final : public IBattlePassService,
                                public IBattlePassServiceHooks,
                                public IEmptyOnlineSnapshotApplier,
                                public std::enable_shared_from_this<BattlePassService> {
public:
    // shared_from_this() works only once a shared_ptr owns the object; in the constructor it would
    // throw std::bad_weak_ptr. Whatever needs a pointer to the service itself has to be set up
    // after construction, and a service made on the stack couldn't give one out.
    static std::shared_ptr<BattlePassService> Create(std::shared_ptr<INakamaServer> server,
        std::shared_ptr<IStorageService> storage, BattlePassDependencies dependencies);

    // Goes through Handlers() and not the field, so that a pending wipe takes effect before the
    // caller sees the containers.
    OrderedMap<BattlePassContainerPtr> Containers() override { return Handlers().As<BattlePassContainerPtr>(); }
    BattlePassContainerPtr GetContainer(const std::string& containerId) override;
    Task<void> BindContainerIds(const BattlePassContainerMappings& containerMappings) override;
    void SetActiveContainerId(const std::string& containerId) override;
    BattlePassDataPtr CurrentData() override;
    std::string ActiveContainerId() override;
    bool IsInitialized() override;
    bool HasSyncedOnce(const std::string& containerId) override;
    bool CanClaim(const std::string& containerId, const std::string& trackId, int milestoneNum) override;

    Task<Outcome<BattlePassSyncResult>> SyncAsync(Amounts balance = {}, CancellationToken token = {}) override;
    Task<Outcome<BattlePassSyncAllResult>> SyncAllAsync(CancellationToken token = {}) override;
    // Payment and unlock are separate steps, and the second can fail after the first succeeded.
    // What was paid then stays in the journal, and a further call for the track finishes the
    // unlock without a second payment.
    Task<Outcome<BattlePassUnlockResult>> TryUnlockTrackAsync(
        std::string trackId, std::string productId, CancellationToken token = {}) override;
    Task<Outcome<BattlePassConfigs>> GetConfigsAsync(
        std::vector<std::string> instanceIds, CancellationToken token = {}) override;

    // The claims return a result and no task, because they are made in the data on the device. The
    // server hears of them with a later sync, so they work while it is down.
    BattlePassClaimResult ClaimReward(const std::string& trackId, int milestoneNum) override;
    std::vector<BattlePassUnclaimedMilestone> GetUnclaimedMilestones() override;
    std::vector<BattlePassClaimResult> ClaimAllUnclaimed() override;
    BattlePassClaimAllPendingResult ClaimAllPendingRewards() override;
    BattlePassInfiniteClaimResult ClaimInfiniteReward() override;

    bool HasPaymentProvider() const override { return paymentProvider != nullptr; }
    void SetPaymentProvider(std::shared_ptr<IBattlePassPaymentProvider> provider) override;
    Task<std::vector<BattlePassDiscardedUnlock>> GetDiscardedPaidUnlocksAsync() override;
    Task<void> AcknowledgeDiscardedPaidUnlockAsync(BattlePassDiscardedUnlock discarded) override;
    void NotifyFinishedBattlePassDetected() override;
    Task<void> LastFlushTask() const override;
    Task<void> ShutdownAsync() override;

    void EnsureAuthenticated() const override;
    void EnsureInitialized() override;
    std::string ActiveInstanceId() override;
    void ProcessDataUpdate(const std::string& instanceId, BattlePassSnapshot data) override;
    Task<Outcome<BattlePassDataPtr>> UnlockTrackInternalAsync(
        std::string trackId, CancellationToken token = {}) override;
    BattlePassHandlerPtr GetActiveHandler() override;

    Task<void> ApplyEmptyOnlineSnapshotAsync(CancellationToken token = {}) override;

private:
    using Ids = std::set<std::string>;
    // A bind's list once its blank instance ids are decided.
    struct Binding {
        // With pass already bound to season-1, a blank instance id for pass is replaced by
        // season-1. A blank id for a container that isn't known can't be filled in, so no handler
        // is made for it.
        BattlePassContainerMappings bindable, substituted;
        Ids preserved;                          // get no handler, but keep what is stored
        Ids kept;                               // these and the bindable ones
    };

    // The result is a reference, so don't hold it or iterate over it across a call or an await
    // that may rebuild or drop the handlers.
    const OrderedMap<BattlePassHandlerPtr>& Handlers();  // as they are after a pending wipe
    BattlePassHandlerPtr FindHandler(const std::string& containerId);
    BattlePassHandlerPtr GetActiveHandlerOrNull() { return FindHandler(ActiveContainerId()); }
    bool IsOnlineReady() const;
    void RaiseActiveContainerReadyIfApplicable();
    void RaiseInitAndSyncedAfterActiveUpdate(bool raiseSynced);
    void RaisePendingUnlockDiscarded(const BattlePassDiscardedUnlock& discarded);
    bool WereBindingsDropped(int generation);

    Task<void> BindContainerIdsCore(BattlePassContainerMappings distinct);
    Binding ResolveBlankInstanceIds(const BattlePassContainerMappings& distinct) const;
    void LogBlankInstanceIdDecisionsOnce(const Binding& binding);
    void RebuildHandlers(const BattlePassContainerMappings& mappings);
    void DropBindings();
    void OnCachesDeleted();

    static LiveOpsCaches::Rules CacheRules();
    // This and Journal() ask caches on each call, so no member holds on to a record itself.
    // Neither checks the pointer: caches must be set before the first use.
    Cached<BattlePassDataCache> Cache() const { return caches->Get<BattlePassDataCache>(); }
    Cached<BattlePassPendingUnlockCache> Journal() const { return caches->Get<BattlePassPendingUnlockCache>(); }
    Task<Cached<BattlePassPendingUnlockCache>> LoadJournalAsync();
    std::vector<BattlePassDiscardedUnlock> QuarantinePendingUnlocksNotBound(const Ids& bound);
    void PruneCacheToBoundContainers(const Binding& binding);
    bool InvalidateRolledOverContainers(const BattlePassContainerMappings& mappings);

    std::shared_ptr<INakamaServer> server;
    BattlePassDependencies dependencies;
    std::shared_ptr<LiveOpsCaches> caches;
    // Null until a provider is set, which is what HasPaymentProvider() tests.
    std::shared_ptr<IBattlePassPaymentProvider> paymentProvider;

    OrderedMap<BattlePassHandlerPtr> handlers;
    BattlePassContainerMappings boundMappings;  // that they were made from
    // Empty when no container is active, for example after a bind that leaves out the one that
    // was.
    std::string activeContainerId;
    Ids readyContainerIds;                      // for which onActiveContainerReady was raised
    bool initializedEventFired = false;
    std::string lastBlankInstanceIdSignature;
    AnyTask lastAnnouncedUnlock;
};

}
