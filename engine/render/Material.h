#pragma once
#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

// How a surface takes the light: three colours in sRGB, used as they are, and a few habits.
// Whoever draws keeps it alive until the picture is finished.
struct Material {
    Material() = default;
    // Shade and light follow from the colour where they are not given (a negative number).
    explicit Material(std::int32_t color, std::int32_t shade = -1, float gloss = 1, std::int32_t light = -1);

    glm::vec3 color{1};
    glm::vec3 shade{.7f};       // where the light does not reach
    glm::vec3 light{1};         // along the edges
    float gloss = 1;            // toys 1, rails 0.25, walls 0.1, floors 0
    float alpha = 1;            // below 1 it is drawn after all solid things
    bool isIce = false;         // clear in the middle, white at its edges
    bool isTable = false;       // lies in the soft light of the window
    glm::vec2 offset{0};        // of a running pattern, such as the ribs of a belt

    bool operator==(const Material&) const = default;
    bool IsClear() const { return alpha < 1; }
    void SetColor(const glm::vec3& newColor);           // shade and light follow

    static Material Dyed(std::int32_t color, float gloss);      // of a part whose colour never changes
};

glm::vec3 ColorOf(std::int32_t hex);                    // 0xff8000
