#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Leads through the popups after a lost level. Part of the gameplay scene.
class EGPController : public Component {
public:
    static PerRun<Ref<EGPController>> Instance;
    static bool IsAnyPopupOpen();               // the board and the boosters wait meanwhile

protected:
    void OnWake() override;
};
