/*
 * Pays the rewards of a pass tier under a stored receipt, so that a second claim of the same tier
 * finds the first. A claim names its receipt by season, track and tier, looks whether it is
 * already delivered, checks that the services are there, and then prepares, confirms and grants it
 * in that order. The payment is a callback: TryGrant passes GrantRewards for an ended season,
 * other callers pass their own to TryGrantLive. An exception on the way is logged and answered
 * with false.
 */
#include "liveops/season_pass/PassFinishedRewardDelivery.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/foundation/LiveOpsRewards.h"
#include "liveops/season_pass/GlimraPassLiveOpsAnalytics.h"
#include "liveops/season_pass/PassTimer.h"
#include <algorithm>

namespace GlimraPass {

namespace {
using Delivery = PassFinishedRewardDelivery;
using Receipts = Zubrik::LiveOpsRewards::LiveOpsRewardReceiptStore;
using State = Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
using enum PassRewardType;

std::optional<std::string> ScopeOf(int season, int tier, bool isPremium) {
    return PassRewardReceiptScope::Finished(season, isPremium ? "premium" : "free", tier);
}
// The receipt keeps this text, and NeedsReview compares it with the rewards as they are now.
std::string SnapshotOf(const PassRewards& rewards) { return ToJson(PassRewardEntryList{rewards}); }

bool HasServiceFor(PassRewardType type) {
    if (type == Coin) return bool(GameManager::instance);
    if (type == EndlessLives) return bool(LifeSystem::Instance);
    // Types outside the booster range need no service, because Pay has no branch for them. The
    // range test also guards the dereference of EventKindOf.
    return type < AddSlot || type > FillABox || EventPayment::CanPay(*EventKindOf(type));
}

void Report(ItemIAP item, int amount, int cost) {
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->OnItemTransaction(item, amount, cost, Placement::battle_pass, ItemIAP::Coins);
}

void Pay(const PassRewardEntry& reward, bool isPremium) {
    if (reward.type == Coin) {
        EventPayment::Pay(EventRewardKind::Coins, reward.amount);
        Report(ItemIAP::Coins, reward.amount, isPremium ? 1 : 0);
    } else if (reward.type == EndlessLives) {
        EventPayment::Pay(EventRewardKind::EndlessLives, reward.amount);
    } else if (reward.type >= AddSlot && reward.type <= FillABox) {
        // Relies on AddSlot to FillABox being in the same order as the boosters from booster_1 on:
        // the type after AddSlot has place 1 and is reported as booster_1 + 1.
        const int place = int(reward.type) - int(AddSlot);  // in the booster bar
        EventPayment::Pay(BoosterRewardKind(place), reward.amount);
        Report(ItemIAP(int(ItemIAP::booster_1) + place), reward.amount, 0);
    }
}
}

std::optional<std::string> PassRewardReceiptScope::Finished(int season, const std::string& trackId, int tier) {
    // Seasons count from 0, tiers from 1.
    if (season < 0 || tier < 1 || IsBlank(trackId)) return std::nullopt;
    // Season 3, premium, tier 2 gives "local.battle_pass.season.3.premium.2". Receipts are looked
    // up by this text, so another format would no longer find those already stored.
    return Format("local.battle_pass.season.{0}.{1}.{2}", season, trackId, tier);
}

std::optional<std::string> PassRewardReceiptScope::Current(const std::string& trackId, int tier) {
    return PassTimer::instance ? Finished(PassTimer::instance->CurrentSeasonIndex(), trackId, tier) : std::nullopt;
}

// Entries with no amount don't hold a tier back, and an empty list passes.
bool Delivery::CanDeliver(const PassRewards& rewards, bool requiresPremiumLifeUpgrade) {
    if (requiresPremiumLifeUpgrade && !LifeSystem::Instance) return false;
    return std::ranges::all_of(
        rewards, [](const PassRewardEntry& each) { return each.amount <= 0 || HasServiceFor(each.type); });
}

void Delivery::GrantRewards(int tier, bool isPremium, const PassRewards& rewards, std::optional<int> endedSeason) {
    for (const PassRewardEntry& reward : rewards) {
        if (reward.amount <= 0 || !HasServiceFor(reward.type)) continue;
        Pay(reward, isPremium);
        GlimraPassLiveOpsAnalytics::TrackItemTransaction(tier, isPremium, reward.type, reward.amount, endedSeason);
    }
}

bool Delivery::TryGrant(int season, int tier, bool isPremium, const PassRewards& rewards) {
    return TryGrantLive(season, tier, isPremium, rewards, [&] { GrantRewards(tier, isPremium, rewards, season); });
}

bool Delivery::TryGrantLive(
    int season, int tier, bool isPremium, const PassRewards& rewards, const Callback<void()>& grant) {
    const std::optional<std::string> scope = ScopeOf(season, tier, isPremium);
    if (!scope || !grant) return false;
    try {
        // Comes before the service check, so a tier already paid counts as granted even while a
        // service is absent.
        if (const auto stored = Receipts::Load(*scope); stored && stored->delivery == State::Delivered) return true;
        // The first premium tier also raises the maximum of lives, hence the extra demand for
        // LifeSystem.
        if (!CanDeliver(rewards, isPremium && tier == 1)) return false;
        SavesTogether together;
        auto receipt = Receipts::Prepare(*scope, SnapshotOf(rewards));
        if (receipt.delivery != State::Pending) return false;
        Receipts::Confirm(receipt);
        return Receipts::TryGrant(receipt, grant);
    } catch (const std::exception& error) {
        LogError("[GlimraPass] Finished reward delivery needs review: {0}", error.what());
        return false;
    }
}

// A receipt prepared for 100 coins while the table now says 200 gives true; no receipt at all
// gives false, as nothing has begun.
bool Delivery::NeedsReview(int season, int tier, bool isPremium, const PassRewards& rewards) {
    const std::optional<std::string> scope = ScopeOf(season, tier, isPremium);
    if (!scope) return true;
    try {
        const auto stored = Receipts::Load(*scope);
        if (!stored || stored->delivery == State::Delivered) return false;
        return !Zubrik::LiveOpsRewards::LiveOpsRewardDelivery::CanBegin(&*stored) ||
               stored->reward != SnapshotOf(rewards);
    } catch (const std::exception&) {  // the receipt is damaged
        return true;
    }
}

}
