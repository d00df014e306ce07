#pragma once
#include "app/services/cloud_save/CloudAccount.h"
#include "liveops/tournament/server/SorvanRushClaimRecovery.h"

namespace Nakama::StreakTournament {
class StreakTournamentContainerHandler;
}

namespace GlimraRush {

namespace Cloud = VroskTemplate::NakamaIntegration;

bool IsNetworkReachable();

// Keeps the signed-in account's journal of rewards, in the preferences and in the cloud, and hands each to the wallet
// once. Whoever switches the server mode on makes it with make_shared, gives it to the manager and ticks it.
// Its tasks run one at a time and never fail: they answer false, and LastError says why.
class SorvanRushRewardLedger : public std::enable_shared_from_this<SorvanRushRewardLedger> {
public:
    using ClaimResult = Tournament::StreakTournamentClaimLeaderboardRewardResult;
    using ServerClaim = Callback<Task<ClaimResult>(CancellationToken)>;
    struct Wallet {
        Callback<bool(const RushPendingReward&)> canGrant;
        Callback<void(const RushPendingReward&)> grant;
        Callback<bool(const RushPendingReward&)> isAuthorized;  // the player has asked for it
        bool IsWhole() const { return canGrant && grant && isAuthorized; }
    };

    void Tick();  // works every 5 s at most
    void Dispose();
    bool IsBusy() const { return isBusy; }
    bool IsReady() const { return isLoaded && SameSession(); }
    const std::string& Status() const { return status; }
    const std::string& LastError() const { return lastError; }
    std::string Report() const;  // for testers

    // ---- Questions. Until it is ready, it has no records.
    bool HasDeliverablePersonalReward() const;
    int PendingCount() const;
    int DeliveredCount() const;
    int ServerClaimPendingCount() const;
    int ReviewCount() const;  // records that a person must look at
    RushRewards GetPending(bool includeLeaderboard) const;  // all that aren't delivered
    RushRewards GetPersonalReceipts() const;
    RushRewards GetLeaderboardReceipts() const;
    std::optional<RushPendingReward> GetLeaderboardForClaim(
        const std::string& containerId, bool includeDeliveredServerPending) const;

    // ---- Of whatever journal is loaded
    bool IsMilestoneDelivered(const std::string& containerId, int cycleId, int milestoneId) const;
    bool IsLeaderboardDelivered(const std::string& containerId, int cycleId) const;
    bool IsLeaderboardServerClaimed(const std::string& containerId, int cycleId) const;

    // ---- Work. The two that answer at once throw their failures.
    Task<bool> SynchronizeAsync();
    void CaptureEarned();  // writes down the milestones reached, then claims them in the service
    Task<bool> ReserveLeaderboardAsync(RushPendingReward receipt, ServerClaim claim);
    Task<bool> DeliverPendingAsync(Wallet wallet, bool includeLeaderboard);  // each reserved in the cloud first
    // With the leaderboard: whether its reward is delivered now. Without: whether anything was granted.
    bool TryDeliverLocally(const std::string& containerId, int cycleId,
        const std::optional<RushPendingReward>& finalizedLeaderboard, const Wallet& wallet, bool includeLeaderboard,
        bool& grantedNow);

private:
    using Test = Callback<bool(const RushPendingReward&)>;

    bool SameSession() const;
    void EnsureSession() const;
    Task<bool> RunAsync(Callback<Task<void>(CancellationToken)> operation);

    // Every merge and every wait may move the records: look them up again by id.
    const RushPendingReward* Find(const std::string& id) const;
    RushPendingReward* Find(const std::string& id);
    RushRewards Select(const Test& test) const;
    void Absorb(const std::optional<RushRewards>& records, const RushSettledRewards& others = {});
    void MergeIn(const std::optional<RushRewards>& records, const RushSettledRewards& others);

    std::string LocalKey() const;
    std::optional<GlimraRushRewardStorage> ReadLocalCopy() const;
    void TryLoadLocalJournal();
    void Persist();
    void WriteDown();  // for the next save
    void ValidateScope(const GlimraRushRewardStorage& copy) const;
    void InitializeEmptyScope(GlimraRushRewardStorage& copy) const;
    static Cloud::Storage GetStorage();
    Task<void> LoadAsync(CancellationToken token);
    Task<void> SyncCloudAsync(CancellationToken token);
    Task<void> CatchUpAsync(bool evenIfClean, CancellationToken token);

    // SorvanRushRewardLedger.Delivery.cpp
    void CaptureEarned(Tournament::StreakTournamentContainerHandler& container);
    Task<void> ReserveAsync(RushPendingReward receipt, ServerClaim claim, CancellationToken token);
    Task<void> DeliverAllAsync(Wallet wallet, bool includeLeaderboard, CancellationToken token);
    Task<void> DeliverOneAsync(std::string id, Wallet wallet, CancellationToken token);
    void AdmitFinalized(const RushPendingReward& receipt, const std::string& containerId, int cycleId);
    bool GrantLocally(const std::string& id, const Wallet& wallet);

    CancellationSource lifetime;
    Cloud::Identity account;
    RushRewards journal;
    RushSettledRewards settled;
    RushPendingReward anySettled = RushPendingReward::AnySettled();  // found in place of each of them
    double nextTick = 0;  // real seconds since the start
    bool isLoaded = false, isBusy = false, isDeliveringLocally = false;
    bool isDirty = false;  // the cloud hasn't confirmed all of it
    std::string status = "Waiting for Sorvan authentication / Sorvan girişi bekleniyor", lastError = "None";
};

}
