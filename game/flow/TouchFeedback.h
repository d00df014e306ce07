#pragma once
#include "engine/scene/Component.h"

// Every button of the interface answers with a light tap. One for the run, beside the SoundManager.
class HapticSoftButtons : public Component {
protected:
    void OnWake() override;

private:
    void OnClick(Button* button);
};

// A popup that is heard as it opens and closes. In the template UI/Popup.
class PopupSound : public Component {
protected:
    void OnWake() override;

private:
    void Play();
};
