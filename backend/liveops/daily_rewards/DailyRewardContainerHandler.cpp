/*
 * Syncs one container, sends its claims and streak actions, and turns each new state into events
 * by comparing it with the state before. Synced data come through ApplySyncedData and the answers
 * to actions through ActAsync; both end in ProcessDataUpdate, which replaces currentData and the
 * cache entry before it tells subscribers. Other calls can finish while one waits for the server,
 * so reportedClaims only grows, and a call compares its length before and after to find the claims
 * reported meanwhile. Actions need data from an earlier sync or the cache. After Shutdown, or once
 * the cache is gone, new data are dropped.
 */
#include "backend/liveops/daily_rewards/DailyRewardContainerHandler.h"

#include "backend/liveops/daily_rewards/DailyRewardsClients.h"
#include "backend/liveops/instances/LiveOpsRetry.h"

namespace Nakama::DailyRewards {

using ClaimAllResult = DailyRewardClaimAllPendingRewardsResult;

static LogCategory& Log() { return DailyRewardsLogger::Service(); }

// The order of the members matters: CachedData reads containerId and cache, and isInitialized
// reads currentData. Cached data make the container initialized at once, but onFirstInitialized
// still waits for the first sync.
DailyRewardContainerHandler::DailyRewardContainerHandler(std::string containerId,
    std::shared_ptr<IDailyRewardsClient> client, Callback<bool()> isAuthenticated, Cached<DailyRewardDataCache> cache,
    Cached<PendingDailyRewardClaimsCache> pendingCache)
    : containerId(std::move(containerId)),
      client(NotNull(client, "client")),
      isAuthenticated(NotNull(isAuthenticated, "isAuthenticated")),
      cache(NotNull(cache, "cache")),
      pendingCache(NotNull(pendingCache, "pendingCache")),
      currentData(CachedData()),
      isInitialized(currentData != nullptr) {}

// Once the stored cache is gone its entries no longer count, even if the map still has them.
DailyRewardDataPtr DailyRewardContainerHandler::CachedData() const {
    const auto& all = cache->dataByContainerId;
    return all.contains(containerId) && !cache.Stored().IsGone() ? all.at(containerId) : nullptr;
}

std::optional<Error<DailyRewardError>> DailyRewardContainerHandler::TryGetOnlineNotReadyError() const {
    if (!isAuthenticated())
        return Error(DailyRewardError::NotReady,
            "User is not authenticated to Nakama. Authenticate before using Daily Rewards.");
    if (!client->IsReady())
        return Error(DailyRewardError::NotReady,
            "IDailyRewardsClient is not initialized. Initialize the Daily Rewards module first.");
    return std::nullopt;
}

Error<DailyRewardError> DailyRewardContainerHandler::NotInitializedError() const {
    return {DailyRewardError::NotReady, "Container '" + containerId + "' is not initialized. Call SyncAsync first."};
}

// ---- Asking: a second attempt comes at once, after any failure

template <class T>
Task<Outcome<T>> DailyRewardContainerHandler::FetchAsync(const char* operation, const char* cancelledMessage,
    int attempts, CancellationToken token, Callback<Task<T>(CancellationToken)> attempt) {
    // The attempts include the first: 2 means one retry, 1 means none.
    LiveOpsRetry::Rules rules{attempts, cancelledMessage, Format("{0} for container '{1}'", operation, containerId)};
    rules.logRetry = [&](int, const std::exception_ptr& failure) {
        Log().WarnFormat(
            "{0} failed for container '{1}' ({2}). Retrying once.", operation, containerId, MessageOf(failure));
    };
    Callback<bool(const T&)> isUsable;
    // Null container data count as unusable; for other types, such as the config, isUsable stays
    // empty.
    if constexpr (std::is_same_v<T, DailyRewardDataPtr>) isUsable = [](const T& data) { return data != nullptr; };
    auto fetching = LiveOpsRetry::ExecuteAsync<T, DailyRewardError>(attempt, isUsable, rules, token);
    const Outcome<T> outcome = co_await fetching;
    // With a single attempt there was no retry to report, and a cancelled call has another code.
    if (attempts > 1 && outcome.Error().Code() == DailyRewardError::RequestFailed)
        Log().WarnFormat(
            "{0} retry failed for container '{1}' ({2}).", operation, containerId, outcome.Error().Message());
    co_return outcome;
}

// A claim that overtook the answer is still open in it. Applied as it is, it would have the next data report that claim
// again.
DailyRewardDataPtr DailyRewardContainerHandler::KeepClaimsMadeMeanwhile(
    size_t claimsBefore, const DailyRewardDataPtr& answer) const {
    // Entries from index claimsBefore on were reported while the call ran. With claimsBefore 2 and
    // three entries now, only the third is looked at.
    if (!answer || claimsBefore == reportedClaims.size()) return answer;
    // The answer is shared and const, so the change goes into a copy. If step 3 was reported
    // meanwhile and is Unclaimed in the answer, it becomes Claimed here, and UpdateTrack sees no
    // new claim when the next data show it.
    const auto kept = std::make_shared<DailyRewardData>(*answer);
    for (DailyRewardTrack& track : kept->tracks)
        for (DailyRewardTrackGoal& goal : track.steps)
            if (std::ranges::count(reportedClaims.begin() + std::ptrdiff_t(claimsBefore), reportedClaims.end(),
                    PendingClaim{containerId, track.trackId, goal.stepNum}))
                goal.status = DailyRewardTrackGoalStatus::Claimed;
    return kept;
}

Task<Outcome<DailyRewardDataPtr>> DailyRewardContainerHandler::SyncAsync(CancellationToken token) {
    // The journal is waited for because applying the data below goes through its entries; the
    // cache catches up on its own, without holding up the sync.
    auto catchingUp = pendingCache.Stored().CatchUpAsync();
    co_await catchingUp;
    cache.Stored().CatchUpAsync().Forget();
    // For the caller, falling back to cached data is a success; the error comes back only if there
    // are none.
    if (const auto notReady = TryGetOnlineNotReadyError()) {
        if (!CachedData()) co_return *notReady;
        Log().Warn("Sync skipped for container '" + containerId + "' (not ready); using cached data as fallback.");
        co_return ApplySyncedData(CachedData(), "cache fallback");
    }
    Log().Info("Syncing container '" + containerId + "'");
    // Must be taken before the request goes out, or claims reported during the wait would be
    // missed.
    const size_t claimsBefore = reportedClaims.size();
    // With cached data to fall back on, one attempt is enough; without them a second is made.
    auto syncing = FetchAsync<DailyRewardDataPtr>("Sync", "Daily Rewards sync was cancelled.", CachedData() ? 1 : 2,
        token, [this](CancellationToken own) { return client->SyncAsync(containerId, own); });
    const Outcome<DailyRewardDataPtr> answer = co_await syncing;
    if (answer.IsSuccess()) co_return ApplySyncedData(KeepClaimsMadeMeanwhile(claimsBefore, answer.Value()), "gRPC");
    // A cancelled sync is returned as such even if cached data exist. The cache is read anew here,
    // since it may have changed during the wait.
    if (answer.Error().Code() == DailyRewardError::Cancelled || !CachedData()) co_return answer;
    Log().Warn(
        "Sync failed for container '" + containerId + "', using cached data as fallback: " + answer.Error().Message());
    co_return ApplySyncedData(CachedData(), "cache fallback");
}

// Needs no earlier sync and leaves currentData alone, so it works on a container that isn't
// initialized.
Task<Outcome<DailyRewardConfig>> DailyRewardContainerHandler::GetConfigsAsync(CancellationToken token) {
    if (const auto notReady = TryGetOnlineNotReadyError())
        return Task<Outcome<DailyRewardConfig>>::FromResult(*notReady);
    return FetchAsync<DailyRewardConfig>("GetConfigs", "Daily Rewards config fetch was cancelled.", 2, std::move(token),
        [this](CancellationToken own) { return client->GetConfigsAsync(containerId, own); });
}

// ---- Acting: never repeated

template <class T>
Task<Outcome<T>> DailyRewardContainerHandler::ActAsync(
    const char* cancelledMessage, CancellationToken token, Callback<Task<T>()> action) {
    if (!isInitialized) co_return NotInitializedError();
    if (const auto notReady = TryGetOnlineNotReadyError()) co_return *notReady;
    // Shutdown already resets isInitialized; this also stops a handler whose stored cache is gone.
    if (IsReplaced()) co_return NotInitializedError();
    const size_t claimsBefore = reportedClaims.size();
    T answer;
    // Whatever the action throws, including the exceptions of SendClaimAsync and
    // SendClaimAllAsync, reaches the caller as a failed outcome. Data and events stay as they were
    // before the throw.
    try {
        auto acting = action();
        answer = co_await acting;
    } catch (...) {
        co_return LiveOpsCallerCancellation::MapFailure<DailyRewardError>(
            std::current_exception(), token, cancelledMessage);
    }
    answer.data = KeepClaimsMadeMeanwhile(claimsBefore, answer.data);
    // Comes before the return, so the caller finds CurrentData updated and the events raised. An
    // answer without data changes nothing here.
    ProcessDataUpdate(answer.data);
    // The action has already been answered, so a failed sync is only logged and the caller still
    // gets the answer.
    if (autoSyncAfterAction) {
        auto syncing = SyncAsync(token);
        if (const Outcome<DailyRewardDataPtr> synced = co_await syncing; synced.IsFailure())
            Log().WarnFormat(
                "Auto-sync after action failed for container '{0}': {1}", containerId, EnumName(synced.Error().Code()));
    }
    co_return answer;
}

Task<Outcome<DailyRewardClaimResult>> DailyRewardContainerHandler::ClaimAsync(
    std::string trackId, int stepNum, CancellationToken token) {
    // The lambda keeps its own copies of the arguments, as it runs inside ActAsync after the
    // checks there.
    return ActAsync<DailyRewardClaimResult>("Daily Rewards claim was cancelled.", token,
        [=, this] { return SendClaimAsync({containerId, trackId, stepNum}, token); });
}

Task<DailyRewardClaimResult> DailyRewardContainerHandler::SendClaimAsync(PendingClaim claim, CancellationToken token) {
    // Relies on ActAsync having checked isInitialized, which comes with currentData being set.
    bool isReported = currentData->ShowsClaimed(claim.trackId, claim.stepNum);
    if (isReported) {  // only the server knows whether the track has begun a new round since
        const size_t claimsBefore = reportedClaims.size();
        auto asking = client->SyncAsync(containerId, token);
        // If this request fails, the exception leaves before the claim is noted or sent.
        const DailyRewardDataPtr answer = co_await asking;
        const DailyRewardDataPtr latest = KeepClaimsMadeMeanwhile(claimsBefore, answer);
        // Brings currentData to the new round, if there is one. Say step 1 was Claimed and the
        // server now shows it Unclaimed: the claim is noted below, and an answer with step 1
        // Claimed is then a change that raises onGoalClaimed.
        ProcessDataUpdate(latest);
        // Without data the step still counts as reported, so no entry is made, but the claim is
        // sent all the same.
        isReported = !latest || latest->ShowsClaimed(claim.trackId, claim.stepNum);
    }
    // A step that was reported already needs no entry: if this call failed, the next data would report it again.
    if (!isReported) pendingCache->Add(claim);
    // Waited for, so that the entry is written before the server can act on the claim. If the
    // answer is then lost, later data can settle it through RecoverPendingClaims.
    auto noting = pendingCache.Stored().FlushImmediatelyAsync();
    co_await noting;
    // The player may have changed during the wait; throwing here keeps the claim from being sent.
    if (pendingCache.Stored().IsGone())
        throw InvalidOperationException("The player of this claim is no longer signed in.");
    auto claiming = client->ClaimAsync(claim.trackId, claim.stepNum, containerId, token);
    const DailyRewardClaimResult answer = co_await claiming;
    // A success leaves the entry in place: ReportClaimed removes it when data that show the claim
    // are processed, which may be a later sync if this answer has none.
    if (answer.success)
        DailyRewardsLogger::Claims().InfoFormat(
            "Claimed track={0} step={1} container={2}", claim.trackId, claim.stepNum, containerId);
    else if (answer.data && !answer.data->ShowsClaimed(claim.trackId, claim.stepNum))
        RemovePendingClaim(claim);  // else it is or may be claimed, and the game untold
    co_return answer;
}

Task<Outcome<ClaimAllResult>> DailyRewardContainerHandler::ClaimAllPendingRewardsAsync(CancellationToken token) {
    return ActAsync<ClaimAllResult>(
        "Daily Rewards claim-all was cancelled.", token, [=, this] { return SendClaimAllAsync(token); });
}

// Only the server knows which steps are open by now, so each that may be is noted.
Task<ClaimAllResult> DailyRewardContainerHandler::SendClaimAllAsync(CancellationToken token) {
    // Steps that are NotReached in currentData are noted too, as they may have opened on the
    // server since. With step 1 Claimed, 2 Unclaimed and 3 NotReached, entries for 2 and 3 are
    // made.
    for (const DailyRewardTrack& track : currentData->tracks)
        for (const DailyRewardTrackGoal& goal : track.steps)
            if (!goal.IsClaimed()) pendingCache->Add({containerId, track.trackId, goal.stepNum});
    auto noting = pendingCache.Stored().FlushImmediatelyAsync();
    co_await noting;
    if (pendingCache.Stored().IsGone())
        throw InvalidOperationException("The player of these claims is no longer signed in.");
    auto claiming = client->ClaimAllPendingRewardsAsync(containerId, token);
    const ClaimAllResult answer = co_await claiming;
    if (answer.data) {
        DailyRewardsLogger::Claims().InfoFormat(
            "Claimed all pending rewards for container={0} (reward keys: {1})", containerId, answer.rewards.size());
        // Runs before ActAsync processes the same data. Entries for steps shown as claimed must
        // stay until they are reported; the others were not granted and go. Without data nothing
        // is known, so all entries stay.
        ClearAllPendingClaimsForContainer(*answer.data);
    } else DailyRewardsLogger::Claims().Warn("ClaimAllPendingRewards returned no data for container=" + containerId);
    co_return answer;
}

Task<Outcome<DailyRewardForfeitResult>> DailyRewardContainerHandler::ForfeitAsync(CancellationToken token) {
    return ActAsync<DailyRewardForfeitResult>("Daily Rewards forfeit was cancelled.", token, [=, this] {
        return LogStreakChangeAsync(client->ForfeitAsync(containerId, token), "Forfeited streak for container '");
    });
}

Task<Outcome<DailyRewardResurrectResult>> DailyRewardContainerHandler::ResurrectAsync(CancellationToken token) {
    return ActAsync<DailyRewardResurrectResult>("Daily Rewards resurrect was cancelled.", token, [=, this] {
        return LogStreakChangeAsync(client->ResurrectAsync(containerId, token), "Resurrected streak for container '");
    });
}

// Serves both forfeit and resurrect, whose results are the same type as a claim's. A refusal isn't
// logged but is returned like any answer.
Task<DailyRewardClaimResult> DailyRewardContainerHandler::LogStreakChangeAsync(
    Task<DailyRewardClaimResult> call, const char* done) {
    const DailyRewardClaimResult answer = co_await call;
    if (answer.success) DailyRewardsLogger::Streaks().Info(done + containerId + "'");
    co_return answer;
}

// ---- New data and their events

DailyRewardDataPtr DailyRewardContainerHandler::ApplySyncedData(DailyRewardDataPtr data, const char* source) {
    // Comes first, so that subscribers of onFirstInitialized already find the data.
    ProcessDataUpdate(data);
    // A subscriber may have shut this handler down during the update; the flags must then stay
    // reset.
    if (IsReplaced()) return data;
    if (!std::exchange(isInitialized, true)) Log().InfoFormat("Container '{0}' initialized ({1})", containerId, source);
    // Has a flag of its own, because a container that started from cached data is initialized
    // before this event was raised.
    if (!std::exchange(initializedEventFired, true)) onFirstInitialized();
    return data;
}

void DailyRewardContainerHandler::ProcessDataUpdate(DailyRewardDataPtr newData) {
    if (!newData || IsReplaced()) return;
    // Replaced before any event, so a subscriber that reads CurrentData sees the new state.
    const DailyRewardDataPtr oldData = std::exchange(currentData, newData);
    // Compares pointers, not contents: the cache fallback passes the very object that is stored,
    // so nothing is written again.
    if (std::exchange(cache->dataByContainerId[containerId], newData) != newData) cache.Stored().RequestFlush();
    onDataUpdated(newData);
    // The first data have nothing to be compared with. They raise no streak, claimable or
    // completion events; only claims in the journal are reported, below.
    if (oldData) {
        // A streak that appears for the first time counts as a change whatever its status; one
        // that is missing from the new data raises nothing.
        if (newData->streak && (!oldData->streak || oldData->streak->status != newData->streak->status))
            onStreakStatusChanged(*newData->streak);
        for (const DailyRewardTrack& track : newData->tracks) UpdateTrack(track, oldData->FindTrack(track.trackId));
    }
    // Must come after the comparison: what UpdateTrack reported has left the journal by now and
    // isn't reported twice. What remains are claims the comparison can't see, such as one already
    // Claimed in the old data.
    RecoverPendingClaims(*newData);
}

void DailyRewardContainerHandler::UpdateTrack(const DailyRewardTrack& newTrack, const DailyRewardTrack* oldTrack) {
    using enum DailyRewardTrackGoalStatus;
    for (const DailyRewardTrackGoal& goal : newTrack.steps) {
        const DailyRewardTrackGoal* oldGoal = oldTrack ? oldTrack->FindGoal(goal.stepNum) : nullptr;
        // A step or track that the old data lack counts as NotReached, so a new step that is
        // Unclaimed becomes claimable.
        const DailyRewardTrackGoalStatus before = oldGoal ? oldGoal->status : NotReached;
        // A step that goes straight from NotReached to Claimed raises only the claim, and one that
        // goes from Claimed back to Unclaimed raises neither event.
        if (before == NotReached && goal.status == Unclaimed) onGoalBecameClaimable(newTrack.trackId, goal);
        if (before != Claimed && goal.status == Claimed) ReportClaimed(newTrack.trackId, goal);
    }
    // Raised after the claims, and only on the change. If steps 1 and 2 go from Claimed, Unclaimed
    // to Claimed, Claimed, step 2 is reported first and then the track.
    if (newTrack.IsComplete() && !(oldTrack && oldTrack->IsComplete())) onTrackCompleted(newTrack.trackId);
}

// ---- Ends

void DailyRewardContainerHandler::ForgetData() {
    // Without old data the next update makes no comparison, and with both flags reset the next
    // sync raises onFirstInitialized again.
    currentData = nullptr;
    isInitialized = initializedEventFired = false;
}

// The journal is left alone, so claims that are still pending can be recovered by the next sync.
void DailyRewardContainerHandler::DebugClearLocalCache() {
    ForgetData();
    cache->dataByContainerId.erase(containerId);
    cache.Stored().RequestFlush();
}

void DailyRewardContainerHandler::DebugClearLocalCacheIncludingPendingClaims() {
    DebugClearLocalCache();
    ClearAllPendingClaimsForContainer();
}

void DailyRewardContainerHandler::Shutdown() {
    // Set first, so that calls still waiting for the server answer their callers but no longer
    // touch data or raise events. The journal and the cache entry stay for the successor.
    isShutDown = true;
    ForgetData();
    for (EventCore* event : std::initializer_list<EventCore*>{&onDataUpdated, &onStreakStatusChanged,
             &onGoalBecameClaimable, &onGoalClaimed, &onTrackCompleted, &onFirstInitialized})
        event->Clear();
}

}
