#include "engine/scene/Scenes.h"

#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/Recipe.h"
#include "engine/scene/SceneRuntime.h"
#include <map>

constinit PerRun<Event<Scene*>> Scenes::activeSceneChanged, Scenes::sceneLoaded;

static struct {
    PerRun<std::map<std::string, Callback<void()>, std::less<>>> inCode;
    PerRun<std::string> next;                   // empty: none was asked for
} scenes;

static const Recipe& RecipeOf(std::string_view name) {
    static auto& recipes = *new std::map<std::string, std::unique_ptr<Recipe>, std::less<>>;
    if (const auto known = recipes.find(name); known != recipes.end()) return *known->second;
    return *(recipes[std::string(name)] = std::make_unique<Recipe>(ObjectFiles::Scene(name)));
}

void Scenes::Define(std::string name, Callback<void()> build) {
    scenes.inCode->insert_or_assign(std::move(name), std::move(build));
}
bool Scenes::Exists(std::string_view name) {
    return scenes.inCode->contains(name) || (!name.empty() && Content::Exists("scenes/" + std::string(name)));
}
Scene* Scenes::Active() { return SceneRuntime::Active(); }
std::string_view Scenes::ActiveName() { return Active()->Name(); }

void Scenes::Load(std::string_view name) {
    if (Exists(name)) scenes.next = name;
    else LogError("There is no scene \"{0}\"", name);
}

static void LoadNext() {
    const std::string name = std::exchange(*scenes.next, "");
    if (name.empty()) return;
    SceneRuntime::ReplaceScene(name);
    {
        SceneRuntime::Building asleep;
        const auto build = scenes.inCode->find(name);
        if (build != scenes.inCode->end()) build->second();
        else RecipeOf(name).Create(nullptr);
    }
    Scene* scene = Scenes::Active();
    SceneRuntime::SwitchOn(std::vector(scene->Roots()));
    Scenes::activeSceneChanged->Raise(scene);
    Scenes::sceneLoaded->Raise(scene);
}
static FrameStep loadNext(FramePhase::SceneLoad, 0, "scene load", &LoadNext);
