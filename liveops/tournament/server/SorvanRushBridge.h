#pragma once
#include "engine/base/DateTime.h"
#include "liveops/tournament/server/SorvanRushRewardLedger.h"

namespace Nakama::StreakTournament {
class IStreakTournamentClient;
}

namespace GlimraRush {

class GlimraRushManager;

// What came of a press on Claim.
enum class ClaimIntent { NotReady, Granted, AwaitsServer, Queued, NeedsReview };

// Plays the tournament on the server: it keeps the account's one container in step, and writes its rules and its race
// into the manager, so that the screens work as they do in the local mode. Whoever switches that mode on makes it with
// make_shared, gives it to the manager together with a ledger, and ticks both. Failures end in LastError.
class SorvanRushBridge : public std::enable_shared_from_this<SorvanRushBridge> {
public:
    explicit SorvanRushBridge(GlimraRushManager* owner);
    void Tick();
    void Dispose();

    // ---- How it stands
    std::string ContainerId() const;  // empty without one
    int CycleId() const { return cycle; }
    Tournament::StreakTournamentDataPtr DisplayData() const;  // or none
    bool CanMap() const;
    bool Ready() const { return isMapped && CanMap(); }
    bool Running() const;
    int Remaining() const;  // seconds
    int Rank() const;  // 0: unknown
    std::string LastSeenTokensKey() const;
    std::string FinishedPopupDismissedKey() const { return key + ".finishedPopupDismissed"; }
    bool HasUnconfirmedMutation() const { return confirmedRevision < mutationRevision; }
    std::string SyncStatus() const;
    static int TutorialCompletionRevision();
    bool IsTutorialStateResolved() const;  // whether the account has seen it is known
    bool TryGetServerVerifiedCycleWindow(DateTime& start, DateTime& end) const;
    bool IsBusy() const { return isBusy; }  // with a claim
    const std::string& LastError() const { return lastError; }

    // ---- Playing
    Task<bool> SynchronizeAsync();
    void Apply();  // into the manager
    bool Join();
    int Win(int& usedMultiplier);  // the tokens earned, and the step of the ladder that gave them
    bool Lose();
    void SetLevelSession(bool active);  // still set at the next start: the level counts as lost
    void SaveUi();

    // ---- Claims: SorvanRushBridge.Claims.cpp. The player's wish is stored first, and the ledger pays only what a
    // stored wish covers. Ticks finish whatever is left over.
    ClaimIntent QueueClaimIntent(bool leaderboard);
    Task<bool> ClaimAsync(bool leaderboard);
    bool QueuedLeaderboardClaim() const;
    bool IsReceiptAuthorized(const RushPendingReward& receipt) const;

    // A scope is what the keys of one cycle of one account begin with.
    struct PersonalClaimReceiptIds {
        std::vector<std::string> ids;
    };
    static bool IsLeaderboardClaimRequested(const std::string& scope);
    static std::string BuildLeaderboardClaimIntentKey(
        const std::string& environment, const std::string& userId, const std::string& containerId, int cycleId);
    static bool AddAuthorizedPersonalReceipt(const std::string& scope, const std::string& id);  // true: to be saved
    static void PersistPersonalClaimIntent(const std::string& scope, const std::string& id);
    static PersonalClaimReceiptIds ReadPersonalClaimReceiptIds(const std::string& scope);
    static bool IsPersonalClaimReceiptAuthorized(const std::string& scope, const std::string& id);
    static bool ShouldRetryPersonalClaim(const std::string& scope, bool hasDeliverableReward);

private:
    using Container = std::shared_ptr<Tournament::StreakTournamentContainerHandler>;
    using Receipt = std::optional<RushPendingReward>;

    // For whom a piece of work began. After each wait it asks whether that still holds.
    struct Errand {
        Container container;
        Cloud::Identity account;
    };
    bool SameSession() const;
    bool Current(const Errand& errand) const;
    void EnsureCurrent(const Errand& errand) const;
    std::shared_ptr<Tournament::IStreakTournamentClient> ClientFor(const Errand& errand) const;

    static bool IsRunning(const AnyTask& task) { return task.IsSet() && !task.IsCompleted(); }
    static int CycleOf(const Tournament::StreakTournamentDataPtr& data) {
        return data && data->race ? data->race->cycleId : -1;
    }
    static std::string ScopeKey(const Cloud::Identity& account, const std::string& containerId, int cycleId);
    SorvanRushRewardLedger& Ledger() const;

    bool SelectContainer();
    void KeepInStep();
    void SetUnavailable();
    void Detach();
    void OnDataUpdated(const Tournament::StreakTournamentDataPtr&) { isDirty = true; }
    void EnterCycle(int cycleId);
    void MapMarkers(const Tournament::StreakTournamentRaceData& race);
    void MapRace(const Tournament::StreakTournamentData& shown);
    void QueueJoinedMarker();
    void RequestMutationSync();

    // SorvanRushBridge.Sync.cpp
    Task<bool> ExchangeAsync(Errand errand, CancellationToken token);
    Task<bool> AdvanceDeliveredCycleAsync(Errand errand, CancellationToken token);
    void TakeAnswer(const Tournament::StreakTournamentSyncResult& result, int expectedCycle);
    void ConfirmMutations(int sentRevision, int sentCycle);

    // SorvanRushBridge.Claims.cpp
    Receipt GetPendingLeaderboardReceipt() const;
    std::string ScopeOf(const RushPendingReward& receipt) const;
    std::string GetLeaderboardIntentScope(const Receipt& receipt) const;
    bool HasAuthorizedPersonalReward() const;
    void PersistDisplayedPersonalIntents();
    ClaimIntent QueueLeaderboardIntent();
    ClaimIntent QueuePersonalIntent();
    ClaimIntent TryGrantFinalizedLeaderboardLocally(Receipt receipt);
    ClaimIntent AfterLocalGrant(bool isGranted);
    Task<bool> RunClaimAsync(Errand errand, bool leaderboard);
    Task<bool> ClaimLeaderboardOnServerAsync(Errand errand);
    SorvanRushRewardLedger::ServerClaim ServerClaimOf(
        const Errand& errand, const RushPendingReward& receipt, bool isDirect);
    void ClearDeliveredPersonalIntents();
    void ClearConfirmedLeaderboardIntents();
    void RetryQueuedClaimsIfReady();
    void RetryLocalGrants();
    Task<void> RetryQueuedClaimAsync(bool leaderboard);
    static void RefreshWalletUi();

    Ref<GlimraRushManager> owner;
    CancellationSource lifetime;
    Cloud::Identity account;
    Container container;
    Tournament::StreakTournamentDataPtr finishedSnapshot;  // of a race that the server holds the player on
    std::string key;  // the scope of the mapped cycle
    int cycle = -1, serverSyncedCycle = -1;
    int duration = 0;  // of a cycle, in seconds
    bool isSelected = false, isMapped = false, isDirty = false, hasElapsed = false, isBusy = false;
    bool hasJoined = false, isJoinedMarkerQueued = false, isTutorialMarkerQueued = false;
    int participationRevision = -1;
    int mutationRevision = 0, confirmedRevision = 0;  // wins and losses of this container and cycle
    double nextSync = 0, nextClaimRetry = 0, nextLocalClaimRetry = 0;  // real seconds since the start
    Task<bool> sync;
    Task<void> queuedClaimTask;
    std::string lastError = "Waiting for Sorvan / Sorvan bekleniyor";
};

}
