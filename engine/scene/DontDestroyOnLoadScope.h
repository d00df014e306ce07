#pragma once
#include "engine/scene/Component.h"

// Lets its object outlive scene loads, before any other component wakes. Added by a scene file or by a service
// that makes its own object; one is enough for an object.
class DontDestroyOnLoadScope : public Component {
public:
    bool useRoot = true;                        // with all above it; else the object leaves its parent

protected:
    int ExecutionOrder() const override { return -10000; }
    void OnWake() override;
};
