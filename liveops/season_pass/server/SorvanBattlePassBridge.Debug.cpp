// What testers do to the server's pass, and how it compares with the device's.
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "backend/liveops/battle_pass/BattlePassDebugService.h"
#include "engine/base/Log.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "sdk/DravikServices.h"

namespace GlimraPass {

namespace {
using Bridge = SorvanBattlePassBridge;
using namespace Nakama::BattlePass;
using namespace ServerPassData;

// Without a timer this is 0, which can't be told from a real season 0. TryGetClaimConsistency
// therefore tests the timer itself.
int CurrentSeason() { return PassTimer::instance ? PassTimer::instance->CurrentSeasonIndex() : 0; }

void ResetProgress() {
    if (PassProgression::instance) PassProgression::instance->DebugResetProgress();
}

void ResetPurchase() {
    if (PassPurchaseManager::instance) PassPurchaseManager::instance->DebugResetPurchase();
}

BattlePassDebugService::Changed ResetServer(BattlePassDebugService& server) { return server.ResetAsync(); }
}

// ---- changes

Task<bool> Bridge::DebugResetAllAsync() {
    // Runs only after the server has accepted its own reset. The claims go first, because their
    // season index is read from the timer that is reset last.
    const auto resetDevice = [] {
        if (PassTimer::instance) PassClaimSave::ClearSeason(CurrentSeason());
        ResetProgress();
        ResetPurchase();
        if (PassTimer::instance) PassTimer::instance->DebugResetAll();
    };
    return RunDebugMutationAsync("Reset all", &ResetServer, resetDevice, &IsFullyReset);
}

Task<bool> Bridge::DebugResetProgressAsync() {
    // The check wants a balance of exactly 0 after the sync. That sync reports the device's own
    // total, so the device must be at 0 by then too.
    return RunDebugMutationAsync(
        "Reset progress", [](DebugService& server) { return server.SetTokensAsync({{TokenBalanceKey, 0}}); },
        &ResetProgress, [](const Data& data) { return ReadBalance(data, TokenBalanceKey) == 0; });
}

Task<bool> Bridge::DebugSetPremiumLockedAsync(bool locked) {
    return RunDebugMutationAsync(
        locked ? "Reset premium" : "Unlock premium",
        [locked](DebugService& server) { return server.SetTrackLockedAsync(PremiumTrackId, locked); },
        [locked] {
            if (locked) ResetPurchase();
            else if (PassPurchaseManager::instance) PassPurchaseManager::instance->ApplySorvanEntitlement();
        },
        [locked](const Data& data) { return data.FindTrack(PremiumTrackId) && IsPremiumOpen(data) != locked; });
}

Task<bool> Bridge::DebugResetMigrationStateAsync() {
    const auto resetDevice = [] {
        // Worked out before anything is reset, since the calculation may fall back on the timer's
        // current season. Claims can lie under the current index and under the legacy one, so both
        // are cleared.
        const int legacy = CalculateLegacySeasonIndex();
        PassClaimSave::ClearSeason(CurrentSeason());
        PassClaimSave::ClearSeason(legacy);
        if (PassTimer::instance) PassTimer::instance->DebugResetSorvanMigrationState(legacy);
        ResetProgress();
        ResetPurchase();
    };
    return RunDebugMutationAsync("Reset Sorvan migration state", &ResetServer, resetDevice, &IsFullyReset);
}

// Runs one debug change at a time: the server first, then the device, then a sync that proves the
// result. Progress and errors are written to kept, which Shutdown doesn't reset.
Task<bool> Bridge::RunDebugMutationAsync(std::string operation, Mutation mutation, Callback<void()> applyLocalState,
    Callback<bool(const Data&)> verifyServerState) {
    if (IsDebugOperationInProgress()) co_return false;
    kept->lastDebugOperation = operation;
    const auto service = DravikServices::TryGet<IBattlePassDebugService>();
    if (!IsReady() || !service) {
        kept->lastDebugError = "Sorvan Battle Pass debug service is not ready.";
        co_return false;
    }
    kept->isDebugOperationInProgress = true;
    kept->lastDebugError = "None";
    auto working = MutateAndVerifyAsync(service, mutation, applyLocalState, verifyServerState);
    // Waiting for the end rather than the result lets the lines below run even if the work threw.
    // Otherwise the flag would stay up and refuse each later debug operation.
    auto ending = WhenAny(working);  // in whatever way
    co_await ending;
    kept->isDebugOperationInProgress = false;
    // Done after a failure too, since the server or the device may already have changed by then.
    MarkSnapshotDirty();
    if (!working.IsSucceeded()) kept->lastDebugError = "The operation was broken off.";
    else if (working.Result().empty()) RebuildScreens();
    else kept->lastDebugError = working.Result();
    co_return working.Result().empty();         // one that was broken off throws here
}

// Gives an empty text on success and the reason otherwise. If the server refuses the change, it
// returns before the device is touched.
Task<std::string> Bridge::MutateAndVerifyAsync(std::shared_ptr<DebugService> service, Mutation mutation,
    Callback<void()> applyLocalState, Callback<bool(const Data&)> verifyServerState) {
    // Held for the whole operation, because state may point to another container after one of the
    // waits.
    const BattlePassContainerPtr container = state->_container;
    auto changing = mutation(*service);
    const Outcome<DataPtr> changed = co_await changing;
    if (changed.IsFailure()) {
        const std::string error = Format("{0}: {1}", EnumName(changed.Error().Code()), changed.Error().Message());
        LogWarning("[GlimraPass] {0} failed: {1}", kept->lastDebugOperation, error);
        co_return error;
    }
    // Must come before the sync, which sends the device's token total. If the server was just set
    // to 0 while the device still held 120, those 120 would be reported straight back.
    applyLocalState();

    auto syncing = container->SyncAsync(BalanceToReport());
    const Outcome<BattlePassSyncResult> synced = co_await syncing;
    if (synced.IsFailure())
        co_return Format(
            "Verification sync failed: {0} - {1}", EnumName(synced.Error().Code()), synced.Error().Message());
    // A cached answer proves nothing about the server, so it counts as a failure even if the
    // cached data looks right.
    if (synced.Value().fromCache) co_return "Verification used offline cache; cloud state was not confirmed.";
    const DataPtr data = container->CurrentData();
    const bool isAsAsked = data && verifyServerState(*data);
    co_return isAsAsked ? "" : "Server state did not match the requested debug operation.";
}

Task<bool> Bridge::DebugSynchronizeAndVerifyAsync() {
    if (!IsReady()) co_return FailSync("Sorvan Battle Pass is not ready.");
    // A loop and not a single wait, because a sync that ends may start the next one for a request
    // that came meanwhile. The task is copied first, as SyncAsync clears the field when it ends.
    while (IsSyncInProgress()) {
        const Task<bool> earlier = state->_syncTask;
        co_await earlier;
    }
    // Started directly and not through RequestSync, so that its answer can be awaited. It is true
    // only if the server itself answered; storing the task makes other requests queue behind it.
    const Task<bool> syncing = state->_syncTask = SyncAsync();
    co_return co_await syncing;
}

// ---- questions

int Bridge::CalculateLegacySeasonIndex() {
    constexpr int64_t Day = 86400;
    // The legacy numbers are those kept by Initialize, since the config itself is overwritten with
    // the server's timing. Without a legacy start the timer's season is used, but at least 0.
    if (kept->_legacyFirstRunStartTimestamp <= 0) return std::max(CurrentSeason(), 0);
    const int64_t rest = OfferPopupTime::UnixNowSeconds() - kept->_legacyFirstRunStartTimestamp -
                         std::max(kept->_legacyFirstDurationDays, 1) * Day;
    // With a first season of 7 days and later ones of 14, day 6 gives 0, day 7 gives 0 / 14 + 1 =
    // 1 and day 21 gives 14 / 14 + 1 = 2. Durations below one day count as one, which also keeps
    // the divisor above zero.
    return rest < 0 ? 0 : int(rest / (std::max(kept->_legacyDurationDays, 1) * Day)) + 1;
}

bool Bridge::TryGetTrackDiagnostics(
    const std::string& trackId, int& milestoneCount, int& claimedCount, bool& locked, bool& requirementsValid) {
    // All four outputs are set even without data or track: no milestones, no claims, locked, and
    // requirements not valid.
    const auto* track = IsReady() ? CurrentData()->FindTrack(trackId) : nullptr;
    milestoneCount = track ? int(track->milestones.size()) : 0;
    claimedCount = 0;
    requirementsValid = milestoneCount > 0;
    locked = milestoneCount == 0 || track->locked;
    // Milestones are looked up by number from 1 up, so a gap in the numbering makes the
    // requirements invalid. They may repeat but not fall: 10, 20, 20 passes, while 10, 20, 15
    // fails at the third, whose claim then isn't counted.
    for (int number = 1, previous = -1; number <= milestoneCount; number++) {
        const Milestone* milestone = CurrentData()->FindMilestone(trackId, number);
        if (milestone && milestone->requirements.contains(TokenBalanceKey) &&
            milestone->requirements.at(TokenBalanceKey) >= previous) {
            previous = milestone->requirements.at(TokenBalanceKey);
            claimedCount += milestone->IsClaimed();
        } else requirementsValid = false;
    }
    return milestoneCount > 0;
}

bool Bridge::ClaimsMatch(const PassNumberSet& localClaims, const std::string& trackId) {
    const auto* track = CurrentData() ? CurrentData()->FindTrack(trackId) : nullptr;
    if (!track) return false;
    size_t claimed = 0;
    for (const auto& [number, milestone] : track->milestones) {
        if (milestone.IsClaimed() != localClaims.Has(number)) return false;
        claimed += milestone.IsClaimed();
    }
    // The loop sees only tiers that the server lists. If the device has claimed 1, 2 and 9 but the
    // server knows no tier 9, the counts 2 and 3 reveal it.
    return claimed == localClaims.numbers.size();
}

bool Bridge::TryGetClaimConsistency(int& localFree, int& cloudFree, int& localPremium, int& cloudPremium) {
    localFree = cloudFree = localPremium = cloudPremium = 0;
    if (!PassTimer::instance || CurrentSeason() < 0 || !IsReady()) return false;
    const auto compare = [](const PassNumberSet& claims, const char* trackId, int& local, int& cloud) {
        int milestones = 0;
        bool locked = false, areValid = false;
        local = int(claims.numbers.size());
        return TryGetTrackDiagnostics(trackId, milestones, cloud, locked, areValid) && ClaimsMatch(claims, trackId);
    };
    // Compared before the return and combined last, so the premium counts are filled in even if
    // the free track already differs.
    const bool freeMatches =
        compare(PassClaimSave::LoadFreeClaimed(CurrentSeason()), FreeTrackId, localFree, cloudFree);
    return compare(PassClaimSave::LoadPremiumClaimed(CurrentSeason()), PremiumTrackId, localPremium, cloudPremium) &&
           freeMatches;
}

}
