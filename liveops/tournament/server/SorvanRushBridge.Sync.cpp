// One exchange with the server, and the step from a paid cycle into the next.
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "backend/liveops/streak_tournament/StreakTournamentContainerHandler.h"
#include "sdk/DravikServices.h"

namespace GlimraRush {

using namespace Nakama::StreakTournament;
using Bridge = SorvanRushBridge;
using Recovery = SorvanRushClaimRecovery;

constexpr double MostSecondsOfSync = 12;
constexpr const char* AccountChanged = "Rush account changed.";

// The account is compared twice: the bridge's copy with the errand's, and in SameSession with
// whoever is signed in now. A switch of account thus shows even before the next tick has taken it
// over.
bool Bridge::Current(const Errand& errand) const {
    return container && container == errand.container && account == errand.account && SameSession();
}

// The exception ends in SynchronizeAsync, where Current fails as well, so an abandoned errand
// leaves lastError as it was.
void Bridge::EnsureCurrent(const Errand& errand) const {
    if (!Current(errand)) throw OperationCanceledException(AccountChanged);
}

// For calls that go around the container, which would check this itself.
std::shared_ptr<IStreakTournamentClient> Bridge::ClientFor(const Errand& errand) const {
    const auto server = DravikServices::Get<Nakama::INakamaServer>();
    if (!server->IsAuthenticated() || server->UserId() != errand.account.userId)
        throw OperationCanceledException(AccountChanged);
    return server->GetClient<IStreakTournamentClient>();
}

Task<bool> Bridge::SynchronizeAsync() {
    const auto self = shared_from_this();       // its owner may let go of it meanwhile
    // A tick may replace both members while the exchange waits, so the copies record for whom it
    // began.
    const Errand errand{container, account};
    if (!Current(errand)) co_return false;
    // The budget hangs on the lifetime's token, so Dispose ends the exchange as well as the time
    // limit does.
    const CancellationSource budget{lifetime.Token()};
    budget.CancelAfter(MostSecondsOfSync);
    try {
        auto exchanging = ExchangeAsync(errand, budget.Token());
        const bool isDone = co_await exchanging;
        co_return isDone;
    } catch (const std::exception& error) {
        if (Current(errand)) lastError = error.what();
    }
    co_return false;
}

// An answer taken from the cache does not count, even when its status is the one asked for.
static bool ServerSaid(
    const Result<StreakTournamentSyncResult, StreakTournamentError>& result, StreakTournamentSyncStatus status) {
    return !result.IsFailure() && result.Value().ReachedServer() && result.Value().status == status;
}

Task<bool> Bridge::ExchangeAsync(Errand errand, CancellationToken token) {
    // Taken before the first wait, so that a win or loss during the exchange is not mistaken for
    // one the server has seen.
    const int sentRevision = mutationRevision, sentCycle = cycle;
    // Detach sets the duration to 0, so a new container asks for its config before anything else.
    if (duration < 1) {
        auto asking = container->GetConfigAsync(token);
        const auto config = co_await asking;
        if (!Current(errand)) co_return false;
        if (config.IsFailure() || !config.Value()) throw InvalidOperationException("Rush server config unavailable.");
        duration = config.Value()->cycleDurationSecs;
    }
    // A race that is already paid is left first. Whether it was makes no difference here, as the
    // sync follows either way.
    auto advancing = AdvanceDeliveredCycleAsync(errand, token);
    co_await advancing;
    if (!Current(errand)) co_return false;

    // Without a current race this is -1, which lets TakeAnswer accept a finished race of whichever
    // cycle the server names.
    const int expectedCycle = CycleOf(container->CurrentData());
    auto syncing = container->SyncAsync(token);
    co_await syncing;
    if (!Current(errand)) co_return false;
    // The sync is repeated once only. A second StaleCycle reaches TakeAnswer, which throws.
    if (ServerSaid(syncing.Result(), StreakTournamentSyncStatus::StaleCycle)) {  // the old race is dropped now
        syncing = container->SyncAsync(token);
        co_await syncing;
        if (!Current(errand)) co_return false;
    }
    if (ServerSaid(syncing.Result(), StreakTournamentSyncStatus::Ok)) {
        advancing = AdvanceDeliveredCycleAsync(errand, token);
        const bool hasAdvanced = co_await advancing;
        if (hasAdvanced && Current(errand)) syncing = container->SyncAsync(token);
        // Without an advance this is still the earlier sync, already complete, and its answer is
        // the one used below.
        co_await syncing;
        if (!Current(errand)) co_return false;
    }

    // Set before the failure check, so that the next tick maps the container's data again even
    // after a failed exchange.
    isDirty = true;
    if (syncing.Result().IsFailure()) throw InvalidOperationException(syncing.Result().Error().ToString());
    TakeAnswer(syncing.Result().Value(), expectedCycle);
    // TakeAnswer throws on an answer it cannot use, so nothing is confirmed then. A blocked race
    // may pass it, but confirms no wins either.
    if (ServerSaid(syncing.Result(), StreakTournamentSyncStatus::Ok)) ConfirmMutations(sentRevision, sentCycle);
    lastError = "None";
    co_return true;
}

// A proven finished race replaces the snapshot, and an Ok from the server clears it. A blocked
// answer without that proof passes only while the container can claim the leaderboard, and leaves
// the snapshot alone.
void Bridge::TakeAnswer(const StreakTournamentSyncResult& result, int expectedCycle) {
    using enum StreakTournamentSyncStatus;
    StreakTournamentDataPtr finished;
    if (Recovery::TryGetFinishedSnapshot(result, expectedCycle, finished)) finishedSnapshot = finished;
    else if (result.ReachedServer() && result.status == Ok) finishedSnapshot = nullptr;
    else if (!result.ReachedServer() || result.status != BlockedUnclaimed || !container->CanClaimLeaderboard())
        throw InvalidOperationException("Rush sync: " + EnumName(result.status) + (result.fromCache ? " (cache)" : ""));
}

// An answer confirms only what had happened when its sync began.
void Bridge::ConfirmMutations(int sentRevision, int sentCycle) {
    serverSyncedCycle = CycleOf(container->CurrentData());
    if (!HasUnconfirmedMutation() || cycle != serverSyncedCycle) return;
    // With revision 2 sent and a win during the wait, mutationRevision is 3: nothing is confirmed,
    // and the next tick may sync again at once.
    if (sentRevision == mutationRevision && sentCycle == cycle) confirmedRevision = sentRevision;
    else nextSync = 0;
}

// The container forgets the finished race here: not before its reward is both in the wallet and claimed.
Task<bool> Bridge::AdvanceDeliveredCycleAsync(Errand errand, CancellationToken token) {
    using enum StreakTournamentGetCurrentCycleStatus;
    const int finishedCycle = CycleOf(DisplayData());
    const bool isPaid = Ledger().IsLeaderboardDelivered(ContainerId(), finishedCycle) &&
                        Ledger().IsLeaderboardServerClaimed(ContainerId(), finishedCycle) && Ledger().IsReady();
    if (!Recovery::CanAdvanceDeliveredCycle(DisplayData(), isPaid)) co_return false;

    auto asking = container->GetCurrentCycleAsync(token);
    const auto asked = co_await asking;
    EnsureCurrent(errand);
    if (asked.IsFailure()) throw InvalidOperationException(asked.Error().ToString());
    const StreakTournamentGetCurrentCycleResult& next = asked.Value();
    // After a finished cycle 7 only 8 or higher will do; the same number would lead back into the
    // race just paid.
    if ((next.status != Ok && next.status != CycleChanged) || !next.info || next.info->cycleId <= finishedCycle)
        throw InvalidOperationException("Rush cycle advance: " + EnumName(next.status));

    // Only the container's id is sent, so nothing of the finished race travels into the new cycle.
    const StreakTournamentSyncInput bare{ContainerId()};
    auto entering = ClientFor(errand)->SyncAsync(bare, token);
    co_await entering;
    EnsureCurrent(errand);
    // The throw leaves finishedSnapshot in place, so the paid race stays on display and a later
    // exchange tries the step again.
    if (!Recovery::IsCurrentRunningCycle(entering.Result(), next.info->cycleId))
        throw InvalidOperationException("Rush new cycle not confirmed by server.");
    finishedSnapshot = nullptr;
    // No window counts as verified until an Ok for the new cycle sets this again.
    serverSyncedCycle = -1;
    co_return true;
}

}
