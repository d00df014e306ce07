#pragma once
#include "engine/scene/Component.h"

// The phone's own way back, or Escape, presses this button while a finger could. Every close button has one,
// and on a screen without any the button that leads on. Of several in reach the one that came last is pressed.
class BackKey : public Component {
protected:
    void OnEnable() override;
    void OnFrame() override;
    void OnLateFrame() override;
    void OnDisable() override;

private:
    uint32_t order = 0;                         // counts on with every one that comes
};
