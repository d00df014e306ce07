// A run and its server: the calls, and what their answers change.
#include "backend/liveops/lava_quest/LavaQuestContainerHandler.h"

namespace Nakama::LavaQuest {

using Handler = LavaQuestContainerHandler;
using enum LavaQuestRunState;

// ---- Sync

Handler::Pushed Handler::BuildLocalRunSnapshot() const {
    const LavaQuestRunPtr run = CurrentRun();
    // No run gives an empty snapshot, and the sync goes out all the same.
    if (!run) return std::nullopt;
    const std::optional<DateTime> lostAt = LossTime();
    // Without a known loss time, the present trusted time goes in its place.
    return LavaQuestLocalRunSnapshot{run->runId, run->currentStep, run->resurrectCount,
        lostAt ? lostAt->UnixSeconds() : parts.trustedTimeService->Timestamp(), run->state};
}

Task<Handler::Outcome<LavaQuestSyncResult>> Handler::SyncAsync(CancellationToken token) {
    auto catchingUp = CatchUpWithDisk();
    // The snapshot below must be built from what the disk brought, so this wait comes first.
    co_await catchingUp;
    if (const auto refusal = Refusal(token)) co_return CachedDataOr(*refusal);
    LavaQuestRpcTrace::Log("SyncAsync ContainerId=" + containerId);
    // Stays in the coroutine's frame while the call is away. The lambda refers to it, so a retry
    // sends the same snapshot, and the answer is later compared with exactly what was sent.
    const Pushed pushed = BuildLocalRunSnapshot();
    // Compared with dropCount when the answer arrives, to tell whether a run was dropped in the
    // meantime.
    const int dropsAtCall = dropCount;
    auto syncing = RetrySync<LavaQuestClientSyncResult>(
        [this, &pushed](CancellationToken own) { return parts.client->SyncAsync(containerId, pushed, own); }, token);
    const auto answer = co_await syncing;
    if (answer.IsFailure()) co_return CachedDataOr(answer.Error());
    ApplyClientSyncResult(answer.Value(), pushed, dropsAtCall);
    // The answer may have been turned away, so this returns the data that stands now, which can be
    // the local one.
    if (const DataPtr data = CurrentData()) co_return LavaQuestSyncResult::FromServer(data);
    co_return Error<Code>(
        Code::RequestFailed, "Sync for container '" + containerId + "' completed without a usable snapshot.");
}

void Handler::ApplyClientSyncResult(const LavaQuestClientSyncResult& answer, const Pushed& pushed, int dropsAtCall) {
    using enum LavaQuestSyncStatus;
    // Asked before the status is looked at, so that a late answer can neither drop the local run
    // nor replace it.
    if (IgnoresLate("server snapshot")) return;
    if (answer.status == Ok) return ApplyAnswer(answer.data, true, pushed, dropsAtCall);
    if (answer.status != StaleCycle && answer.status != StaleRunId) return WarnOfUnhandled(answer.status);

    // Both stale statuses mean that the pushed run no longer counts for the server. What is left
    // to decide is whether the local run is still that one.
    if (ShouldDropLocalRunForStalePush(pushed)) {
        Log().InfoFormat("Sync returned {0} for '{1}': dropping local run, awaiting re-Start.", EnumName(answer.status),
            containerId);
        DropLocalRun();
        // ApplyAnswer would not do here. If run 7 was just dropped, droppedRunId is 7 and
        // dropCount has passed dropsAtCall, so it would turn away a new run 7 in this very answer.
        return ApplyServerSnapshot(answer.data, false);  // where the server counts anew, a new run may have its number
    }
    // Reading pushed without a check is sound here, since ShouldDropLocalRunForStalePush returns
    // true when there is none.
    Log().InfoFormat("Sync returned {0} for '{1}': keeping local run (advanced past pushed RunId={2} / {3}).",
        EnumName(answer.status), containerId, pushed->runId, EnumName(pushed->runStatus));
    // An answer without a run is left out, as it would wipe the local run that was just kept.
    if (answer.data && answer.data->run) ApplyAnswer(answer.data, false, pushed, dropsAtCall);
}

// It stays when it was started, or resurrected, while the sync was away.
bool Handler::ShouldDropLocalRunForStalePush(const Pushed& pushed) const {
    const LavaQuestRunPtr run = CurrentRun();
    if (!run || !pushed) return true;
    // With run 5 pushed as Lost: a local run 6 stays, and so does run 5 if it is Active again. Run
    // 5 still Lost goes, as does a run 4.
    return run->runId < pushed->runId ||
           (run->runId == pushed->runId && !(run->state == Active && pushed->runStatus == Lost));
}

void Handler::DropLocalRun() {
    if (const LavaQuestRunPtr run = CurrentRun()) {
        // The number and the count work together in ApplyAnswer: the number says which run must
        // not come back, the count which calls left before it was dropped.
        droppedRunId = run->runId;
        dropCount++;
        CurrentData()->run = nullptr;
    }
    ClearCooldown();
    // Asks for a save without raising onDataUpdated; subscribers hear of it when a snapshot is
    // applied afterwards.
    RequestFlush();
}

// ---- Snapshots

// What happened to a run since it was pushed goes into the server's copy. True when that includes its state.
static bool KeepLocalChanges(const LavaQuestRun& local, const LavaQuestLocalRunSnapshot& pushed, LavaQuestRun& told) {
    // The step counts as changed only if it moved since the push, and it can't lower the server's.
    // Pushed at 3, now at 5, server at 4: the result is 5. Still at 3, the server's 4 stands.
    if (local.currentStep != pushed.currentStep) told.currentStep = std::max(told.currentStep, local.currentStep);
    // The step may have been merged already, but the state is the server's, and so the caller may
    // follow the server's cooldown.
    if (local.state == pushed.runStatus && local.resurrectCount == pushed.resurrectCount) return false;
    if (told.claimed) return false;             // on another device; the prize isn't paid again
    told.resurrectCount = std::max(told.resurrectCount, local.resurrectCount);
    told.state = local.state;
    told.claimed = local.claimed;
    told.earnedReward = local.earnedReward;
    told.survivorsPerStep = local.survivorsPerStep;
    return true;
}

// An answer knows only what there was when its call left. A run that came after that has changed from its beginning.
// A call that left before a run's end would bring it back with its prize unclaimed; later ones may tell of a new run
// with its number, where the server counts anew.
void Handler::ApplyAnswer(const DataPtr& data, bool isFresh, const Pushed& pushed, int dropsAtCall) {
    if (!data || (data->run && IsOvertaken(*data->run))) return;
    const LavaQuestRunPtr local = CurrentRun();
    // Run 7 was dropped while this call was away, so its answer can't bring run 7 back. A call
    // made after the drop has equal counts and passes.
    if (!local && data->run && data->run->runId == droppedRunId && dropsAtCall != dropCount) return;
    const bool wasPushed = local && pushed && pushed->runId == local->runId;
    // The push didn't mention this run, so an answer without one says nothing about it. For a run
    // that was pushed, the same answer removes it.
    if (local && !wasPushed && !data->run) return;
    // For a run that wasn't pushed, a default snapshot in state Active stands in as its beginning,
    // so that what it did since counts as a change.
    bool keepsState = false;
    if (local && data->run && data->run->runId == local->runId)
        keepsState =
            KeepLocalChanges(*local, wasPushed ? *pushed : LavaQuestLocalRunSnapshot{.runStatus = Active}, *data->run);
    // When the local state was kept, the server's cooldown belongs to an older state of the run. A
    // loss since the push has seeded its own, which must not be overwritten.
    Adopt(data, isFresh, isFresh && !keepsState);
}

// Takes the snapshot as it is, without merging local progress as ApplyAnswer does. The one flag
// decides both whether the sync anchor moves and whether the server's cooldown is followed.
void Handler::ApplyServerSnapshot(const DataPtr& data, bool updateTrustedTimeCycleAnchor) {
    if (!data || IgnoresLate("server snapshot") || (data->run && IsOvertaken(*data->run))) return;
    Adopt(data, updateTrustedTimeCycleAnchor, updateTrustedTimeCycleAnchor);
}

// By a newer run, or by a resurrect.
bool Handler::IsOvertaken(const LavaQuestRun& told) const {
    const LavaQuestRunPtr local = CurrentRun();
    if (!local) return false;
    // With local run 7 Active, a told run 6 is ignored, and so is run 7 as Lost. Run 7 as Won, or
    // a run 8, passes.
    if (told.runId < local->runId)
        Log().WarnFormat(
            "ApplyServerSnapshot on '{0}': ignoring stale snapshot RunId={1} ({2}) — local RunId={3} ({4}) is newer.",
            containerId, told.runId, EnumName(told.state), local->runId, EnumName(local->state));
    else if (told.runId == local->runId && local->state == Active && told.state == Lost)
        Log().WarnFormat(
            "ApplyServerSnapshot on '{0}': ignoring same-RunId Lost snapshot RunId={1} — local run is Active (likely Resurrect vs in-flight Sync).",
            containerId, told.runId);
    else return false;
    return true;
}

void Handler::Adopt(const DataPtr& data, bool isFresh, bool followsCooldown) {
    // The prior run is fetched before the cache entry is replaced, because CurrentRun reads that
    // entry.
    const LavaQuestRunPtr prior = CurrentRun(), run = data->run;
    // The server hasn't heard of the claim yet. Taking its Won as it stands would let Claim
    // succeed a second time.
    if (prior && run && prior->runId == run->runId && prior->state == Claimed && run->state == Won) {
        run->state = Claimed;
        run->claimed = true;
    }
    // The cycle's end is given as a delta, which goes with the anchor. When the anchor isn't
    // moved, the timing is removed rather than measured from an older one.
    if (isFresh) SetSyncAnchor();
    else if (data->info) data->info->currentCycleTiming.reset();
    cache->dataByContainerId[containerId] = data;
    // Once the length is known, both warnings may be given again, should a later snapshot lack it.
    if (data->info && data->info->totalLevels > 0)
        warnedInferredQuestLengthFromCurve = warnedUnresolvableQuestLength = false;
    if (followsCooldown) FollowServerCooldown(*data, prior);
    if (run && !run->survivorsPerStep.empty()) run->RefreshSurvivors();

    // A failure in analytics must not keep the snapshot from being saved and told.
    try {
        EmitStepReached(*data, EffectiveTotalLevels(*data));
    } catch (...) {
        Log().Exception(std::current_exception(),
            "live_ops_step_reached_ruvo_dazar emission failed; continuing with flush and OnDataUpdated.");
    }
    // A subscriber may claim at once; that is told by the claim, and not again here.
    const LavaQuestRun arrived = run ? *run : LavaQuestRun();
    Persist(data);
    DiffRunTransitions(prior ? *prior : LavaQuestRun(), arrived);
}

// ---- Start

Task<Handler::StartOutcome> Handler::StartAsync(CancellationToken token) {
    LavaQuestRpcTrace::Log("StartAsync ContainerId=" + containerId);
    if (const auto refusal = Refusal(token)) return Task<StartOutcome>::FromResult(*refusal);
    return StartUnlessBlocked(false, std::move(token));
}

Task<Handler::StartOutcome> Handler::StartUnlessBlocked(bool allowActiveRunForDebug, CancellationToken token) {
    // A block is an ordinary result in a finished task; no call is made.
    if (const auto block = TryCreateClientStartBlockResult(allowActiveRunForDebug))
        return Task<StartOutcome>::FromResult(*block);
    return StartAsyncCoreAsync(std::move(token));
}

Task<Handler::StartOutcome> Handler::StartAsyncCoreAsync(CancellationToken token) {
    using Status = LavaQuestStartStatus;
    // Checked here as well as on the way in, since the forced debug start comes directly to this
    // method.
    if (!IsOnline()) {
        Log().InfoFormat(
            "StartAsync: connectivity not Connected ({0}); refusing Start on '{1}'. Studio should retry on the next OnConnectivityChanged.",
            EnumName(parts.Network()), containerId);
        co_return LavaQuestStartResult{Status::OnlineRequired};
    }
    // Both are taken before the call, so that ApplyAnswer can tell which local changes came while
    // it was away.
    const Pushed before = BuildLocalRunSnapshot();
    const int dropsAtCall = dropCount;
    auto starting = Retry<LavaQuestStartResult>(
        {"Start", "start"}, [this](CancellationToken own) { return parts.client->StartAsync(containerId, own); },
        token);
    const StartOutcome outcome = co_await starting;
    // The caller still gets the server's answer, even when it comes too late to be applied here.
    if (outcome.IsFailure() || IgnoresLate("start response")) co_return outcome;

    const LavaQuestStartResult& answer = outcome.Value();
    if (answer.status == Status::Ok) {
        Log().Info("Started new run for container '" + containerId + "'");
        // A cooldown refusal, by contrast, brings over just the cooldown: the run stays as it is,
        // and a save is asked for only if something was adopted.
        ApplyAnswer(answer.data, true, before, dropsAtCall);
    } else if (answer.status == Status::Cooldown && answer.data && TryAdoptCooldown(*answer.data, CurrentRun(), true))
        RequestFlush();
    co_return outcome;
}

Task<Handler::ConfigOutcome> Handler::GetConfigsAsync(CancellationToken token) {
    LavaQuestRpcTrace::Log("GetConfigsAsync ContainerId=" + containerId);
    return FetchConfigAsync(std::move(token));
}

}
