/*
 * Keeps a registered store's level and the account's cloud record in step by taking the higher
 * value of each. Registration, scene changes and a finished Nakama start lead to
 * TryStartCloudSync; the sync it starts loads the record, merges it in MergeLevels and writes it
 * back. Later local levels go through NotifyLocalProgressionChanged into a flush that repeats
 * until nothing is pending. The account can change during a co_await, so the coroutines compare
 * identities again before they use what they got. Meanwhile a gate holds gameplay back until the
 * first sync settles or its time runs out.
 */
#include "app/services/cloud_save/NakamaProgressionBridge.h"

#include "app/startup/InitializeManager.h"
#include "backend/core/NakamaApi.h"
#include "engine/async/MainThread.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "game/flow/DataManager.h"
#include "sdk/DravikServices.h"
#include <algorithm>

namespace VroskTemplate::NakamaIntegration {

static constexpr double InitialProgressionSyncTimeout = 10, ReturningPlayerProgressionSyncTimeout = 3,
                        StoragePoll = 0.25;
static constexpr const char* Synced = "Synced; gameplay enabled";

static bool IsGameplaySceneActive() { return Scenes::ActiveName() == "SampleScene"; }

NakamaProgressionBridge& NakamaProgressionBridge::Get() {
    static PerRun<NakamaProgressionBridge> bridge;
    return *bridge;
}

static StartupHook subscribe(StartupPhase::BeforeSplash, 111, "progression cloud save",
    [] { NakamaProgressionBridge::Get().SubscribeToNakama(); });

void NakamaProgressionBridge::SubscribeToNakama() {
    Scenes::activeSceneChanged->Add(this, &NakamaProgressionBridge::OnActiveSceneChanged);
    DravikServices::WhenServiceRegistered<Nakama::INakamaApiService>([](const auto& service) {
        service->SubscribeOnInitCompleted(&Get(), &NakamaProgressionBridge::OnNakamaInitializationCompleted);
    });
}

void NakamaProgressionBridge::OnActiveSceneChanged(Scene*) {
    // Outside a reset this refreshes the identity first, so after a change of account cloud is
    // already null when the deferred level is looked at.
    TryStartCloudSync();
    TryApplyDeferredCloudProgression();
}

void NakamaProgressionBridge::OnNakamaInitializationCompleted(const Nakama::NakamaInitEventArgs& result) {
    if (result.IsSuccess()) return TryStartCloudSync();
    SetSyncStatus("Authentication failed", result.errorMessage, false);
    // Settles the gate's wait at once, so that a failed sign-in doesn't hold the player for the
    // whole timeout.
    CompleteInitialSync(false);
    LogWarning("[NakamaProgression] Authentication is not ready: {0}", result.errorMessage);
}

// ---- small things

void NakamaProgressionBridge::LevelPair::RaiseTo(LevelPair other) {
    // Each half is raised by itself: {400, 10} raised to {57, 57} gives {400, 57}. The result can
    // mix two sources, so pending is normalized after each raise.
    level = std::max(level, other.level);
    nonLoop = std::max(nonLoop, other.nonLoop);
}

void NakamaProgressionBridge::LevelPair::Normalize() {
    const InitializeManager* hub = InitializeManager::instance;
    nonLoop = DataManager::NormalizeNonLoopLevelForMainProgression(
        level, nonLoop, hub ? int(hub->remoteLevelsList.levels.size()) : 0);
}

void NakamaProgressionBridge::ThrowUnlessAccepted(const Nakama::FlushResult& result, const char* format) {
    if (!IsAccepted(result))
        throw InvalidOperationException(Format(format, EnumName(result.status),
            result.errorMessage.empty() ? "Unknown storage error" : result.errorMessage));
}

bool NakamaProgressionBridge::IsAuthenticated() { return GetApiService() && GetApiService()->IsUserAuthenticated(); }

void NakamaProgressionBridge::SetSyncStatus(std::string text, std::string error, bool isCompleted) {
    status.lastSyncStatus = std::move(text);
    status.lastSyncError = std::move(error);
    // True is the default, so a failed sync or save stamps the time too: it tells when an attempt
    // last ended, not when one succeeded.
    if (isCompleted) status.lastSyncUtc = DateTime::UtcNow();
}

void NakamaProgressionBridge::CompleteInitialSync(bool isSuccess) {
    // The text follows only when the source takes the result, so a settled outcome keeps its text
    // until PrepareRetry puts in a fresh source.
    if (initialSync.TrySetResult(isSuccess)) status.initialSyncResult = isSuccess ? "Succeeded" : "Failed";
}

void NakamaProgressionBridge::PrepareRetry() {
    if (status.initialSyncResult != "Failed") return;
    initialSync = {};
    status.initialSyncResult = "Retrying";
}

// Nothing of one account is carried over to the next but the level that this device has reached.
std::optional<Identity> NakamaProgressionBridge::RefreshActiveProgressionIdentity() {
    const std::optional<Identity> identity = SignedInIdentity();
    if (identity == active) return identity;
    // The first sign-in of a run leaves this false, and the local copy is believed. Signing out
    // sets it, and |= keeps it set through the next sign-in until MergeLevels clears it.
    needsRemoteHydration |= active.has_value();
    active = identity;
    cloud = nullptr;
    areLevelsHydrated = areMarkersHydrated = false;
    pendingMarkers.reset();
    status.playerClassification = NakamaProgressionDiagnostics::UnknownPlayerClassification;
    status.cloudObjectWasDefault.reset();
    isFlushPending = true;
    // Drops what the former account's cloud had added: with 57 reached here and 120 merged,
    // pending goes back from 120 to 57.
    pending = local;
    progressionRevision++;
    participationRevision++;
    return identity;
}

// ---- the local level

void NakamaProgressionBridge::RegisterLocalProgression(DataManager* store) {
    dataManager = store;
    NotifyLocalProgressionChanged(store->level, store->nonLoopLevel);
    const bool isReturning = store->level > 1 || store->nonLoopLevel > 1;
    StartGameplayReadinessGate(isReturning ? ReturningPlayerProgressionSyncTimeout : InitialProgressionSyncTimeout);
    TryStartCloudSync();
}

void NakamaProgressionBridge::NotifyLocalProgressionChanged(int level, int nonLoopLevel) {
    // Comes first because a change of account resets pending and areMarkersHydrated, which are
    // compared below.
    RefreshActiveProgressionIdentity();
    LevelPair told{std::max(level, 1), nonLoopLevel};
    // With 57 reached here and 120 merged from the cloud, a store that tells 120 leaves local at
    // 57, since that isn't above pending; telling 121 raises local to 121.
    told.Normalize();
    // What came down from the cloud is the account's, not this device's.
    if (!areMarkersHydrated || told.level > pending.level || told.nonLoop > pending.nonLoop) local.RaiseTo(told);
    pending.RaiseTo(told);
    pending.Normalize();
    isFlushPending = true;
    if (!cloud) return TryStartCloudSync();
    cloud->level = std::max(cloud->level, pending.level);
    cloud->nonLoopLevel = std::max(cloud->nonLoopLevel, pending.nonLoop);
    progressionRevision++;
    // A running flush needs no second one: the raised revision keeps its write from clearing
    // isFlushPending, so its loop goes round again with the new level.
    if (!IsRunning(flushTask)) flushTask = FlushPendingProgressionAsync();
}

void NakamaProgressionBridge::TryApplyDeferredCloudProgression() {
    if (IsGameplaySceneActive() || !status.cloudApplyDeferred || !cloud || !dataManager) return;
    status.cloudApplyDeferred = false;
    dataManager->MergeProgressionFromCloud(
        std::max(cloud->level, pending.level), std::max(cloud->nonLoopLevel, pending.nonLoop));
    SetSyncStatus("Deferred cloud progression applied");
    LogInfo("[NakamaProgression] Deferred cloud progression applied at safe scene boundary.");
}

// ---- synchronising

void NakamaProgressionBridge::TryStartCloudSync() {
    if (isResetting || !dataManager || !RefreshActiveProgressionIdentity() || IsRunning(syncTask)) return;
    // A synced storage gets an attempt whenever the levels aren't merged yet. An unsynced one gets
    // it here only if no sync was ever started; later ones are left to RetryFailedSyncIfNeeded and
    // its pause.
    const Storage storage = FindStorage();
    // Only the first attempt waits for the storage by itself.
    if (storage && (storage->IsSynced() ? !areLevelsHydrated : !syncTask.IsSet()))
        syncTask = SynchronizeProgressionAsync(false);
}

Task<void> NakamaProgressionBridge::SynchronizeProgressionAsync(bool requestSyncIfNeeded) {
    const std::optional<Identity> identity = RefreshActiveProgressionIdentity();
    const Storage storage = FindStorage();
    if (!identity) co_return;
    if (!storage) {
        SetSyncStatus("Storage unavailable", "Cloud Storage service is not registered.", false);
        LogWarning("[NakamaProgression] Cloud Storage service is not registered.");
        co_return;
    }
    SetSyncStatus("Synchronizing", "", false);
    try {
        auto synchronizing = SynchronizeAsync(*identity, storage, requestSyncIfNeeded);
        co_await synchronizing;
        // Markers wait while this runs, so their turn comes after it.
        MainThread::Post([bridge = Ref<NakamaProgressionBridge>(this)] {
            if (bridge) bridge->TryFlushPendingParticipationMarkers();
        });
    } catch (const std::exception& error) {
        // WriteProgressionAsync throws the cancellation exception on a change of account too. That
        // case leaves here, so a cancellation seen below is reported as a timeout.
        if (!IsCurrent(*identity)) co_return;
        const bool timedOut = dynamic_cast<const OperationCanceledException*>(&error);
        SetSyncStatus("Sync failed", timedOut ? "Synchronization timed out." : error.what());
        CompleteInitialSync(false);
        syncRetry.Fail();
        if (timedOut) LogWarning("[NakamaProgression] Progression synchronization timed out.");
        else LogWarning("[NakamaProgression] Progression synchronization deferred: {0}", error.what());
    }
}

Task<void> NakamaProgressionBridge::SynchronizeAsync(Identity identity, Storage storage, bool requestSyncIfNeeded) {
    // One budget of 30 seconds covers waiting, loading and writing together.
    const CancellationSource budget(OperationTimeout);
    if (!storage->IsSynced() && requestSyncIfNeeded) {
        auto synchronizing = storage->SynchronizeAsync(budget.Token());
        co_await synchronizing;
    } else if (!storage->IsSynced()) {
        auto waiting = storage->WaitUntilSyncedAsync(budget.Token());
        const Nakama::SyncWaitResult result = co_await waiting;
        if (result == Nakama::SyncWaitResult::Failed)
            throw InvalidOperationException("Cloud Storage synchronization failed.");
    }
    if (!IsCurrent(identity)) co_return;

    Record fresh;                               // after a change of account the local copy isn't believed
    if (needsRemoteHydration) {
        auto reading = ReadRemoteAsync<ZubrikProgressionStorage>(storage, budget.Token());
        fresh = co_await reading;
        if (!IsCurrent(identity)) co_return;
        // Without a remote record the default levels are used, as the local copy may still hold
        // the former account's.
        if (!fresh) fresh = std::make_shared<ZubrikProgressionStorage>();
    }
    auto loading = storage->LoadAsync<ZubrikProgressionStorage>(budget.Token());
    const Record record = co_await loading;
    // Refreshes instead of only comparing, so the state is already reset for a new account when
    // this one leaves. No co_await may come between this check and MergeLevels, or a record could
    // be merged into another account's levels.
    if (RefreshActiveProgressionIdentity() != identity) co_return;
    if (fresh) {
        record->level = fresh->level;
        record->nonLoopLevel = fresh->nonLoopLevel;
        record->markers = fresh->markers;
    }
    // From here the levels count as hydrated and the gate may open, even if the write below fails.
    // isFlushPending then stays set, and TryRetryPendingProgressionFlush takes over.
    MergeLevels(record);

    auto writing = WriteProgressionAsync(identity, storage, record, budget.Token());
    const Nakama::FlushStatus written = co_await writing;
    SetSyncStatus(
        Format(status.cloudApplyDeferred ? "Synchronized ({0}); apply deferred until Main Menu" : "Synchronized ({0})",
            EnumName(written)));
    LogInfo("[NakamaProgression] {0}.", status.lastSyncStatus);
}

// Once for an account.
void NakamaProgressionBridge::ClassifyCloudPlayer(const ZubrikProgressionStorage& record) {
    // Asks whether there is a value, not what it is: a stored false also means that this account
    // has been classified.
    if (status.cloudObjectWasDefault) return;
    status.cloudObjectWasDefault = record.IsNewPlayer();
    status.playerClassification = record.IsNewPlayer() ? "First-time cloud player" : "Returning";
}

void NakamaProgressionBridge::MergeLevels(const Record& record) {
    // Must see the record as it was loaded, before the merged levels are put into it.
    ClassifyCloudPlayer(*record);
    pending.RaiseTo({record->level, record->nonLoopLevel});
    const int before = pending.nonLoop;
    // A pending {57, 57} and a record of {120, 118} give {120, 118} above; normalizing lifts the
    // second to 120, and the change is logged.
    pending.Normalize();
    if (pending.nonLoop != before)
        LogWarning(
            "[NakamaProgression] Repaired main-level progression pair before cloud flush: level={0}, nonLoop={1}->{2}.",
            pending.level, before, pending.nonLoop);
    record->schemaVersion = ZubrikProgressionStorage::SchemaVersionValue;
    record->level = pending.level;
    record->nonLoopLevel = pending.nonLoop;
    record->NormalizeParticipationMarkers();
    // The same object, not a copy: levels raised later through cloud also reach a write that still
    // holds this record.
    cloud = record;
    areMarkersHydrated = areLevelsHydrated = true;
    needsRemoteHydration = false;
    participationRevision++;

    // The store isn't changed in the middle of a level; TryApplyDeferredCloudProgression does it
    // after the scene has changed.
    if (IsGameplaySceneActive()) status.cloudApplyDeferred = true;
    else if (dataManager) dataManager->MergeProgressionFromCloud(record->level, record->nonLoopLevel);
    CompleteInitialSync(true);
    syncRetry.Reset();
    MarkLateGameplayReadinessSynced();
}

void NakamaProgressionBridge::MarkLateGameplayReadinessSynced() {       // the gate has opened without it
    // While the gate is shut the exchange isn't reached, and the gate sets the text itself. Once
    // it is open, the old text is compared, so listeners are told only when it really changes.
    if (!status.gameplayStartBlocked && std::exchange(status.gameplayReadinessStatus, Synced) != Synced)
        GameplayReadinessChanged();
}

// ---- writing back

// Throws unless the record was written for this account.
Task<Nakama::FlushStatus> NakamaProgressionBridge::WriteProgressionAsync(
    Identity identity, Storage storage, Record record, CancellationToken token) {
    // Taken before the first co_await. If it is 4 here and a new level makes it 5 during the
    // upload, isFlushPending stays set for another write.
    const int revision = progressionRevision;
    auto merging = MergeRemoteParticipationMarkersAsync(storage, record, token);
    co_await merging;
    auto flushing = storage->Flush(record, token);
    co_await flushing;
    if (!IsCurrent(identity)) throw OperationCanceledException("Nakama account changed during progression merge.");
    ThrowUnlessAccepted(flushing.Result(), "Progression cloud save failed ({0}): {1}");
    if (revision == progressionRevision) {
        isFlushPending = false;
        flushRetry.Reset();
    }
    co_return flushing.Result().status;
}

Task<void> NakamaProgressionBridge::FlushPendingProgressionAsync() {
    const std::optional<Identity> identity = RefreshActiveProgressionIdentity();
    while (identity && IsCurrent(*identity)) {
        if (IsRunning(syncTask) || IsRunning(markerTask)) {
            // A copy, since the member can be given another task during the wait. Afterwards all
            // conditions are tested anew.
            const Task<void> other = IsRunning(syncTask) ? syncTask : markerTask;
            co_await other;
            continue;
        }
        const Storage storage = FindSyncedStorage();
        if (isResetting || !isFlushPending || !storage) co_return;
        if (!cloud) co_return TryStartCloudSync();
        try {
            const CancellationSource budget(OperationTimeout);
            auto writing = WriteProgressionAsync(*identity, storage, cloud, budget.Token());
            co_await writing;
            SetSyncStatus("Progression saved");
        } catch (const std::exception& error) {
            if (!IsCurrent(*identity)) co_return;
            flushRetry.Fail();
            isFlushPending = true;
            SetSyncStatus("Cloud save deferred", error.what());
            LogWarning("[NakamaProgression] Cloud save deferred: {0}", error.what());
            // Leaves instead of looping, so that the next try waits for flushRetry and a refusing
            // server isn't asked without a pause.
            co_return;
        }
    }
}

void NakamaProgressionBridge::TryRetryPendingProgressionFlush() {
    const bool isBusy = isResetting || IsRunning(flushTask) || IsRunning(syncTask);
    if (isFlushPending && cloud && !isBusy && flushRetry.IsOver() && FindSyncedStorage())
        flushTask = FlushPendingProgressionAsync();
}

void NakamaProgressionBridge::RetryFailedSyncIfNeeded() {
    TryFlushPendingParticipationMarkers();
    TryRetryPendingProgressionFlush();
    const Storage storage = FindStorage();
    if (!active || !dataManager || !storage || isResetting || IsRunning(syncTask) ||
        (storage->IsSynced() && areLevelsHydrated))
        return;
    if (!syncTask.IsSet()) return TryStartCloudSync();
    if (!syncRetry.IsOver()) return;
    // Opens a failed initial result again, so that a successful retry can still turn it into
    // "Succeeded".
    PrepareRetry();
    syncTask = SynchronizeProgressionAsync(true);
}

// ---- the gate before the first level

void NakamaProgressionBridge::StartGameplayReadinessGate(double timeout) {
    // A second registration while the gate is running neither restarts it nor changes its timeout.
    if (!IsRunning(gateTask)) gateTask = RunGameplayReadinessGateAsync(timeout);
}

Task<void> NakamaProgressionBridge::RunGameplayReadinessGateAsync(double timeout) {
    status.gameplayStartBlocked = true;
    status.gameplayReadinessStatus = NakamaProgressionDiagnostics().gameplayReadinessStatus;
    status.gameplayGateResult = "Waiting for initial sync";
    status.gameplayGateTimeoutSeconds = timeout;
    status.gameplayGateStartedUtc = DateTime::UtcNow();
    status.gameplayGateCompletedUtc.reset();
    GameplayReadinessChanged();
    bool isSynced = false;
    try {
        auto waiting = WaitForInitialSyncAsync(timeout);
        isSynced = co_await waiting;
    } catch (const std::exception& error) {
        LogWarning("[NakamaProgression] Gameplay readiness wait failed; local play is enabled: {0}", error.what());
    }
    // Reached after a caught exception as well, so a failed wait still lets the player start. The
    // event comes last, when listeners can read the whole new state.
    status.gameplayStartBlocked = false;
    status.gameplayReadinessStatus =
        isSynced ? Synced : "Sync unavailable or timed out; local gameplay enabled, cloud writes blocked";
    status.gameplayGateResult = isSynced ? "Synced before timeout" : "Released after timeout or sync failure";
    status.gameplayGateCompletedUtc = DateTime::UtcNow();
    GameplayReadinessChanged();
}

Task<bool> NakamaProgressionBridge::WaitForInitialSyncAsync(double timeout) {
    const CancellationSource deadline(timeout);
    while (true) {
        TryStartCloudSync();
        // Asked for in each round, because PrepareRetry may have replaced the source since the
        // last one.
        const Task<bool> outcome = initialSync.Task();
        if (outcome.IsCompleted() || deadline.IsCancelled()) co_return outcome.IsCompleted() && outcome.Result();
        // Waking every 0.25 seconds lets TryStartCloudSync find a storage or an account that has
        // turned up meanwhile. A settled outcome ends the pause early.
        const auto pause = Delay(StoragePoll, deadline.Token());
        auto first = WhenAny(outcome, pause);
        co_await first;
    }
}

}
