#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include "game/level/FailType.h"

class MainPanel;
class IAPErrorPopup;
class IAPLoadingPopup;

// Holds the panels of the gameplay scene and switches them as the level starts and ends.
//
// Who leaves the game in the middle of a level pays a life for it, and has it back on return: a game that is closed
// to get out of a loss costs as much as the loss.
class UIManager : public Component {
public:
    static PerRun<Ref<UIManager>> instance;
    static GamePanel* Hud();                    // the instance's gamePanel; none without either
    static BoosterPanel* BoosterBar();          // the same for its boosterPanel

    Ref<GamePanel> gamePanel;                   // the level's HUD
    Ref<MainPanel> mainPanel;
    Ref<EndPanel> endPanel;
    Ref<TutorialPanel> tutorialPanel;           // shown during tutorials
    Ref<BoosterPanel> boosterPanel;
    Ref<ShopPanelInGame> shopPanelInGame;
    Ref<Camera> successCamera;                  // joins the main camera on a win
    Ref<CoinPurchasePopup> coinPurchasePopup, coinPurchasePopupGroupB;  // one for each variant of the interface
    Ref<IAPLoadingPopup> iapLoadingPopup;
    Ref<IAPErrorPopup> iapErrorPopup;
    FailType failType = FailType::NoSpace;      // of the last loss
    bool DidWin = false;

    void StartGame();
    void EndGame(bool success);
    Routine WaitDelayThenShowUI(bool success);  // the result after half a second, without fades

    // Lost or left: an attempt counts as one loss and costs one life, whichever way it ends.
    void TellEventsOfLoss();
    void TellAnalyticsOfLoss();                 // once it is sure that no continue follows
    void PayLifeForAttempt();
    void QaForgetLoss() {
        _levelCompleteLoseSentForCurrentFailFlow = _gameFinishSentForCurrentFailFlow = _failLifeDeductedForCurrentFlow =
            false;
    }

    CoinPurchasePopup* GetActiveCoinPurchasePopup();
    static bool IsRemotePolishGroupB();
    static bool IsCoinPurchaseShown();          // the one of the active variant
    void RefreshAllIAPPrices();
    void RefreshIAPPricesForIOS();
    void RefreshProductPrice(const std::string& productId);
    void ShowIAPLoading();
    void HideIAPLoading();
    void ShowIAPError(const std::string& message);
    static bool IsTutorialShown();              // its panel is there and active
    static bool IsShopShown();

protected:
    friend struct TypeTableOf<UIManager>;
    int ExecutionOrder() const override { return -10; }     // hears the start of the level
    void OnWake() override;
    void OnStart() override;
    void OnPause(bool paused) override;

private:
    void ShowResult(bool success);

    bool isUsed = false;                        // a pause has taken a life that its end gives back
    bool _levelCompleteLoseSentForCurrentFailFlow = false, _gameFinishSentForCurrentFailFlow = false;
    bool _failLifeDeductedForCurrentFlow = false;
};
