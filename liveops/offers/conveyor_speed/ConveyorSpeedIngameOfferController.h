#pragma once
#include "app/services/purchases/IAPManager.h"
#include "engine/tween/Ease.h"

// One of the two steps of the speed button's tutorial. Both may share their root.
struct SpeedUpTutorialPhaseUi {
    Ref<Object> tutorialRoot, mask;
    Ref<RectTransform> hand;
    float handRestScale = 0.5f;
    float handPulseShrinkMultiplier = 0.88f;
    float handPulseHalfPeriod = 0.5f;  // seconds
};

// Switches its object off unless the faster belt is sold to this player's level.
class ConveyorSpeedOfferGate : public Component {
protected:
    void OnStart() override;
};

// The button in a level that makes the belt run faster. Where the remote settings say so it must be bought once,
// and until then a button that leads to the offer stands in its place. It teaches itself with a hand, and stands back
// for the level's own tutorial, the shop and the level's end. One in the gameplay scene.
class ConveyorSpeedIngameOfferController : public Component {
public:
    static constexpr const char* OfferShownKind = "conveyor_speed_offer_zubrik";
    static constexpr const char* OfferShownPresentationSource = "ingame_conveyor_speed";

    bool IsAnyTutorialActive() const;
    bool IsFeatureTutorialBlockActive() const;  // the level's own comes first, and a moment of play
    void RefreshAll();
    void OnSpeedToggleClicked();
    void OnOfferEntryClicked();
    void OnPurchaseClicked();
    void OnOfferExitClicked() { CloseOfferPanel(); }

    static bool IsMechanicEnabled();
    static bool MayUseSpeedButton();
    static bool CanShowOfferFlow();

    // Set in the scene file. The offer's panel stands there in both looks, each within its shell.
    Ref<Object> mechanicVisibilityRoot, conveyorOfferButtonRoot, conveyorSpeedUpButtonRoot;
    Ref<Button> conveyorOfferButton, conveyorSpeedUpButton;
    Ref<Object> speedUpVisualOff, speedUpVisualOn;
    Ref<Object> controlOfferPanelShell, offerPanelRoot, polishOfferPanelShell, polishOfferPanelRoot;
    Ref<Button> offerPurchaseButton, offerExitButton, polishOfferPurchaseButton, polishOfferExitButton;
    Ref<Label> offerPriceText, polishOfferPriceText;
    Ref<Object> inputBlocker;
    Ref<CanvasGroup> rootCanvasGroup;
    SpeedUpTutorialPhaseUi speedTutorialStepOn, speedTutorialStepOff;
    float afterFeatureTutorialDelaySeconds = 1;
    float compassAfterFeatureTutorialDelaySeconds = 0;  // on top of that; 0: the same again
    float speedButtonAppearDuration = 0.25f;
    Ease speedButtonAppearEase = Ease::OutBack;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void Listen(bool isListening);
    Routine CoRefreshOnceWhenDepsReady();
    void SetSpeedButtonRootVisible(bool isVisible);
    void UpdateSpeedButtonVisual();
    void RefreshConveyorOfferButtonsInteractable();
    void SyncFinishSpeedLockState();
    void UpdateCanvasVisibilityForSampleUi(bool force);

    Object* GetActiveOfferPanelRoot() const;
    bool IsAnyOfferPanelOpen() const;
    void CloseOfferPanel();
    void SyncOfferPanelShells();
    void OnIapResult(bool isSuccess);
    void OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&);
    void UpdatePriceLabel();
    void RequestPriceRefresh();
    Routine CoPriceRefresh();

    // Tutorials, the level's and its own: ConveyorSpeedIngameOfferController.Tutorial.cpp.
    void OnSampleFeatureTutorialStarted();
    void OnSampleFeatureTutorialEnded();
    void CancelFeatureTutorialPostDelay();
    Routine CoRefreshAfterFeatureTutorialEndedDelay();
    void TryShowOrHideSpeedUpTutorial();
    void StartSpeedUpTutorialPresentation();
    void StopSpeedUpTutorialPresentation();
    void StartHandPulse(const SpeedUpTutorialPhaseUi& phase);
    void StopHandPulse();

    bool _featureTutorialPostDelayBlock = false;
    bool _lastSampleUiBlocksCanvas = false, _lastFinishSpeedLocked = false;
    Vector3 _speedButtonRootDefaultScale{1};
    Routine _priceCo, _featureTutorialDelayCo;
    Ref<Tween> _tutorialHandTween, _speedButtonAppearTween;
};
