// Claims on the device, and the sync that reports them.
#include "backend/liveops/battle_pass/BattlePassContainerHandler.h"

#include "backend/liveops/battle_pass/BattlePassAnalytics.h"
#include "backend/liveops/battle_pass/BattlePassClients.h"
#include "backend/liveops/instances/FeatureInstanceService.h"
#include "engine/base/Text.h"
#include "sdk/DravikServices.h"
#include "sdk/TrustedTimeService.h"

namespace Nakama::BattlePass {

using StepBuilder = BattlePassStepReachedPayloadBuilder;

// Keeps one container's claims and progress on the device and brings them together with the
// server's. Claims change the cached entry at once, without a call; SyncAsync first recovers owed
// unlocks, then reports the claims. An answer goes through CatchUp, which adds what happened on
// the device meanwhile, and TryApplyServerSnapshot, which merges it, stores it and publishes it.
// When the server can't be reached, the cached data are returned instead. OwnsCacheEntry guards
// the shared entry, so a handler whose season or player has changed leaves it alone.
static constexpr const char* DefaultLiveOpsName = "battle_pass";
static constexpr const char* notReadyMessage =
    "Battle Pass is not ready. Initialize the module and authenticate before syncing.";

static LogCategory& Log() { return BattlePassLogger::Service(); }

LiveOpsRetry::Rules BattlePassDependencies::RetryRules(
    int attempts, const char* cancelledMessage, const std::string& operation, const std::string& target) const {
    // The texts are captured by value because a retry may be logged after this call has returned,
    // when the references are no longer good.
    const auto logRetry = [operation, target](int, const std::exception_ptr& failure) {
        Log().WarnFormat("{0} failed{1} ({2}). Retrying once.", operation, target, MessageOf(failure));
    };
    return {attempts, cancelledMessage, operation + target, delayBeforeAttempt,
        &BattlePassUnlockRetryPolicy::IsTransient, logRetry};
}

// Captures the client and not this, so the fetch doesn't need these dependencies to stay alive. No
// check of the answer is passed, unlike for sync and unlock.
Task<Outcome<BattlePassConfigs>> BattlePassDependencies::FetchConfigsAsync(
    std::vector<std::string> instanceIds, const std::string& target, CancellationToken token) const {
    return LiveOpsRetry::ExecuteAsync<BattlePassConfigs, BattlePassError>(
        [client = client, instanceIds](CancellationToken own) { return client->GetConfigsAsync(instanceIds, own); },
        nullptr, RetryRules(2, "Battle Pass config fetch was cancelled.", "GetConfigs", target), std::move(token));
}

// The premium track's id is read from the settings once; a handler keeps it for its whole life.
BattlePassContainerHandler::BattlePassContainerHandler(
    std::string containerId, std::string instanceId, Owner owner, BattlePassDependencies dependencies)
    : containerId(std::move(containerId)),
      instanceId(std::move(instanceId)),
      premiumId(StepBuilder::ResolvePremiumTrackId(BattlePassSettingsAsset::Load())),
      owner(std::move(owner)),
      dependencies(std::move(dependencies)) {}

// From here on DataToChange gives none, so claims are refused and CurrentData is empty. Calls
// under way aren't stopped, and the next data that are applied to its own entry bring the handler
// back to use.
void BattlePassContainerHandler::Shutdown() {
    isShutDown = true;
    lateAnswer = nullptr;
    onDataUpdated.Clear();
}

// ---- Its entry of the cache

bool BattlePassContainerHandler::OwnsCacheEntry() const {
    // The cache notes which instance each container runs. Once it says "s2", a handler made for
    // "s1" no longer owns the entry, even though the container id is the same.
    const auto& recorded = owner.cache->instanceIdByContainerId;
    return recorded.contains(containerId) && recorded.at(containerId) == instanceId && !owner.cache.Stored().IsGone();
}

// Works after Shutdown too, unlike DataToChange, so that a sync can still report the claims in the
// cache.
BattlePassSnapshot BattlePassContainerHandler::CachedData() const {
    const auto& all = owner.cache->dataByContainerId;
    return OwnsCacheEntry() && all.contains(containerId) ? all.at(containerId) : nullptr;
}

// A handler that has lost its entry shows the last answer that came too late for the cache, or
// none, and not the new season's data.
BattlePassDataPtr BattlePassContainerHandler::CurrentData() const {
    return OwnsCacheEntry() ? DataToChange() : lateAnswer;
}

// The flag is in the cache and not in the handler, so a new handler for the same season can take
// claims without a sync of its own.
bool BattlePassContainerHandler::HasSyncedOnce() const {
    const auto& synced = owner.cache->hasSyncedOnceByContainerId;
    // Until the record is read, a reward that was claimed before looks open.
    return OwnsCacheEntry() && !owner.cache.Stored().IsUnread() && synced.contains(containerId) &&
           synced.at(containerId);
}

// Call it when a change is complete, since listeners see the data at once. The write is only
// requested, so it may still be pending when they run.
void BattlePassContainerHandler::Publish() {
    owner.cache.Stored().RequestFlush();
    onDataUpdated(CurrentData());
}

// Reports the highest step reached on each open track, and each step at most once. If step 2 was
// the last one sent and step 4 is reached, one event goes out for 4 and none for 3.
void BattlePassContainerHandler::TryEmitLiveOpsStepReachedBattlePass() {
    const BattlePassDataPtr data = DataToChange();
    if (!dependencies.trackerRegistry || !data || !HasSyncedOnce()) return;
    std::string featureInstanceId;
    if (dependencies.featureInstanceCache)
        dependencies.featureInstanceCache->TryGetInstanceId(containerId, featureInstanceId);
    // The id is optional: without one the event is still sent, with an empty id.
    if (IsBlank(featureInstanceId)) featureInstanceId.clear();
    for (const auto& [trackId, track] : data->tracks) {
        const int step = StepBuilder::ComputeHighestSatisfiedStepIndex0Based(trackId, *data);
        if (track.locked || step < 0) continue;
        // try_emplace puts in -1, for "nothing sent yet", only if the track has no mark. The
        // reference points into the cache, so the assignment below changes the stored mark.
        int& emitted =
            owner.cache->lastStepReachedEmittedByContainerAndTrack[containerId].try_emplace(trackId, -1).first->second;
        if (emitted >= step) continue;
        // Marked before the event is sent: if sending throws, the step is lost and not sent twice.
        emitted = step;
        dependencies.trackerRegistry->NotifyLiveOpsStepReachedBattlePass(
            StepBuilder::CreateEvent(trackId, step, *data, featureInstanceId, DefaultLiveOpsName, premiumId));
    }
}

// ---- Claims

static void Add(Amounts& total, const Amounts& amounts, int64_t times = 1) {
    // times is 64 bits wide, so the product and the sum are worked out in 64 bits and only then
    // brought back to int. A negative times subtracts: 10 with an amount of 5 and times -2 gives
    // 0.
    for (const auto& [key, amount] : amounts) total[key] = ClampToInt(AmountOf(total, key) + times * amount);
}

bool BattlePassContainerHandler::CanClaim(const std::string& trackId, int milestoneNum) const {
    // IsInitialized comes first because it vouches for CurrentData. A milestone that was found has
    // a track, so FindTrack can be used below without a check.
    const BattlePassMilestoneData* milestone =
        IsInitialized() ? CurrentData()->FindMilestone(trackId, milestoneNum) : nullptr;
    return milestone && !milestone->IsClaimed() && !CurrentData()->FindTrack(trackId)->locked;
}

// Checks nothing: CanClaim must have said yes just before, or the data may be null and at() may
// throw. It doesn't publish either, so that several claims can share one AfterLocalClaim.
Amounts BattlePassContainerHandler::ClaimLocal(const std::string& trackId, int milestoneNum) {
    const BattlePassSnapshot data = DataToChange();
    BattlePassMilestoneData& milestone = data->tracks.at(trackId).milestones.at(milestoneNum);
    milestone.status = BattlePassMilestoneStatus::Claimed;
    Add(data->balance, milestone.rewards);
    return milestone.rewards;
}

// The steps come first so that their new marks are in the cache when Publish asks for the write.
void BattlePassContainerHandler::AfterLocalClaim() {
    TryEmitLiveOpsStepReachedBattlePass();
    Publish();
}

BattlePassClaimResult BattlePassContainerHandler::ClaimReward(const std::string& trackId, int milestoneNum) {
    // This only explains the refusal in the log; CanClaim does the refusing, as it also needs the
    // first sync.
    if (!HasSyncedOnce())
        Log().Warn("ClaimReward refused: container '" + containerId +
                   "' has never synced. Player must come online once to start the pass.");
    if (!CanClaim(trackId, milestoneNum)) return {};
    // Values in braces are evaluated from left to right, so the claim is made before the data for
    // the result are read.
    const BattlePassClaimResult result{true, ClaimLocal(trackId, milestoneNum), CurrentData()};
    AfterLocalClaim();
    return result;
}

BattlePassClaimAllPendingResult BattlePassContainerHandler::ClaimAllPendingRewards() {
    BattlePassClaimAllPendingResult result;
    for (const BattlePassMilestoneEntry& open : BattlePassDataInspection::GetMilestonesByStatus(
             CurrentData().get(), "", BattlePassMilestoneStatus::Unclaimed)) {
        // Asked for each milestone, because an unclaimed one may still be on a locked track.
        if (!CanClaim(open.trackId, open.milestoneNum)) continue;
        Add(result.claimedRewards, ClaimLocal(open.trackId, open.milestoneNum));
        result.success = true;
    }
    // One write and one notification for the whole batch, and none if nothing was claimed.
    if (result.success) AfterLocalClaim();
    return result;
}

// The order of the checks decides which reason the player gets: a used-up limit is reported before
// a short balance. A maxClaims below 1 means no limit; with 3, the third claim passes and the
// fourth is refused.
static BattlePassClaimInfiniteStatus JudgeInfiniteClaim(const BattlePassData& data) {
    using enum BattlePassClaimInfiniteStatus;
    const auto& reward = data.infiniteReward;
    if (!reward || !reward->enabled) return NotEligible;
    if (reward->maxClaims >= 1 && data.infiniteClaimCount >= reward->maxClaims) return MaxClaimsReached;
    for (const auto& [key, amount] : reward->requirements)
        if (AmountOf(data.balance, key) < amount) return InsufficientBalance;
    return Ok;
}

// Takes the cost and gives the reward, times over. With a cost of 100 and a reward of 20 of the
// same key, two exchanges turn 250 into 50 and then 90.
static void Exchange(const BattlePassInfiniteRewardConfig& reward, Amounts& balance, int times = 1) {
    Add(balance, reward.requirements, -times);
    Add(balance, reward.rewards, times);
}

BattlePassInfiniteClaimResult BattlePassContainerHandler::ClaimInfiniteReward() {
    const BattlePassSnapshot data = DataToChange();
    // Only an initialized handler is judged, so data isn't null when it's dereferenced.
    const auto status = IsInitialized() ? JudgeInfiniteClaim(*data) : BattlePassClaimInfiniteStatus::NotSynced;
    if (status != BattlePassClaimInfiniteStatus::Ok) return {false, status};
    Exchange(*data->infiniteReward, data->balance);
    // Widened before the addition, since adding 1 to the largest int would overflow. The next sync
    // reports this count.
    data->infiniteClaimCount = ClampToInt(int64_t(data->infiniteClaimCount) + 1);
    AfterLocalClaim();
    return {true, status, data->infiniteReward->rewards, data};
}

// ---- The sync

// An answer may be older than an unlock that overtook it: the player would be offered what they have just paid for.
static void KeepTracksOpenedMeanwhile(const BattlePassData* before, const BattlePassData& now, BattlePassData& answer) {
    for (auto& [trackId, track] : answer.tracks) {
        const BattlePassTrackData *old = before ? before->FindTrack(trackId) : nullptr, *known = now.FindTrack(trackId);
        // A track that was locked when the call left and is open now was opened in between, so the
        // answer's lock is out of date. If it was open at both times, the answer is left as it is.
        // With no earlier data, each open track is kept open.
        if (known && !known->locked && (!old || old->locked)) track.locked = false;
    }
}

// Nor does it know of repeated rewards that weren't reported to it, and still has the tokens that they cost.
static void SpendUnreportedClaims(int reportedClaims, const BattlePassData& now, BattlePassData& answer) {
    // If 2 claims were reported and the device now has 4, the cost and reward of two are applied
    // to the answer's balance. A count that was set back gives a negative number and changes
    // nothing.
    const int unreported = now.infiniteClaimCount - reportedClaims;
    if (unreported > 0 && now.infiniteReward) Exchange(*now.infiniteReward, answer.balance, unreported);
}

// Must run before the answer is stored, because it compares with the data that the answer will
// replace. Without cached data of its own there is nothing to add.
void BattlePassContainerHandler::CatchUp(
    BattlePassData& answer, const BattlePassData* before, int reportedClaims) const {
    const BattlePassDataPtr now = CachedData();
    if (!now) return;
    KeepTracksOpenedMeanwhile(before, *now, answer);
    SpendUnreportedClaims(reportedClaims, *now, answer);
}

// Unlocks are recovered first, so that the tracks they open are in the cached data before the sync
// starts. A failed call still succeeds with cached data if there are some; a cancelled one
// doesn't.
Task<Outcome<BattlePassSyncResult>> BattlePassContainerHandler::SyncAsync(Amounts balance, CancellationToken token) {
    if (token.IsCancelled()) co_return CancelledError<BattlePassError>();
    // The reading is started each time but waited for only while the record is unread; otherwise
    // the data in memory will do.
    auto catchingUp = owner.cache.Stored().CatchUpAsync();
    if (owner.cache.Stored().IsUnread()) co_await catchingUp;  // else it couldn't report the claims in there
    try {
        auto recovering = RecoverPendingUnlocksAsync(token);
        co_await recovering;
    } catch (...) {
        if (!LiveOpsCallerCancellation::IsCallerCancellation(std::current_exception(), token)) throw;
        co_return Error(BattlePassError::Cancelled, std::current_exception());
    }
    const std::string target = " for container '" + containerId + "'";
    if (!owner.isOnlineReady())
        co_return ReturnCachedSyncFallback("Sync skipped" + target + " (not ready); using cached data as fallback.",
            Error(BattlePassError::NotReady, notReadyMessage));

    Log().Info("Syncing battle pass container '" + containerId + "'");
    // Keeps the old object: an applied unlock puts a new one in the cache instead of changing this
    // one, so it still shows which tracks were locked when the call left.
    const BattlePassDataPtr before = CachedData();
    int reportedClaims = 0;
    // With cached data to fall back on one attempt is enough; without them there are two. The
    // lambda may capture locals by reference because the call is awaited here. Each attempt sets
    // reportedClaims anew, so after a retry it holds the count that the last attempt sent.
    auto syncing = LiveOpsRetry::ExecuteAsync<BattlePassSnapshot, BattlePassError>(
        [&](CancellationToken own) {
            reportedClaims = CachedData() ? CachedData()->infiniteClaimCount : 0;
            return SendSync(balance, own);
        },
        [](const BattlePassSnapshot& data) { return data != nullptr; },
        dependencies.RetryRules(CachedData() ? 1 : 2, "Battle Pass sync was cancelled.", "Sync", target), token);
    const Outcome<BattlePassSnapshot> answer = co_await syncing;
    if (answer.IsSuccess()) {
        CatchUp(*answer.Value(), before.get(), reportedClaims);
        const Result<BattlePassError> applied = TryApplyServerSnapshot(answer.Value(), true);
        if (applied.IsFailure()) co_return applied.Error();
        co_return BattlePassSyncResult::FromServer(answer.Value());
    }
    // A caller that cancelled gets the cancellation, not cached data that look like a result.
    if (answer.Error().Code() == BattlePassError::Cancelled) co_return answer.Error();
    co_return ReturnCachedSyncFallback(
        "Sync failed" + target + ", using cached data as fallback: " + answer.Error().Message(), answer.Error());
}

// Each attempt reports all claims as they stand then, to the present session's player, who must be their own.
Task<BattlePassSnapshot> BattlePassContainerHandler::SendSync(const Amounts& balance, CancellationToken token) const {
    if (owner.cache.Stored().IsGone()) throw InvalidOperationException(playerLeftMessage);
    const BattlePassDataPtr data = CachedData();
    std::vector<BattlePassClaimedMilestoneRef> claims;
    for (const BattlePassMilestoneEntry& claimed :
        BattlePassDataInspection::GetMilestonesByStatus(data.get(), "", BattlePassMilestoneStatus::Claimed))
        claims.push_back({claimed.trackId, claimed.milestoneNum});
    // Before the first data have arrived, the count of repeated claims is sent as 0.
    return dependencies.client->SyncAsync(
        instanceId, balance, claims, data ? data->infiniteClaimCount : 0, std::move(token));
}

// The error passed in is returned only when there are no cached data.
Outcome<BattlePassSyncResult> BattlePassContainerHandler::ReturnCachedSyncFallback(
    const std::string& logMessage, Error<BattlePassError> withoutCache) {
    const BattlePassSnapshot cached = CachedData();
    if (!cached) return withoutCache;
    Log().Warn(logMessage);
    // The two differ after a Shutdown, when CurrentData is empty. Applying the cached data then
    // puts the handler back to use; if they are the same, nothing is written or published again.
    if (cached != CurrentData())
        if (const auto applied = TryApplyServerSnapshot(cached, false); applied.IsFailure()) return applied.Error();
    return BattlePassSyncResult::FromCachedData(cached);
}

// isSyncAnswer is false for an unlock's answer and for cached data, which must not count as a new
// sync. The steps up to the emission put the state in place that the emission checks.
Result<BattlePassError> BattlePassContainerHandler::TryApplyServerSnapshot(
    BattlePassSnapshot serverData, bool isSyncAnswer) {
    if (!serverData) return Error(BattlePassError::RequestFailed, "Server returned null battle pass data.");
    if (!OwnsCacheEntry()) {
        // Too late for the cache, which may hold another season or player by now. It's kept for
        // this handler's own callers and counts as a success.
        lateAnswer = serverData;
        return Result<BattlePassError>::Success();
    }
    // The merge changes serverData, with the local data as its source, so it has to come before
    // the local data are replaced.
    if (const BattlePassDataPtr local = CachedData()) MergeNeverRevoke(*local, *serverData, isSyncAnswer);
    isShutDown = false;
    owner.cache->dataByContainerId[containerId] = serverData;
    owner.cache->hasSyncedOnceByContainerId[containerId] = true;
    if (isSyncAnswer && dependencies.trustedTimeService)
        owner.cache->lastSyncTrustedAtUtcByContainerId[containerId] = dependencies.trustedTimeService->UtcNow();
    // Marks of tracks that the answer no longer has are dropped; a track that comes back starts
    // again from -1.
    if (auto& emitted = owner.cache->lastStepReachedEmittedByContainerAndTrack; emitted.contains(containerId))
        std::erase_if(
            emitted[containerId], [&](const auto& entry) { return !serverData->tracks.contains(entry.first); });
    // A failure in the analytics must not keep the new data from being written and shown.
    try {
        TryEmitLiveOpsStepReachedBattlePass();
    } catch (...) {
        Log().Exception(std::current_exception(),
            "live_ops_step_reached_battlepass emission failed; continuing with flush and OnDataUpdated.");
    }
    Publish();
    return Result<BattlePassError>::Success();
}

// ---- The season

Task<Outcome<BattlePassConfigs>> BattlePassContainerHandler::GetConfigsAsync(CancellationToken token) {
    if (!owner.isOnlineReady()) return FailWith<BattlePassConfigs>(BattlePassError::NotReady, notReadyMessage);
    return dependencies.FetchConfigsAsync({instanceId}, " for container '" + containerId + "'", std::move(token));
}

// The directory is a reference to the dependency itself, so a service that is looked up here is
// kept for later calls.
bool BattlePassContainerHandler::TryGetSeasonTiming(FeatureInstanceTiming& timing) {
    auto& directory = dependencies.featureInstanceService;
    if (directory || DravikServices::TryGet(directory)) return directory->TryGetTiming(containerId, timing);
    // exchange returns the old value and sets the flag, so the warning appears once per handler,
    // however often the timing is asked for.
    if (!std::exchange(isMissingDirectoryLogged, true))
        Log().Warn("TryGetSeasonTiming on '" + containerId +
                   "': IFeatureInstanceService is not registered. Season timing is unavailable for this session.");
    timing = {};
    return false;
}

// ---- For testers

void BattlePassContainerHandler::DebugApplyLocalReset() {
    // The marks of sent steps go as well, so the same steps are reported again when they're next
    // reached. The note of the first sync stays, and claims are possible at once.
    const BattlePassSnapshot data = DataToChange();
    if (!data) return;
    for (auto& [trackId, track] : data->tracks)
        for (auto& [number, milestone] : track.milestones) milestone.status = BattlePassMilestoneStatus::Unclaimed;
    data->balance.clear();
    data->infiniteClaimCount = 0;
    owner.cache->lastStepReachedEmittedByContainerAndTrack.erase(containerId);
    Publish();
}

// Replaces the whole balance. No step event is sent until the next claim or applied answer.
void BattlePassContainerHandler::DebugApplyLocalSetTokens(const Amounts& balance) {
    if (!DataToChange()) return;
    DataToChange()->balance = balance;
    Publish();
}

void BattlePassContainerHandler::DebugApplyLocalSetMilestoneStatus(
    const std::string& trackId, int milestoneNum, BattlePassMilestoneStatus status) {
    // Checked first because the operator[] below would otherwise create an empty track or
    // milestone. The balance isn't touched: setting Claimed gives no rewards.
    if (!DataToChange() || !DataToChange()->FindMilestone(trackId, milestoneNum)) return;
    DataToChange()->tracks[trackId].milestones[milestoneNum].status = status;
    Publish();
}

// Changes the device's data only, with no payment, journal entry or call. PayAndUnlockAsync takes
// a track opened this way for a bought one and reports success without charging, unless the
// journal still owes it.
void BattlePassContainerHandler::DebugApplyLocalSetTrackLocked(const std::string& trackId, bool locked) {
    if (!DataToChange() || !DataToChange()->FindTrack(trackId)) return;
    DataToChange()->tracks[trackId].locked = locked;
    Publish();
}

// The number isn't checked against maxClaims, and the next sync reports it as it stands.
void BattlePassContainerHandler::DebugApplyLocalSetInfiniteClaimCount(int infiniteClaimCount) {
    if (!DataToChange()) return;
    DataToChange()->infiniteClaimCount = infiniteClaimCount;
    Publish();
}

}
