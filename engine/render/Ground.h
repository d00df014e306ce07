#pragma once
#include "engine/scene/Component.h"

// The table under everything: an endless plane at height 0 in the light of a window, with the tiles of the board and
// the soft shadows of all that never moves. One per scene.
class Ground : public Component {
public:
    Color nearColor = Color::Hex(0xcddaf0);  // at the upper left
    Color farColor = Color::Hex(0xafc0e2);  // and at the lower right; shadows take its tint
    Vector4 cells{0};  // left, near, right and far edge of the board; all 0: no tiles
    float cellSize = 1.1f;
    Vector4 shadowArea{-5, -9, 5, 9};  // where still things may stand

protected:
    void OnEnable() override;
    void OnDisable() override;
};

// The soft shadow under a thing that moves. It lies on the ground, or higher when the thing stands on something.
class GroundShadow : public Component {
public:
    Vector2 halfSize{0.46f, 0.46f};  // of the thing's foot, in the object's scale
    float radius = 0.2f;  // of the foot's corners
    float height = 0.6f;  // of the thing: how far its shadow reaches
    float strength = 1;
    float lift = 0.004f;  // above the ground or what it stands on
    bool staysOnGround = true;  // false: lies at its object's height

protected:
    void OnEnable() override;
    void OnDisable() override;
};
