/*
 * Keeps the device's pass in step with the server's battle pass. It attaches to the service,
 * follows its active container, and from Tick runs the retries, the first sync and the change to
 * the next season. Events and finished syncs only mark the snapshot dirty; Tick applies it once
 * the container is ready, and a token total that is ahead of the server leads to another sync. All
 * of this works on state, which Shutdown clears, while kept holds what must outlast that.
 * Initialize has to come before the first snapshot, because it saves the legacy timing that a
 * snapshot overwrites.
 */
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "backend/liveops/battle_pass/BattlePassInstanceSelection.h"
#include "backend/liveops/battle_pass/BattlePassModule.h"
#include "backend/liveops/instances/FeatureInstanceModule.h"
#include "engine/base/Log.h"
#include "engine/scene/Time.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassLegacyUpgradeMigration.h"
#include "sdk/AppServices.h"

namespace GlimraPass {

namespace {
using Bridge = SorvanBattlePassBridge;
using namespace Nakama;
using namespace Nakama::BattlePass;
using namespace VroskTemplate::LiveOpsReceipts;

bool IsInternetReachable() {
    const auto network = DravikServices::TryGet<IConnectivityService>();
    // Without a connectivity service the network counts as reachable, or the retries would never
    // run.
    return !network || network->CurrentState() != NetworkState::Disconnected;
}

// True once in so many seconds.
bool TakeTurn(double& nextAt, double seconds) {
    // Asking uses up the turn, so this belongs last in a condition; before other tests it would
    // waste turns on attempts that don't happen. The pause counts from now: due at 100 and asked
    // at 103 with 15 seconds, the next turn is at 118.
    if (Time::UnscaledNow() < nextAt) return false;
    nextAt = Time::UnscaledNow() + seconds;
    return true;
}

// TryAttach and Shutdown both walk this list, so an event added here is also removed again.
std::array<Event<>*, 4> PlainEventsOf(IBattlePassService& service) {
    return {&service.onInitialized, &service.onActiveContainerReady, &service.onSynced, &service.onContainersChanged};
}

// Each container of the pass once: with its running season, where the last one is still listed, too.
BattlePassInstanceInfos CandidatesOf(const FeatureInstanceList& list) {
    ContainerEntries entries = FeatureInstanceContainerFilter::Enumerate(list, BattlePassModule::DefaultFeatureId);
    // Running entries go first because the loop keeps the first one it meets for a container. If
    // one container is listed with an ended and a running instance, the running one stays;
    // otherwise the order is kept.
    std::ranges::stable_partition(entries, [](const auto& entry) { return entry.stateKind == FeatureState::Running; });
    BattlePassInstanceInfos candidates;
    for (const auto& entry : entries) {
        const auto seen = std::ranges::find(candidates, entry.containerId, &BattlePassInstanceInfo::containerId);
        if (!entry.containerId.empty() && seen == candidates.end())
            candidates.push_back(
                {entry.containerId, entry.isPermanent ? "" : entry.instanceId, "", entry.stateKind, entry.isPermanent});
    }
    return candidates;
}
}

PerRun<Bridge::State> Bridge::state;
// Survives Shutdown, unlike state. That lets a coroutine from before it recognize by the
// generation number that it is out of date.
PerRun<Bridge::Kept> Bridge::kept;

// ---- life

void Bridge::Initialize(PassConfig* passConfig, PassRewardTable* itsTable) {
    state->_passConfig = passConfig;
    state->rewardTable = itsTable;
    // Must happen before a snapshot is applied, since ApplyServerTiming writes the server's start
    // and durations into this same config. CalculateLegacySeasonIndex later works with the three
    // numbers kept below.
    PassLegacyUpgradeMigration::CaptureLegacyConfig(passConfig);
    if (passConfig) {
        kept->_legacyFirstRunStartTimestamp = passConfig->firstRunStartTimestamp;
        kept->_legacyFirstDurationDays = passConfig->firstDuration;
        kept->_legacyDurationDays = passConfig->duration;
    }
    MarkSnapshotDirty();
    TryAttach();
}

// Called over and over, as the service may appear late. The payment provider is looked at each
// time, but the handlers are added only once.
void Bridge::TryAttach() {
    if (!state->_service && !BattlePassModule::TryGetApi(state->_service)) return;
    IBattlePassService& service = *state->_service;
    if (!service.HasPaymentProvider()) service.SetPaymentProvider(PaymentProvider());
    if (std::exchange(state->_attached, true)) return;
    for (Event<>* event : PlainEventsOf(service)) event->Add(&MarkSnapshotDirty);
    service.onTrackUnlocked.Add(&OnTrackUnlocked);
    // Events fired before the handlers were added were missed, so the data is treated as changed.
    MarkSnapshotDirty();
}

// Handlers are removed while the service and container are still known. The generation rises
// before the cancel, so a binding that resumes because of it already sees that it is out of date;
// state is cleared last.
void Bridge::Shutdown() {
    if (state->_attached) {
        for (Event<>* event : PlainEventsOf(*state->_service)) event->Remove(&MarkSnapshotDirty);
        state->_service->onTrackUnlocked.Remove(&OnTrackUnlocked);
    }
    SetContainer(nullptr);
    kept->_serverReceiptBindingGeneration++;
    if (state->_serverReceiptBindingCancellation) state->_serverReceiptBindingCancellation->Cancel();
    state = State();
}

// ---- the container

void Bridge::SetContainer(BattlePassContainerPtr container) {
    // The update handler moves along with the container, so changes to the old one no longer mark
    // the snapshot dirty.
    if (HasContainer()) state->_container->onDataUpdated.Remove(&OnContainerDataUpdated);
    state->_container = std::move(container);
    if (HasContainer()) state->_container->onDataUpdated.Add(&OnContainerDataUpdated);
    state->_activeBackendInstanceId = ActiveBackendInstanceId();
}

void Bridge::RefreshActiveContainer() {
    const std::string id = state->_service ? state->_service->ActiveContainerId() : "";
    const bool isSameId = std::exchange(state->_activeContainerId, id) == id;
    if (id.empty()) return SetContainer(nullptr);

    const OrderedMap<BattlePassContainerPtr> containers = state->_service->Containers();
    const BattlePassContainerPtr candidate = containers.Contains(id) ? *containers.Find(id) : nullptr;
    // The instance is compared too, because the same container can be bound to a new season. That
    // has to count as a change.
    if (isSameId && candidate == state->_container && state->_activeBackendInstanceId == ActiveBackendInstanceId())
        return;
    SetContainer(candidate);
    // This end belongs to the season before. Left in place, it could set off a rollover for the
    // new container.
    state->_lastKnownSeasonEndUtc.reset();
    ResetSyncDiagnostics();
    MarkSnapshotDirty();
}

// Without a timer there is nothing to contradict, so the answer is yes.
bool Bridge::IsSeasonOfTimer() {
    return !PassTimer::instance || PassTimer::instance->SorvanInstanceId() == ActiveBackendInstanceId();
}

bool Bridge::TryGetTiming(Timing& timing) {
    timing = {};
    return HasContainer() && state->_container->TryGetSeasonTiming(timing);
}

// ---- each frame

void Bridge::Tick() {
    // Service and container are brought up to date first, so all the steps below work with the
    // same season.
    TryAttach();
    RefreshActiveContainer();
    BindReceiptsWhenDue();
    RetryClaimsWhenDue();
    RollOverWhenDue();
    SyncNewContainerWhenDue();
    if (state->_snapshotDirty && IsReady()) {
        // Lowered before applying, so a change that arrives meanwhile raises it again and is
        // picked up in the next frame.
        state->_snapshotDirty = false;
        ApplySnapshot();
    } else if (state->_livesSnapshotPending) TryApplySnapshotMaxLives();
    // Comes after the snapshot, which may just have found the server behind.
    ReportTokensWhenDue();
}

void Bridge::BindReceiptsWhenDue() {
    // The turn is taken before the journal is searched, so that search runs at most once per
    // interval and not in each frame.
    if (!IsReady() || IsRunning(state->_serverReceiptBindingTask) || !IsInternetReachable() ||
        !TakeTurn(state->_nextServerReceiptBindingRetryAt, ReceiptBindingRetrySeconds))
        return;
    const PassProgression* progression = PassProgression::instance;
    // A server request is made only if it can be of use: no server binding yet, a loaded season
    // with stable awards, and receipts of this session still unbound.
    if (!HasServerReceiptBindingForCurrentIdentity() && progression && progression->LoadedSeasonIndex() >= 0 &&
        progression->HasStableReceiptAwardConfig(progression->LoadedSeasonIndex(), ActiveBackendInstanceId()) &&
        LiveOpsLevelReceiptStore::HasUnboundCurrentSessionReceipts(LiveOpsReceiptConsumer::Pass))
        state->_serverReceiptBindingTask = TryPublishServerAnchoredReceiptBindingAsync();
}

void Bridge::RetryClaimsWhenDue() {
    // A claim made in another container isn't retried here, as a sync of this one couldn't confirm
    // it.
    if (state->_claimSyncPending && IsReady() && ActiveContainerId() == state->_claimSyncContainerId &&
        !IsSyncInProgress() && IsInternetReachable() && TakeTurn(state->_nextClaimSyncRetryAt, ClaimSyncRetrySeconds))
        RequestSync();
}

// An answer from the cache leaves the server behind, so without the pause one sync would follow the other.
void Bridge::ReportTokensWhenDue() {
    if (!state->isServerBehind || IsSyncInProgress() || !TakeTurn(state->nextTokenSyncAt, ClaimSyncRetrySeconds))
        return;
    // Lowered before the request; MergeTokens works it out anew from the snapshot that follows the
    // sync.
    state->isServerBehind = false;
    RequestSync();
}

void Bridge::RollOverWhenDue() {
    // Remembered while the timing can be read, so the end is still noticed if the container later
    // has none.
    if (Timing timing; TryGetTiming(timing) && timing.isValid) state->_lastKnownSeasonEndUtc = timing.endUtc;
    if (state->_lastKnownSeasonEndUtc && DateTime::UtcNow() >= *state->_lastKnownSeasonEndUtc &&
        !IsRunning(state->_rolloverTask) && TakeTurn(state->_nextRolloverRetryAt, RolloverRetrySeconds))
        state->_rolloverTask = RefreshAfterRolloverAsync();
}

// Whoever binds a container syncs it once. Nobody else would repeat that where it has failed.
void Bridge::SyncNewContainerWhenDue() {
    // Pushed ahead while no first sync is needed, so a container that was just bound gets a whole
    // interval for the sync by its binder. The retry calls SyncAsync itself, because RequestSync
    // does nothing until the container is ready.
    if (!HasContainer() || IsReady()) state->nextFirstSyncAt = Time::UnscaledNow() + ClaimSyncRetrySeconds;
    else if (!IsSyncInProgress() && IsInternetReachable() && TakeTurn(state->nextFirstSyncAt, ClaimSyncRetrySeconds))
        state->_syncTask = SyncAsync();
}

// ---- the sync

void Bridge::RequestSync() {
    if (!IsReady()) return;
    // Several requests during one sync become a single further one, which sends the total as it is
    // by then.
    if (IsSyncInProgress()) state->_syncPending = true;
    else state->_syncTask = SyncAsync();
}

Task<bool> Bridge::SyncAsync() {
    auto syncing = SyncOnceAsync();
    auto ending = WhenAny(syncing);  // in whatever way
    co_await ending;
    // Cleared before the pending request is served. Otherwise RequestSync would take this sync for
    // a running one and only raise the flag again.
    state->_syncTask = {};
    if (std::exchange(state->_syncPending, false)) RequestSync();
    // Throws if the sync did, but only after the queue has been dealt with.
    co_return syncing.Result();
}

// The tokens of one season must never reach another.
Amounts Bridge::BalanceToReport() {
    // A new container reports no amounts until ApplySnapshot has bound the timer to its instance.
    if (!IsSeasonOfTimer()) return {};
    const PassProgression* progression = PassProgression::instance;
    return {{ServerPassData::TokenBalanceKey, progression ? progression->TotalTokens() : 0}};
}

Task<bool> Bridge::SyncOnceAsync() {
    // A negative index means that no season is loaded, so there is no total that could be
    // reported.
    if (!HasContainer() || !PassProgression::instance || PassProgression::instance->LoadedSeasonIndex() < 0)
        co_return FailSync("Container or local progression is not ready.");
    // Taken before the wait, as another container may be active when the answer comes.
    const std::string containerId = ActiveContainerId();
    auto syncing = state->_container->SyncAsync(BalanceToReport());
    const Outcome<BattlePassSyncResult> answer = co_await syncing;
    if (answer.IsFailure()) {
        const std::string code = EnumName(answer.Error().Code());
        LogWarning("[GlimraPass] Sorvan sync failed: {0} - {1}", code, answer.Error().Message());
        co_return FailSync(Format("{0}: {1}", code, answer.Error().Message()));
    }
    const bool fromCache = answer.Value().fromCache;
    state->lastSync = {fromCache ? "Cached" : "Synchronized",
        fromCache ? "Server was not reached; cached state was used." : "None", DateTime::UtcNow(), fromCache};
    // A claim that was made meanwhile is confirmed by the sync that it asked for.
    if (!fromCache && !state->_syncPending && containerId == state->_claimSyncContainerId)
        state->_claimSyncPending = false;
    // Done for a cached answer too, though the method then returns false because the server
    // confirmed nothing.
    MarkSnapshotDirty();
    co_return !fromCache;
}

// Changes only status and error, so the time of the last answer stays readable. The false lets
// callers return this call directly.
bool Bridge::FailSync(std::string error) {
    state->lastSync.status = "Failed";
    state->lastSync.error = std::move(error);
    return false;
}

std::string Bridge::LastSyncStatus() {
    if (!state->lastSync.status.empty()) return state->lastSync.status;
    return IsReady() ? "Not requested (SDK snapshot ready)" : "Not requested";
}

// ---- the next season

Task<void> Bridge::RefreshAfterRolloverAsync() {
    std::shared_ptr<IFeatureInstanceService> directory;
    // Keeps the service alive over the waits below, even if Shutdown clears state meanwhile.
    const std::shared_ptr<IBattlePassService> service = state->_service;
    if (!service || !FeatureInstanceModule::TryGetApi(directory)) co_return;
    directory->InvalidateListCache();
    auto listing = directory->List();
    const FeatureInstanceListOutcome listed = co_await listing;
    if (listed.IsFailure()) {
        LogWarning("[GlimraPass] Feature Instance rollover refresh failed: {0}", listed.Error().ToString());
        co_return;
    }
    const BattlePassInstanceInfos candidates = CandidatesOf(listed.Value());
    BattlePassContainerMappings mappings;
    // A permanent entry has no instance id, so its container id takes that place.
    for (const BattlePassInstanceInfo& each : candidates)
        mappings.push_back({each.containerId, each.instanceId.empty() ? each.containerId : each.instanceId});
    auto binding = service->BindContainerIds(mappings);
    co_await binding;

    if (!mappings.empty()) {
        const std::string preferred = BattlePassInstanceSelection::PickPreferredActiveContainerId(candidates);
        // If no container is preferred the first is taken, which is a running one if there is any,
        // thanks to the order from CandidatesOf.
        service->SetActiveContainerId(preferred.empty() ? mappings[0].containerId : preferred);
        auto syncing = service->SyncAsync();
        const Outcome<BattlePassSyncResult> answer = co_await syncing;
        if (answer.IsFailure())
            LogWarning("[GlimraPass] Rollover sync failed: {0} - {1}", EnumName(answer.Error().Code()),
                answer.Error().Message());
    }
    // Forgetting both ids makes RefreshActiveContainer treat the container as new even if it is
    // the same one, so the old season end and sync report are dropped.
    state->_activeContainerId = state->_activeBackendInstanceId = "";
    MarkSnapshotDirty();
}

}
