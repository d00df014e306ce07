#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/flow/coins/IconFlight.h"

// Flies coins from a reward to a counter. Arm it, then add the coins with their event:
//     CoinAnimationUI::Instance->SetStarterAndTargeter(card, counter); game->AddMoney(50, true);
class CoinAnimationUI : public Component {
public:
    static PerRun<Ref<CoinAnimationUI>> Instance;           // of the scene, the last one that woke

    void SetStarterAndTargeter(Object* start, Object* target);  // of the next flight only; no target: the usual counter
    // Grants the coins at once, for the player may leave before they land; or shows ones that are already there.
    void PlayRewardAnimation(Object* start, Object* target, int amount, Callback<void()> onComplete, bool grantReward);
    // For flights of other things, too: counters leave out coins that have taken off until they land.
    void TakeOff(int coins);
    void Land(int coins);
    static void GrantCoins(int amount, bool callCoinEvent);

    Ref<Object> coinTargetPoint;  // set in the scene file
    IconFlight flight;

protected:
    friend struct TypeTableOf<CoinAnimationUI>;
    void OnWake() override { Instance = this; }
    void OnStart() override;
    void OnLateFrame() override;

private:
    void OnCoinAdded();
    void Fly(Callback<void()> onComplete);
    void ShowLanded() const;

    Ref<Object> starter, targeter;
    int lastCoinAmount = 0;  // what the counters show as the flight begins
    int coinsInTheAir = 0;  // the player's already, but not counted yet
    bool areCountersAhead = false;
};
