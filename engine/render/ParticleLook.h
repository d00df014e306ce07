#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"
#include <vector>

enum class ParticleShape : uint8_t { Dot, Soft, Star, Square, Streak, Ring, Crumb };

// How particles of one kind look and move. Lengths in units, times in seconds, angles in degrees.
struct ParticleLook {
    ParticleShape shape = ParticleShape::Soft;
    const Mesh* mesh = nullptr;                 // instead of a flat shape; a size of 1 shows it as it was made
    std::vector<const Material*> materials;     // of the mesh: each one takes one of them; none: its own
    float delay = 0;                            // from the start to the first one
    int burst = 0;                              // so many at once when it starts
    float rate = 0;                             // so many a second
    float duration = 1;                         // of rate; without end when it loops
    bool loops = false;
    Vector2 life{0.5f, 1};                      // from, to: each one takes a value between
    Vector2 size{0.1f, 0.2f};
    Vector2 speed{1, 2};
    float spread = 180;                         // of directions round the object's y: 0 straight up, 180 all round
    Vector3 area{0};                            // half size of the box in which they start
    float gravity = 0;                          // units a second, each second; downwards
    float drag = 0;                             // part of the speed lost each second
    Vector2 turning{0};                         // degrees a second
    bool tumbles = false;                       // like paper in the air; else it faces the eye
    bool lands = false;                         // on the ground, and lies there
    float endSize = 1;                          // in parts of the first size
    float fadeFrom = 0.5f;                      // part of its life from which it fades
    float glow = 0;                             // 1 adds its light
    std::vector<Color> colors;                  // each one takes one of them; none: white
    // Moves along with the object: 0 stays behind, 1 fully. What only bursts always does.
    float drift = 0;
};
