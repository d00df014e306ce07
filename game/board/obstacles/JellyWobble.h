#pragma once
#include "engine/scene/Component.h"

// Makes its object wobble like jelly when something hits it.
class JellyWobble : public Component {
public:
    void Build();                               // once; the first hit does it too
    void Hit(Vector3 worldDir, float strength); // no direction: it only squashes and twists
};
