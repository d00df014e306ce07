#pragma once
#include "engine/scene/Component.h"

// Fades, disables or opens up everything below its object.
class CanvasGroup : public Component {
public:
    static constexpr float AlmostOpaque = 0.999f;           // looks opaque, but what lies below is drawn
    float alpha = 1;
    bool interactable = true;                   // false: buttons below take the touch but do nothing
    bool blocksTouches = true;                  // false: touches go through to what lies behind
    bool ignoresParents = false;
    bool fadesAsOne = false;  // parts that overlap don't shine through each other while it is half clear
};
