#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Cheats on the keyboard. No key acts until the testers' page "Developer Tools" turns them on. One for the run, from
// the scene "Developer" on.
class KeyboardInputManager : public Component {
public:
    static PerRun<Ref<KeyboardInputManager>> instance;

    bool areKeysPolled = false;

protected:
    void OnWake() override;
    void OnFrame() override;
};
