/*
 * Declares the service behind the public interface, with a second interface that gives its package
 * the concrete handlers and a third that clears the cached data. Public reads go through
 * Handlers(), which first applies a waiting deletion of the caches. Handlers are replaced as a
 * set, together with bindingGeneration and initializedEventFired, so these three members change in
 * step.
 */
#pragma once
#include "backend/liveops/daily_rewards/DailyRewardContainerHandler.h"
#include "backend/liveops/instances/PostAuthInitializationHelper.h"

namespace Nakama::DailyRewards {

// The service's side for its own package.
class IDailyRewardsServiceHooks {
public:
    virtual ~IDailyRewardsServiceHooks() = default;
    virtual DailyRewardHandlerPtr GetContainerHandler(const std::string& containerId) = 0;  // or KeyNotFoundException
};

// Owns a handler for each bound container and the two records that they share. The module makes one and ends it.
class DailyRewardsService final : public IDailyRewardsService,
                                  public IDailyRewardsServiceHooks,
                                  public IEmptyOnlineSnapshotApplier,
                                  public std::enable_shared_from_this<DailyRewardsService> {
public:
    // Shared with the module, which logs the same text when the sync after a sign-in returns
    // false.
    static constexpr const char* DroppedBindingSnapshotMessage =
        "SyncAllAsync finished after the Daily Rewards bindings were dropped (account link/switch or shutdown); OnInitialized / OnAllSynced are not raised for the previous owner.";
    // The way to make a usable service: a default-constructed one has no client, server or caches.
    static std::shared_ptr<DailyRewardsService> Create(std::shared_ptr<IDailyRewardsClient> client,
        std::shared_ptr<INakamaServer> server, std::shared_ptr<IStorageService> storage);

    // Returns a converted map of its own, so a later bind does not alter what the caller holds.
    OrderedMap<DailyRewardContainerPtr> Containers() override { return Handlers().As<DailyRewardContainerPtr>(); }
    DailyRewardContainerPtr GetContainer(const std::string& containerId) override;
    DailyRewardDataPtr CurrentData() override;
    Task<void> BindContainerIds(const std::vector<std::string>& containerIds) override;
    bool IsInitialized() override;

    Task<Outcome<bool>> SyncAllAsync(CancellationToken token = {}) override;
    void EnablePeriodicSync(float intervalSeconds) override;
    void DisablePeriodicSync() override;
    // Tells whether periodic sync is switched on; after it is switched off, the last round may
    // still be finishing.
    bool IsPeriodicSyncActive() const override { return periodicSync.has_value(); }

    Task<Outcome<DailyRewardClaimResult>> ClaimAsync(
        std::string trackId, int stepNum, CancellationToken token = {}) override;
    Task<Outcome<DailyRewardClaimAllPendingRewardsResult>> ClaimAllPendingRewardsAsync(
        std::string containerId = "", CancellationToken token = {}) override;
    Task<Outcome<DailyRewardForfeitResult>> ForfeitAsync(
        std::string containerId = "", CancellationToken token = {}) override;
    Task<Outcome<DailyRewardResurrectResult>> ResurrectAsync(
        std::string containerId = "", CancellationToken token = {}) override;
    Task<void> ShutdownAsync() override;

    DailyRewardHandlerPtr GetContainerHandler(const std::string& containerId) override;
    Task<void> ApplyEmptyOnlineSnapshotAsync(CancellationToken token = {}) override;

private:
    const OrderedMap<DailyRewardHandlerPtr>& Handlers();  // as they are after a pending wipe
    // Fetched from the caches at each use and not kept, since the record can be absent or gone
    // after a deletion.
    Cached<DailyRewardDataCache> Cache() const { return caches->Get<DailyRewardDataCache>(); }
    Cached<PendingDailyRewardClaimsCache> Journal() const { return caches->Get<PendingDailyRewardClaimsCache>(); }
    bool IsReady();
    bool WereBindingsDropped(int generation);  // or replaced
    DailyRewardHandlerPtr InferContainerForTrack(const std::string& trackId);
    // Reads the handlers directly, so IsReady must have run before it without an await between.
    DailyRewardHandlerPtr ResolveContainer(const std::string& containerId);

    Task<void> BindContainerIdsCore(std::vector<std::string> ids);
    // The caller must flush the journal when this returns true.
    bool PruneCacheToBoundContainers(const std::vector<std::string>& ids);
    void ReplaceHandlers(const std::vector<std::string>& ids);
    void OnCachesDeleted();
    // Awaits previous before its first round.
    Task<void> RunPeriodicSyncLoopAsync(Task<void> previous, double seconds, CancellationToken token);

    std::shared_ptr<IDailyRewardsClient> client;
    std::shared_ptr<INakamaServer> server;
    std::shared_ptr<LiveOpsCaches> caches;
    // In binding order; the first entry serves CurrentData.
    OrderedMap<DailyRewardHandlerPtr> handlers;
    int bindingGeneration = 0;  // rises with each change of the handlers
    // Set by SyncAllAsync and cleared whenever the handlers are replaced.
    bool initializedEventFired = false;
    // Holds a source just while periodic sync is on.
    std::optional<CancellationSource> periodicSync;
    // Starts as a finished task, so the first loop and a shutdown without any loop can await it.
    Task<void> periodicSyncLoopTask = Task<void>::FromResult();  // never fails
};

}
