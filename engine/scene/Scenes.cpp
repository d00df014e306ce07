#include "engine/scene/Scenes.h"

#include "engine/async/Worker.h"
#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/Recipe.h"
#include "engine/scene/SceneRuntime.h"
#include <chrono>
#include <future>
#include <map>

constinit PerRun<Event<Scene*>> Scenes::activeSceneChanged, Scenes::sceneLoaded;

static struct {
    PerRun<std::map<std::string, Callback<void()>, std::less<>>> inCode;
    PerRun<std::string> next;                   // empty: none was asked for
} scenes;

// Made once for the process. A worker reads the files of a scene that comes soon.
namespace {
struct SceneRecipe {
    std::future<std::vector<JsonValue>> files;              // none any more once the recipe has begun
    std::unique_ptr<Recipe> recipe;

    void Begin() {
        if (!recipe) recipe = std::make_unique<Recipe>(files.get(), true);
    }
    bool IsReadyToBegin() const {
        return recipe || files.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }
};
}
static std::map<std::string, SceneRecipe, std::less<>>& SceneRecipes() {
    static auto& recipes = *new std::map<std::string, SceneRecipe, std::less<>>;
    return recipes;
}
static std::string inPreparation;               // the scene whose recipe isn't finished, or none

static const Recipe& RecipeOf(const std::string& name) {
    SceneRecipe& scene = SceneRecipes()[name];
    if (!scene.recipe && !scene.files.valid()) scene.recipe = std::make_unique<Recipe>(ObjectFiles::Scene(name));
    scene.Begin();
    scene.recipe->Finish();
    if (inPreparation == name) inPreparation.clear();
    return *scene.recipe;
}

void Scenes::Prepare(std::string_view name) {
    if (SceneRecipes().contains(name) || scenes.inCode->contains(name) || !Exists(name)) return;
    FinishPreparing();
    const auto files = std::make_shared<std::promise<std::vector<JsonValue>>>();
    inPreparation = name;
    SceneRecipes()[inPreparation].files = files->get_future();
    Worker::Start([files, name = inPreparation] { files->set_value(ObjectFiles::Scene(name)); });
}

void Scenes::FinishPreparing() {
    if (!inPreparation.empty()) RecipeOf(std::string(inPreparation));
}

// A little in each frame, so that none is late.
static FrameStep prepare(FramePhase::EndOfFrame, 1000, "scene preparation", [] {
    if (inPreparation.empty() || !scenes.next->empty()) return;
    SceneRecipe& scene = SceneRecipes()[inPreparation];
    if (!scene.IsReadyToBegin()) return;
    if (!scene.recipe) scene.Begin();
    else if (scene.recipe->Finish(1)) inPreparation.clear();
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
