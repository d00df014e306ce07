// Syncs, claims and unlocks: the handlers do them, the service checks before and tells afterwards.
#include "backend/liveops/battle_pass/BattlePassService.h"

namespace Nakama::BattlePass {

static LogCategory& Log() { return BattlePassLogger::Service(); }
static Error<BattlePassError> NotReady() {
    return {BattlePassError::NotReady, "User is not authenticated to Nakama or the Battle Pass client is not ready."};
}

// ---- Syncs

bool BattlePassService::WereBindingsDropped(int generation) {
    // What is pending is applied first, so that a waiting wipe shows in the generation compared
    // below.
    caches->ApplyPendingInvalidation();
    return caches->CurrentCacheGeneration() != generation;
}

Task<Outcome<BattlePassSyncResult>> BattlePassService::SyncAsync(Amounts balance, CancellationToken token) {
    if (!IsOnlineReady()) co_return NotReady();
    // The pointer keeps the handler alive across the await, even if a bind replaces it meanwhile.
    // Being offline gives a failure, but a missing active container throws.
    const BattlePassHandlerPtr active = GetActiveHandler();
    const int generation = caches->CurrentCacheGeneration();
    auto syncing = active->SyncAsync(balance, token);
    const Outcome<BattlePassSyncResult> synced = co_await syncing;
    // Data from the cache can make the container initialized and ready but isn't announced as a
    // sync. After a wipe the caller still gets the result, but these events stay out.
    if (synced.IsSuccess() && !WereBindingsDropped(generation))
        RaiseInitAndSyncedAfterActiveUpdate(!synced.Value().fromCache);
    co_return synced;
}

Task<Outcome<BattlePassSyncAllResult>> BattlePassService::SyncAllAsync(CancellationToken token) {
    // A copy, since a bind during one of the awaits would replace the map being walked.
    const OrderedMap<BattlePassHandlerPtr> bound = Handlers();
    if (!IsOnlineReady()) co_return NotReady();
    if (bound.empty()) Log().Warn("SyncAllAsync called with no containers bound. Call BindContainerIds first.");
    const int generation = caches->CurrentCacheGeneration();
    const std::string activeId = activeContainerId;
    BattlePassSyncAllResult::Ids synced;
    BattlePassSyncAllResult::Failures failures;
    std::optional<BattlePassSyncResult> ofActive;
    std::optional<Error<BattlePassError>> cancellation;
    // The containers sync one after the other. With A, B and C bound and only B failing, synced is
    // [A, C], failures is [B] and the result is a partial failure. A cancellation stops the walk
    // and isn't put among the failures.
    for (const auto& [containerId, handler] : bound) {
        if (cancellation || WereBindingsDropped(generation)) break;
        auto syncing = handler->SyncAsync(Amounts(), token);
        const Outcome<BattlePassSyncResult> answer = co_await syncing;
        if (answer.IsSuccess()) {
            synced.push_back(containerId);
            // Only noted here; the events for it go out after the loop, so they don't come between
            // two syncs.
            if (containerId == activeId) ofActive = answer.Value();
        } else if (answer.Error().Code() == BattlePassError::Cancelled) cancellation = answer.Error();
        else failures.push_back({containerId, answer.Error()});
    }
    // Asked once more, as the wipe may have come during the last sync.
    const bool wereDropped = WereBindingsDropped(generation);
    if (ofActive && !wereDropped) RaiseInitAndSyncedAfterActiveUpdate(!ofActive->fromCache);
    if (cancellation) co_return *cancellation;
    if (wereDropped) {
        Log().Warn(
            "SyncAllAsync finished after the Battle Pass bindings were dropped (account link/switch or shutdown); OnInitialized / OnSynced are not raised for the previous owner.");
        co_return BattlePassSyncAllResult::BindingsDropped(synced, failures);
    }
    if (failures.empty()) co_return BattlePassSyncAllResult::AllSucceeded(synced);
    // When none succeeded, the caller gets the first error only. With nothing bound both lists are
    // empty, and the line above has already reported success.
    if (synced.empty()) co_return failures[0].error;
    co_return BattlePassSyncAllResult::PartialFailure(synced, failures);
}

Task<Outcome<BattlePassConfigs>> BattlePassService::GetConfigsAsync(
    std::vector<std::string> instanceIds, CancellationToken token) {
    // This is no coroutine, so the failure is put into a finished task. No container has to be
    // bound for it.
    if (!IsOnlineReady()) return Task<Outcome<BattlePassConfigs>>::FromResult(NotReady());
    return dependencies.FetchConfigsAsync(std::move(instanceIds), "", std::move(token));
}

// ---- Claims

BattlePassClaimResult BattlePassService::ClaimReward(const std::string& trackId, int milestoneNum) {
    // Asks for no connection, unlike syncs and unlocks. Subscribers run before the caller has the
    // result, and a failed claim raises no event.
    const BattlePassClaimResult result = GetActiveHandler()->ClaimReward(trackId, milestoneNum);
    if (result.success) onRewardClaimed(trackId, milestoneNum, result);
    return result;
}

BattlePassInfiniteClaimResult BattlePassService::ClaimInfiniteReward() {
    const BattlePassInfiniteClaimResult result = GetActiveHandler()->ClaimInfiniteReward();
    if (result.success) onInfiniteRewardClaimed(result);
    return result;
}

BattlePassClaimAllPendingResult BattlePassService::ClaimAllPendingRewards() {
    // The service raises none of its claim events here, so the caller has to take the rewards from
    // the result.
    const BattlePassClaimAllPendingResult result = GetActiveHandler()->ClaimAllPendingRewards();
    Log().InfoFormat("ClaimAllPendingRewards: success={0} rewards={1}", result.success, result.claimedRewards.size());
    return result;
}

std::vector<BattlePassUnclaimedMilestone> BattlePassService::GetUnclaimedMilestones() {
    std::vector<BattlePassUnclaimedMilestone> unclaimed;
    for (const BattlePassMilestoneEntry& open :
        BattlePassDataInspection::GetMilestonesByStatus(CurrentData().get(), "", BattlePassMilestoneStatus::Unclaimed))
        unclaimed.push_back({open.trackId, open.milestoneNum, open.milestone.rewards});
    return unclaimed;
}

// The list is read anew after each claim, whose subscribers may have changed it.
std::vector<BattlePassClaimResult> BattlePassService::ClaimAllUnclaimed() {
    // Called for its exception alone: without an active container the caller gets an error instead
    // of a list.
    GetActiveHandler();
    // Without this the loop wouldn't end, as a milestone whose claim fails stays unclaimed. If 1
    // and 2 are open and 1 fails, the next round passes over 1 and takes 2, the third finds
    // nothing new, and both results are returned.
    std::set<std::pair<std::string, int>> tried;
    // Testing also records. The search stops at the first new one, so later milestones aren't
    // marked before their turn.
    const auto isNew = [&](const BattlePassUnclaimedMilestone& open) {
        return tried.emplace(open.trackId, open.milestoneNum).second;
    };
    std::vector<BattlePassClaimResult> results;
    for (;;) {
        const std::vector<BattlePassUnclaimedMilestone> unclaimed = GetUnclaimedMilestones();
        const auto next = std::ranges::find_if(unclaimed, isNew);
        if (next == unclaimed.end()) return results;
        results.push_back(ClaimReward(next->trackId, next->milestoneNum));
    }
}

// ---- Unlocks

void BattlePassService::SetPaymentProvider(std::shared_ptr<IBattlePassPaymentProvider> provider) {
    // Handlers reach this through a callback that reads the field anew, so a change needs no new
    // bind.
    paymentProvider = NotNull(std::move(provider), "provider");
    Log().Info("Payment provider registered");
}

Task<Outcome<BattlePassUnlockResult>> BattlePassService::TryUnlockTrackAsync(
    std::string trackId, std::string productId, CancellationToken token) {
    if (!IsOnlineReady()) co_return NotReady();
    auto unlocking = GetActiveHandler()->TryUnlockTrackAsync(trackId, productId, token);
    const Outcome<BattlePassUnlockResult> result = co_await unlocking;
    // Two taps share one purchase, which is announced once; a track that was open already is no news.
    if (result.IsSuccess() && result.Value().success && result.Value().paymentSucceeded &&
        std::exchange(lastAnnouncedUnlock, unlocking) != unlocking)
        onTrackUnlocked(trackId);
    co_return result;
}

Task<Outcome<BattlePassDataPtr>> BattlePassService::UnlockTrackInternalAsync(
    std::string trackId, CancellationToken token) {
    if (!IsOnlineReady()) co_return NotReady();
    auto unlocking = GetActiveHandler()->UnlockTrackInternalAsync(trackId, token);
    const Outcome<BattlePassDataPtr> result = co_await unlocking;
    if (result.IsSuccess()) {
        // The unlock counts as a sync too, and those events come before the one for the track.
        RaiseInitAndSyncedAfterActiveUpdate(true);
        onTrackUnlocked(trackId);
    }
    co_return result;
}

}
