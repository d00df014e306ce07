#pragma once
#include "engine/scene/Component.h"

// Cuts off what its children draw, and where they can be touched, outside its rectangle; along the rounded shape of
// a plate on the same object.
class Mask : public Component {
public:
    float radius = -1;                          // of the corners; −1: that of the plate
};
