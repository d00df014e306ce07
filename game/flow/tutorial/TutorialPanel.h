#pragma once
#include "game/flow/Panel.h"

class TutorialManager;

// On the tutorial's panel while a level is taught: the outlines that the tutorial lit go when the panel does.
class TutorialPanelDisableHandler : public Component {
public:
    void Initialize(TutorialManager* manager);

    Ref<TutorialManager> tutorialManager;

protected:
    void OnDisable() override;
};

// What the first look at something new puts over the level: a text and a hand that shows where to tap.
// TutorialManager fills and moves them. UIManager::tutorialPanel.
class TutorialPanel : public Panel {
public:
    void Say(std::string_view key, Vector2 place);              // a text, and the middle of its card
    void RingOn(Object* newHolder);             // a button, whose count lies above the ring; none: the panel itself

    Ref<Object> card;  // beside the panel, for it leaves a little later; set in the scene file
    Ref<Label> instruction;  // on the card
    Ref<RectTransform> hand, handVisual, circleVisual;  // the first two turn about the fingertip
    static Tween& Pulse(Object* handVisual, Object* circleVisual);  // without end; gives the ring's tween

protected:
    friend struct TypeTableOf<TutorialPanel>;
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine Enter();
};
