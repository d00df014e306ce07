#pragma once
#include "engine/scene/Component.h"

// A slope whose pattern runs while the level is played; part of the gameplay scene.
class Ramp : public Component {
public:
    Ref<MeshRenderer> rampMaterial;             // wears the running material
    float rampSpeed = -2;                       // pattern lengths a second

protected:
    void OnStart() override;
    void OnFrame() override;

private:
    Vector2 rampVector{0};                      // present offset
};
