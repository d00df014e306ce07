#pragma once
#include "engine/base/Event.h"
#include "game/flow/Panel.h"

// The HUD of a level: its number, coins, the way out, and the two panels that wait for the target of a
// booster. UIManager::gamePanel.
class GamePanel : public Panel {
public:
    bool isMoveBlockedBucketPanelOpen = false;  // the next tap on a bucket belongs to the booster
    bool isFillABucketPanelOpen = false;
    bool isConveyorSpeedOfferPopupOpen = false; // these two block the board; the speed offer keeps them
    bool isConveyorSpeedUpTutorialOpen = false;
    Event<bool> OnMoveBlockedBucketPanelToggled;
    Event<bool> OnFillABucketPanelToggled;

    void OpenMoveBlockedBucketPanel();
    void CloseMoveBlockedBucketPanel();
    void OpenFillABucketPanel();
    void CloseFillABucketPanel();
    Object* GetActiveExitPopup() const;         // may be none
    Object* OpenExitPopupForSettings();
    void ExitPanelConfirmButton();
    void CloseExitPanel();
    void OnClickRestartButton();
    void SyncCoinHudWithGameState(bool ignoreEndPanel);
    void UpdateMoneyText();
    void SetMoney(float target, float duration);
    int GetDisplayedLevel() const;
    static bool IsRemotePolishGroupB();

protected:
    friend struct TypeTableOf<GamePanel>;
    void OnStart() override;
    void OnDisable() override;
    void OnDestroy() override;
};
