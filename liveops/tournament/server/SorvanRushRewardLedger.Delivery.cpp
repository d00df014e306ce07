// From a reached milestone or a final rank to the wallet.
#include "liveops/tournament/server/SorvanRushRewardLedger.h"
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"
#include "engine/base/RaisedFlag.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"

namespace GlimraRush {

using namespace Nakama::StreakTournament;
using Ledger = SorvanRushRewardLedger;
using Record = RushPendingReward;

// ---- milestones

void Ledger::CaptureEarned() {
    std::shared_ptr<IStreakTournamentService> service;
    // Does nothing, and reports nothing, while the ledger or the module is not ready, so callers
    // may call it at every turn.
    if (!IsReady() || !StreakTournamentModule::TryGetApi(service)) return;
    for (const auto& [id, container] : service->Containers()) CaptureEarned(*container);
}

// Each reached milestone goes into the journal first, then to the disk, then to the service as a
// claim, and only then is it marked as claimed. A stop at any point leaves a record from which the
// next call goes on.
void Ledger::CaptureEarned(StreakTournamentContainerHandler& container) {
    using enum StreakTournamentClaimMilestoneStatus;
    const StreakTournamentDataPtr data = container.CurrentData();
    if (!data || !data->race) return;
    // A copy, so that sorting leaves the container's own data alone. The claims have to go out in
    // ascending order.
    std::vector<StreakTournamentMilestone> milestones = data->race->milestones;
    std::ranges::stable_sort(milestones, {}, &StreakTournamentMilestone::milestoneNum);
    for (const StreakTournamentMilestone& milestone : milestones) {
        if (data->race->progress < milestone.requiredProgress) continue;
        const Record earned =
            Record::Create(container.ContainerId(), data->race->cycleId, milestone.milestoneNum, milestone.rewards);
        const std::string id = earned.Id();
        const bool isClaimed = milestone.milestoneNum <= data->race->lastClaimedMilestoneNum;
        if (!Find(id)) {
            if (isClaimed) continue;  // by another device, whose journal has it
            Absorb(RushRewards{earned});
        }
        // Also one that the journal has as claimed: the service saves later, so a kill can make it forget, and it would
        // then refuse every later milestone as out of order.
        if (!isClaimed) {
            // The service is not asked once the race has ended, but the reward stays in the
            // journal.
            if (!container.IsRaceRunning()) continue;
            if (Preferences::AreSavesHeld()) {  // as at a level's end; the next tick goes on
                nextTick = 0;
                return;
            }
            Preferences::Save();  // a claim that the journal could still forget would be lost
            const auto answer = container.ClaimPersonalMilestone(milestone.milestoneNum).status;
            // A refusal ends the whole walk, since the higher milestones would be out of order
            // without this one.
            if (answer != Ok && answer != AlreadyClaimed) return;
        }
        if (Find(id)->sdkClaimed || !Find(id)->IsPending()) continue;
        Find(id)->sdkClaimed = true;
        Persist();
    }
}

// ---- the claim of a final rank

static bool CanBeClaimedAs(const Record* known, const Record& receipt) {
    return known && known->SameReward(receipt) && !known->serverClaimNeedsReview &&
           (known->IsPending() || known->IsDelivered());
}

Task<bool> Ledger::ReserveLeaderboardAsync(Record receipt, ServerClaim claim) {
    return RunAsync([=, this](CancellationToken token) { return ReserveAsync(receipt, claim, token); });
}

// The server forgets a race once it is claimed, so the cloud must hold its reward before.
Task<void> Ledger::ReserveAsync(Record receipt, ServerClaim claim, CancellationToken token) {
    using enum StreakTournamentClaimLeaderboardRewardStatus;
    auto step = LoadAsync(token);
    co_await step;
    Record::Validate(receipt);
    if (!receipt.IsLeaderboard() || !claim)
        throw InvalidOperationException("A leaderboard receipt and claim operation are required.");
    const std::string id = receipt.Id();
    if (!Find(id)) Absorb(RushRewards(1, receipt));
    // A claim that is already on record makes a repeated call succeed without asking the server
    // again.
    if (Find(id)->sdkClaimed) co_return;
    if (!CanBeClaimedAs(Find(id), receipt)) throw InvalidOperationException("Leaderboard reservation needs review.");

    step = SyncCloudAsync(token);
    co_await step;
    // The sync may have brought in what another device did with this receipt, so both questions
    // are asked again before the claim.
    if (Find(id)->sdkClaimed) co_return;
    if (!CanBeClaimedAs(Find(id), receipt))
        throw InvalidOperationException("Leaderboard reservation changed during sync; review required.");

    // Asked on both sides of the claim: before it, so that it is not made for another account, and
    // after it, so that the answer does not go into another account's journal.
    EnsureSession();
    auto claiming = claim(token);
    co_await claiming;
    EnsureSession();
    const auto answer = claiming.Result().status;
    // The wallet is paid but the server says the race is not over. The record is marked for review
    // and saved before the throw below, and CanBeClaimedAs refuses it from then on.
    if (answer == NotFinished && Find(id)->IsDelivered()) {
        Find(id)->serverClaimNeedsReview = true;
        Persist();
    }
    // AlreadyClaimed is as good as Ok, as when the answer to an earlier claim was lost. After
    // anything else the record stays unclaimed.
    if (answer != Ok && answer != AlreadyClaimed)
        throw InvalidOperationException("Leaderboard claim not confirmed; receipt retained: " + EnumName(answer));
    Find(id)->sdkClaimed = true;
    Find(id)->serverClaimNeedsReview = false;
    // Saved on the device before the cloud is told, so a failed sync does not lose the confirmed
    // claim.
    Persist();
    step = SyncCloudAsync(token);
    co_await step;
}

// ---- delivery with the cloud as witness

Task<bool> Ledger::DeliverPendingAsync(Wallet wallet, bool includeLeaderboard) {
    return RunAsync([=, this](CancellationToken token) { return DeliverAllAsync(wallet, includeLeaderboard, token); });
}

Task<void> Ledger::DeliverAllAsync(Wallet wallet, bool includeLeaderboard, CancellationToken token) {
    if (!wallet.IsWhole()) throw ArgumentNullException("grant");
    auto step = CatchUpAsync(true, token);
    co_await step;
    const RushRewards owed = GetPending(includeLeaderboard);
    // The list is a copy, and each record is looked up again by its id, because the syncs in
    // between can change the journal.
    for (const Record& record : owed) {
        step = DeliverOneAsync(record.Id(), wallet, token);
        co_await step;
    }
    EnsureSession();
    // Whatever is authorized and still pending after the round makes the call fail, so the caller
    // cannot take a partial delivery for a complete one. Rewards without the player's wish are
    // left out quietly.
    for (const Record& record : GetPending(includeLeaderboard))
        if (wallet.isAuthorized(record))
            throw InvalidOperationException(
                "Some rewards still require SDK reservation or delivery review; no automatic replay.");
}

// A record that a failure leaves reserved is never taken up again.
Task<void> Ledger::DeliverOneAsync(std::string id, Wallet wallet, CancellationToken token) {
    EnsureSession();
    // This copy is what the record goes back to if the reservation cannot be saved, and what the
    // wallet is paid from.
    const Record reward = *Find(id);
    if (!reward.CanBeginDelivery() || !wallet.isAuthorized(reward)) co_return;
    // Asked before the reservation, so a wallet that is not ready leaves the record free for
    // another try.
    if (!wallet.canGrant(reward)) throw InvalidOperationException("Reward wallet is not ready; nothing was delivered.");
    // A new token for each attempt tells this reservation from one that another device made for
    // the same reward.
    const std::string attempt = Replace(Crypto::NewGuid(), "-", "");
    if (!Find(id)->TryBeginDelivery(attempt)) co_return;
    try {
        Persist();
    } catch (...) {  // nobody has heard of the attempt, so it may begin again
        *Find(id) = reward;
        // The failed save may have left the reservation behind, so the record as it was before is
        // written over it.
        WriteDown();
        throw;
    }
    auto syncing = SyncCloudAsync(token);
    co_await syncing;

    EnsureSession();
    // If two devices reserve the same reward, the merged record can hold only one token. The
    // device that no longer finds its own must not pay, or the reward would be paid twice.
    if (Find(id)->delivery != RushRewardDeliveryState::Delivering || Find(id)->deliveryToken != attempt)
        throw InvalidOperationException(
            "Delivery authorization uncertain; receipt retained for review. No wallet grant attempted.");
    // The wish and the wallet may both have changed during the sync, so they are asked again just
    // before the grant.
    if (!wallet.isAuthorized(reward)) throw InvalidOperationException("Claim intent expired before wallet delivery.");
    if (!wallet.canGrant(reward)) throw InvalidOperationException("Wallet changed during delivery; review required.");
    {
        // The grant and the delivered mark are grouped into one save; written apart, a kill in
        // between could leave a paid reward that still looks owed, or the reverse.
        SavesTogether saves;
        wallet.grant(reward);
        Find(id)->CompleteDelivery(attempt);
        Persist();
        saves.Commit();
    }
    syncing = SyncCloudAsync(token);
    co_await syncing;
}

// ---- delivery at once

static Record TotalOf(const RushRewards& rewards) {
    Record total;
    for (const Record& reward : rewards)
        for (const RewardName& kind : RewardNames)
            if (__builtin_add_overflow(
                    total.amounts.*kind.amount, reward.amounts.*kind.amount, &(total.amounts.*kind.amount)))
                throw InvalidOperationException("The rewards add up to more than a wallet can hold.");
    return total;
}

void Ledger::AdmitFinalized(const Record& receipt, const std::string& containerId, int cycleId) {
    Record::Validate(receipt);
    // The id must be that of this very cycle's leaderboard, so neither a milestone nor the rank of
    // another cycle gets in this way.
    if (receipt.Id() != Record::LeaderboardIdOf(containerId, cycleId))
        throw InvalidOperationException("A finalized leaderboard receipt is required.");
    // A receipt that is already settled must not be absorbed again, or it would come back as owed.
    if (settled.Has(receipt.Id())) return;
    const Record* known = Find(receipt.Id());
    if (!known) Absorb(RushRewards{receipt});
    else if (!known->SameReward(receipt))
        throw InvalidOperationException("Final leaderboard reward changed; review required.");
}

bool Ledger::GrantLocally(const std::string& id, const Wallet& wallet) {
    EnsureSession();
    const Record reward = *Find(id);
    // The same questions as in the selection of TryDeliverLocally, asked again because each grant
    // before this one in the loop has changed the wallet.
    if (!reward.CanBeginLocalDelivery() || !wallet.isAuthorized(reward)) return false;
    if (!wallet.canGrant(reward)) throw InvalidOperationException("Reward wallet is not ready.");
    return Zubrik::LiveOpsRewards::LiveOpsRewardDelivery::TryGrant(
        Find(id), reward.IsOwedLocally(), [this] { Persist(); }, [&] { wallet.grant(reward); });
}

bool Ledger::TryDeliverLocally(const std::string& containerId, int cycleId,
    const std::optional<Record>& finalizedLeaderboard, const Wallet& wallet, bool includeLeaderboard,
    bool& grantedNow) {
    grantedNow = false;
    // The flag refuses a second call from within a running one, for instance from something the
    // wallet's grant sets off.
    if (!IsReady() || isDeliveringLocally || !wallet.IsWhole()) return false;
    {
        // Bound to the block, so it is lowered when an exception leaves it too.
        const RaisedFlag running(isDeliveringLocally);
        // The final receipt and newly reached milestones enter the journal before the selection,
        // so that this same call can pay them.
        if (finalizedLeaderboard) AdmitFinalized(*finalizedLeaderboard, containerId, cycleId);
        CaptureEarned();
        const RushRewards due = Select([&](const Record& one) {
            if (!one.CanBeginLocalDelivery() || !wallet.isAuthorized(one)) return false;
            // Milestones of any cycle are due, but a leaderboard only for the cycle asked about,
            // and only when its claim is on record or the caller has brought the final receipt.
            return !one.IsLeaderboard() ||
                   (includeLeaderboard && one.Id() == Record::LeaderboardIdOf(containerId, cycleId) &&
                       (one.sdkClaimed || finalizedLeaderboard));
        });
        // The sum is tested before the first grant: two rewards may each fit and still be too much
        // together, and then none is paid.
        if (!due.empty() && !wallet.canGrant(TotalOf(due)))
            throw InvalidOperationException("Reward wallet is not ready.");
        // The operator does not stop at the first success, so every record gets its turn.
        for (const Record& record : due) grantedNow |= GrantLocally(record.Id(), wallet);
    }
    lastError = "None";
    if (grantedNow) {
        status = "Wallet granted locally; server sync pending / Ödül yerelde verildi, sunucu kaydı bekliyor";
        // Nobody waits for this sync: the player has the reward already, and the cloud learns of
        // it later.
        SynchronizeAsync().Forget();
    }
    // With the leaderboard included, the answer is whether that prize has been delivered, even by
    // an earlier call; grantedNow alone tells whether this call paid anything.
    return includeLeaderboard ? IsLeaderboardDelivered(containerId, cycleId) : grantedNow;
}

}
