#pragma once
#include "engine/base/AddCount.h"
#include "engine/base/Event.h"
#include "game/flow/Panel.h"

// What the banner of a booster says while it waits for its target: keys of the texts.
struct PanelTexts {
    std::string title, description;
};

// The HUD of a level: coins, the way out, and the two panels that wait for the target of a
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
    void CloseTargetPanels();                   // both

    // The popup that asks whether the player means to leave. Of two variants of the interface one is in use.
    static constexpr const char* PolishExitPopupSceneName = "exit-popup-[Polish]";
    Object* GetActiveExitPopup() const;         // may be none
    Object* OpenExitPopupForSettings();
    void ExitPanelConfirmButton();              // leaves: the level is lost, and a life with it
    void CloseExitPanel();
    void OnClickRestartButton();

    void SyncCoinHudWithGameState(bool ignoreEndPanel);
    void UpdateMoneyText();                     // to the player's coins, at once
    void SetMoney(int target, float duration);          // counts there
    void AddMoney(int amount) { SetMoney(AddCount(inGameCurrency, amount), 0.3f); }
    static bool MayShowCoins();                 // not while the win's coins are still to fly
    static int GetDisplayedLevel();
    static bool IsRemotePolishGroupB();

    // Set in the scene file; any may be missing.
    Ref<Label> moneyText;
    Ref<Object> exitPopup, exitPopupPolish;
    Ref<Object> moveBlockedBucketPanel, moveBlockedBucketPanelNew, fillABucketPanel, fillABucketPanelNew;
    PanelTexts moveBlockedBucketTexts{
        "Engellenmiş Kovayı Taşı", "Devre dışı bırakılmış bir kovaya tıklayarak onu waiting area'ya taşıyabilirsiniz."};
    PanelTexts fillABucketTexts{"Kovayı Doldur", "Boş bir kovaya tıklayarak onu doldurdurabilirsiniz."};

protected:
    friend struct TypeTableOf<GamePanel>;
    int ExecutionOrder() const override { return 10; }      // once the level is built
    void OnStart() override;

private:
    void UpdateCoin() { SyncCoinHudWithGameState(false); }
    void OnExitInterstitialDone(bool);
    static void LoadMainMenuWithDelay();
    Object* FindPolishExitPopup() const;

    mutable Ref<Object> _cachedPolishExitPopup;
    int inGameCurrency = 0;                     // as shown
    bool isLeaving = false;
    Ref<Tween> tween;
};
