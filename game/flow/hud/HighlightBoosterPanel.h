#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

// An arrow that bounces over a booster's button when the player hesitates with one slot left.
// The remote settings switch it on and say how often it looks.
class HighlightBoosterPanel : public Component {
public:
    void OnActions();                           // something happens: the arrow goes
    void ShowArrow();
    static bool CheckBucketArea();              // exactly one slot is free
    static bool CheckUIEnabled();               // a popup or an overlay is in view

    // Set in the scene file.
    Ref<Object> arrowImage, lockedObject;
    Ref<Button> boosterButton, addBoosterButton;

protected:
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

private:
    Routine ShowAnimation();
    void HideArrow();

    double lastAction = 0;                      // game time
    Ref<Tween> arrowTween;
    Routine watching;
};

// Marks a popup or an overlay: no booster hints while it is in view.
class HighlightHelperUI : public Component {
protected:
    void OnEnable() override;
};
