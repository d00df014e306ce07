#pragma once
#include "engine/base/AddCount.h"
#include "engine/scene/Component.h"

// A coin counter of a level's screens. Coins that fly make it count: meanwhile it shows what the flight tells, not
// what is stored.
//
// A win pays while its screen already stands; the amounts before and after wait here until the coins fly.
class CoinPanelPolishBinder : public Component {
public:
    static void QueueFlyCoinHudRange(int balanceBeforeReward, int balanceAfterReward);
    static bool TryPeekFlyCoinHudRange(int& from, int& to);
    static bool TryConsumeFlyCoinHudRange(int& from, int& to);
    static void MoveFlyCoinHudRange(int by);  // the balance has changed otherwise, too
    static bool IsFlyCoinHudAnimating();
    static void SetFlyCoinHudAnimating(bool isAnimating);
    static void ForgetFlight();                 // nothing waits and nothing flies

    static Object* TryGetCoinFlyTargetTransform();  // where coins land: on a counter that is seen; none without any
    static void RefreshAllFromGameManagerInstant();
    static void RefreshAllFromGameManagerTween(float seconds);
    static bool IsRemotePolishGroupB();

    void SyncCoinHudWithGameState(bool ignoreEndPanel);
    void SetMoney(int target, float seconds);  // counts there
    void AddMoney(int amount) { SetMoney(AddCount(inGameCurrency, amount), 0.3f); }
    void UpdateMoneyText();  // to the player's coins, at once
    Object* GetCoinFlyTargetTransform() const;

    // Set in the scene file.
    Ref<Label> moneyText;
    Ref<RectTransform> coinFlyHudTarget, coinIconRect;
    bool subscribeCoinEvent = true;
    bool servesBothVariants = false;  // its screen is the same in both

protected:
    friend struct TypeTableOf<CoinPanelPolishBinder>;
    void OnWake() override;
    void OnEnable() override { ShowBalance(); }
    void OnStart() override;
    void OnDisable() override;

private:
    void OnCoinAdded() { ShowBalance(); }
    void OnCoinSimulated(int amount) { Show(amount); }
    void ShowBalance();
    void Show(int amount);
    void StopCounting();

    int inGameCurrency = 0;  // as shown
    Ref<Tween> valueTween;
};
