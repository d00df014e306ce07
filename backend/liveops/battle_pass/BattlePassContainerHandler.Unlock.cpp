// Paid tracks: the payment, its entry in the journal, the server's unlock, and only then the entry's removal.
#include "backend/liveops/battle_pass/BattlePassContainerHandler.h"
#include "backend/liveops/battle_pass/BattlePassClients.h"
#include "engine/base/Text.h"
#include "sdk/AppServices.h"

namespace Nakama::BattlePass {

using Policy = BattlePassUnlockRetryPolicy;
using UnlockOutcome = Outcome<BattlePassUnlockResult>;

// Sells a paid track and keeps what was paid for on record until the server has opened it.
// TryUnlockTrackAsync gives all callers for one track the same running purchase; that purchase
// charges, adds an entry to the journal, asks the server, and removes the entry once the answer is
// applied. An entry that stays is sent again by RecoverPendingUnlocksAsync, which SyncAsync runs
// before its own call, or by the next purchase of that track, which then skips the payment.
// Entries bought under another instance are moved aside and reported instead. Both ways to the
// server go through SendUnlock and ApplyUnlock.
static LogCategory& Log() { return BattlePassLogger::Service(); }

// Without a connectivity service the device counts as connected, and the calls find out for
// themselves.
bool BattlePassContainerHandler::IsConnected() const {
    return !dependencies.connectivityService ||
           dependencies.connectivityService->CurrentState() == NetworkState::Connected;
}

// An entry with a blank instance id matches whichever instance this handler runs. The result is a
// copy, so it stays good when the journal changes during a later co_await.
std::optional<PendingTrackUnlock> BattlePassContainerHandler::FindOwedUnlock(const std::string& trackId) const {
    for (const PendingTrackUnlock& entry : owner.pendingUnlockCache->unlocks)
        if (entry.containerId == containerId && entry.trackId == trackId &&
            (IsBlank(entry.instanceId) || entry.instanceId == instanceId))
            return entry;
    return std::nullopt;
}

// Erases by value, not by position, because the journal may have changed while the server was
// asked. If the entry is already gone, nothing happens.
void BattlePassContainerHandler::Settle(const PendingTrackUnlock& entry) {
    std::erase(owner.pendingUnlockCache->unlocks, entry);
}

// ---- Buying

Task<UnlockOutcome> BattlePassContainerHandler::TryUnlockTrackAsync(
    std::string trackId, std::string productId, CancellationToken token) {
    const auto provider = owner.getPaymentProvider();
    // This is a mistake in the setup, so it comes as an exception from the task and not as an
    // Outcome with an error.
    if (!provider)
        return Task<UnlockOutcome>::FromException(InvalidOperationException(
            "No payment provider registered. Call SetPaymentProvider before attempting to unlock."));
    // Refused before the provider is asked, so nothing is charged. IsConnected is false only when
    // there is a service, so the log line may use it.
    if (!IsConnected()) {
        Log().InfoFormat(
            "TryUnlockTrackAsync: connectivity not Connected ({0}); refusing track '{1}' unlock. Studio should retry on the next OnConnectivityChanged.",
            EnumName(dependencies.connectivityService->CurrentState()), trackId);
        return Task<UnlockOutcome>::FromResult(BattlePassUnlockResult{.onlineRequired = true, .data = CurrentData()});
    }
    // A second call for the same track while the first still runs, such as a double tap, gets the
    // first one's task and doesn't charge again. Its own productId and token are then ignored. A
    // completed task is replaced, so a purchase that failed can be tried again.
    Task<UnlockOutcome>& unlock = owner.pendingUnlockCache->underWay[{containerId, trackId, instanceId}];
    if (!unlock.IsSet() || unlock.IsCompleted()) unlock = PayAndUnlockAsync(provider, trackId, productId, token);
    return unlock;
}

// Each check up to the payment ends the purchase at no cost to the player; after the payment, each
// way out reports paymentSucceeded. The arguments are taken by value because the coroutine
// outlives the call that started it.
Task<UnlockOutcome> BattlePassContainerHandler::PayAndUnlockAsync(std::shared_ptr<IBattlePassPaymentProvider> provider,
    std::string trackId, std::string productId, CancellationToken token) {
    // The journal has to be read before it's searched: an entry from an earlier run that was
    // missed here would make the player pay twice.
    auto reading = owner.pendingUnlockCache.Stored().CatchUpAsync();
    co_await reading;
    if (owner.pendingUnlockCache.Stored().IsGone()) co_return Error(BattlePassError::NotReady, playerLeftMessage);
    if (!OwnsCacheEntry()) co_return Error(BattlePassError::NotReady, "This season is over: its tracks aren't sold.");
    // With either record unread, or without data, an open or already paid track can't be told from
    // a locked one, so refusing is the only answer that can't charge twice.
    if (owner.pendingUnlockCache.Stored().IsUnread() || !CachedData() || owner.cache.Stored().IsUnread())
        co_return Error(BattlePassError::NotReady, "It isn't known yet whether the track is paid for.");
    // An entry found here means that the payment was taken earlier. The whole payment block is
    // then skipped and only the server's unlock is tried again.
    std::optional<PendingTrackUnlock> entry = FindOwedUnlock(trackId);
    if (!entry) {
        // The track is open already, so success is reported without asking the provider.
        if (const BattlePassDataPtr data = CachedData();
            data && data->FindTrack(trackId) && !data->FindTrack(trackId)->locked)
            co_return BattlePassUnlockResult{.success = true, .data = data};
        bool isPaid = false;
        try {
            auto paying = provider->ProcessPaymentAsync(productId, token);
            isPaid = co_await paying;
        } catch (...) {
            // Only a cancellation through this caller's token counts as Cancelled. One that comes
            // from elsewhere is reported as RequestFailed.
            const bool isCancelled = LiveOpsCallerCancellation::IsCallerCancellation(std::current_exception(), token);
            co_return Error(
                isCancelled ? BattlePassError::Cancelled : BattlePassError::RequestFailed, std::current_exception());
        }
        // A declined payment isn't an error: the Outcome holds a result in which neither success
        // nor paymentSucceeded is set.
        if (!isPaid) {
            Log().Info("Payment declined for product '" + productId + "', track '" + trackId + "' not unlocked");
            co_return BattlePassUnlockResult{.data = CurrentData()};
        }
        if (owner.pendingUnlockCache.Stored().IsGone()) {  // another player signed in while the store asked
            Log().Error("Track '" + trackId + "' (product '" + productId +
                        "') was paid for by a player who has left. The player was charged but never received it.");
            // The payment doesn't go into the journal, as its player has left; it's handed to the
            // service's report instead. The result carries no data for the same reason.
            owner.reportDiscardedPaidUnlock({containerId, trackId, instanceId});
            co_return BattlePassUnlockResult{.paymentSucceeded = true};
        }
        // Noted before the server is asked: if the app stops during that call, the written entry
        // lets a later sync finish the unlock. The optional takes its own copy of the new element,
        // so it doesn't depend on the list's storage.
        entry = owner.pendingUnlockCache->unlocks.emplace_back(containerId, trackId, instanceId);
        auto noting = FlushPendingUnlockCacheBestEffortAsync(
            "Track '" + trackId + "' (product '" + productId + "') post-payment persist", token);
        co_await noting;
    }
    // A new entry and an owed one take the same way from here.
    auto unlocking = UnlockPaidTrackAsync(*entry, productId, token);
    co_return co_await unlocking;
}

// A failed unlock comes back as a result with paymentSucceeded but without success, not as an
// error, so the caller can tell "paid, still to come" from "not paid".
Task<BattlePassUnlockResult> BattlePassContainerHandler::UnlockPaidTrackAsync(
    PendingTrackUnlock entry, std::string productId, CancellationToken token) {
    const std::string bought = "Track '" + entry.trackId + "' (product '" + productId + "')";
    auto unlocking = UnlockTrackInternalAsync(entry.trackId, token);
    const Outcome<BattlePassDataPtr> unlocked = co_await unlocking;
    if (unlocked.IsFailure()) {
        Log().WarnFormat(
            "{0} payment succeeded but server unlock failed ({1}): {2}. Pending unlock persisted; will retry on next SyncAsync.",
            bought, EnumName(unlocked.Error().Code()), unlocked.Error().Message());
        co_return BattlePassUnlockResult{.paymentSucceeded = true, .data = CurrentData()};
    }
    // Only now, with the answer applied, may the entry go. If the write that follows fails, the
    // stored journal can still hold it, and the unlock would be sent once more after a restart.
    Settle(entry);
    auto clearing = FlushPendingUnlockCacheBestEffortAsync(bought + " post-success pending-unlock clear", token);
    co_await clearing;
    Log().Info(
        "Track '" + entry.trackId + "' unlocked via product '" + productId + "' (container " + containerId + ")");
    co_return BattlePassUnlockResult{.success = true, .paymentSucceeded = true, .data = CurrentData()};
}

// Touches neither payment nor journal; those belong to its callers. It fails when the call fails
// after its retries or when the answer can't be applied. The data returned are the same object
// that was merged and stored, not a second copy.
Task<Outcome<BattlePassDataPtr>> BattlePassContainerHandler::UnlockTrackInternalAsync(
    std::string trackId, CancellationToken token) {
    auto unlocking = TryUnlockTrackRpcAsync(trackId, token);
    const Outcome<BattlePassSnapshot> answer = co_await unlocking;
    if (answer.IsFailure()) co_return answer.Error();
    const Result<BattlePassError> applied = ApplyUnlock(answer.Value());
    if (applied.IsFailure()) co_return applied.Error();
    co_return BattlePassDataPtr(answer.Value());
}

// An unlock reports no claims, and its answer may be older than another unlock's: it locks no track that is open.
Result<BattlePassError> BattlePassContainerHandler::ApplyUnlock(const BattlePassSnapshot& answer) {
    // With no earlier data to compare, each track that is open on the device stays open. The
    // answer's own count stands in for the reported one, so only the difference is paid for: with
    // 5 claims on the device and 3 in the answer, two more are taken from its balance. A null
    // answer goes on to ProcessDataUpdate, which returns the error.
    if (answer) CatchUp(*answer, nullptr, answer->infiniteClaimCount);
    return ProcessDataUpdate(answer);
}

// The call carries the present session, which must be the payer's.
Task<BattlePassSnapshot> BattlePassContainerHandler::SendUnlock(
    const std::string& trackId, CancellationToken token) const {
    // Checked for each attempt, since the player can change during a pause. This isn't a
    // coroutine, so the exception leaves the call itself, and callers need the call inside their
    // try as well as the co_await.
    if (owner.pendingUnlockCache.Stored().IsGone()) throw InvalidOperationException(playerLeftMessage);
    return dependencies.client->UnlockTrackAsync(instanceId, trackId, std::move(token));
}

Task<Outcome<BattlePassSnapshot>> BattlePassContainerHandler::TryUnlockTrackRpcAsync(
    const std::string& trackId, CancellationToken token) {
    // The captured self keeps the handler alive between attempts; it must therefore be owned by a
    // shared_ptr. trackId is copied because the caller's reference may be gone by then.
    return LiveOpsRetry::ExecuteAsync<BattlePassSnapshot, BattlePassError>(
        [self = shared_from_this(), trackId](CancellationToken own) { return self->SendUnlock(trackId, own); },
        [](const BattlePassSnapshot& data) { return data != nullptr; },
        dependencies.RetryRules(Policy::MaxInlineUnlockAttempts, "Battle Pass unlock was cancelled.", "UnlockTrack",
            " for container '" + containerId + "' track '" + trackId + "'"),
        std::move(token));
}

// A write that fails here is repeated by the next bind, sync or purchase, and at the shutdown.
Task<void> BattlePassContainerHandler::FlushPendingUnlockCacheBestEffortAsync(
    std::string context, CancellationToken token) {
    // Failures end here in the log, so a purchase goes on although its entry is only in memory.
    // The token isn't given to the write; it only decides the wording of the log.
    try {
        auto flushing = owner.pendingUnlockCache.Stored().FlushImmediatelyAsync();
        co_await flushing;
    } catch (...) {
        const bool isCancelled = LiveOpsCallerCancellation::IsCallerCancellation(std::current_exception(), token);
        Log().Warn(context +
                   (isCancelled ? ": pending-unlock flush was cancelled (" : ": pending-unlock flush failed (") +
                   MessageOf(std::current_exception()) + ").");
    }
}

// ---- What is owed, before each sync

std::vector<BattlePassDiscardedUnlock> BattlePassContainerHandler::QuarantineForeignInstanceUnlocks() {
    // For container "a" under instance "s2", an entry of "s1" is moved out, while one of "s2" and
    // one with a blank instance id stay to be replayed. Entries of other containers aren't
    // touched.
    const auto moved = owner.pendingUnlockCache->Quarantine([this](const PendingTrackUnlock& entry) {
        return entry.containerId == containerId && !IsBlank(entry.instanceId) && entry.instanceId != instanceId;
    });
    for (const BattlePassDiscardedUnlock& lost : moved)
        Log().Error(
            "Season rollover: paid track unlock '" + lost.trackId + "' on container '" + containerId +
            "' was purchased under instance '" + lost.instanceId + "' and will NOT be replayed against '" + instanceId +
            "'. The player was charged but never received the track; recover it via IBattlePassService.GetDiscardedPaidUnlocksAsync / OnPendingUnlockDiscarded.");
    return moved;
}

// The order matters: read the journal, make sure that the container is still this handler's, move
// foreign entries out, and only then replay, so that no payment for one season is spent on
// another. The first steps are done offline too.
Task<void> BattlePassContainerHandler::RecoverPendingUnlocksAsync(CancellationToken token) {
    CachedRecord& journal = owner.pendingUnlockCache.Stored();
    auto catchingUp = journal.CatchUpAsync();
    co_await catchingUp;
    if (!OwnsCacheEntry()) co_return;           // to an old season's handler the new one's payments look foreign
    const std::vector<BattlePassDiscardedUnlock> quarantined = QuarantineForeignInstanceUnlocks();
    bool isDirty = !quarantined.empty();
    if (IsConnected()) {
        try {
            auto replaying = ReplayPendingUnlocksAsync(token);
            if (const bool hasSettled = co_await replaying; hasSettled) isDirty = true;
        } catch (...) {
            // A cancellation must not lose what was settled or moved before it. The write is only
            // requested here, since waiting would hold up the cancelled caller.
            journal.RequestFlush();
            throw;
        }
    }
    if (!isDirty) co_return;
    try {
        auto flushing = journal.FlushImmediatelyAsync();
        co_await flushing;
    } catch (...) {
        Log().Warn("Pending unlock cache flush failed after recovery/quarantine on container '" + containerId +
                   "': " + MessageOf(std::current_exception()) +
                   ". In-memory state is correct; it will be retried on the next write.");
        co_return;
    }
    // Reached only when the shortened journal has been written; a failed write returns above
    // without a report.
    for (const BattlePassDiscardedUnlock& lost : quarantined) owner.reportDiscardedPaidUnlock(lost);
}

// True when the journal is shorter for it.
Task<bool> BattlePassContainerHandler::ReplayPendingUnlocksAsync(CancellationToken token) {
    // A copy, because replaying erases from the live list and a purchase may add to it during a
    // co_await, either of which would break the loop's iterators.
    const std::vector<PendingTrackUnlock> entries = owner.pendingUnlockCache->unlocks;
    // Counts the pauses alone, not the time that the calls take, and is shared by all entries: if
    // the first uses up 20 of the 30 seconds, 10 are left for the others.
    TimeSpan waited;
    bool hasSettled = false;
    for (const PendingTrackUnlock& entry : entries) {
        if (entry.containerId != containerId) continue;
        token.ThrowIfCancelled();
        if (waited >= Policy::RecoverMaxElapsed) {
            Log().Warn("Pending track unlock recovery budget exhausted for container '" + containerId +
                       "'; remaining entries will retry on the next SyncAsync.");
            break;
        }
        // The pointer to the local counter is valid because the replay is awaited before this
        // coroutine can end.
        auto replaying = ReplayAsync(entry, &waited, token);
        if (const bool isDone = co_await replaying; isDone) hasSettled = true;
        else
            Log().Warn("Pending track unlock '" + entry.trackId + "' on container '" + containerId +
                       "' was not recovered during this sync; will retry on the next SyncAsync.");
    }
    co_return hasSettled;
}

// True means that the answer was applied and the entry removed; false leaves the entry for the
// next sync. The caller's cancellation is thrown on, so that the remaining entries aren't tried
// either.
Task<bool> BattlePassContainerHandler::ReplayAsync(
    PendingTrackUnlock entry, TimeSpan* waited, CancellationToken token) {
    const std::string what = "'" + entry.trackId + "' on container '" + containerId + "'";
    for (int index = 0; index < Policy::MaxRecoverAttemptsPerSync && *waited < Policy::RecoverMaxElapsed; index++) {
        if (index > 0) {
            const TimeSpan delay = dependencies.delayBeforeAttempt(index);
            // A pause that would overrun the budget isn't begun. At 25 seconds a delay of 8 would
            // make 33, so the loop ends; at 22 it makes exactly 30, which allows one last attempt.
            if (*waited + delay > Policy::RecoverMaxElapsed) break;
            auto pause = Delay(delay.TotalSeconds(), token);
            co_await pause;
            *waited = *waited + delay;
        }
        Log().InfoFormat("Recovering pending track unlock {0} (attempt {1}).", what, index + 1);
        try {
            // Calls SendUnlock directly because this loop does its own retries; through
            // TryUnlockTrackRpcAsync each attempt here could become two.
            auto unlocking = SendUnlock(entry.trackId, token);
            const BattlePassSnapshot data = co_await unlocking;
            // An answer that arrives after the season has changed is still a success, because the
            // server has opened the track, and the entry is settled. A null answer fails, and ends
            // this entry's attempts for now.
            const bool isApplied = ApplyUnlock(data).IsSuccess();
            if (isApplied) Settle(entry);
            else
                Log().Warn("Pending track unlock recovery received server data but local update failed for " + what +
                           "; the pending entry will retry on the next SyncAsync.");
            co_return isApplied;
        } catch (...) {
            const std::exception_ptr failure = std::current_exception();
            if (LiveOpsCallerCancellation::IsCallerCancellation(failure, token)) throw;
            Log().WarnFormat("Pending track unlock recovery failed for {0} (attempt {1}): {2}.", what, index + 1,
                MessageOf(failure));
            // A failure that isn't transient would only repeat itself, so the other attempts are
            // saved for a later sync.
            if (!Policy::IsTransient(failure)) break;
        }
    }
    co_return false;
}

}
