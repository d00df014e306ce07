#pragma once
#include "engine/scene/Component.h"

// The phone's own way back, or Escape, presses this button while a finger could. Every close button has one,
// and on a screen without any the button that leads on.
class BackKey : public Component {
protected:
    void OnFrame() override;
    void OnLateFrame() override;
    void OnDisable() override { isWanted = false; }

private:
    // Pressed once all were asked: what lies below a popup must not close with it.
    bool isWanted = false;
};
