#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

struct GameDatas;

// Holds the gameplay settings; one for the run. It or the settings may be missing: Settings() is then
// a record of the defaults.
class ScriptableManager : public Component {
public:
    static PerRun<Ref<ScriptableManager>> instance;
    const GameDatas* gameDatas = nullptr;

    static const GameDatas& Settings();
    static bool HasSettings() { return instance && instance->gameDatas; }
    static Tween& EaseAsAvailable(Tween& tween);                // the curve of lids, brushes, keys and ropes …
    static float AvailableDuration(float duration);             // … and their seconds, instead of the caller's

protected:
    void OnWake() override;
};
