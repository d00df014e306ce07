// Bindings, the active container and its events.
#include "backend/liveops/battle_pass/BattlePassService.h"

#include "backend/liveops/battle_pass/BattlePassClients.h"
#include "engine/base/Text.h"

namespace Nakama::BattlePass {

static LogCategory& Log() { return BattlePassLogger::Service(); }

std::shared_ptr<BattlePassService> BattlePassService::Create(std::shared_ptr<INakamaServer> server,
    std::shared_ptr<IStorageService> storage, BattlePassDependencies dependencies) {
    // Checked here because IsOnlineReady uses the client without asking.
    NotNull(dependencies.client, "client");
    const auto service = std::make_shared<BattlePassService>();
    service->caches = LiveOpsCaches::Create(CacheRules(), std::move(storage), server);
    service->caches->onDeleted.Add(service, &BattlePassService::OnCachesDeleted);
    // Moved only now, as the caches above needed their own copy.
    service->server = std::move(server);
    service->dependencies = std::move(dependencies);
    return service;
}

Task<void> BattlePassService::ShutdownAsync() {
    // Logged first, since dropping the bindings empties both values.
    Log().InfoFormat("Shutdown: handlers={0} active='{1}'", handlers.size(), activeContainerId);
    // Handlers work on the cached records, so they are shut down before the caches are.
    DropBindings();
    paymentProvider = nullptr;
    return caches->ShutdownAsync();
}

// ---- As it stands

const OrderedMap<BattlePassHandlerPtr>& BattlePassService::Handlers() {
    // Lookups come through here so that a pending wipe takes effect before the handlers are seen.
    // The reference is to the live map, which a bind replaces, so SyncAllAsync and
    // ProcessDataUpdate walk a copy.
    caches->ApplyPendingInvalidation();
    return handlers;
}

BattlePassHandlerPtr BattlePassService::FindHandler(const std::string& containerId) {
    const BattlePassHandlerPtr* handler = Handlers().Find(containerId);
    return handler ? *handler : nullptr;
}

BattlePassContainerPtr BattlePassService::GetContainer(const std::string& containerId) {
    if (const BattlePassHandlerPtr handler = FindHandler(containerId)) return handler;
    throw KeyNotFoundException(
        "Battle pass container '" + containerId + "' is not bound. Call BindContainerIds first.");
}

BattlePassHandlerPtr BattlePassService::GetActiveHandler() {
    if (const BattlePassHandlerPtr handler = GetActiveHandlerOrNull()) return handler;
    throw InvalidOperationException(
        "No battle pass instance is bound. Call BindContainerIds + SetActiveContainerId first.");
}

std::string BattlePassService::ActiveContainerId() {
    // Dropping the bindings clears the id, so what is pending has to be applied before it is read.
    caches->ApplyPendingInvalidation();
    return activeContainerId;
}

std::string BattlePassService::ActiveInstanceId() {
    const BattlePassHandlerPtr active = GetActiveHandlerOrNull();
    return active ? active->BackendInstanceId() : "";
}

BattlePassDataPtr BattlePassService::CurrentData() {
    const BattlePassHandlerPtr active = GetActiveHandlerOrNull();
    return active ? active->CurrentData() : nullptr;
}

bool BattlePassService::IsInitialized() {
    const BattlePassHandlerPtr active = GetActiveHandlerOrNull();
    return active && active->IsInitialized();
}

bool BattlePassService::HasSyncedOnce(const std::string& containerId) {
    const BattlePassHandlerPtr handler = FindHandler(containerId);
    return handler && handler->HasSyncedOnce();
}

bool BattlePassService::CanClaim(const std::string& containerId, const std::string& trackId, int milestoneNum) {
    // A container that isn't bound gives false here, where GetContainer would throw.
    const BattlePassHandlerPtr handler = FindHandler(containerId);
    return handler && handler->CanClaim(trackId, milestoneNum);
}

bool BattlePassService::IsOnlineReady() const { return server->IsAuthenticated() && dependencies.client->IsReady(); }

void BattlePassService::EnsureAuthenticated() const {
    if (!server->IsAuthenticated())
        throw InvalidOperationException(
            "User is not authenticated to Nakama. Authenticate before using BattlePassService.");
}

void BattlePassService::EnsureInitialized() {
    // Fails as well when no container is active.
    if (!IsInitialized())
        throw InvalidOperationException("BattlePassService is not initialized. Call SyncAsync first.");
}

// ---- Binding

static BattlePassContainerMappings NormalizeContainerMappings(const BattlePassContainerMappings& mappings) {
    // The first mapping of a container wins. A missing instance id becomes the container id, while
    // a blank one is left for ResolveBlankInstanceIds: (a, none), (a, s2), (b, blank) gives (a,
    // a), (b, blank). From here on each mapping has a value, which the later dereferences rely on.
    BattlePassContainerMappings distinct;
    for (const auto& [containerId, instanceId] : mappings)
        if (!containerId.empty() &&
            !std::ranges::count(distinct, containerId, &BattlePassContainerMapping::containerId))
            distinct.push_back({containerId, instanceId.value_or(containerId)});
    return distinct;
}

Task<void> BattlePassService::BindContainerIds(const BattlePassContainerMappings& containerMappings) {
    // The callback holds the service and its own list, so neither depends on the caller by the
    // time it runs.
    return caches->Bind([self = shared_from_this(), distinct = NormalizeContainerMappings(containerMappings)] {
        return self->BindContainerIdsCore(distinct);
    });
}

Task<void> BattlePassService::BindContainerIdsCore(BattlePassContainerMappings distinct) {
    // Has to read the recorded ids before PruneCacheToBoundContainers overwrites them.
    const Binding binding = ResolveBlankInstanceIds(distinct);
    LogBlankInstanceIdDecisionsOnce(binding);
    std::vector<BattlePassDiscardedUnlock> quarantined = QuarantinePendingUnlocksNotBound(binding.kept);
    // Binding the same again leaves handlers, flags and events alone, unless a payment was just
    // quarantined.
    if (quarantined.empty() && boundMappings == binding.bindable) co_return;

    initializedEventFired = false;
    // Old seasons leave the cache before the new handlers are built on it.
    PruneCacheToBoundContainers(binding);
    if (!quarantined.empty()) {
        try {
            auto flushing = Journal().Stored().FlushImmediatelyAsync();
            co_await flushing;
        } catch (...) {
            quarantined.clear();                // announced only once stored; the list of discarded ones has them
        }
        // The caches may have been deleted during the await, and no handlers may be built on them
        // then.
        if (caches->BindCachesAreGone()) co_return;
    }
    RebuildHandlers(binding.bindable);
    Log().InfoFormat("BindContainerIds: handlers={0} active='{1}'", handlers.size(), activeContainerId);
    onContainersChanged();
    // Comes last, so that subscribers already find the new containers.
    for (const BattlePassDiscardedUnlock& lost : quarantined) RaisePendingUnlockDiscarded(lost);
}

BattlePassService::Binding BattlePassService::ResolveBlankInstanceIds(
    const BattlePassContainerMappings& distinct) const {
    const auto& recorded = Cache()->instanceIdByContainerId;
    Binding binding;
    // With s1 recorded for a, the mappings (a, blank), (b, blank), (c, s9) bind a as s1 and c as
    // s9. b is only preserved, but all three are kept, which spares their data and payments.
    for (const BattlePassContainerMapping& mapping : distinct) {
        const std::string& id = mapping.containerId;
        binding.kept.insert(id);
        if (!IsBlank(*mapping.instanceId)) binding.bindable.push_back(mapping);
        else if (recorded.contains(id) && !IsBlank(recorded.at(id)))
            binding.bindable.push_back(binding.substituted.emplace_back(id, recorded.at(id)));
        else binding.preserved.insert(id);
    }
    return binding;
}

void BattlePassService::LogBlankInstanceIdDecisionsOnce(const Binding& binding) {
    // Spells out the decisions, such as "sub:a=s1;skip:b;", so that repeated binds log them once.
    // A round without blanks leaves it empty, and the same decision is logged anew after that.
    std::string signature;
    for (const auto& [containerId, instanceId] : binding.substituted)
        signature += "sub:" + containerId + "=" + *instanceId + ";";
    for (const std::string& containerId : binding.preserved) signature += "skip:" + containerId + ";";
    if (std::exchange(lastBlankInstanceIdSignature, signature) == signature) return;
    for (const auto& [containerId, instanceId] : binding.substituted)
        Log().Info("BindContainerIds: container '" + containerId +
                   "' resolved with a blank instance id; substituting last recorded '" + *instanceId + "'.");
    for (const std::string& containerId : binding.preserved)
        Log().Warn(
            "BindContainerIds: container '" + containerId +
            "' resolved with a blank instance id and none is recorded; container NOT bound this round (cached data preserved). Containers/GetContainer will not expose it until a real instance id arrives.");
}

void BattlePassService::RebuildHandlers(const BattlePassContainerMappings& mappings) {
    // The member is emptied before the first handler shuts down, so a lookup meanwhile finds none
    // that is half closed.
    for (const auto& [id, handler] : std::exchange(handlers, {})) handler->Shutdown();
    readyContainerIds.clear();
    // The service owns the handlers, so a strong pointer in their callbacks would keep both alive.
    // Once the service is gone, the callbacks answer that it is offline and has no provider, and
    // they raise no event.
    const std::weak_ptr weak = weak_from_this();
    const BattlePassContainerHandler::Owner owner{Cache(), Journal(),
        [weak] { return !weak.expired() && weak.lock()->IsOnlineReady(); },
        [weak] { return weak.expired() ? nullptr : weak.lock()->paymentProvider; },
        [weak](const BattlePassDiscardedUnlock& lost) {
            if (const auto service = weak.lock()) service->RaisePendingUnlockDiscarded(lost);
        }};
    for (const auto& [containerId, instanceId] : mappings)
        handlers.Set(
            containerId, std::make_shared<BattlePassContainerHandler>(containerId, *instanceId, owner, dependencies));
    boundMappings = mappings;
    // The choice outlives a rebind as long as its container is bound, even with another instance.
    // Otherwise none is active until SetActiveContainerId is called.
    if (!handlers.Contains(activeContainerId)) activeContainerId.clear();
}

void BattlePassService::DropBindings() {
    // An empty list shuts the handlers down and clears the active id. The flag and the signature
    // go too, so the next binding raises onInitialized and logs its blanks afresh.
    RebuildHandlers({});
    initializedEventFired = false;
    lastBlankInstanceIdSignature.clear();
}

void BattlePassService::OnCachesDeleted() {
    // DropBindings raises no event itself, so the game is told from here.
    DropBindings();
    onContainersChanged();
}

// ---- The active container

void BattlePassService::SetActiveContainerId(const std::string& containerId) {
    if (containerId.empty()) throw ArgumentException("Container id must not be empty.", "containerId");
    if (!FindHandler(containerId))
        throw KeyNotFoundException("Battle pass container '" + containerId + "' is not bound.");
    // Set before the events, so that subscribers find the new choice. A refused id has left the
    // old one in place.
    activeContainerId = containerId;
    Log().Info("Active battle pass container: " + containerId);
    onInstanceBound();
    RaiseActiveContainerReadyIfApplicable();
}

void BattlePassService::RaiseActiveContainerReadyIfApplicable() {
    // Raised once per container and binding: going from A to B and back to A raises nothing for A
    // the second time. The test for initialized comes first, or a container would be marked before
    // it is ready.
    if (IsInitialized() && readyContainerIds.insert(activeContainerId).second) onActiveContainerReady();
}

void BattlePassService::RaiseInitAndSyncedAfterActiveUpdate(bool raiseSynced) {
    // Initialized, ready and synced go out in this order. The flag is set only when the container
    // is initialized, so an early call doesn't use the event up.
    if (IsInitialized() && !std::exchange(initializedEventFired, true)) onInitialized();
    RaiseActiveContainerReadyIfApplicable();
    if (raiseSynced) onSynced();
}

void BattlePassService::RaisePendingUnlockDiscarded(const BattlePassDiscardedUnlock& discarded) {
    // The entry stays in the journal's discarded list whatever the subscribers do, until it is
    // acknowledged.
    onPendingUnlockDiscarded.RaiseEventSafely(
        Format(
            "OnPendingUnlockDiscarded subscriber threw for {0}. The entitlement stays in GetDiscardedPaidUnlocksAsync until acknowledged.",
            discarded.ToString()),
        discarded);
}

void BattlePassService::ProcessDataUpdate(const std::string& instanceId, BattlePassSnapshot data) {
    // A copy, as subscribers may bind anew while the handlers are walked.
    const OrderedMap<BattlePassHandlerPtr> bound = Handlers();
    if (!data) return;
    if (instanceId.empty()) return Log().Warn("ProcessDataUpdate skipped: empty instanceId.");
    for (const auto& [containerId, handler] : bound) {
        // The first container with this instance takes the data and ends the walk. If it isn't the
        // active one, the service raises no sync events for it.
        if (handler->BackendInstanceId() != instanceId) continue;
        if (const Result<BattlePassError> applied = handler->ProcessDataUpdate(data); applied.IsFailure())
            Log().WarnFormat("ProcessDataUpdate failed for instanceId '{0}' ({1}): {2}", instanceId,
                EnumName(applied.Error().Code()), applied.Error().Message());
        else if (containerId == activeContainerId) RaiseInitAndSyncedAfterActiveUpdate(true);
        return;
    }
    Log().Warn("ProcessDataUpdate skipped: no bound handler for instanceId '" + instanceId + "'.");
}

void BattlePassService::NotifyFinishedBattlePassDetected() {
    // The local pointer keeps the data alive while the event runs, even if a subscriber changes
    // the bindings.
    const BattlePassDataPtr data = CurrentData();
    if (!data) return Log().Warn("NotifyFinishedBattlePassDetected called but CurrentData is null");
    Log().Info("Finished battle pass detected for container " + activeContainerId);
    onFinishedBattlePassDetected(data);
}

}
