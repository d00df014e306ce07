#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

// On or off, with a knob that slides over. Its children "Knob" and "Tick" come with the template UI/Switch.
class Switch : public Component {
public:
    bool isOn = false;
    Event<bool> onChanged;                      // only by the player
    void Set(bool on);                          // the knob slides there when it is in view

protected:
    void OnEnable() override;
    void OnLateFrame() override;
    void OnPointerClick(const PointerEvent& event) override;

private:
    void Show();
    float place = -1;                           // of the knob: 0 left, 1 right
};
