// What the streak tournament and the lava quest share in one container. A Feature is a struct that names a package's
// types, texts and log, like StreakTournamentFeature. Main thread.
#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/common/LiveOpsCaches.h"
#include "backend/liveops/instances/FeatureInstance.h"
#include "backend/liveops/instances/LiveOpsRetry.h"
#include "sdk/AppServices.h"
#include "sdk/TrustedTimeService.h"

namespace Nakama {

template <class T> using ByContainer = std::map<std::string, T>;

template <class T> std::optional<T> EntryOf(const ByContainer<T>& entries, const std::string& containerId) {
    const auto found = entries.find(containerId);
    return found == entries.end() ? std::nullopt : std::optional(found->second);
}

// How a call is repeated while its caller waits.
struct InlineRetryPolicy {
    static constexpr int MaxInlineRpcAttempts = 2;
    static constexpr TimeSpan InlineBaseDelay{TimeSpan::TicksPerSecond}, InlineMaxDelay{8 * TimeSpan::TicksPerSecond};
    static TimeSpan GetInlineDelayBeforeAttempt(int attemptIndex) {
        return LiveOpsRetry::BackOffDelay(attemptIndex, InlineBaseDelay, InlineMaxDelay);
    }
    static bool IsTransient(const std::exception_ptr& failure) { return LiveOpsRetry::IsTransient(failure); }
};

// A call as the log names it.
struct RetriedCall {
    const char* operation;                      // "GetConfigs"
    const char* noun;                           // "config fetch"
    int attempts = InlineRetryPolicy::MaxInlineRpcAttempts;
};

// What a service and its handlers work with.
template <class Feature> struct ContainerParts {
    std::shared_ptr<typename Feature::Client> client;
    std::shared_ptr<INakamaServer> server;
    std::shared_ptr<IStorageService> storage;
    std::shared_ptr<ITrustedTimeService> trustedTimeService;
    std::shared_ptr<IConnectivityService> connectivityService;  // this one and those below may be none
    std::shared_ptr<typename Feature::TrackerRegistry> trackerRegistry;
    std::shared_ptr<typename Feature::AssociationCache> featureInstanceCache;
    Callback<TimeSpan(int)> delayBeforeAttempt;

    ContainerParts Checked() const {
        NotNull(client, "client");
        NotNull(server, "server");
        NotNull(storage, "storage");
        NotNull(trustedTimeService, "trustedTimeService");
        return *this;
    }
    bool IsOnlineReady() const { return server->IsAuthenticated() && client->IsReady(); }
    NetworkState Network() const {
        return connectivityService ? connectivityService->CurrentState() : NetworkState::Connected;
    }

    // The place is empty, or " for container 'a'".
    LiveOpsRetry::Rules RetryRules(RetriedCall call, const std::string& place) const {
        return {call.attempts, Format("{0} {1} was cancelled.", Feature::Name, call.noun), call.operation + place,
            delayBeforeAttempt ? delayBeforeAttempt : &InlineRetryPolicy::GetInlineDelayBeforeAttempt,
            &InlineRetryPolicy::IsTransient, [call, place](int, const std::exception_ptr& failure) {
                Feature::Log().WarnFormat(
                    "{0} failed{1} ({2}). Retrying once.", call.operation, place, MessageOf(failure));
            }};
    }
};

// Base of a container's handler, which lives from one bind to the next. Its data are its entry in the player's record:
// once that player has left, it has none and makes no call, also when somebody still holds it.
template <class Feature> class ContainerHandler : public std::enable_shared_from_this<ContainerHandler<Feature>> {
public:
    using DataPtr = std::shared_ptr<typename Feature::Data>;
    using Code = typename Feature::Code;
    template <class T> using Outcome = Result<T, Code>;
    using ConfigOutcome = Outcome<std::optional<typename Feature::Config>>;

    ContainerHandler(
        std::string containerId, const ContainerParts<Feature>& parts, Cached<typename Feature::Cache> cache)
        : containerId(std::move(containerId)), parts(parts.Checked()), cache(NotNull(std::move(cache), "cache")) {}

    const std::string& ContainerId() const { return containerId; }
    DataPtr CurrentData() const { return isShutDown ? nullptr : CachedData(); }  // the live object, or none
    void StopAcceptingUpdates() { acceptsUpdates = false; }  // of the server; the local rules go on

protected:
    using SyncResult = typename Feature::SyncResult;

    DataPtr CachedData() const {
        return cache.Stored().IsGone() ? nullptr : EntryOf(cache->dataByContainerId, containerId).value_or(nullptr);
    }
    void RequestFlush() const { cache.Stored().RequestFlush(); }
    // Comes before each sync. It writes what a full disk has refused: until then a kill would let a reward be claimed
    // again. Only a record that couldn't be read keeps the sync waiting, for the server may not know what it holds.
    Task<void> CatchUpWithDisk() const {
        auto catchingUp = cache.Stored().CatchUpAsync();
        if (cache.Stored().IsUnread()) co_await catchingUp;
    }
    // Until the record is read, a reward that was claimed before looks open. A flush reads it first.
    bool AreClaimsKnown() const {
        if (cache.Stored().IsUnread()) RequestFlush();
        return !cache.Stored().IsUnread();
    }
    void Retire() {
        StopAcceptingUpdates();
        isShutDown = true;
    }
    bool IgnoresLate(const char* what) const {
        if (acceptsUpdates && !cache.Stored().IsGone()) return false;
        Feature::Log().WarnFormat("Ignoring late {0} for inactive container '{1}'.", what, containerId);
        return true;
    }

    // ---- Time. A cycle's timing counts from the anchor, the moment when it arrived.

    DateTime Now() const { return parts.trustedTimeService->UtcNow(); }
    std::optional<DateTime> SyncAnchor() const {
        return EntryOf(cache->lastSyncTrustedAtUtcByContainerId, containerId);
    }
    void SetSyncAnchor() { cache->lastSyncTrustedAtUtcByContainerId[containerId] = Now(); }
    TimeSpan TimeUntilEndOf(const std::optional<TimingData>& timing) const {
        const std::optional<DateTime> anchor = SyncAnchor();
        if (!timing || !anchor) return {};
        return std::max(*anchor - Now() - TimeSpan::FromSeconds(timing->endDeltaSeconds), TimeSpan());
    }

    // ---- Calls

    bool IsOnline() const { return parts.Network() == NetworkState::Connected; }
    std::optional<Error<Code>> Refusal(const CancellationToken& token) const {
        if (token.IsCancelled()) return CancelledError<Code>();
        if (parts.IsOnlineReady() && !cache.Stored().IsGone()) return std::nullopt;
        return Error<Code>(Code::NotReady,
            Format("{0} is not ready. Initialize the module and authenticate before using server operations.",
                Feature::Name));
    }

    template <class T>
    Task<Outcome<T>> Retry(RetriedCall call, Callback<Task<T>(CancellationToken)> attempt, CancellationToken token,
        Callback<bool(const T&)> isValid = nullptr) const {
        const auto forSamePlayer = [attempt, cache = cache](CancellationToken own) {
            if (cache.Stored().IsGone()) throw InvalidOperationException("The player has left.");
            return attempt(std::move(own));
        };
        return LiveOpsRetry::ExecuteAsync<T, Code>(
            forSamePlayer, isValid, parts.RetryRules(call, " for container '" + containerId + "'"), std::move(token));
    }

    // With cached data a failure is answered at once. An Ok without data is of no use to who has none.
    template <class Answer>
    Task<Outcome<Answer>> RetrySync(Callback<Task<Answer>(CancellationToken)> attempt, CancellationToken token) const {
        return Retry<Answer>({"Sync", "sync", CachedData() ? 1 : InlineRetryPolicy::MaxInlineRpcAttempts}, attempt,
            std::move(token), [this](const Answer& answer) {
                return answer.status != decltype(answer.status)::Ok || answer.data || CurrentData();
            });
    }

    // The end of a sync that was refused or has failed.
    Outcome<SyncResult> CachedDataOr(const Error<Code>& error) const {
        const DataPtr data = CachedData();
        if (!data || error.Code() == Code::Cancelled) return error;
        if (error.Code() == Code::NotReady)
            Feature::Log().WarnFormat("Sync skipped for container '{0}' because {1} is not ready; using cached data.",
                containerId, Feature::Name);
        else
            Feature::Log().WarnFormat("Sync failed for container '{0}', using cached data as fallback: {1}",
                containerId, MessageOf(error.Exception()));
        return SyncResult::FromCachedData(data);
    }
    template <class Status> void WarnOfUnhandled(Status status) const {
        Feature::Log().WarnFormat("Sync returned unhandled status {0} for '{1}'; leaving local graph unchanged.",
            EnumName(status), containerId);
    }

    Task<ConfigOutcome> FetchConfigAsync(CancellationToken token) {
        if (const auto refusal = Refusal(token)) co_return *refusal;
        auto fetching = Retry<ByContainer<typename Feature::Config>>(
            {"GetConfigs", "config fetch"},
            [this](CancellationToken own) { return parts.client->GetConfigsAsync({containerId}, own); }, token);
        const auto configs = co_await fetching;
        if (configs.IsFailure()) co_return configs.Error();
        co_return EntryOf(configs.Value(), containerId);
    }

    const std::string containerId;
    const ContainerParts<Feature> parts;
    const Cached<typename Feature::Cache> cache;

private:
    bool acceptsUpdates = true, isShutDown = false;
};

}
