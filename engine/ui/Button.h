#pragma once
#include "engine/base/Event.h"
#include "engine/base/Math.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class Plate;

// Makes its object a button: its plate goes down under the finger and comes up again. It can be hit on at least
// 126 x 126 pixels, however small it looks.
class Button : public Component {
public:
    Event<> onClick;
    bool interactable = true;                   // false: takes the touch, does nothing, wears the disabled style
    // In view before it can be pressed: for what costs something on a card that comes up by itself, where the finger
    // may be on its way to what lay there before.
    float settleSeconds = 0;
    std::string disabledStyle = "button.off";  // of its plate; empty: no change

    void Click();  // as if pressed, when it can be
    bool CanBePressed() const;  // with all groups above
    bool IsPressed() const { return isDown; }
    bool IsSettling() const;

    // Whether a button that was clicked there has just gone. The second of two quick taps isn't meant for what lay below.
    static bool IsForOneThatWent(Vector2 press);

    static PerRun<Event<Button*>> onAnyClick;  // for sounds and haptics of all buttons

protected:
    void OnEnable() override;
    void OnLateFrame() override;
    void OnDisable() override;
    void OnPointerDown(const PointerEvent& event) override;
    void OnPointerUp(const PointerEvent& event) override;
    void OnPointerClick(const PointerEvent& event) override;
    void OnPointerEnter(const PointerEvent& event) override;
    void OnPointerExit(const PointerEvent& event) override;

private:
    void Press(bool down);
    void WearStyle();

    double shownAt = 0;  // unscaled time
    std::string enabledStyle;  // set while the plate looks disabled
    int finger = -1;
    bool isDown = false;
    float pressFrom = 0, pressSeconds = -1;  // of the move under way; negative: none
};
