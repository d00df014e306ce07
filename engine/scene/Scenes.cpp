/*
 * Keeps the request for the next scene and carries it out at a fixed point of the frame. Load only
 * notes a name; LoadNext, run in the SceneLoad phase, replaces the old scene, builds the new one
 * from code or from its files, wakes it and raises the two events. Prepare starts on a scene's
 * files early, and a step at the end of the frame carries that work on.
 */
#include "engine/scene/Scenes.h"

#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/RecipeAhead.h"
#include "engine/scene/SceneRuntime.h"
#include <map>

constinit PerRun<Event<Scene*>> Scenes::activeSceneChanged, Scenes::sceneLoaded;

static struct {
    PerRun<std::map<std::string, Callback<void()>, std::less<>>> inCode;
    PerRun<std::string> next;                   // empty: none was asked for
} scenes;

static std::map<std::string, RecipeAhead, std::less<>>& Recipes() {
    // Never freed, so it can still be used while the program exits.
    static auto& recipes = *new std::map<std::string, RecipeAhead, std::less<>>;
    return recipes;
}
static RecipeAhead& RecipeOf(const std::string& name) {
    // The recipe is made on first use. The loader holds its own copy of the name, as it runs
    // later.
    return Recipes().try_emplace(name, [name] { return ObjectFiles::Scene(name); }).first->second;
}
static std::string lastPrepared;

void Scenes::Prepare(std::string_view name) {
    if (Recipes().contains(name) || scenes.inCode->contains(name) || !Exists(name)) return;
    // One scene is prepared at a time: the one before is finished first.
    FinishPreparing();
    lastPrepared = name;
    RecipeOf(lastPrepared).Prepare();
}

void Scenes::FinishPreparing() {
    if (!lastPrepared.empty()) RecipeOf(lastPrepared).Get();
}

static FrameStep prepare(FramePhase::EndOfFrame, 1000, "preparation", [] {
    // Holds still while a load is waiting.
    if (scenes.next->empty()) RecipeAhead::Step();
});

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
    // Taken out before anything is built, so that a Load called from a wake is kept for the next
    // frame.
    const std::string name = std::exchange(*scenes.next, "");
    if (name.empty()) return;
    SceneRuntime::ReplaceScene(name);
    {
        SceneRuntime::Building asleep;
        // A scene defined in code wins over files of the same name.
        const auto build = scenes.inCode->find(name);
        if (build != scenes.inCode->end()) build->second();
        else RecipeOf(name).Get().Create(nullptr);
    }
    Scene* scene = Scenes::Active();
    // A copy of the list, since waking objects may add or remove roots.
    SceneRuntime::SwitchOn(std::vector(scene->Roots()));
    Scenes::activeSceneChanged->Raise(scene);
    Scenes::sceneLoaded->Raise(scene);
}
static FrameStep loadNext(FramePhase::SceneLoad, 0, "scene load", &LoadNext);
