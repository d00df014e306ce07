#pragma once
#include "engine/tween/Tween.h"

// Tweens of how a mesh looks, beside those of Tweens:: that move, turn and scale its object. They
// change this renderer alone, not what others wear.
class MeshMoves {
public:
    static Tween& BlendShape(MeshRenderer* mesh, int shape, float to, float seconds);       // 0 to 100
    static Tween& Fade(MeshRenderer* mesh, float to, float seconds);
    static Tween& Recolor(MeshRenderer* mesh, Color to, float seconds, int slot = 0);       // shade and light follow
    static Tween& Offset(MeshRenderer* mesh, Vector2 to, float seconds, int slot = 0);      // of a running pattern
};
