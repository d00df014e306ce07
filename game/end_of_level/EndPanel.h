#pragma once
#include "engine/async/Routine.h"
#include "game/flow/Panel.h"
#include "game/flow/coins/AwaitedPurchase.h"
#include "game/flow/coins/IconFlight.h"
#include "game/level/FailType.h"

class CoinPurchasePopup;
class EGPController;
class HeartRow;
class LevelManager;
class LocalizedText;
class NoAdsPanel;
class PaymentRow;
class ProductItemUI;
class ProgressBar;
enum class Placement : int32_t;

// What lets a lost level go on.
enum class ContinueKind { None, ExtraSlot, FillABox, RestoreBuckets, RemoveBlockers };

// One of the end panel's screens.
struct EndPanelContainer {
    Ref<Object> self;
    Ref<Object> title;
    Ref<Button> continueButton;
    Ref<Label> failText;
    Ref<Label> timerText;  // until the next life
};

// What the tub full of coins looks like, for each difficulty: as it stood on the menu.
struct WonTubLook {
    const Material* tub = nullptr;
    Color numberOutline;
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
    void UnlockEndLevelContinue();  // the way on that a press has begun leads nowhere

    // ---- lost: EndPanel.Continues.cpp. The popups of EGPController make the offers, or else the panel's own screen.
    void Fail(FailType failType);
    FailType LastFailType() const { return lastFailType; }
    static bool UseNewEgpFlow();
    static bool IsFailRVEnabled();  // a video may pay for going on
    bool IsExtraSpaceMode() const { return lastFailType == FailType::NoSpace; }
    bool IsRemoveBlockerMode() const { return lastFailType == FailType::NoClickable; }
    bool ShouldUseFillABoxForEgp() const;
    ContinueKind NextContinue() const;  // the one that is due, or another where that one could do nothing
    Placement GetPlacementForEgpTrySpendAddSpace() const;
    void SyncAddSpaceCostWithRemoteBaseEconomy();  // only ever raises the price
    int addSpaceCost = 250;  // coins, of every kind of continue
    bool hasFailedOnce = false;  // boxes are filled from now on

    // A loss is answered once: by one continue, or by giving up. These say whether the level goes on.
    bool CanContinue() const { return !isOneTimeFailButton && NextContinue() != ContinueKind::None; }
    void EndOffers() { isOneTimeFailButton = true; }
    bool TrySpendAndApplyAddSpaceFromEgp(int cost);  // charges its own price less the discount, not that
    bool TrySpendAndApplyRemoveBlockersFromEgp(int cost);
    void ShowAddSpaceRewarded(Callback<void(bool)> onComplete);
    void ApplyRemoveBlockersGameplayForEgp();
    void OnOfferResult(bool isSuccess, const std::string& iapProductIdOverride);

    // Buttons of its own screen.
    void OnPressAddSpace();
    void OnPressAddSpaceReward() { ShowAddSpaceRewarded(nullptr); }
    void OnClickedOffer();
    void OpenCoinPurchasePopup();

    // ---- given up: EndPanel.Leaving.cpp
    void OnPressGiveUp();
    void OnPressRestartNew();  // try again; without lives it offers some
    void ReturnMenuOnHomeButton_TryAgainUI();
    void ApplyEgpGiveUpAnalyticsAndLeaveCleanup(bool sendGameFinish);  // reports no loss and takes no life
    bool giveUp = false;  // the HUD's next count is passed over
    bool IsRefillLivesUIOpen() const { return lifePanel && lifePanel->IsActiveSelf(); }

    // Coins to the counter, then the completion: once, and after two seconds at the latest.
    void SpawnMultipleCoinsAndAnimate(int coinCount, Callback<void()> completion);
    void SpawnMultipleCoinsAndAnimate(
        Object* startPoint, Object* targetPoint, int coinCount, Callback<void()> completion);
    void SpawnCoinAndAnimate(Callback<void()> completion);  // a single one, where a loss pays coins; else nothing flies
    Object* ResolveHudCoinFlyTarget() const;
    void SetParentSpawnPoint(Object* parent);  // coins come from there

    // Set in the scene file.
    EndPanelContainer success, fail, tryAgain;
    Ref<MeshRenderer> wonTub;
    std::vector<WonTubLook> wonTubLooks;
    Ref<Label> levelText, normalAmountText, doubleAmountText;
    Ref<Button> doublicateCoinButton;
    Ref<Object> newFeature;  // how far the next new thing is
    Ref<LocalizedText> newFeatureText;
    Ref<Label> newFeaturePercentText;
    Ref<ProgressBar> newFeatureBar;
    Ref<Object> reward;  // the amount with its coin
    Ref<Object> coinSpawnPoint, coinTargetPoint;  // they land on the second only where no counter is
    IconFlight flight;
    // A pair for each feature; the last one for all after it.
    std::vector<Ref<Image>> featureFilledImages, featureDarkImages;
    Ref<Object> failExtraSpace, failRemoveBlocker;  // of the fail screen, one for each kind of loss
    Ref<Label> addSpaceButtonText, addSpaceDescriptionText, failRemoveBlockerText;
    Ref<Image> addSpaceButtonImage;
    Ref<Object> fillABucketImage;
    std::vector<Ref<Object>> removeBlockerFeatures;  // barrier, compass, switch box, rainbow slider, cage
    Ref<PaymentRow> failPayments;
    Ref<ProductItemUI> failOffer;
    Ref<Object> coinFailSpawnPoint, offerCoinLayer;  // the offer's coins fly on a layer that outlasts the panel
    Ref<HeartRow> tryAgainHearts;
    Ref<Camera> slotCamera;  // pictures the slots as the loss left them
    Ref<Label> coinLoseText;  // its parent is the badge
    Ref<Object> lifePanel;
    Ref<Object> failPanelAnimOverride;  // moves where the scene has no fail screen
    Ref<NoAdsPanel> noAdsPanel;
    Ref<CoinPurchasePopup> endPanelCoinPurchasePopup;

    // Levels at which something new opens, ascending; the remote list wins over the scene's.
    std::vector<int> featureLevels;
    static float FeatureProgress(const std::vector<int>& featureLevels, int level);  // 0 … 1, since the last one

protected:
    friend struct TypeTableOf<EndPanel>;
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void FullFeatureLevelsFromInitializer();
    void ShowFeatureProgress(int level);
    void ShowFeaturePicture(int level, float from, float to);
    void PaintWonTub(const LevelManager& played);
    void Appear(float duration);
    void Show(const EndPanelContainer& screen);
    bool LockContinue();  // false when a press is already at work, or no life is left
    void SetContinueButtonInteractable(bool isInteractable);
    void OnDoubled(bool wasSeen);
    void FlyCoinsThenGoOn();
    void FlyCoins(Ref<Object> start, Ref<Object> target, int count, bool closesCover, Callback<void()> completion);
    void OnLandedCoin(int landed, int total, bool hasRange, int from, int to);

    // EndPanel.Ads.cpp
    void TryShowInterstitial(Callback<void(bool)> done, const std::string& type);
    void StopInterstitialFailsafe();
    void OnInterstitialDone(bool isComplete);
    void OfferNoAdsThen(bool wasAdShown, Callback<void()> next);
    void OnNoAdsPanelClosed();
    Routine WaitDelayThenRestart();
    void ShowRewardedVideoWithFailsafe(Callback<void(bool)> completion, const std::string& placement);
    Routine WatchRewardedVideo();
    void DeliverRewardedResult(bool rewardGranted);
    void StopRewardedFailsafe();

    // EndPanel.Continues.cpp
    void OpenPopupChain();
    void OpenFailScreen();
    void SetFailBlockerActiveness();
    void ShowFailOffers();
    bool TryBuyContinue(int price);
    void GoOnWith(ContinueKind kind);
    void AddSpaceInner(ContinueKind kind);  // the same, and the next one costs more
    void RestoreExplodedBuckets();
    void RaisePrice(bool mayDouble);
    Object* ResolveFailAnimRect();  // the fail screen, or in a scene without one a stand-in that is never seen
    EndPanelContainer GetFailContainerForAnim();
    void LeaveFailScreen();
    void SlideIn(const EndPanelContainer& screen);
    void SlideOut(Callback<void()> then);
    void ReturnToLevel(float seconds);

    // EndPanel.Leaving.cpp
    void PictureSlots();
    void OpenTryAgain();
    void Retry(bool toMain);
    void GoHome();

    EndPanelContainer activePanel;
    Ref<Object> _runtimeFailAnimProxy;
    FailType lastFailType = FailType::NoSpace;
    int lastFeaturePercent = 0;  // as shown by this panel; the next one counts on from there
    bool isOneTimeFailButton = false;  // the present loss has its answer
    bool isRestartButtonPressed = false;
    double wonAt = -1;  // unscaled; a press that comes sooner than the player can have seen the screen doesn't count
    AwaitedPurchase offerPurchase;
    Routine interstitialGuard, rewardedGuard;
    Callback<void(bool)> rewardedCompletion;  // none once it has been called
    Callback<void()> afterNoAdsPanel;
    int lastVideo = 0;  // tells the answer of an earlier one
};
