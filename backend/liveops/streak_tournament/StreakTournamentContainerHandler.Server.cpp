// A race and its server: the calls, and what their answers change.
#include "backend/liveops/streak_tournament/StreakTournamentContainerHandler.h"

namespace Nakama::StreakTournament {

using Handler = StreakTournamentContainerHandler;
using CycleStatus = StreakTournamentGetCurrentCycleStatus;
using ClaimResult = StreakTournamentClaimLeaderboardRewardResult;

// ---- Sync

StreakTournamentSyncInput Handler::BuildSyncInput() const {
    const DataPtr data = CurrentData();
    if (!data) return {containerId};
    if (const auto& race = data->race)
        return {containerId, race->cycleId, race->progress, race->currentMultiplierStep, race->lastClaimedMilestoneNum};
    return {containerId, data->currentCycleInfo ? data->currentCycleInfo->cycleId : 0};
}

Task<Handler::Outcome<StreakTournamentSyncResult>> Handler::SyncAsync(CancellationToken token) {
    auto catchingUp = CatchUpWithDisk();
    co_await catchingUp;
    if (const auto refusal = Refusal(token)) co_return CachedDataOr(*refusal);
    SyncResult result = SyncResult::FromOnlineRequired(CurrentData());
    if (IsOnline()) {
        const StreakTournamentSyncInput input = BuildSyncInput();
        const int lossesAtPush = lossCount;
        auto syncing = RetrySync<StreakTournamentClientSyncResult>(
            [this, &input](CancellationToken own) { return parts.client->SyncAsync(input, own); }, token);
        const auto synced = co_await syncing;
        if (synced.IsFailure()) co_return CachedDataOr(synced.Error());
        const StreakTournamentClientSyncResult& answer = synced.Value();
        ApplyClientSyncResult(answer, input.cycleId, lossCount != lossesAtPush);
        result = SyncResult::FromServer(answer.status, answer.data ? answer.data : CurrentData());
    }
    onSyncCompleted(result);
    co_return result;
}

// The answer knows only what was pushed: it neither mends a streak that broke since, nor ends a race that began since.
void Handler::ApplyClientSyncResult(
    const StreakTournamentClientSyncResult& answer, int pushedCycleId, bool lostSincePush) {
    using enum StreakTournamentSyncStatus;
    if (answer.status == BlockedUnclaimed || answer.status == OnlineRequired) return;
    if (answer.status != Ok && answer.status != StaleCycle) return WarnOfUnhandled(answer.status);
    if (IgnoresLate("server snapshot")) return;

    const DataPtr local = CurrentData();
    if (answer.status == StaleCycle && BuildSyncInput().cycleId <= pushedCycleId) DropLocalRaceProgress();
    if (!answer.data || IsOvertaken(*answer.data, pushedCycleId)) return;
    if (lostSincePush && local && local->IsSameRaceAs(*answer.data))
        answer.data->race->currentMultiplierStep = local->race->currentMultiplierStep;
    ApplyServerSnapshot(answer.data, answer.status == Ok);
}

// A later cycle has begun here since the call, and the answer doesn't know it.
bool Handler::IsOvertaken(const StreakTournamentData& answer, int cycleIdAtCall) const {
    const int cycleId = BuildSyncInput().cycleId;
    return cycleId > cycleIdAtCall && (!answer.race || answer.race->cycleId < cycleId);
}

void Handler::DropLocalRaceProgress() {
    const DataPtr data = CurrentData();
    if (!data || !data->race) return;
    data->race->progress = data->race->currentMultiplierStep = data->race->lastClaimedMilestoneNum = 0;
    lastEmittedClaimableMilestoneNum = 0;
    RequestFlush();
}

void Handler::ApplyServerSnapshot(const DataPtr& data, bool updateAnchor) {
    if (IgnoresLate("server snapshot")) return;
    const DataPtr previous = CurrentData();
    const bool isSameCycle = previous && previous->IsSameRaceAs(*data);
    if (isSameCycle) data->race->RaiseTo(*previous->race);
    if (updateAnchor) SetSyncAnchor();
    else if (data->currentCycleInfo) data->currentCycleInfo->timing.reset();
    hasSnapshot = true;

    const int claimed = data->race ? data->race->lastClaimedMilestoneNum : 0;
    lastEmittedClaimableMilestoneNum = isSameCycle ? std::max(lastEmittedClaimableMilestoneNum, claimed) : claimed;
    const Milestones reached =
        data->race ? CollectNewlyClaimable(*data->race, isSameCycle ? previous->race->progress : 0) : Milestones();
    const bool isFinishedNow = previous && !previous->IsFinished() && data->IsFinished();
    if (isFinishedNow) pendingHydratedRaceFinished = false;

    PersistAndNotify(data);
    if (isFinishedNow) onRaceFinished(data);
    PublishClaimable(reached);
    if (isFinishedNow) TryEmitEnded(*data);
}

void Handler::ProcessDataUpdate(const DataPtr& data) {
    if (data) ApplyServerSnapshot(data, true);
}

void Handler::DebugApplyLocalReset() {
    if (IgnoresLate("debug reset")) return;
    hasSnapshot = false;
    lastEmittedClaimableMilestoneNum = 0;
    cache->Remove(containerId);
    RequestFlush();
}

// ---- The cycle

Task<Handler::Outcome<StreakTournamentGetCurrentCycleResult>> Handler::GetCurrentCycleAsync(CancellationToken token) {
    if (const auto refusal = Refusal(token)) co_return *refusal;
    if (!IsOnline()) co_return StreakTournamentGetCurrentCycleResult{CycleStatus::OnlineRequired};
    auto asking = Retry<std::optional<StreakTournamentInfo>>(
        {"GetCurrentCycle", "get-current-cycle"},
        [this](CancellationToken own) { return parts.client->GetCurrentCycleAsync(containerId, own); }, token);
    const auto answer = co_await asking;
    if (answer.IsFailure()) co_return answer.Error();
    co_return ApplyCurrentCycle(answer.Value());
}

StreakTournamentGetCurrentCycleResult Handler::ApplyCurrentCycle(const std::optional<StreakTournamentInfo>& info) {
    if (IgnoresLate("get-current-cycle response")) return {CycleStatus::Ok, info};
    DataPtr data = CurrentData();
    if (!info) return {CycleStatus::Ok, std::nullopt, data};
    const int localCycleId = data && data->race ? data->race->cycleId : info->cycleId;
    if (localCycleId > info->cycleId) {
        log().WarnFormat("GetCurrentCycle: ignoring stale server cycle {0} < local race cycle {1} on '{2}'.",
            info->cycleId, localCycleId, containerId);
        return {CycleStatus::CycleIgnored, data->currentCycleInfo, data};
    }

    const bool hasAdvanced = localCycleId < info->cycleId;
    if (hasAdvanced)
        log().InfoFormat("GetCurrentCycle: cycle advanced {0} -> {1} on '{2}'; local race cleared - Sync required.",
            localCycleId, info->cycleId, containerId);
    if (hasAdvanced || !data) {
        data = std::make_shared<StreakTournamentData>();
        hasSnapshot = false;
    }
    data->currentCycleInfo = info;
    SetSyncAnchor();
    PersistAndNotify(data);
    return {hasAdvanced ? CycleStatus::CycleChanged : CycleStatus::Ok, info, data};
}

Task<Handler::ConfigOutcome> Handler::GetConfigAsync(CancellationToken token) {
    if (Refusal(token) || parts.Network() != NetworkState::Disconnected) return FetchConfigAsync(token);
    return Task<ConfigOutcome>::FromResult(Error<Code>(
        Code::RequestFailed, "Config fetch for container '" + containerId + "' requires network connectivity."));
}

// ---- The reward of the final rank

Task<Handler::Outcome<ClaimResult>> Handler::ClaimLeaderboardRewardAsync(int cycleId, CancellationToken token) {
    using Status = StreakTournamentClaimLeaderboardRewardStatus;
    if (const auto refusal = Refusal(token)) co_return *refusal;
    if (!CanClaimLeaderboard())
        co_return ClaimResult{IsOnline() ? Status::NotFinished : Status::OnlineRequired, CurrentData()};
    const int cycleIdAtCall = BuildSyncInput().cycleId;
    try {
        auto claiming = parts.client->ClaimLeaderboardRewardAsync(containerId, cycleId, token);
        const ClaimResult answer = co_await claiming;
        if (answer.status != Status::Ok || !answer.data) co_return answer;
        try {
            if (!IsOvertaken(*answer.data, cycleIdAtCall)) ApplyServerSnapshot(answer.data, true);
        } catch (const OperationCanceledException&) {  // a tracker's: the server has paid all the same
            onLeaderboardRewardClaimed(answer);
            throw;
        }
        onLeaderboardRewardClaimed(answer);
        co_return answer;
    } catch (...) {
        co_return StreakTournamentResultMapping::MapException(
            std::current_exception(), token, "ClaimLeaderboardReward");
    }
}

}
