#pragma once
#include "engine/scene/Object.h"
#include <typeinfo>

// A file under content/templates that objects are made from; read once, kept for the process.
class Template {
public:
    Object* Create(Object* parent = nullptr) const;         // at the pose that the file gives, below parent
    Object* Create(Vector3 position, Quaternion rotation, Object* parent = nullptr) const;  // a pose in the world
    template <class T> T* CreateAs(Object* parent = nullptr) const;  // the first T on the new object or below it
    const std::string& Path() const { return path; }

private:
    friend class TemplateReader;
    std::string path;
    class RecipeAhead* recipe = nullptr;  // kept, too
};

// Loads by path without ending, below the folder of its kind: LoadAsset<Template>("Prefabs/Tunnel").
// Kinds: Template, Material, Mesh, Sprite, AudioClip, and every plain record with a table, which is
// read from content/settings/PATH.json. A missing one gives none and a log line. Kept for the process.
const void* LoadAsset(const std::type_info& type, std::string_view path);
const void* FindAsset(const std::type_info& type, std::string_view path);  // without the log line
template <class T> const T* LoadAsset(std::string_view path) {
    return static_cast<const T*>(LoadAsset(typeid(T), path));
}

// The asset that is always there. Where its file is missing or damaged, this throws MissingReference.
template <class T>
    requires(!std::is_base_of_v<Living, T>)
const T& Need(const T* asset) {
    if (!asset) ThrowMissingReference(TypeNameOf<T>());
    return *asset;
}

// Says how assets of one kind are read; one static object per kind, in the kind's .cpp.
struct AssetLoader {
    AssetLoader(const std::type_info& type, const void* (*load)(std::string_view path))
        : type(&type), load(load), next(first) {
        first = this;
    }
    const std::type_info* type;
    const void* (*load)(std::string_view path);  // none when there is no such file
    AssetLoader* next;
    static AssetLoader* first;
};

template <class T> T* Template::CreateAs(Object* parent) const {
    Object* object = Create(parent);
    return object ? object->template GetInChildren<T>(true) : nullptr;
}
