#pragma once
#include "engine/base/Math.h"
#include <string>

// How a surface takes the light: three colours and a few habits. Shared ones are files under content/materials;
// a renderer that changes its look takes a copy of its own.
class Material {
public:
    Material() = default;
    // Shade and light follow from the colour where they are not given (a negative number).
    explicit Material(int32_t color, int32_t shade = -1, float gloss = 1, int32_t light = -1);

    std::string name;
    Color color;                // alpha below 1: drawn after all solid things
    Color shade{.7f, .7f, .7f}; // where the light does not reach
    Color light;                // along the edges
    float gloss = 1;            // toys 1, rails 0.25, walls 0.1, floors 0
    bool isIce = false;         // clear in the middle, white at its edges
    bool isTable = false;       // lies in the soft light of the window
    Vector2 offset{0};          // of a running pattern, such as the ribs of a belt, in units

    bool operator==(const Material&) const = default;
    bool IsClear() const { return color.a < 1; }
    void SetColor(Color newColor);                      // shade and light follow
    void SetColors(const Material& other);              // all three

    static Material Dyed(int32_t color, float gloss);   // of a part whose colour never changes
};
