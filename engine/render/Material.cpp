#include "engine/render/Material.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

static Color FromVector(const Vector3& v, float alpha) { return {v.x, v.y, v.z, alpha}; }

// Darker, more saturated and pulled toward blue-violet: never grey.
static Color ShadeOf(const Color& color) {
    const Vector3 dark = Vector3(color.r * .70f, color.g * .62f, color.b * .74f);
    const float grey = glm::dot(dark, Vector3(.3f, .59f, .11f));
    return FromVector(glm::clamp(glm::mix(grey + (dark - grey) * 1.12f, Vector3(.22f, .20f, .52f), .10f), 0.0f, 1.0f), 1);
}

void Material::SetColor(Color newColor) {
    color = newColor;
    shade = ShadeOf(color);
    light = Lerp(color, Color(1, .985f, .94f), .45f);   // a warm white
}

void Material::SetColors(const Material& other) {
    color = other.color;
    shade = other.shade;
    light = other.light;
}

Material::Material(int32_t newColor, int32_t newShade, float newGloss, int32_t newLight) : gloss(newGloss) {
    SetColor(Color::Hex(uint32_t(newColor)));
    if (newShade >= 0) shade = Color::Hex(uint32_t(newShade));
    if (newLight >= 0) light = Color::Hex(uint32_t(newLight));
}

Material Material::Dyed(int32_t color, float gloss) {
    Material material(color, -1, gloss);
    material.shade = {material.color.r * .66f, material.color.g * .62f, material.color.b * .76f};
    return material;
}
