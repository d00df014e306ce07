/*
 * Fetches the player's instance list, keeps it, and works out from it when a container's run
 * starts and ends. List answers from the kept copy or lets FetchAsync ask the server, and
 * CommitIfStillCurrent stores the answer with the time it came. TryGetTiming sends no request, so
 * it finds nothing until a list has been stored.
 */
#include "backend/liveops/instances/FeatureInstanceService.h"

#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/instances/FeatureInstanceClients.h"
#include "backend/session/ServerClients.h"
#include "sdk/DravikLog.h"
#include "sdk/TrustedTimeService.h"

namespace Nakama {

using enum FeatureInstanceError;

LogCategory& FeatureInstanceLogger::Service() { return PackageLog("FeatureInstanceLogger", "Service"); }
static LogCategory& Log() { return FeatureInstanceLogger::Service(); }

FeatureInstanceService::FeatureInstanceService(std::shared_ptr<IFeatureInstanceClient> client,
    std::shared_ptr<IUserClient> userClient, std::shared_ptr<ITrustedTimeService> trustedTimeService)
    : client(NotNull(client, "client")),
      userClient(NotNull(userClient, "userClient")),
      trustedTimeService(std::move(trustedTimeService)) {}

bool FeatureInstanceService::IsReady() const { return client->IsReady(); }
// Both the time a list is stored and the later "now" are read here, so the times worked out from
// them rest on the same source.
DateTime FeatureInstanceService::UtcNow() const {
    return trustedTimeService ? trustedTimeService->UtcNow() : DateTime::UtcNow();
}

// ---- The list

Task<FeatureInstanceListOutcome> FeatureInstanceService::List(CancellationToken token) {
    if (!IsReady())
        return FailWith<FeatureInstanceList>(
            NotReady, "IFeatureInstanceClient is not initialized. Call INakamaApiService.InitializeAsync() first.");
    const std::string userId = userClient->UserId();
    // The kept list has no age limit: it serves until InvalidateListCache drops it or another
    // player asks.
    if (cached.result && cachedUserId == userId) return Task<FeatureInstanceListOutcome>::FromResult(cached.result);
    // The new user is noted before the request goes out, because CommitIfStillCurrent compares
    // against it. Failures of the previous player don't count for this one.
    if (std::exchange(cachedUserId, userId) != userId) initFailureCount = 0;
    cached = {};
    // A call whose two attempts both fail raises the count from 0 to 2, so the next call already
    // warns. It still sends its request.
    if (initFailureCount >= 2)
        Log().Warn(
            "FeatureInstanceService.List: retrying after 2 init failures. The service may be in a degraded state.");
    return FetchAsync(userId, std::move(token));
}

Task<FeatureInstanceListOutcome> FeatureInstanceService::FetchAsync(std::string userId, CancellationToken token) {
    // Two attempts at most: the second pass returns whatever its outcome.
    for (bool isRetry = false;; isRetry = true) {
        auto listing = AsResult<FeatureInstanceError>(client->List(token), token);
        const FeatureInstanceListOutcome outcome = co_await listing;
        if (outcome.IsSuccess()) {
            if (isRetry) Log().Warn("FeatureInstanceService.List: retry succeeded after initial failure.");
            // The caller gets the list even if it is not stored because the player has changed.
            CommitIfStillCurrent(userId, outcome.Value());
            co_return outcome;
        }
        const Error<FeatureInstanceError>& error = outcome.Error();
        // A cancelled call is neither counted as a failure nor tried again.
        if (error.Code() == Cancelled) co_return outcome;
        initFailureCount++;
        if (isRetry) {
            Log().Warn(
                "FeatureInstanceService.List: retry also failed (" + error.Message() + "). Returning RequestFailed.");
            co_return outcome;
        }
        Log().Warn("FeatureInstanceService.List: first attempt failed (" + error.Message() + "). Retrying once.");
        // The attempt may have failed for another reason while the token was being cancelled. The
        // caller then gets Cancelled, and no second request goes out.
        if (token.IsCancelled()) co_return Error(Cancelled, error.Exception());
    }
}

// The next player may be here already, and not have asked yet.
void FeatureInstanceService::CommitIfStillCurrent(const std::string& userId, FeatureInstanceList result) {
    if (cachedUserId != userId || userClient->UserId() != userId) return;
    cached.result = std::move(result);
    // The server's deltas are relative, so this moment turns them into dates. It has to be stored
    // along with its list.
    cached.listAnchorUtc = UtcNow().As(DateKind::Utc);
    initFailureCount = 0;
}

void FeatureInstanceService::InvalidateListCache() {
    // This also resets the two flags for warnings already given, so the next list can warn afresh.
    cached = {};
    initFailureCount = 0;
}

// ---- Times

bool FeatureInstanceService::TryGetTiming(const std::string& containerId, FeatureInstanceTiming& timing) {
    timing = {};
    const FeatureInstance* instance = IsReady() ? FindTimedInstance(containerId) : nullptr;
    if (!instance) return false;
    // A delta counts seconds since the event, so it is subtracted. With a list stored at 12:00, a
    // start delta of 3600 and an end delta of -1800, the run lasts from 11:00 to 12:30. At 12:10,
    // 20 minutes remain and the time until the start is -70 minutes.
    const DateTime start = cached.listAnchorUtc - TimeSpan::FromSeconds(instance->timingData->startDeltaSeconds);
    const DateTime end = cached.listAnchorUtc - TimeSpan::FromSeconds(instance->timingData->endDeltaSeconds);
    const DateTime now = UtcNow();
    // The state is the one the server listed and does not move with the clock. It can still say
    // Running once the remaining time is negative; HasEnded goes by the time.
    timing = {start, end, end - now, start - now, instance->state};
    WarnIfStateContradictsDeltas(*instance);
    return true;
}

static int StatePriority(FeatureState state) {
    switch (state) {
        case FeatureState::NotStarted: return 1;
        case FeatureState::Anticipation: return 2;
        case FeatureState::Running: return 3;
        // Finished and unknown numbers rank lowest, so such an instance is chosen only if the
        // container has no other timed one.
        default: return 0;
    }
}

// The result points into the kept list and must not be used after that list is dropped. On equal
// rank the earlier instance stays.
const FeatureInstance* FeatureInstanceService::FindTimedInstance(const std::string& containerId) {
    if (containerId.empty() || !cached.result) return nullptr;
    const FeatureInstance* best = nullptr;
    for (const FeatureInstance& candidate : cached.result->instances) {
        if (!candidate.timingData || candidate.containerId != containerId) continue;
        if (best) WarnIfContainerIdIsShared(*best, candidate);
        if (!best || StatePriority(candidate.state) > StatePriority(best->state)) best = &candidate;
    }
    return best;
}

void FeatureInstanceService::WarnIfContainerIdIsShared(const FeatureInstance& best, const FeatureInstance& candidate) {
    // The flag is set only when the features differ, so several runs of one feature don't use up
    // the single warning for this list.
    if (best.featureId == candidate.featureId || std::exchange(cached.sharedContainerIdLogged, true)) return;
    Log().Warn(
        "FeatureInstanceService.TryGetTiming: container '" + best.containerId + "' is claimed by both '" +
        best.featureId + "' and '" + candidate.featureId +
        "'. Container ids are expected to be globally unique — the timing resolved here may belong to the wrong feature.");
}

void FeatureInstanceService::WarnIfStateContradictsDeltas(const FeatureInstance& instance) {
    const int64_t sinceStart = instance.timingData->startDeltaSeconds, sinceEnd = instance.timingData->endDeltaSeconds;
    // Seconds by which the deltas disagree with the state; zero or less means they agree.
    // NotStarted with a start delta of 120 gives 120, Running with deltas 600 and 30 gives 30, and
    // Finished with an end delta of -45 gives 45. Anticipation and unknown states stay at 0. The
    // deltas are taken as sent, so a list that has merely grown old raises no warning.
    int64_t contradiction = 0;
    if (instance.state == FeatureState::NotStarted) contradiction = sinceStart;
    else if (instance.state == FeatureState::Running) contradiction = std::max(-sinceStart, sinceEnd);
    else if (instance.state == FeatureState::Finished) contradiction = -sinceEnd;
    if (contradiction <= ContradictionToleranceSeconds || std::exchange(cached.deltaContradictionLogged, true)) return;
    Log().Warn(
        Format("FeatureInstanceService.TryGetTiming: container '{0}' is {1} but its ", instance.containerId,
            EnumName(instance.state)) +
        Format("deltas say otherwise by {0}s (startDelta={1}s, endDelta={2}s). ", contradiction, sinceStart, sinceEnd) +
        "The delta sign convention may not match this feature — dates shown to players are likely wrong.");
}

}
