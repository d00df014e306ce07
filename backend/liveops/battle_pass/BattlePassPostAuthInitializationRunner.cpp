/*
 * Binds the player's battle pass containers after a sign-in, makes one of them active and syncs
 * it. RunAsync hands the shared helper its callbacks: one corrects the listed entries and notes
 * them in the association cache, another binds the containers from those same entries. Both work
 * on one local list, so the noting has to come before the binding. If a sync is due and the user
 * is still the same, ActivateAndSyncAsync chooses a container by its state, or keeps the earlier
 * choice when the list is empty.
 */
#include "backend/liveops/battle_pass/BattlePassPostAuthInitializationRunner.h"

#include "backend/liveops/common/LiveOpsModules.h"
#include "backend/liveops/instances/PostAuthInitializationHelper.h"

namespace Nakama::BattlePass {

using Resolution = BattlePassInstanceSelection::BattlePassActiveContainerResolution;

static LogCategory& Log() { return BattlePassLogger::Service(); }

// Where the last season is still listed beside the new one of its container, the running one counts.
static ContainerEntries WithRunningSeasons(ContainerEntries entries) {
    for (FeatureInstanceContainerEntry& entry : entries) {
        // Only an explicit Running counts here, so an entry without a state is passed over. The
        // loop writes nothing but instance ids, which the search doesn't look at. With (c1, s1,
        // Finished) and (c1, s2, Running), both entries end up with s2.
        const auto running = std::ranges::find_if(entries, [&](const FeatureInstanceContainerEntry& other) {
            return other.containerId == entry.containerId && other.stateKind == FeatureState::Running;
        });
        if (running != entries.end()) entry.instanceId = running->instanceId;
    }
    return entries;
}

// Doubles stay in. The service keeps the first mapping of a container, and after
// WithRunningSeasons that one names the running season, if there is one.
static BattlePassContainerMappings MappingsOf(const ContainerEntries& entries) {
    BattlePassContainerMappings mappings;
    for (const FeatureInstanceContainerEntry& entry : entries)
        mappings.push_back({entry.containerId, entry.instanceId});
    return mappings;
}

static Resolution ResolveAmongBound(const ContainerEntries& entries, const OrderedMap<BattlePassContainerPtr>& bound) {
    BattlePassInstanceInfos instances;
    for (const FeatureInstanceContainerEntry& entry : entries) {
        // An entry without a state counts as running here, although WithRunningSeasons doesn't
        // take it for one.
        const FeatureState state = entry.stateKind.value_or(FeatureState::Running);
        if (bound.Contains(entry.containerId))
            instances.push_back({entry.containerId, entry.isPermanent ? "" : entry.instanceId, EnumName(state), state,
                entry.isPermanent});
    }
    if (instances.size() < entries.size())
        Log().WarnFormat(
            "{0} resolved instance(s) are not bound (likely a blank instance id from Feature Instance); selecting among the {1} bound one(s).",
            entries.size() - instances.size(), instances.size());
    return BattlePassInstanceSelection::ResolveActiveContainer(instances);
}

static void LogBeforeActivation(const Resolution& choice) {
    if (choice.shouldNotifyFinishedOnly) Log().Info("Detected finished battle pass instance: " + choice.finishedSlotId);
    else if (choice.isLifecycleUnspecified)
        Log().Warn(
            "No running/finished/permanent battle pass instance resolved; selecting the first bound container '" +
            choice.preferredContainerId + "'.");
}

static void LogAfterActivation(const Resolution& choice) {
    if (!choice.runningOrPermanentSlotId.empty())
        Log().Info("Resolved running instance: " + choice.runningOrPermanentSlotId);
    if (choice.HasRunningAndFinishedSlots())
        Log().Info("Also found finished instance: " + choice.finishedSlotId + " (running takes priority)");
}

// Without entries, the list couldn't be had: what was bound before stays.
static Task<void> ActivateAndSyncAsync(
    std::shared_ptr<IBattlePassService> service, ContainerEntries entries, CancellationToken token) {
    const OrderedMap<BattlePassContainerPtr> bound = service->Containers();
    if (bound.empty()) co_return;
    Resolution choice;
    if (!entries.empty()) {
        choice = ResolveAmongBound(entries, bound);
        // SetActiveContainerId throws on an empty id, so a choice without a container ends the run
        // before the sync.
        if (choice.preferredContainerId.empty()) co_return;
        LogBeforeActivation(choice);
        service->SetActiveContainerId(choice.preferredContainerId);
        LogAfterActivation(choice);
    } else if (!bound.Contains(service->ActiveContainerId())) service->SetActiveContainerId(bound.front().first);

    auto syncing = service->SyncAsync(Amounts(), token);
    const Outcome<BattlePassSyncResult> synced = co_await syncing;
    if (synced.IsFailure()) LogOrThrowSyncFailure("SyncAsync", synced.Error(), Log());
    // Comes after the sync because the event carries the current data, and without data the
    // service only logs a warning.
    if (choice.shouldNotifyFinishedOnly) service->NotifyFinishedBattlePassDetected();
}

Task<void> BattlePassPostAuthInitializationRunner::RunAsync(std::shared_ptr<IBattlePassService> service,
    std::shared_ptr<IFeatureInstanceService> directory,
    std::shared_ptr<BattlePassFeatureInstanceAssociationCache> associationCache, std::string featureId,
    std::string userId, CancellationToken token, Callback<bool()> isCurrentUser) {
    NotNull(service, "service");
    NotNull(associationCache, "associationCache");
    // Filled by updateAssociationCache and read by bindContainerIds, which ignores the ids it is
    // given because it needs the instances too. Left empty, it tells ActivateAndSyncAsync that
    // there was no list.
    ContainerEntries entries;
    const PostAuthRun run{.moduleName = "Battle Pass",
        .featureId = featureId,
        .userId = userId,
        .listFeatureInstances = PostAuthInitializationHelper::ListOf(directory),
        .updateAssociationCache =
            [&](const ContainerEntries& listed) {
                associationCache->UpdateFromList(entries = WithRunningSeasons(listed));
            },
        .bindContainerIds = [&](std::vector<std::string>,
                                CancellationToken) { return service->BindContainerIds(MappingsOf(entries)); },
        .applyEmptyOnlineSnapshot = PostAuthInitializationHelper::EmptySnapshotOf(
            std::dynamic_pointer_cast<IEmptyOnlineSnapshotApplier>(service)),
        .policy = PostAuthModulePolicy(&BattlePassLogger::Service),
        .token = token,
        .isCurrentUser = isCurrentUser};
    // The callbacks hold this coroutine's locals by reference, so the binding has to be awaited
    // while those are alive.
    auto binding = PostAuthInitializationHelper::BindAsync(run, "SyncAsync");
    if (const bool isSyncDue = co_await binding; !isSyncDue || run.HasUserChanged()) co_return;
    auto syncing = ActivateAndSyncAsync(service, entries, token);
    co_await syncing;
}

}
