#pragma once
#include "backend/liveops/battle_pass/IBattlePassService.h"
#include "engine/base/PerRun.h"
#include "liveops/foundation/LiveOpsLevelReceiptStore.h"
#include "liveops/season_pass/PassSaves.h"
#include "liveops/season_pass/server/ServerPassData.h"

namespace Nakama::BattlePass {
class BattlePassDebugService;
}

namespace GlimraPass {

class PassProgression;

// Ties the pass to the server's battle pass. The server gives tiers, times, the premium track and what was claimed
// elsewhere; the device reports its tokens and claims, and neither ever takes a claim from the other. It stores nothing
// of its own. PassServerMode drives it. Main thread.
class SorvanBattlePassBridge {
public:
    using Data = ServerPassData::Data;
    using Timing = Nakama::FeatureInstanceTiming;
    using Receipt = VroskTemplate::LiveOpsReceipts::LiveOpsLevelReceipt;
    using Identity = VroskTemplate::LiveOpsReceipts::LiveOpsReceiptIdentity;

    // Unscaled seconds between two attempts.
    static constexpr double RolloverRetrySeconds = 60, ClaimSyncRetrySeconds = 15, ReceiptBindingRetrySeconds = 30;

    // ---- life, container and sync: SorvanBattlePassBridge.cpp
    static void Initialize(PassConfig* passConfig, PassRewardTable* itsTable);  // both are written to
    static void TryAttach();
    static void Shutdown();
    static void Tick();  // once a frame
    static void RefreshActiveContainer();
    static void MarkSnapshotDirty() { state->_snapshotDirty = true; }  // the next tick applies it
    static void RequestSnapshotApply() { MarkSnapshotDirty(); }
    static void RequestSync();  // those that come during a sync make one more
    static Task<bool> SyncAsync();  // true: the server answered
    static Task<void> RefreshAfterRolloverAsync();

    static bool HasContainer() { return state->_container != nullptr; }
    static bool IsReady() { return HasContainer() && state->_container->HasSyncedOnce() && CurrentData(); }
    static bool IsSeasonOfTimer();  // the container holds the season whose tokens and claims the device has loaded
    static std::string ActiveContainerId() { return HasContainer() ? state->_container->ContainerId() : ""; }
    static std::string ActiveBackendInstanceId() {
        return HasContainer() ? state->_container->BackendInstanceId() : "";
    }
    static bool TryGetTiming(Timing& timing);
    static bool IsSyncInProgress() { return IsRunning(state->_syncTask); }
    static bool IsClaimSyncPending() { return state->_claimSyncPending; }
    static std::string LastSyncStatus();
    static std::string LastSyncError() { return state->lastSync.error; }
    static std::optional<DateTime> LastSyncUtc() { return state->lastSync.utc; }
    static bool LastSyncUsedCache() { return state->lastSync.usedCache; }

    // ---- from the server's data to the pass: .Snapshot.cpp
    static void ApplyReadySnapshotBeforeSeasonInitialization();
    static void ApplySnapshot();
    static bool ApplyServerConfig(const Data& data);  // true: there are new tiers
    static void ApplyClaimState(const Data& data);
    // True when the device learnt of a claim; reported: the container did.
    static bool ApplyTrackClaims(
        const Data& data, const std::string& trackId, int season, bool premium, bool& reported);
    static void TryApplySnapshotMaxLives();

    static int ConfiguredTokensEasy() { return state->_tokensEasy; }
    static int ConfiguredTokensMedium() { return state->_tokensMedium; }
    static int ConfiguredTokensHard() { return state->_tokensHard; }
    static int ConfiguredTokensVeryHard() { return state->_tokensVeryHard; }
    static bool HasCompleteReceiptAwardConfig() { return state->_hasCompleteReceiptAwardConfig; }
    static std::optional<int> CloudTokenBalance();
    static std::string ReadTag(const std::string& key);
    static std::string ConfiguredProductId() { return ReadTag(ServerPassData::ProductIdTag); }
    static std::optional<int> ConfiguredPremiumMaxLives();
    static bool IsPremiumTierOneClaimed() { return IsReady() && ServerPassData::IsTierOneClaimed(*CurrentData()); }
    static bool IsPremiumUnlocked() { return IsReady() && ServerPassData::IsPremiumOpen(*CurrentData()); }

    // ---- claims and the premium track: .Claims.cpp
    enum class PremiumUnlockResult {
        Success,
        LegacyFallback,  // the server runs no pass: buy it on the device
        NotReady,
        OnlineRequired,  // nothing was charged
        PaymentFailed,
        ServerPending,  // paid; later syncs open the track
        Failed
    };
    class GlimraPassIapPaymentProvider;
    static constexpr const char* PaidProductId = "glimrapass_zubrik:paid";  // for a pass that the store has delivered
    static std::shared_ptr<Nakama::BattlePass::IBattlePassPaymentProvider> PaymentProvider();

    static int GetTokensForDifficulty(int difficulty);  // a LevelData::Difficulty
    static std::optional<int> GetPremiumMaxLivesForClaim();
    static bool CanClaim(const std::string& trackId, int tierNumber);  // what TryClaim would say, and claims nothing
    static bool TryClaim(const std::string& trackId, int tierNumber);  // true also without a container
    static void NotifyLocalTokensChanged() { RequestSync(); }
    static Task<PremiumUnlockResult> TryUnlockPremiumAsync(std::string productId, CancellationToken token = {});

    // ---- won levels, which count only inside a season that the server has confirmed: .Receipts.cpp
    static bool TryProcessLevelReceipt(const Receipt& receipt);  // true: it has been counted
    static void ReplayPendingPassReceipts(PassProgression* progression, int season);
    static bool TryGetVerifiedReceiptBinding(Identity& identity, Timing& timing, int& season);
    static void PublishVerifiedReceiptBinding();
    static Task<void> TryPublishServerAnchoredReceiptBindingAsync();  // also binds the earlier levels of this run
    static bool HasServerReceiptBindingForCurrentIdentity();
    static bool IsServerReceiptBindingFor(const Identity& identity);
    static bool IsReceiptForTiming(const Receipt& receipt, const std::string& instanceId, const Timing& timing);

    // ---- for testers; each change is made on both sides, then checked by a sync: .Debug.cpp
    static Task<bool> DebugSynchronizeAndVerifyAsync();
    static Task<bool> DebugResetAllAsync();
    static Task<bool> DebugResetProgressAsync();
    static Task<bool> DebugSetPremiumLockedAsync(bool locked);
    static Task<bool> DebugResetMigrationStateAsync();
    static bool IsDebugOperationInProgress() { return kept->isDebugOperationInProgress; }
    static std::string LastDebugOperation() { return kept->lastDebugOperation; }
    static std::string LastDebugError() { return kept->lastDebugError; }
    static int CalculateLegacySeasonIndex();  // by the calendar that the pass had before the server's
    static bool TryGetTrackDiagnostics(
        const std::string& trackId, int& milestoneCount, int& claimedCount, bool& locked, bool& requirementsValid);
    static bool TryGetClaimConsistency(int& localFree, int& cloudFree, int& localPremium, int& cloudPremium);
    static bool ClaimsMatch(const PassNumberSet& localClaims, const std::string& trackId);

private:
    using DataPtr = Nakama::BattlePass::BattlePassDataPtr;
    using DebugService = Nakama::BattlePass::BattlePassDebugService;
    using Mutation = Callback<Task<Nakama::BattlePass::Outcome<DataPtr>>(DebugService&)>;

    struct SyncDiagnostics {
        std::string status, error = "None";  // no status: none was asked for
        std::optional<DateTime> utc;
        bool usedCache = false;
    };
    // Until the next Shutdown. The "At" are unscaled seconds.
    struct State {
        std::shared_ptr<Nakama::BattlePass::IBattlePassService> _service;
        Nakama::BattlePass::BattlePassContainerPtr _container;
        PassConfig* _passConfig = nullptr;
        PassRewardTable* rewardTable = nullptr;
        bool _attached = false, _snapshotDirty = false, _livesSnapshotPending = false;
        std::string _activeContainerId, _activeBackendInstanceId, _appliedConfigBackendInstanceId;
        int _tokensEasy = 0, _tokensMedium = 0, _tokensHard = 0, _tokensVeryHard = 0;
        bool _hasCompleteReceiptAwardConfig = false;

        Task<bool> _syncTask;
        bool _syncPending = false, _claimSyncPending = false, isServerBehind = false;
        std::string _claimSyncContainerId;
        double _nextClaimSyncRetryAt = 0, nextTokenSyncAt = 0, nextFirstSyncAt = 0;
        SyncDiagnostics lastSync;

        Task<void> _rolloverTask;
        double _nextRolloverRetryAt = 0;
        std::optional<DateTime> _lastKnownSeasonEndUtc;

        Task<void> _serverReceiptBindingTask;
        std::optional<CancellationSource> _serverReceiptBindingCancellation;
        std::string _serverReceiptBoundInstanceId;
        Identity serverReceiptBoundIdentity;
        double _nextServerReceiptBindingRetryAt = 0;
    };
    // For the whole run.
    struct Kept {
        int _serverReceiptBindingGeneration = 0;  // counts shutdowns
        int _legacyFirstRunStartTimestamp = 0, _legacyFirstDurationDays = 0, _legacyDurationDays = 0;
        bool isDebugOperationInProgress = false;
        std::string lastDebugOperation = "None", lastDebugError = "None";
    };
    static PerRun<State> state;
    static PerRun<Kept> kept;

    static bool IsRunning(const AnyTask& task) { return task.IsSet() && !task.IsCompleted(); }
    static DataPtr CurrentData() { return HasContainer() ? state->_container->CurrentData() : nullptr; }
    static void OnTrackUnlocked(const std::string&) { MarkSnapshotDirty(); }
    static void OnContainerDataUpdated(const DataPtr&) { MarkSnapshotDirty(); }
    static void SetContainer(Nakama::BattlePass::BattlePassContainerPtr container);
    static void ResetSyncDiagnostics() { state->lastSync = {}; }

    static void BindReceiptsWhenDue();
    static void RetryClaimsWhenDue();
    static void ReportTokensWhenDue();
    static void RollOverWhenDue();
    static void SyncNewContainerWhenDue();
    static ServerPassData::Amounts BalanceToReport();
    static Task<bool> SyncOnceAsync();
    static bool FailSync(std::string error);

    static void ApplyServerTiming();
    static void MergeTokens(const Data& data);
    static void RebuildScreens();
    static bool IsLegacyClaimReviewRequiredFor(const std::string& instanceId);

    static Task<void> BindToFreshListAsync(Identity identity, int season, CancellationToken token);
    static bool TryCount(PassProgression& progression, const Receipt& pending, const Timing& timing, int season);

    static Task<bool> RunDebugMutationAsync(std::string operation, Mutation mutation, Callback<void()> applyLocalState,
        Callback<bool(const Data&)> verifyServerState);
    // Gives the error, or an empty text.
    static Task<std::string> MutateAndVerifyAsync(std::shared_ptr<DebugService> service, Mutation mutation,
        Callback<void()> applyLocalState, Callback<bool(const Data&)> verifyServerState);
};

}
