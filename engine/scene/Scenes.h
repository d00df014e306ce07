#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/fwd.h"

// One loaded scene. Each load makes a new one, also of the same name.
class Scene : public Living {
public:
    const std::string& Name() const { return name; }
    const std::vector<Object*>& Roots() const { return roots; }

private:
    friend class Object;
    friend class SceneRuntime;
    std::string name;
    std::vector<Object*> roots;
};

// Moves between scenes. A scene is the folder content/scenes/NAME of fragments, one per feature.
class Scenes {
public:
    // After the current frame; the old scene is wholly gone before. The last call in a frame counts.
    static void Load(std::string_view name);
    // Makes the load of a scene that comes soon quick: a worker reads its files, and a later frame does the rest.
    static void Prepare(std::string_view name);
    static void FinishPreparing();              // at once
    static Scene* Active();  // never none; before the first load it has no name and no objects
    static std::string_view ActiveName();
    static bool Exists(std::string_view name);
    static PerRun<Event<Scene*>> activeSceneChanged;  // after all objects woke
    static PerRun<Event<Scene*>> sceneLoaded;  // then this; then the objects start

    // A scene made in code, until the run ends: build creates its objects, which then wake together.
    static void Define(std::string name, Callback<void()> build);
};
