// The player's wishes for rewards: stored, granted at once where that can be, and finished by later ticks.
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "backend/liveops/streak_tournament/StreakTournamentContainerHandler.h"
#include "engine/base/Json.h"
#include "engine/base/ParseOrNone.h"
#include "engine/base/RaisedFlag.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Time.h"
#include "liveops/tournament/ui/GlimraRushRewardPopup.h"

RECORD_TABLE(GlimraRush::SorvanRushBridge::PersonalClaimReceiptIds, FIELD(ids));

namespace GlimraRush {

using namespace Nakama::StreakTournament;
using Bridge = SorvanRushBridge;
using Record = RushPendingReward;

constexpr double SecondsBetweenLocalRetries = 5, SecondsBetweenOnlineRetries = 15;
// Endings put behind a scope to form the stored keys. Changing one would cut players off from
// wishes they have already saved.
constexpr const char *LeaderboardRequested = ".leaderboardClaimRequested",
                     *PersonalRequested = ".personalClaimRequested", *PersonalIds = ".personalClaimReceiptIds";

// ---- as stored

std::string Bridge::BuildLeaderboardClaimIntentKey(
    const std::string& environment, const std::string& userId, const std::string& containerId, int cycleId) {
    // Must build the same key as ScopeOf followed by the ending, or a wish looked up from outside
    // the bridge would not be found.
    return ScopeKey({environment, userId}, containerId, cycleId) + LeaderboardRequested;
}

bool Bridge::IsLeaderboardClaimRequested(const std::string& scope) {
    return !scope.empty() && Preferences::GetInt(scope + LeaderboardRequested) == 1;
}

static bool IsPersonalClaimRequested(const std::string& scope) {
    return !scope.empty() && Preferences::GetInt(scope + PersonalRequested) == 1;
}

Bridge::PersonalClaimReceiptIds Bridge::ReadPersonalClaimReceiptIds(const std::string& scope) {
    // What can't be read stays owed, and the next press names it again.
    return ParseOrNone<PersonalClaimReceiptIds>(Preferences::GetText(scope + PersonalIds))
        .value_or(PersonalClaimReceiptIds());
}

// Needs both the flag and the id: an id in the list counts for nothing while the flag isn't 1.
bool Bridge::IsPersonalClaimReceiptAuthorized(const std::string& scope, const std::string& id) {
    return !id.empty() && IsPersonalClaimRequested(scope) &&
           std::ranges::count(ReadPersonalClaimReceiptIds(scope).ids, id);
}

// Returns true if it wrote something, and leaves the saving to the caller so that several receipts
// can share one save. An id that is already listed but lacks the flag isn't added twice; the flag
// alone is then what changes.
bool Bridge::AddAuthorizedPersonalReceipt(const std::string& scope, const std::string& id) {
    if (scope.empty() || id.empty() || IsPersonalClaimReceiptAuthorized(scope, id)) return false;
    PersonalClaimReceiptIds covered = ReadPersonalClaimReceiptIds(scope);
    if (!std::ranges::count(covered.ids, id)) covered.ids.push_back(id);
    Preferences::SetText(scope + PersonalIds, ToJson(covered));
    Preferences::SetInt(scope + PersonalRequested, 1);
    return true;
}

void Bridge::PersistPersonalClaimIntent(const std::string& scope, const std::string& id) {
    if (AddAuthorizedPersonalReceipt(scope, id)) SaveOrLog();
}

// Callers in this file pass true, which turns this into a plain question whether a wish with at
// least one id is stored for the scope.
bool Bridge::ShouldRetryPersonalClaim(const std::string& scope, bool hasDeliverableReward) {
    return hasDeliverableReward && IsPersonalClaimRequested(scope) && !ReadPersonalClaimReceiptIds(scope).ids.empty();
}

std::string Bridge::ScopeOf(const Record& receipt) const {
    return ScopeKey(account, receipt.containerId, receipt.cycleId);
}

Bridge::Receipt Bridge::GetPendingLeaderboardReceipt() const {
    return Ledger().GetLeaderboardForClaim(ContainerId(), true);
}

// Before a receipt exists, the wish is kept under the bridge's current key. Once there is one, its
// own container and cycle decide, so a receipt from cycle 3 keeps its wish even while cycle 4 is
// running.
std::string Bridge::GetLeaderboardIntentScope(const Receipt& receipt) const {
    return receipt ? ScopeOf(*receipt) : key;
}

bool Bridge::QueuedLeaderboardClaim() const {
    return Ready() && IsLeaderboardClaimRequested(GetLeaderboardIntentScope(GetPendingLeaderboardReceipt()));
}

bool Bridge::IsReceiptAuthorized(const Record& receipt) const {
    // With no user signed in, nothing counts as authorized.
    if (account.userId.empty()) return false;
    return receipt.IsLeaderboard() ? IsLeaderboardClaimRequested(ScopeOf(receipt))
                                   : IsPersonalClaimReceiptAuthorized(ScopeOf(receipt), receipt.Id());
}

// Each receipt is checked against its own scope, so a wish from another container or cycle counts
// here too.
bool Bridge::HasAuthorizedPersonalReward() const {
    return std::ranges::any_of(Ledger().GetPending(false),
        [this](const Record& receipt) { return receipt.CanBeginDelivery() && IsReceiptAuthorized(receipt); });
}

void Bridge::PersistDisplayedPersonalIntents() {
    bool hasChanged = false;
    // The |= still makes the call when hasChanged is already true; a short-circuiting || would
    // skip the receipts after the first new one.
    for (const Record& receipt : Ledger().GetPersonalReceipts())
        if (receipt.CanBeginDelivery()) hasChanged |= AddAuthorizedPersonalReceipt(ScopeOf(receipt), receipt.Id());
    if (!hasChanged) return;
    SaveOrLog();
    // Lets the next tick try the local grant at once instead of waiting out the interval.
    nextLocalClaimRetry = 0;
}

// A scope's wish goes as a whole or not at all. With ids A and B stored and just A delivered, both
// keys stay. An id that has no receipt in the ledger counts as undelivered and so keeps the wish
// too.
void Bridge::ClearDeliveredPersonalIntents() {
    const RushRewards receipts = Ledger().GetPersonalReceipts();
    const auto isDelivered = [&](const std::string& id) {
        const auto found = std::ranges::find(receipts, id, &Record::Id);
        return found != receipts.end() && found->IsDelivered();
    };
    for (const Record& receipt : receipts) {
        const std::string scope = ScopeOf(receipt);
        // This also rules out an empty id list, for which all_of would be true. After a scope is
        // cleared, its remaining receipts fail here, so it is saved once.
        if (!ShouldRetryPersonalClaim(scope, true) ||
            !std::ranges::all_of(ReadPersonalClaimReceiptIds(scope).ids, isDelivered))
            continue;
        Preferences::DeleteKey(scope + PersonalRequested);
        Preferences::DeleteKey(scope + PersonalIds);
        SaveOrLog();
    }
}

void Bridge::ClearConfirmedLeaderboardIntents() {
    for (const Record& receipt : Ledger().GetLeaderboardReceipts()) {
        const std::string intent = ScopeOf(receipt) + LeaderboardRequested;
        // Delivery alone isn't enough: a reward granted locally keeps its wish until the receipt
        // is also marked as claimed, so that later ticks still make the server claim.
        if (!receipt.sdkClaimed || !receipt.IsDelivered() || !Preferences::HasKey(intent)) continue;
        Preferences::DeleteKey(intent);
        SaveOrLog();
    }
}

// ---- the press on Claim

void Bridge::RefreshWalletUi() { GlimraRushRewardPopup::RefreshCoins(); }

ClaimIntent Bridge::QueueClaimIntent(bool leaderboard) {
    if (!Ready()) return ClaimIntent::NotReady;
    // A single receipt under review blocks new wishes of both kinds.
    if (Ledger().ReviewCount() > 0) return ClaimIntent::NeedsReview;
    try {
        Ledger().CaptureEarned();
        return leaderboard ? QueueLeaderboardIntent() : QueuePersonalIntent();
    } catch (const std::exception& error) {
        lastError = std::string("Rush personal reward unavailable: ") + error.what();
        return ClaimIntent::NeedsReview;
    }
}

// It also covers the milestones that were left.
ClaimIntent Bridge::QueueLeaderboardIntent() {
    const Receipt receipt = GetPendingLeaderboardReceipt();
    // Without a receipt the press counts only if the owner's data shows a finished race waiting
    // for its claim.
    if (!receipt && !owner->currentData.isFinishedPendingClaim) return ClaimIntent::NotReady;
    // The wish is saved before any grant is tried, so a crash in between leaves it for later
    // ticks. The times go back to zero just on the first press; pressing again doesn't start the
    // retries over here.
    if (const std::string scope = GetLeaderboardIntentScope(receipt); !IsLeaderboardClaimRequested(scope)) {
        Preferences::SetInt(scope + LeaderboardRequested, 1);
        SaveOrLog();
        nextClaimRetry = nextLocalClaimRetry = nextSync = 0;
    }
    PersistDisplayedPersonalIntents();
    return TryGrantFinalizedLeaderboardLocally(receipt);
}

ClaimIntent Bridge::QueuePersonalIntent() {
    if (!Ledger().HasDeliverablePersonalReward()) return ClaimIntent::NotReady;
    PersistDisplayedPersonalIntents();
    bool grantedNow = false;
    // Names the container and cycle on show, whereas the retry in RetryLocalGrants leaves them out
    // to cover all cycles.
    owner->TryGrantSorvanRewardsLocally(nullptr, false, grantedNow, ContainerId(), cycle);
    ClearDeliveredPersonalIntents();
    return AfterLocalGrant(grantedNow);
}

ClaimIntent Bridge::TryGrantFinalizedLeaderboardLocally(Receipt receipt) {
    if (!Ready()) return ClaimIntent::AwaitsServer;
    const StreakTournamentDataPtr shown = DisplayData();
    // With no receipt, one is made from the displayed data, which must be finished and of the
    // bridge's own cycle. If cycle is 8 while the display still shows 7, the claim waits for the
    // server.
    if (!receipt && (!shown->IsFinished() || CycleOf(shown) != cycle)) return ClaimIntent::AwaitsServer;
    try {
        if (!receipt) receipt = SorvanRushClaimRecovery::CreateReceipt(ContainerId(), account.userId, shown);
        bool grantedNow = false;
        return AfterLocalGrant(owner->TryGrantSorvanRewardsLocally(&*receipt, true, grantedNow));
    } catch (const std::exception& error) {
        // The stored wish is left alone, so a later tick can try again.
        lastError = std::string("Final Rush reward unavailable: ") + error.what();
        return ClaimIntent::AwaitsServer;
    }
}

// Turns the outcome of a local grant into the answer for the press, and refreshes the display only
// when something was granted.
ClaimIntent Bridge::AfterLocalGrant(bool isGranted) {
    if (!isGranted) return Ledger().ReviewCount() > 0 ? ClaimIntent::NeedsReview : ClaimIntent::Queued;
    Apply();
    RefreshWalletUi();
    return ClaimIntent::Granted;
}

// ---- the claim on the server

Task<bool> Bridge::ClaimAsync(bool leaderboard) {
    // One claim at a time; isBusy stays raised across the awaits below until this coroutine ends.
    if (!Ready() || isBusy) co_return false;
    if (leaderboard ? !QueuedLeaderboardClaim()
                    : !ShouldRetryPersonalClaim(key, true) && !HasAuthorizedPersonalReward())
        co_return false;
    // Keeps the bridge alive while the claim is suspended.
    const auto self = shared_from_this();
    const RaisedFlag busy(isBusy);
    // The container and account as they were at the start. Later steps compare against them to
    // notice that either has changed.
    const Errand errand{container, account};
    try {
        auto claiming = RunClaimAsync(errand, leaderboard);
        co_return co_await claiming;
    } catch (const std::exception& error) {
        lastError = error.what();
    }
    co_return false;
}

// The order matters: a running sync ends first, then the leaderboard is reserved on the server,
// and only then are rewards delivered. Since the container or account may change during a wait,
// the errand is checked again after the awaits, and a stale one gives up with false.
Task<bool> Bridge::RunClaimAsync(Errand errand, bool leaderboard) {
    if (IsRunning(sync)) co_await sync;
    if (!Current(errand)) co_return false;
    if (leaderboard) {
        auto claiming = ClaimLeaderboardOnServerAsync(errand);
        const bool isClaimed = co_await claiming;
        if (!isClaimed || !Current(errand)) co_return false;
    }
    auto delivering = owner->ClaimSorvanPendingRewardsAsync(leaderboard);
    const bool isDelivered = co_await delivering;
    if (!Current(errand)) co_return false;
    // Caught in ClaimAsync, which keeps the text in lastError. The wishes aren't cleared, so the
    // retry can take them up.
    if (!isDelivered) throw InvalidOperationException(Ledger().LastError());
    ClearDeliveredPersonalIntents();
    lastError = "None";
    if (leaderboard) {
        // Dropped before the sync, so that the finished race isn't carried on once its claim is
        // through.
        finishedSnapshot = nullptr;
        auto advancing = SynchronizeAsync();
        co_await advancing;
    }
    isDirty = true;
    if (Current(errand)) Apply();
    co_return true;
}

Task<bool> Bridge::ClaimLeaderboardOnServerAsync(Errand errand) {
    Receipt receipt = GetPendingLeaderboardReceipt();
    // Already claimed on the server, so RunClaimAsync can go straight to delivery.
    if (receipt && receipt->sdkClaimed) co_return true;
    // Stays true when a receipt already exists; the container is asked just for a race that has
    // none yet.
    bool isDirect = true;
    if (!receipt) {
        auto syncing = SynchronizeAsync();
        const bool isSynced = co_await syncing;
        if (!isSynced || !Current(errand)) co_return false;
        isDirect = !container->CanClaimLeaderboard();
        // Neither the container nor a finished snapshot can vouch for the result, so no receipt is
        // made from it.
        if (isDirect && !finishedSnapshot)
            throw InvalidOperationException("Waiting for the server to finalize the race / Yarış sonucu bekleniyor.");
        receipt = SorvanRushClaimRecovery::CreateReceipt(ContainerId(), account.userId, DisplayData());
        bool grantedNow = false;
        // The outcome isn't looked at: the server claim below is made whether or not the reward
        // could be granted locally.
        owner->TryGrantSorvanRewardsLocally(&*receipt, true, grantedNow);
    }
    while (Current(errand) && Ledger().IsBusy()) co_await NextFrame();  // as with the sync that a grant begins
    if (!Current(errand)) co_return false;
    auto reserving = Ledger().ReserveLeaderboardAsync(*receipt, ServerClaimOf(errand, *receipt, isDirect));
    const bool isReserved = co_await reserving;
    // When the owner is gone, a failed reservation ends quietly with false rather than an
    // exception.
    if (!isReserved && owner) throw InvalidOperationException(Ledger().LastError());
    co_return isReserved;
}

// The parameters are taken by value so that they live on in the suspended coroutine. A failed
// result becomes an exception carrying its error text.
static Task<SorvanRushRewardLedger::ClaimResult> ClaimThrough(
    std::shared_ptr<IStreakTournamentContainer> container, int cycleId, CancellationToken token) {
    auto claiming = container->ClaimLeaderboardRewardAsync(cycleId, token);
    const auto claimed = co_await claiming;
    if (claimed.IsFailure()) throw InvalidOperationException(claimed.Error().ToString());
    co_return claimed.Value();
}

// The container claims only a race that it holds as finished; any other goes to the server directly.
SorvanRushRewardLedger::ServerClaim Bridge::ServerClaimOf(const Errand& errand, const Record& receipt, bool isDirect) {
    // Captures copies, since the ledger may run this after the caller's references have ended. The
    // errand is checked when the claim actually runs, not when it is built.
    return [self = shared_from_this(), errand, receipt, isDirect](CancellationToken token) {
        self->EnsureCurrent(errand);
        if (!isDirect) return ClaimThrough(errand.container, receipt.cycleId, token);
        return self->ClientFor(errand)->ClaimLeaderboardRewardAsync(receipt.containerId, receipt.cycleId, token);
    };
}

// ---- what was left over

void Bridge::RetryQueuedClaimsIfReady() {
    if (!Ready() || Ledger().ReviewCount() > 0) return;
    const double now = Time::RealSinceStart();
    // Local grants come before the network checks, so they are tried offline as well.
    if (now >= nextLocalClaimRetry) {
        nextLocalClaimRetry = now + SecondsBetweenLocalRetries;
        RetryLocalGrants();
    }
    // Ready() is asked again because the local grants above may have called Apply().
    if (!Ready() || isBusy || Ledger().IsBusy() || IsRunning(queuedClaimTask) || now < nextClaimRetry) return;
    if (Ledger().ReviewCount() > 0 || !IsNetworkReachable() || !Cloud::FindSyncedStorage()) return;
    // A queued leaderboard claim goes first; personal rewards get an online claim of their own
    // only when there is none.
    const bool leaderboard = QueuedLeaderboardClaim();
    if (!leaderboard && !HasAuthorizedPersonalReward()) return;
    // Set before the claim starts, so a failed one waits too: begun at second 100, the next comes
    // no sooner than 115, unless a new leaderboard press resets the time.
    nextClaimRetry = now + SecondsBetweenOnlineRetries;
    queuedClaimTask = RetryQueuedClaimAsync(leaderboard);
}

void Bridge::RetryLocalGrants() {
    bool grantedNow = false;  // one call grants the milestones of all cycles
    if (HasAuthorizedPersonalReward()) owner->TryGrantSorvanRewardsLocally(nullptr, false, grantedNow);
    // Runs even if nothing was granted just now, to clear wishes whose receipts were delivered on
    // another path.
    ClearDeliveredPersonalIntents();
    ClearConfirmedLeaderboardIntents();
    AfterLocalGrant(grantedNow);

    // Read after the grants and clearing above, so that it reflects what they left.
    const Receipt receipt = GetPendingLeaderboardReceipt();
    if (QueuedLeaderboardClaim() && (receipt || owner->currentData.isFinishedPendingClaim))
        TryGrantFinalizedLeaderboardLocally(receipt);
}

Task<void> Bridge::RetryQueuedClaimAsync(bool leaderboard) {
    const auto self = shared_from_this();
    auto claiming = ClaimAsync(leaderboard);
    const bool isDone = co_await claiming;
    // The player may have changed during the claim, in which case the new session's wishes and
    // wallet are left alone.
    if (!isDone || !SameSession()) co_return;
    ClearConfirmedLeaderboardIntents();
    RefreshWalletUi();
}

}
