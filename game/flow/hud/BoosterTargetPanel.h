#pragma once
#include "engine/tween/Ease.h"
#include "game/flow/hud/GamePanel.h"

class LocalizedText;

// The banner that slides down over the HUD while a booster waits for its target. GamePanel says when. Each of the two
// boosters has an old and a new one; they are active in the scene file, so that they hear of their first opening.
class BoosterTargetPanel : public Component {
public:
    // Set in the scene file.
    bool isNew = false;                         // of the picker, or the vacuum
    float animationDuration = 0.5f;             // seconds
    Ease animationEase = Ease::OutQuart;
    Ref<Button> closeButton;
    Ref<LocalizedText> titleText, descriptionText;

protected:
    void OnStart() override;

    virtual Event<bool>& Toggled(GamePanel& hud) const = 0;
    virtual bool IsNewInUse() const = 0;
    virtual PanelTexts TextsOf(const GamePanel& hud) const = 0;
    virtual void StopHighlights() const = 0;

private:
    void OnPanelToggled(bool isOpen);
    void OnTutorialDone();
    void OnCloseClicked();
    void OpenPanel();
    void ClosePanel();
    void UpdateUITexts();
    void DisablePopopSmoothly(bool isActive);
    void KillTweens();
    Vector2 AboveScreen() const;

    Ref<RectTransform> panelRect;
    Vector2 originalPosition{0};
    Ref<Tween> fade, slide;
    bool waitsForTutorial = false;  // whose instruction stands in the same place and says the same
};

// Asks for a blocked bucket.
class MoveBlockedBucketPanel : public BoosterTargetPanel {
    Event<bool>& Toggled(GamePanel& hud) const override { return hud.OnMoveBlockedBucketPanelToggled; }
    bool IsNewInUse() const override;
    PanelTexts TextsOf(const GamePanel& hud) const override;
    void StopHighlights() const override;
};

// Asks for a bucket in a slot.
class FillABucketPanel : public BoosterTargetPanel {
    Event<bool>& Toggled(GamePanel& hud) const override { return hud.OnFillABucketPanelToggled; }
    bool IsNewInUse() const override;
    PanelTexts TextsOf(const GamePanel& hud) const override { return hud.fillABucketTexts; }
    void StopHighlights() const override;
};
