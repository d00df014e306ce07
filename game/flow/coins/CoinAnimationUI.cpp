/*
 * Keeps counters in step with flying coins. The balance is stored first; Fly then takes the gain
 * off what counters show, and each landing gives a share back through the bus. Starter, target and
 * old balance are set before the coins are added, and one flight uses them up. Several flights may
 * overlap, as they share one sum of coins in the air.
 */
#include "game/flow/coins/CoinAnimationUI.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include <algorithm>
#include <cmath>
#include <utility>

TYPE_TABLE(CoinAnimationUI, Component, FIELD(coinTargetPoint), FIELD(flight));

PerRun<Ref<CoinAnimationUI>> CoinAnimationUI::Instance;

static int StoredCoins() { return DataManager::instance ? DataManager::instance->money : 0; }

void CoinAnimationUI::OnStart() { BusSystem::OnCoinAdded->Add(this, &CoinAnimationUI::OnCoinAdded); }
void CoinAnimationUI::OnCoinAdded() {
    Fly(nullptr);
    areCountersAhead |= coinsInTheAir > 0;        // the counters now show those, too
}

void CoinAnimationUI::SetStarterAndTargeter(Object* start, Object* target) {
    starter = start;
    targeter = target;
    lastCoinAmount = StoredCoins();
}

void CoinAnimationUI::GrantCoins(int amount, bool callCoinEvent) {
    if (amount > 0 && GameManager::instance) GameManager::instance->AddMoney(amount, callCoinEvent);
}

void CoinAnimationUI::PlayRewardAnimation(
    Object* start, Object* target, int amount, Callback<void()> onComplete, bool grantReward) {
    // No event here, as the flight is started directly below; an event would reach OnCoinAdded and
    // ask for one as well.
    if (grantReward) GrantCoins(amount, false);
    if (!start || amount <= 0) {
        if (onComplete) onComplete();
        return;
    }
    SetStarterAndTargeter(start, target);
    // The coins are stored by now, so the old balance is worked out backwards: 150 stored with a
    // reward of 50 gives 100, and Fly finds a gain of 50.
    lastCoinAmount = std::max(0, lastCoinAmount - amount);
    Fly(onComplete);
}

// The balance may change on the way: coins are spent, others fly too, the account brings what another phone has won.
void CoinAnimationUI::ShowLanded() const { BusSystem::OnCoinSimulate(std::max(0, StoredCoins() - coinsInTheAir)); }

// The counters have jumped ahead, some of them after this one heard of the coins. That isn't seen.
void CoinAnimationUI::OnLateFrame() {
    if (std::exchange(areCountersAhead, false)) ShowLanded();
}

void CoinAnimationUI::TakeOff(int coins) {
    coinsInTheAir += coins;
    areCountersAhead = true;
}

void CoinAnimationUI::Land(int coins) {
    coinsInTheAir -= coins;
    ShowLanded();
}

void CoinAnimationUI::Fly(Callback<void()> onComplete) {
    constexpr int coins = 5;
    // Both are cleared even if nothing flies, so coins added later without a new starter don't fly
    // from an old place.
    const Ref<Object> from = std::exchange(starter, nullptr), given = std::exchange(targeter, nullptr);
    const Ref<Object> to = given ? given : coinTargetPoint;
    if (!from) return;
    if (!to) {
        if (onComplete) onComplete();
        return;
    }
    const int gain = StoredCoins() - lastCoinAmount;
    // This must come before the flight, which may report all its landings before it returns.
    TakeOff(gain);
    flight.Fly(object, from, to, coins, [=, this](int landed) {
        SoundManager::Play("Collect Coin");
        if (landed == 1 && to) PulseCounter(to);
        // The difference of two rounded shares loses no coin: a gain of 52 lands as 10, 10, 11,
        // 10, 11. The 64-bit product keeps a large gain from overflowing.
        Land(int(gain * int64_t(landed) / coins - gain * int64_t(landed - 1) / coins));
        if (landed == coins && onComplete) onComplete();
    });
}
