/*
 * Finds assets by type and path and makes objects from templates. FindAsset looks into its memory
 * first, then asks the loader registered for the type, and falls back on a settings record if no
 * loader is registered. What it finds is kept for the process, so the pointers stay valid.
 * Templates join in through a loader of their own.
 */
#include "engine/scene/Assets.h"

#include "engine/base/Content.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/RecipeAhead.h"
#include "engine/scene/SceneRuntime.h"
#include <map>
#include <typeindex>

// Loaders in other files enter themselves while statics are being constructed, in no fixed order
// between files. Constant initialization makes sure that the list is empty before the first of
// them and isn't reset later.
constinit AssetLoader* AssetLoader::first = nullptr;

// A plain record from content/settings/PATH.json.
static const void* LoadSettings(const TypeInfo& type, std::string_view path) {
    const std::string file = "settings/" + std::string(path) + ".json";
    std::string text;
    if (!type.create || type.asLiving || !Content::Read(file, text)) return nullptr;
    void* record = type.create();
    const auto report = [&](std::string_view where, std::string_view problem) {
        LogError("{0}: {1}: {2}", file, where, problem);
    };
    const JsonReading reading{.readOther =
                                  [&](const JsonValue& value, const ValueType& field, void* place) {
                                      // A field that refers to an asset holds its path as text and
                                      // is looked up by the field's own type, which may load
                                      // further files. Null leaves the field as it was created.
                                      if (field.kind != ValueKind::Asset || value.IsNull()) return;
                                      const void* asset = FindAsset(*field.type, value.AsText());
                                      field.setAsset(place, asset);
                                      if (!asset) report(value.AsText(), "there is no such asset");
                                  },
        .onProblem = report};
    try {
        ReadJson(JsonValue::ParseContent(text), type, record, reading);
    } catch (const FormatException& error) {
        report("text", error.Message());
    }
    return record;
}

// A miss isn't remembered, so asking again tries the file again.
const void* FindAsset(const std::type_info& type, std::string_view path) {
    static auto& assets = *new std::map<std::pair<std::type_index, std::string>, const void*, std::less<>>;
    const auto key = std::pair<std::type_index, std::string>(type, path);
    if (const auto known = assets.find(key); known != assets.end()) return known->second;

    const void* asset = nullptr;
    const AssetLoader* loader = AssetLoader::first;
    while (loader && *loader->type != type) loader = loader->next;
    // A registered loader has the last word: if it finds nothing, no settings file is tried.
    if (loader) asset = loader->load(path);
    else if (const TypeInfo* record = FindType(type)) asset = LoadSettings(*record, path);
    if (asset) assets[key] = asset;
    return asset;
}

const void* LoadAsset(const std::type_info& type, std::string_view path) {
    const void* asset = FindAsset(type, path);
    const TypeInfo* table = FindType(type);
    if (!asset) LogError("There is no {0} \"{1}\"", table ? std::string(table->name) : ReadableName(type), path);
    return asset;
}

// ---- templates

class TemplateReader {
public:
    // Whoever names a template will use it: a level its buckets, a button the rows of its panel.
    static const void* Load(std::string_view path) {
        if (!ObjectFiles::HasTemplate(path)) return nullptr;
        // The recipe's function holds this pointer and reads the path through it, so the template
        // must keep its address, and its path is set before the recipe is made.
        auto* made = new Template;
        made->path = path;
        made->recipe = new RecipeAhead([made] { return std::vector{ObjectFiles::Template(made->path)}; });
        made->recipe->PrepareLater();
        return made;
    }
    static const Recipe& RecipeOf(const Template& known) { return known.recipe->Get(); }
};
static AssetLoader templates(typeid(Template), &TemplateReader::Load);

Object* Template::Create(Object* parent) const {
    // The recipe is built from a single file, so front is the root of the new objects.
    Object* root = TemplateReader::RecipeOf(*this).Create(parent).front();
    SceneRuntime::UpdateActivity(root);
    return root;
}

Object* Template::Create(Vector3 position, Quaternion rotation, Object* parent) const {
    Object* root = TemplateReader::RecipeOf(*this).Create(parent).front();
    // The pose comes first, so that the object already stands in its place when UpdateActivity
    // gets to it.
    root->SetPose(position, rotation);
    SceneRuntime::UpdateActivity(root);
    return root;
}
