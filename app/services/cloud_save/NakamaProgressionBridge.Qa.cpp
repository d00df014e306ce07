// What the testers' page does with the bridge.
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "app/startup/InitializeManager.h"
#include "backend/core/NakamaApi.h"
#include "engine/base/Log.h"
#include "engine/scene/Scenes.h"
#include "game/flow/DataManager.h"

namespace VroskTemplate::NakamaIntegration {

static constexpr const char *NotRegistered = "Local progression is not registered yet.",
                            *NotSignedIn = "Nakama authentication is not ready.";

NakamaProgressionDiagnostics NakamaProgressionBridge::GetDiagnostics() const {
    NakamaProgressionDiagnostics now = status;
    now.localProgressionRegistered = bool(dataManager);
    now.nakamaServiceRegistered = GetApiService() != nullptr;
    now.authenticated = IsAuthenticated();
    now.storageRegistered = FindStorage() != nullptr;
    now.storageSynced = FindSyncedStorage() != nullptr;
    now.syncInProgress = IsRunning(syncTask);
    now.flushInProgress = IsRunning(flushTask);
    now.localLevel = dataManager ? dataManager->level : 0;
    now.localNonLoopLevel = dataManager ? dataManager->nonLoopLevel : 0;
    now.pendingLevel = pending.level;
    now.pendingNonLoopLevel = pending.nonLoop;
    if (cloud) {
        now.cloudLevel = cloud->level;
        now.cloudNonLoopLevel = cloud->nonLoopLevel;
    }
    now.cloudWritesAllowed = now.storageSynced && cloud;
    return now;
}

Task<void> NakamaProgressionBridge::SynchronizeForQaAsync() {
    if (!dataManager || !IsAuthenticated()) {
        SetSyncStatus("Not ready", dataManager ? NotSignedIn : NotRegistered, false);
        return Task<void>::FromResult();
    }
    if (!IsRunning(syncTask)) {
        PrepareRetry();
        syncTask = SynchronizeProgressionAsync(true);
    }
    return syncTask;
}

bool NakamaProgressionBridge::RefusesReset() {
    const char *failed = "QA reset failed", *blocked = "QA reset blocked";
    const std::optional<Identity> identity = TryGetParticipationIdentity();
    const struct {
        bool applies;
        const char *status, *reason;
    } refusals[] = {{!dataManager, failed, NotRegistered}, {!IsAuthenticated(), failed, NotSignedIn},
        {!identity, failed, "Nakama account identity is unavailable."},
        {identity && identity->environment != "Development", blocked,
            "Progression reset is available only in the Development environment."},
        {!InitializeManager::instance || !InitializeManager::instance->isDebuggerActive, blocked,
            "Mavrin Debugger is not enabled."},
        {Scenes::ActiveName() != "MainMenu", blocked, "Return to Main Menu before resetting progression."},
        {!FindSyncedStorage(), failed, "Cloud Storage must be synchronized first."},
        {isResetting, blocked, "A progression reset is already in progress."},
        {IsRunning(syncTask), blocked, "Progression synchronization is still running."},
        {IsRunning(flushTask), blocked, "A progression cloud save is still running."},
        {IsRunning(markerTask), blocked, "A participation marker cloud save is still running."}};
    for (const auto& refusal : refusals)
        if (refusal.applies) {
            SetSyncStatus(refusal.status, refusal.reason);
            return true;
        }
    return false;
}

Task<bool> NakamaProgressionBridge::ResetProgressionToLevelOneForQaAsync() {
    if (RefusesReset()) co_return false;
    isResetting = true;
    SetSyncStatus("QA reset in progress", "", false);
    const auto wasWritten = std::make_shared<bool>(false);
    auto resetting = ResetAsync(*active, FindStorage(), wasWritten);
    try {
        co_await resetting;
        SetSyncStatus("QA reset complete; Local/Pending/Cloud are Level 1");
        LogWarning("[NakamaProgression] QA reset completed. Only 'zubrikprogression' was reset to Level 1.");
    } catch (const OperationCanceledException&) {
        SetSyncStatus("QA reset failed", "Progression reset timed out.");
    } catch (const std::exception& error) {
        SetSyncStatus("QA reset failed", error.what());
        LogError("{0} QA progression reset failed: {1}", "[NakamaProgression]", Describe(std::current_exception()));
    }
    isResetting = false;
    if (*wasWritten && !resetting.IsSucceeded()) MarkQaResetLevelWritePending();
    co_return resetting.IsSucceeded();
}

void NakamaProgressionBridge::MarkQaResetLevelWritePending() {  // for the next retry, without a wait
    isFlushPending = true;
    flushRetry.until = 0;
}

Task<void> NakamaProgressionBridge::ResetAsync(Identity identity, Storage storage, std::shared_ptr<bool> wasWritten) {
    const CancellationSource budget(OperationTimeout);
    const char* changed = "Nakama account changed during progression reset.";
    auto loading = storage->LoadAsync<ZubrikProgressionStorage>(budget.Token());
    const Record record = co_await loading;
    if (!IsCurrent(identity)) throw OperationCanceledException(changed);
    record->schemaVersion = ZubrikProgressionStorage::SchemaVersionValue;
    record->level = record->nonLoopLevel = 1;
    auto merging = MergeRemoteParticipationMarkersAsync(storage, record, budget.Token());
    co_await merging;
    auto flushing = storage->Flush(record, budget.Token());
    co_await flushing;
    if (RefreshActiveProgressionIdentity() != identity) throw OperationCanceledException(changed);
    ThrowUnlessAccepted(flushing.Result(), "Cloud progression reset was not confirmed ({0}): {1}");

    *wasWritten = areLevelsHydrated = true;
    cloud = record;
    pending = local = {};
    status.cloudApplyDeferred = isFlushPending = false;
    progressionRevision++;
    status.cloudObjectWasDefault = false;
    status.playerClassification = "Returning (QA reset to Level 1)";
    dataManager->ResetProgressionToLevelOneForQa();

    auto reading =
        storage->GetObjectsAsync({Nakama::StorageTypeOf<ZubrikProgressionStorage>()}, false, false, budget.Token());
    co_await reading;
    const Record stored = reading.Result().Get<ZubrikProgressionStorage>();
    if (stored->level != 1 || stored->nonLoopLevel != 1)
        throw InvalidOperationException(
            Format("Cloud progression reset was not confirmed (Level={0}, NonLoopLevel={1}).", stored->level,
                stored->nonLoopLevel));
    if (!stored->markers.ContainsAll(record->markers))
        throw InvalidOperationException("Cloud progression reset did not preserve participation markers.");
    if (RefreshActiveProgressionIdentity() != identity)
        throw OperationCanceledException("Nakama account changed during progression reset verification.");
    record->MergeParticipationMarkersFrom(stored.get());
    cloud = record;
    areMarkersHydrated = true;
}

}
