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

protected:
    void OnWake() override;
};
