#pragma once
#include "engine/scene/Component.h"

// Every button of the interface answers with a light tap, and with a click where the press isn't heard otherwise. One
// for the run, beside the SoundManager.
class HapticSoftButtons : public Component {
protected:
    void OnWake() override;
    void OnLateFrame() override;

private:
    void OnClick(Button* button);

    bool wasClicked = false;                    // in this frame
};

// A popup that is heard as it opens and closes. In the template UI/Popup.
class PopupSound : public Component {
protected:
    void OnWake() override;

private:
    void Play();
};
