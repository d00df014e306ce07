#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Runs the daily tournament against simulated players. One for the run.
class GlimraRushManager : public Component {
public:
    static PerRun<Ref<GlimraRushManager>> instance;

    void RefreshConfig();                       // takes the hub's settings

protected:
    void OnWake() override;
};
