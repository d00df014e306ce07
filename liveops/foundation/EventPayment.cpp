/*
 * Pays coins, lives and boosters into the managers that keep them. CanPay tells whether those
 * managers are there, and Pay uses them without asking again, so CanPay has to be true first.
 */
#include "liveops/foundation/EventPayment.h"
#include "engine/base/AddCount.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include <algorithm>

bool EventPayment::CanPay(EventRewardKind kind) {
    if (kind == EventRewardKind::Coins) return bool(DataManager::instance);
    if (kind == EventRewardKind::EndlessLives) return bool(LifeSystem::Instance);
    return BoosterManager::instance && BoosterManager::instance->IsInventoryReady();
}

bool EventPayment::CanPay(const EventReward& reward) {
    // A kind with nothing to give needs no receiver, so 50 coins alone can be paid while the
    // boosters' inventory isn't ready.
    return std::ranges::all_of(Kinds, [&](EventRewardKind kind) { return reward.Of(kind) <= 0 || CanPay(kind); });
}

static void PayCoins(int amount) {
    // Without a GameManager the stored balance is raised directly, and the bus is told here.
    if (GameManager* game = GameManager::instance) return game->AddMoney(amount, true);
    DataManager* data = DataManager::instance;
    data->SetMoney(AddCount(data->money, amount));
    BusSystem::CallCoinAdded();
}

void EventPayment::Pay(EventRewardKind kind, int amount) {
    if (kind == EventRewardKind::Coins) PayCoins(amount);
    else if (kind == EventRewardKind::EndlessLives) LifeSystem::Instance->AddEndlessMinute(amount);
    else BoosterManager::instance->AddBooster(BoosterOfReward(kind), amount);
}

const char* EventPayment::ReportedName(EventRewardKind kind) {
    // The kind's value is the index, so the names keep the enum's order.
    constexpr const char* names[] = {
        "coins", "infinite_lives", "booster_extra_slot", "booster_move_blocked", "booster_fill_a_bucket"};
    return names[int(kind)];
}
