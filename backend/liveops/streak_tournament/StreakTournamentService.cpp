#include "backend/liveops/streak_tournament/StreakTournamentService.h"

namespace Nakama::StreakTournament {

using Service = StreakTournamentService;

static LogCategory& Log() { return StreakTournamentLogger::Service(); }

Service::StreakTournamentService(const ContainerParts<StreakTournamentFeature>& parts)
    : ContainerService(parts,
          {.bindAborted =
                  "BindContainerIds aborted: the Streak Tournament cache was deleted mid-bind (account link/switch). The teardown is applied on exit.",
              .bindingsDropped =
                  "Storage was invalidated (account link/switch) and the Streak Tournament cache was deleted: dropped all bindings and handlers. Call StreakTournamentModule.InitializeAfterAuthenticationAsync again (or BindContainerIds) to continue with the new owner."}) {
}

// ---- Binding

Task<void> Service::BindContainerIds(const Ids& containerIds, CancellationToken token) {
    return Bind(NormalizeContainerIds(containerIds), std::move(token));
}

void Service::Rebind(const Ids& distinct) {
    if (containers.Keys() == distinct) return;
    ApplyCacheSchemaMigration();
    PruneCacheToBoundContainers(distinct);
    PublishNewHandlers(distinct);
    for (const auto& [id, handler] : Containers()) {
        try {
            handler->EmitPendingRaceFinishedIfNeeded();
        } catch (...) {
            Log().Exception(std::current_exception(), "EmitPendingRaceFinishedIfNeeded threw; continuing.");
        }
    }
}

void Service::ApplyCacheSchemaMigration() {
    constexpr int current = StreakTournamentDataCache::CurrentSchemaVersion;
    int& version = Cache()->schemaVersion;
    if (version > current)
        Log().WarnFormat("Streak tournament cache schema version {0} is newer than supported {1}; skipping migration.",
            version, current);
    if (version >= current) return;
    version = current;
    Cache().Stored().RequestFlush();
}

void Service::PruneCacheToBoundContainers(const Ids& distinct) {
    if (distinct.empty()) return;
    Ids stale;
    for (const auto& [id, data] : Cache()->dataByContainerId)
        if (!std::ranges::count(distinct, id)) stale.push_back(id);
    for (const std::string& id : stale) Cache()->Remove(id);
    if (!stale.empty()) Cache().Stored().RequestFlush();
}

std::optional<DateTime> Service::TryGetLastSyncAnchorUtc(const std::string& containerId) const {
    return Cache() ? EntryOf(Cache()->lastSyncTrustedAtUtcByContainerId, containerId) : std::nullopt;
}

// ---- All containers

Task<Service::Outcome<Service::SyncAllResult>> Service::SyncAllAsync(CancellationToken token) {
    if (token.IsCancelled()) return Task<Outcome<SyncAllResult>>::FromResult(CancelledError<Code>());
    return SyncRoundAsync(std::move(token));
}

void Service::RaiseSyncAllEventsAfterRound(const SyncAllResult& round, bool isCompleteWithoutFailure) {
    if (round.ReachedServer()) RaiseInitializedOnce();
    if (isCompleteWithoutFailure) onAllSynced(round.ReachedServer());
}

void Service::AbortSyncAfterBindingSnapshotStale() {
    Log().Warn(
        containers.empty()
            ? "SyncAllAsync finished after the Streak Tournament bindings were dropped (account link/switch or shutdown); OnInitialized / OnAllSynced are not raised for the previous owner."
            : "SyncAllAsync finished after the bound container set was replaced by a concurrent BindContainerIds; OnInitialized / OnAllSynced are not raised for the previous binding.");
}

Task<Service::Outcome<Service::Configs>> Service::GetConfigsAsync(Ids containerIds, CancellationToken token) {
    using Answer = Task<Outcome<Configs>>;
    if (token.IsCancelled()) return Answer::FromResult(CancelledError<Code>());
    if (const auto notReady = TryGetNotReadyError()) return Answer::FromResult(*notReady);
    if (parts.Network() == NetworkState::Disconnected)
        return FailWith<Configs>(Code::RequestFailed, "Streak Tournament config fetch requires network connectivity.");
    return FetchConfigsAsync(std::move(containerIds), std::move(token));
}

// ---- One container

StreakTournamentAddProgressResult Service::AddProgress(int delta, const std::string& containerId) {
    return ResolveContainerHandler(containerId)->AddProgress(delta);
}
StreakTournamentRecordProgressItemResult Service::RecordProgressItem(
    const std::string& itemId, int quantity, const std::string& containerId) {
    return ResolveContainerHandler(containerId)->RecordProgressItem(itemId, quantity);
}
StreakTournamentStreakWinResult Service::RecordStreakWin(const std::string& containerId) {
    return ResolveContainerHandler(containerId)->RecordStreakWin();
}
StreakTournamentStreakLossResult Service::RecordStreakLoss(const std::string& containerId) {
    return ResolveContainerHandler(containerId)->RecordStreakLoss();
}
StreakTournamentClaimMilestoneResult Service::ClaimPersonalMilestone(int milestoneNum, const std::string& containerId) {
    return ResolveContainerHandler(containerId)->ClaimPersonalMilestone(milestoneNum);
}
Task<Service::Outcome<StreakTournamentGetCurrentCycleResult>> Service::GetCurrentCycleAsync(
    const std::string& containerId, CancellationToken token) {
    return ResolveContainerHandler(containerId)->GetCurrentCycleAsync(std::move(token));
}
Task<Service::Outcome<StreakTournamentClaimLeaderboardRewardResult>> Service::ClaimLeaderboardRewardAsync(
    int cycleId, const std::string& containerId, CancellationToken token) {
    return ResolveContainerHandler(containerId)->ClaimLeaderboardRewardAsync(cycleId, std::move(token));
}

}
