// The manager as the ledger's wallet.
#include "liveops/tournament/GlimraRushManager.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/DataManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include <climits>

namespace GlimraRush {

std::string GlimraRushManager::SorvanError() const {
    return Sorvan && !Sorvan->LastError().empty() ? Sorvan->LastError() : "Waiting for authentication";
}

std::string GlimraRushManager::LastSeenTokensKey() const {
    return Sorvan ? Sorvan->LastSeenTokensKey() : LocalLastSeenTokensKey;
}

// The server's race says how long it lasts, not when it ends, so its end moves by a second or so.
std::string GlimraRushManager::FinishedPopupDismissedKey() const {
    return Sorvan ? Sorvan->FinishedPopupDismissedKey()
                  : "GlimraRushFinishedPopupDismissed_" + std::to_string(currentData.endTime);
}

bool GlimraRushManager::IsTutorialStateResolved() const { return !Sorvan || Sorvan->IsTutorialStateResolved(); }

static bool HasRoomForBoosters(const EventReward& reward) {
    std::map<BoosterTypes, int64_t> gains;  // by the count that they go to
    for (int place = 0; place < 3; place++) {
        const EventRewardKind kind = BoosterRewardKind(place);
        if (reward.Of(kind) <= 0) continue;
        if (!EventPayment::CanPay(kind)) return false;
        const BoosterTypes booster = BoosterOfReward(kind);
        const int64_t gain = gains[BoosterManager::Catalogue().ToSaveBoosterType(booster)] += reward.Of(kind);
        if (BoosterManager::instance->GetBoosterCount(booster) + gain > INT_MAX) return false;
    }
    return true;
}

bool GlimraRushManager::CanGrantSorvanReward(const RushPendingReward& reward) {
    const int64_t coins = reward.amounts.coins, minutes = reward.amounts.lifeMinutes;
    if (coins > 0 && (!DataManager::instance || DataManager::instance->money + coins > INT_MAX)) return false;
    if (minutes != 0 &&
        (!LifeSystem::Instance || minutes * 60 + std::max(LifeSystem::Instance->RestOfTime(), 0) > INT_MAX))
        return false;
    return HasRoomForBoosters(reward.amounts);
}

void GlimraRushManager::GrantSorvanReward(const RushPendingReward& reward) {
    if (!CanGrantSorvanReward(reward)) throw InvalidOperationException("Reward wallet unavailable.");
    for (EventRewardKind kind : EventPayment::Kinds)
        if (const int amount = reward.amounts.Of(kind); amount > 0) EventPayment::Pay(kind, amount);
    Preferences::Save();
}

static SorvanRushRewardLedger::Wallet WalletOf(std::shared_ptr<SorvanRushBridge> bridge) {
    return {&GlimraRushManager::CanGrantSorvanReward, &GlimraRushManager::GrantSorvanReward,
        [bridge](const RushPendingReward& reward) { return bridge && bridge->IsReceiptAuthorized(reward); }};
}

Task<bool> GlimraRushManager::ClaimSorvanPendingRewardsAsync(bool includeLeaderboard) {
    if (!SorvanRewards) return Task<bool>::FromResult(false);
    return SorvanRewards->DeliverPendingAsync(WalletOf(Sorvan), includeLeaderboard);
}

bool GlimraRushManager::TryGrantSorvanRewardsLocally(const RushPendingReward* finalized, bool includeLeaderboard,
    bool& grantedNow, std::string containerId, int cycleId) {
    grantedNow = false;
    if (!Sorvan || !SorvanRewards) return false;
    if (finalized && !finalized->containerId.empty()) containerId = finalized->containerId;
    if (finalized) cycleId = finalized->cycleId;
    try {
        return SorvanRewards->TryDeliverLocally(containerId.empty() ? Sorvan->ContainerId() : containerId,
            cycleId < 0 ? Sorvan->CycleId() : cycleId, finalized ? std::optional(*finalized) : std::nullopt,
            WalletOf(Sorvan), includeLeaderboard, grantedNow);
    } catch (const std::exception& error) {  // the wish stays stored, and a later tick tries again
        LogWarning("[GlimraRush] A reward could not be granted yet: {0}", error.what());
        return false;
    }
}

}
