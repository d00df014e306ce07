#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Cheats on the keyboard. No key acts until a developer has HandleKeys called in each frame. One for the run,
// from the scene "Developer" on.
class KeyboardInputManager : public Component {
public:
    static PerRun<Ref<KeyboardInputManager>> instance;

    static void HandleKeys();                   // 1 and 2 are the menu's in the menu, and boosters elsewhere

protected:
    void OnWake() override;
};
