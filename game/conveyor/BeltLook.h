#pragma once
#include "engine/scene/Component.h"

// Lays rails and a running surface along a belt's closed path, when the belt wakes. Templates of belts have one.
class BeltLook : public Component {
public:
    Ref<Spline> path;
    Ref<MeshRenderer> rails, surface;           // at the path's own place

protected:
    void OnWake() override;
};
