#include "engine/render/Material.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

static const glm::vec3 warmWhite(1, .985f, .94f);

glm::vec3 ColorOf(std::int32_t hex) {
    return glm::vec3(hex >> 16 & 255, hex >> 8 & 255, hex & 255) / 255.0f;
}

// Darker, more saturated and pulled toward blue-violet: never grey.
static glm::vec3 ShadeOf(const glm::vec3& color) {
    const glm::vec3 dark = color * glm::vec3(.70f, .62f, .74f);
    const float grey = glm::dot(dark, glm::vec3(.3f, .59f, .11f));
    return glm::clamp(glm::mix(grey + (dark - grey) * 1.12f, glm::vec3(.22f, .20f, .52f), .10f), 0.0f, 1.0f);
}

void Material::SetColor(const glm::vec3& newColor) {
    color = newColor;
    shade = ShadeOf(color);
    light = glm::mix(color, warmWhite, .45f);
}

Material::Material(std::int32_t newColor, std::int32_t newShade, float newGloss, std::int32_t newLight) : gloss(newGloss) {
    SetColor(ColorOf(newColor));
    if (newShade >= 0) shade = ColorOf(newShade);
    if (newLight >= 0) light = ColorOf(newLight);
}

Material Material::Dyed(std::int32_t color, float gloss) {
    Material material(color, -1, gloss);
    material.shade = material.color * glm::vec3(.66f, .62f, .76f);
    return material;
}
