#pragma once
#include "game/flow/coins/IconFlight.h"
#include "game/flow/Panel.h"
#include "game/level/FailType.h"

class LocalizedText;
class ProgressBar;

// One of the end panel's screens.
struct EndPanelContainer {
    Ref<Object> self;
    Ref<Object> title;
    Ref<Button> continueButton;
};

// What the player sees after a level: the win with its coins, or the loss. UIManager::endPanel.
// It is switched off until then, and so starts with its first result.
class EndPanel : public Panel {
public:
    void ResetForNewLevel();

    // ---- won. The level itself pays, right after this screen has opened; doubling pays once more.
    void Success();
    bool IsSuccessResultScreenActive() const;
    void OnPressDouble2X();
    void OnPressRestart();  // go on: to the next level, or to the menu where the levels lead there
    void ReturnMenuWin();

    // ---- lost
    void Fail(FailType failType);
    void OnPressRestartNew();  // try again; without lives to the menu, which offers some
    void ReturnMenuOnHomeButton_TryAgainUI();
    void UpdateHearts(int currentLives);
    bool giveUp = false;  // the HUD's next count is passed over
    bool IsRefillLivesUIOpen() const { return false; }  // unbuilt

    // Coins to the counter, then the completion: once, and after two seconds at the latest.
    void SpawnMultipleCoinsAndAnimate(int coinCount, Callback<void()> completion);
    void SpawnMultipleCoinsAndAnimate(
        Object* startPoint, Object* targetPoint, int coinCount, Callback<void()> completion);
    void SpawnCoinAndAnimate(Callback<void()> completion);  // a single one, where a loss pays coins; else nothing flies
    Object* ResolveHudCoinFlyTarget() const;
    void SetParentSpawnPoint(Object* parent);  // coins come from there

    // Set in the scene file.
    EndPanelContainer success, tryAgain;
    Ref<Label> levelText, normalAmountText, doubleAmountText;
    Ref<Button> doublicateCoinButton;
    Ref<Object> newFeature;  // how far the next new thing is
    Ref<LocalizedText> newFeatureText;
    Ref<Label> newFeaturePercentText;
    Ref<ProgressBar> newFeatureBar;
    Ref<Object> reward;  // the amount with its coin
    Ref<Object> coinSpawnPoint, coinTargetPoint;  // they land on the second only where no counter is
    IconFlight flight;
    std::vector<Ref<Image>> featureFilledImages,
        featureDarkImages;  // a pair for each feature; the last one for all after it
    std::vector<Ref<Image>> tryAgainHearts;
    Ref<Label> timerText;  // until the next life

    // Levels at which something new opens, ascending; the remote list wins over the scene's.
    std::vector<int> featureLevels;
    static float FeatureProgress(const std::vector<int>& featureLevels, int level);  // 0 … 1, since the last one

protected:
    friend struct TypeTableOf<EndPanel>;
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void FullFeatureLevelsFromInitializer();
    void ShowFeatureProgress(int level);
    void ShowFeaturePicture(int level, float from, float to);
    void Appear(float duration);
    void Show(const EndPanelContainer& screen);
    bool LockContinue();  // false when a press is already at work, or no life is left
    void UnlockEndLevelContinue();
    void SetContinueButtonInteractable(bool isInteractable);
    void OnDoubled(bool wasSeen);
    Routine FreeScreenFromVideo(int video);
    void FlyCoinsThenGoOn();
    void FlyCoins(Ref<Object> start, Ref<Object> target, int count, bool countsWin, Callback<void()> completion);
    void OnLandedCoin(int landed, int total, bool hasRange, int from, int to);

    EndPanelContainer activePanel;
    bool isRestartButtonPressed = false;
    int lastVideo = 0;  // counts on when one starts and when it has answered
};
