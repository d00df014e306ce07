#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

// On or off, with a knob that slides over. The template UI/Switch has all its parts.
class Switch : public Component {
public:
    bool isOn = false;
    Event<bool> onChanged;                      // only by the player
    void Set(bool on, bool animated = false);

protected:
    void OnWake() override;
    void OnPointerClick(const PointerEvent& event) override;

private:
    void Show(float seconds);
};
