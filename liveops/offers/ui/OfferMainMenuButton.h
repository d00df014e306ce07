#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"
#include "liveops/offers/OfferPopupKind.h"

struct OfferPopupConfig;

// The button of one offer on the main menu, with the time that is left. Its row's controller says when it is there.
class OfferMainMenuButton : public Component {
public:
    enum class AfterPurchaseBehavior : int32_t {
        None,
        DisableInteractableOnly,
        HideEntireButton,
        ShowCompletedVisualAndDisable
    };

    void ApplyControllerState(bool isVisible, bool isInteractable, OfferPopupKind kind);
    void FullRefresh();
    void UpdateTimerOnly();
    void OnButtonClicked();
    float GetRevealAutoPopupWaitSeconds() const;

    // Set in the scene file. Times are unscaled seconds.
    Ref<Button> button;                         // else the first one below
    Ref<Label> timerText;
    std::string fallbackTimerText = "--";
    Ref<Object> visibilityRoot;                 // else its own object
    Ref<Object> completedVisual, activeOfferAccent;
    bool honorRemoteOffersEnabled = true, honorMinPlayerLevel = true;
    AfterPurchaseBehavior afterPurchaseBehavior = AfterPurchaseBehavior::DisableInteractableOnly;
    bool passPointerThroughChildDecorations = true;
    float minTargetGraphicAlphaForTint = 0.04f;
    bool playPressScaleFeedback = true;
    float pressScaleTo = 0.92f, pressScaleDuration = 0.12f;
    bool blockClickWhenOfferCanvasBusy = true;
    float timerTextRefreshSeconds = 1;
    bool useShowHideAnimation = true;
    float entranceFromScale = 0.88f, entranceDuration = 0.28f;
    Ease entranceEase = Ease::OutBack;
    float exitToScale = 0.9f, exitDuration = 0.22f;
    Ease exitEase = Ease::InQuad;
    float autoPopupDelayAfterEntrance = 0.04f;
    bool disableClicksWhileAnimating = true;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    enum class Phase { Hidden, Entering, Shown, Exiting };

    void FindParts();
    void Listen(bool isOn);
    void OnPurchaseResult(bool isSuccess);
    void OnLocalizationChange(std::string);
    const OfferPopupConfig* ConfigIfOffersAreOn() const;
    OfferCampaignTrack Track() const { return OfferPopupKindExtensions::ToCampaignTrack(_controllerKind); }
    bool ShouldBeShown() const;
    void Settle(bool isShown);
    void Enter();
    void Exit();
    void ChangePhase(Phase next);
    void SetPressable(bool isPressable);
    void PlayPress();
    bool MayOpen(OfferPopupKind kind, const OfferPopupConfig& config) const;
    static bool OpenDirectlyOnCanvas(OfferPopupKind kind);

    Ref<CanvasGroup> _visibilityCanvasGroup;
    Phase phase = Phase::Hidden;
    bool _pressableAtRest = false;  // once it has come
    std::optional<bool> _controllerVisible;  // none until the controller has spoken
    bool _controllerInteractable = true;
    OfferPopupKind _controllerKind = OfferPopupKind::None;
    double _nextTimerTextAt = 0;
    int64_t _lastRemainingSecForCampaignExpiry = -1;
};
