// What the services of the streak tournament and the lava quest share: bindings, the round of syncs, the record.
#pragma once
#include "backend/liveops/common/ContainerHandler.h"
#include "backend/liveops/common/OrderedMap.h"
#include "backend/liveops/instances/PostAuthInitializationHelper.h"
#include "engine/base/Text.h"

namespace Nakama {

template <class Code> struct ContainerSyncFailure {
    std::string containerId;
    Error<Code> error;
};

// How a round of syncs went.
template <class Status, class Code> struct ContainerSyncAllResult {
    using Ids = std::vector<std::string>;
    using Failures = std::vector<ContainerSyncFailure<Code>>;
    static ContainerSyncAllResult AllSucceeded(Ids synced, Ids cached, Ids onlineRequired = {}) {
        return {Status::AllSucceeded, synced, {}, cached, onlineRequired};
    }
    static ContainerSyncAllResult BindingsDropped(Ids synced, Failures failures, Ids cached, Ids onlineRequired = {}) {
        return {Status::BindingsDropped, synced, failures, cached, onlineRequired};
    }
    static ContainerSyncAllResult PartialFailure(Ids synced, Failures failures, Ids cached, Ids onlineRequired = {}) {
        return {Status::PartialFailure, synced, failures, cached, onlineRequired};
    }
    std::optional<std::string> FailedContainerId() const {
        return failures.empty() ? std::nullopt : std::optional(failures.front().containerId);
    }
    Error<Code> Failure() const { return failures.empty() ? Error<Code>() : failures.front().error; }
    bool ReachedServer() const {
        return syncedContainerIds.size() > cachedContainerIds.size() + onlineRequiredContainerIds.size();
    }

    Status status = {};
    Ids syncedContainerIds;
    Failures failures;
    Ids cachedContainerIds, onlineRequiredContainerIds;  // among the synced ones
};

// Base of a package's one service; its module makes it with make_shared. Whoever asks for a container first applies a
// wipe of the storage, and an empty container id means the only one that is bound.
template <class Feature>
class ContainerService : public IEmptyOnlineSnapshotApplier,
                         public std::enable_shared_from_this<ContainerService<Feature>> {
public:
    using Code = typename Feature::Code;
    template <class T> using Outcome = Result<T, Code>;
    using HandlerPtr = std::shared_ptr<typename Feature::Handler>;
    using SyncAllResult = ContainerSyncAllResult<typename Feature::SyncAllStatus, Code>;
    using Configs = ByContainer<typename Feature::Config>;
    using Ids = std::vector<std::string>;

    ~ContainerService() override { caches->onDeleted.Remove(this, &ContainerService::OnCacheDeleted); }

    OrderedMap<HandlerPtr> Containers() {       // in the order of the bind
        caches->ApplyPendingInvalidation();
        return containers;
    }
    HandlerPtr GetContainer(const std::string& containerId) {
        return Find(containerId, " Call BindContainerIds first.");
    }
    HandlerPtr GetContainerHandler(const std::string& containerId) { return Find(containerId, ""); }
    auto CurrentData() { return GetPrimaryContainerHandler()->CurrentData(); }
    bool IsInitialized() {
        return std::ranges::any_of(Containers(), [](const auto& entry) { return entry.second->IsInitialized(); });
    }
    Task<void> LastFlushTask() const { return Cache() ? Cache().Stored().LastFlushTask() : Task<void>::FromResult(); }

    Task<void> ApplyEmptyOnlineSnapshotAsync(CancellationToken token = {}) override {
        token.ThrowIfCancelled();
        auto loading = caches->EnsureCachesLoadedAsync();
        co_await loading;
        token.ThrowIfCancelled();               // else the record may be the next player's
        const auto cache = Cache();
        if (!cache || cache.Stored().IsGone() || !cache->HasStorageData()) co_return;
        cache->Clear();
        auto flushing = cache.Stored().FlushImmediatelyAsync();
        co_await flushing;
    }

    virtual Task<void> ShutdownAsync() {        // raises no event
        caches->IgnoreBinds();
        auto step = caches->WhenBindsEnded();
        co_await step;
        Replace({});
        step = caches->ShutdownAsync();
        co_await step;
    }

    LiveOpsEvent<> onInitialized{&Feature::Log, "OnInitialized subscriber threw; continuing."};  // once for a binding
    LiveOpsEvent<> onContainersChanged{&Feature::Log, "OnContainersChanged subscriber threw; continuing."};

protected:
    ContainerService(const ContainerParts<Feature>& given, LiveOpsCaches::Rules rules) : parts(given.Checked()) {
        rules.feature = Feature::Name;
        rules.log = &Feature::Log;
        rules.records = {{.type = StorageTypeOf<typename Feature::Cache>(),
            .loadFailed = "Failed to load data cache: ",
            .flushFailed = "Cache flush failed: ",
            .flushCancelled =
                "Cache flush cancelled; coordinator stops without retrying. Pending writes will be picked up by the next RequestCacheFlush call.",
            .merge = &TakeOver}};
        caches = LiveOpsCaches::Create(rules, parts.storage, parts.server);
        caches->onDeleted.Add(this, &ContainerService::OnCacheDeleted);
    }
    Cached<typename Feature::Cache> Cache() const { return caches->template Get<typename Feature::Cache>(); }

    // ---- Binding

    static Ids NormalizeContainerIds(const Ids& ids) {
        Ids distinct;
        for (const std::string& id : ids)
            if (!id.empty() && !std::ranges::count(distinct, id)) distinct.push_back(id);
        return distinct;
    }

    // Rebind runs after all earlier binds, with the record loaded and written. The old handlers serve until then.
    Task<void> Bind(Ids distinct, CancellationToken token) {
        return caches->Bind([self = this->shared_from_this(), distinct, token] {
            token.ThrowIfCancelled();
            self->Rebind(distinct);
            return Task<void>::FromResult();
        });
    }
    virtual void Rebind(const Ids& distinct) = 0;
    void PublishNewHandlers(const Ids& distinct) {
        OrderedMap<HandlerPtr> handlers;
        for (const std::string& id : distinct)
            handlers.Set(id, std::make_shared<typename Feature::Handler>(id, parts, Cache()));
        Replace(std::move(handlers));
        Feature::Log().InfoFormat("Bound {0} container(s): [{1}]", distinct.size(), Join(distinct, ", "));
        onContainersChanged();
    }

    HandlerPtr ResolveContainerHandler(const std::string& containerId) {
        if (!containerId.empty()) return GetContainerHandler(containerId);
        const HandlerPtr primary = GetPrimaryContainerHandler();
        if (containers.size() == 1) return primary;
        throw InvalidOperationException(Format("containerId is required when multiple containers are bound: [{0}].{1}",
            Join(containers.Keys(), ", "), Feature::SeveralBoundHint));
    }

    // ---- Calls

    std::optional<Error<Code>> TryGetNotReadyError() const {
        if (parts.IsOnlineReady()) return std::nullopt;
        return Error<Code>(Code::NotReady,
            Format("User is not authenticated to Nakama or the {0} client is not ready.", Feature::Name));
    }
    Task<Outcome<Configs>> FetchConfigsAsync(Ids containerIds, CancellationToken token) const {
        return LiveOpsRetry::ExecuteAsync<Configs, Code>(
            [client = parts.client, containerIds](
                CancellationToken own) { return client->GetConfigsAsync(containerIds, own); },
            nullptr, parts.RetryRules({"GetConfigs", "config fetch"}, ""), std::move(token));
    }

    // One container after the other. Only a cancellation, or the end of the binding, cuts it short.
    Task<Outcome<SyncAllResult>> SyncRoundAsync(CancellationToken token) {
        const OrderedMap<HandlerPtr> handlers = Containers();
        if (handlers.empty())
            Feature::Log().Warn("SyncAllAsync called with no containers bound. Call BindContainerIds first.");
        const int binding = bindingGeneration;
        SyncAllResult round;
        for (const auto& entry : handlers) {
            if (HasEnded(binding)) break;
            auto syncing = entry.second->SyncAsync(token);
            const auto synced = co_await syncing;
            if (synced.IsFailure() && synced.Error().Code() == Code::Cancelled) {
                if (!HasEnded(binding) && !round.syncedContainerIds.empty()) RaiseSyncAllEventsAfterRound(round, false);
                co_return synced.Error();
            }
            Note(round, entry.first, synced);
        }
        co_return EndRound(round, binding);
    }
    virtual void RaiseSyncAllEventsAfterRound(const SyncAllResult& round, bool isCompleteWithoutFailure) = 0;
    virtual void AbortSyncAfterBindingSnapshotStale() {}
    void RaiseInitializedOnce() {
        if (IsInitialized() && !std::exchange(initializedEventFired, true)) onInitialized();
    }

    const ContainerParts<Feature> parts;
    OrderedMap<HandlerPtr> containers;  // replaced as a whole

private:
    // After a failed first read: what the file holds joins what has happened since.
    static void TakeOver(const StorageObject& stored, StorageObject& noted) {
        static_cast<typename Feature::Cache&>(noted).TakeOver(static_cast<const typename Feature::Cache&>(stored));
    }
    HandlerPtr Find(const std::string& containerId, const char* hint) {
        caches->ApplyPendingInvalidation();
        if (const HandlerPtr* handler = containers.Find(containerId)) return *handler;
        throw KeyNotFoundException("Container '" + containerId + "' is not bound." + hint);
    }
    HandlerPtr GetPrimaryContainerHandler() {
        caches->ApplyPendingInvalidation();
        if (containers.empty())
            throw InvalidOperationException("No containers are bound. Call BindContainerIds first.");
        return containers.front().second;
    }
    void Replace(OrderedMap<HandlerPtr> handlers) {
        bindingGeneration++;
        initializedEventFired = false;
        for (const auto& old : std::exchange(containers, std::move(handlers))) old.second->Shutdown();
    }
    void OnCacheDeleted() {
        Replace({});
        onContainersChanged();
    }
    bool HasEnded(int binding) {
        caches->ApplyPendingInvalidation();
        return binding != bindingGeneration;
    }

    static void Note(
        SyncAllResult& round, const std::string& containerId, const Outcome<typename Feature::SyncResult>& synced) {
        if (synced.IsFailure()) return round.failures.push_back({containerId, synced.Error()});
        round.syncedContainerIds.push_back(containerId);
        if (synced.Value().fromCache) round.cachedContainerIds.push_back(containerId);
        else if (!synced.Value().ReachedServer()) round.onlineRequiredContainerIds.push_back(containerId);
    }
    Outcome<SyncAllResult> EndRound(const SyncAllResult& round, int binding) {
        const Ids &synced = round.syncedContainerIds, &cached = round.cachedContainerIds;
        if (HasEnded(binding)) {
            AbortSyncAfterBindingSnapshotStale();
            return SyncAllResult::BindingsDropped(synced, round.failures, cached, round.onlineRequiredContainerIds);
        }
        if (!synced.empty()) RaiseSyncAllEventsAfterRound(round, round.failures.empty());
        if (round.failures.empty())
            return SyncAllResult::AllSucceeded(synced, cached, round.onlineRequiredContainerIds);
        if (synced.empty()) return round.Failure();
        return SyncAllResult::PartialFailure(synced, round.failures, cached, round.onlineRequiredContainerIds);
    }

    std::shared_ptr<LiveOpsCaches> caches;
    int bindingGeneration = 0;  // rises with each bind, wipe and the shutdown
    bool initializedEventFired = false;
};

}
