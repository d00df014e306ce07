#pragma once
#include "engine/scene/Component.h"

// A coloured rim round all meshes of an object and what is below it.
class Outline : public Component {
public:
    Color color;
    float width = 3;                            // pixels on a display 1080 wide

protected:
    void OnEnable() override;
    void OnDisable() override;
};
