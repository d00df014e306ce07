#pragma once
#include "engine/render/Material.h"
#include "engine/scene/Component.h"

// On an effect whose colour only the game knows, such as a splash of paint.
class ParticleColorChanger : public Component {
public:
    void ChangeColor(Color color);              // of all particles on its object and below

private:
    Material dye;                               // of those that are meshes
};
