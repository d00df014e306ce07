#include "engine/render/Material.h"

#include "engine/base/Content.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <map>

RECORD_TABLE(
    Material, FIELD(name), FIELD(color), FIELD(shade), FIELD(light), FIELD(gloss), FIELD(isIce), FIELD(isTable));

static Color FromVector(const Vector3& v, float alpha) { return {v.x, v.y, v.z, alpha}; }

// Darker, more saturated and pulled toward blue-violet: never grey.
static Color ShadeOf(const Color& color) {
    const Vector3 dark = Vector3(color.r * .70f, color.g * .62f, color.b * .74f);
    const float grey = glm::dot(dark, Vector3(.3f, .59f, .11f));
    return FromVector(
        glm::clamp(glm::mix(grey + (dark - grey) * 1.12f, Vector3(.22f, .20f, .52f), .10f), 0.0f, 1.0f), 1);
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

// All of one file, which lists them by name. Shade and light that it leaves open follow from the colour.
static std::map<std::string, Material, std::less<>> ReadMaterials(const std::string& file) {
    std::map<std::string, Material, std::less<>> materials;
    std::string text;
    if (!Content::Read(file, text)) return materials;
    const JsonReading reading{.onProblem = [&](std::string_view where, std::string_view problem) {
        LogError("{0}: {1}: {2}", file, where, problem);
    }};
    try {
        const JsonValue all = JsonValue::ParseContent(text);
        for (const JsonMember& member : all.Members()) {
            Material& material = materials[member.key];
            const TypeInfo& type = *FindType(typeid(Material));
            ReadJson(member.value, type, &material, reading);
            material.SetColor(material.color);
            ReadJson(member.value, type, &material);
            material.name = member.key;
        }
    } catch (const FormatException& error) {
        LogError("{0}: {1}", file, error.Message());
    }
    return materials;
}

// "toys/Red" is Red in content/materials/toys.json.
static const void* FindMaterial(std::string_view path) {
    static auto& files = *new std::map<std::string, std::map<std::string, Material, std::less<>>, std::less<>>;
    const size_t slash = path.rfind('/');
    if (slash == path.npos) return nullptr;
    auto file = files.find(path.substr(0, slash));
    if (file == files.end())
        file = files
                   .emplace(path.substr(0, slash),
                       ReadMaterials("materials/" + std::string(path.substr(0, slash)) + ".json"))
                   .first;
    const auto found = file->second.find(path.substr(slash + 1));
    return found == file->second.end() ? nullptr : &found->second;
}
static AssetLoader materialFiles(typeid(Material), &FindMaterial);
