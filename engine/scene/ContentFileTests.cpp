/*
 * Checks the way from content files to living objects, scenes and settings records. The small
 * types declared here are entered in type tables, so that files can name them, their fields and
 * their methods. Some cases load known files and compare the values, and one feeds a faulty text
 * to a Recipe. Faults in content are expected as lines in the log, which LogWatch collects, so the
 * last case reads through the content and wants an empty log.
 */
#include "engine/base/Content.h"
#include "engine/base/Event.h"
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/base/LogWatch.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Material.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Component.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/Recipe.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include <doctest/doctest.h>

namespace {                                     // names that the game may use as well
class Lamp : public Component {
public:
    enum class Kind : uint8_t { None, Warm, Cold };
    int watts = 1;
    Kind kind = Kind::None;
    Ref<Lamp> bulb;
    Ref<Object> room;
    Event<int> onLight;
    std::vector<std::string> names;
    const Template* spare = nullptr;
};

class LampSwitch : public Component {
public:
    std::vector<Ref<Lamp>> lamps;
    int flips = 0;
    void Flip() { flips++; }
};

struct LampPrices {
    std::string currency;
    std::vector<float> prices;
    const Template* sample = nullptr;
};
}
TYPE_TABLE(
    Lamp, Component, FIELD(watts), FIELD(kind), FIELD(bulb), FIELD(room), FIELD(onLight), FIELD(names), FIELD(spare));
TYPE_TABLE(LampSwitch, Component, FIELD(lamps), METHOD(Flip));
RECORD_TABLE(LampPrices, FIELD(currency), FIELD(prices), FIELD(sample));

namespace {
struct TestContent : Run {
    TestContent() : Run(RunOptions{.firstScene = "", .isHeadless = true}) {}
};
}

TEST_CASE_FIXTURE(TestContent, "a template makes objects with their values, references and listeners") {
    const Template* made = LoadAsset<Template>("Test/Lamp");
    REQUIRE(made);
    Object* room = Object::Create("Room");
    Lamp* lamp = made->CreateAs<Lamp>(room);
    // REQUIRE ends the case where CHECK would go on; it stands before pointers that the next lines
    // follow.
    REQUIRE(lamp);
    CHECK(lamp->object->Path() == "Room/Lamp");
    CHECK(lamp->object->tag == "Light");
    CHECK(lamp->object->layer == 3);
    CHECK(lamp->object->Position() == Vector3(0, 2, 0));
    CHECK(lamp->object->LocalScale() == Vector3(2));
    CHECK(lamp->watts == 40);
    CHECK(lamp->kind == Lamp::Kind::Warm);
    CHECK(lamp->names == std::vector<std::string>{"a", "b"});
    CHECK(lamp->bulb->watts == 5);
    CHECK(lamp->bulb->object->name == "Bulb");
    CHECK(lamp->room == lamp->object);
    auto* lampSwitch = lamp->object->GetInChildren<LampSwitch>();
    REQUIRE(lampSwitch->lamps.size() == 2);
    CHECK(lampSwitch->lamps[0] == lamp->bulb);
    CHECK(lampSwitch->lamps[1] == lamp);
    CHECK_FALSE(lampSwitch->IsEnabled());
    // The listener is expected to run although its LampSwitch is disabled: the component's own
    // switch doesn't hold back a call from an event. Flip takes no argument, so the 3 isn't passed
    // on.
    lamp->onLight(3);
    CHECK(lampSwitch->flips == 1);
    CHECK_FALSE(lamp->object->Find("Shade")->IsActive());

    Object* second = made->Create({1, 0, 0}, Euler(0, 90, 0), room);
    CHECK(second->Position() == Vector3(1, 0, 0));
    // References inside a template must lead to the new copy's own parts, so two copies may not
    // share a bulb.
    CHECK(second->Get<Lamp>()->bulb != lamp->bulb);
}

TEST_CASE_FIXTURE(TestContent, "a template can start from another, and a folder from another folder") {
    Lamp* lamp = LoadAsset<Template>("TestWood/GardenLamp")->CreateAs<Lamp>();
    CHECK(lamp->object->name == "GardenLamp");
    CHECK(lamp->object->LocalScale() == Vector3(1));
    CHECK(lamp->watts == 60);
    CHECK(lamp->kind == Lamp::Kind::Warm);
    CHECK(lamp->bulb->watts == 5);
    CHECK(lamp->bulb->kind == Lamp::Kind::Cold);
    CHECK(lamp->object->Find("Shade") == nullptr);
    CHECK(lamp->object->Child(0)->name == "Pole");
    CHECK(lamp->names[0] == "oak");
    CHECK(lamp->spare->Path() == "TestWood/Lamp");
    CHECK(lamp->spare == LoadAsset<Template>("TestWood/Lamp"));
}

TEST_CASE_FIXTURE(TestContent, "a scene grows together from the files of its folder") {
    LogWatch log;
    Scenes::Load("Test");
    // The new scene is looked at after a frame, because scene loads have their own phase near the
    // frame's end.
    Frame(0.01f);
    CHECK(log.lines == "");
    REQUIRE(Scenes::ActiveName() == "Test");
    std::string names;
    for (Object* child : FindObject("/House")->Children()) names += child->name + " ";
    CHECK(names == "Attic Kitchen Hall ");
    CHECK(FindObject("House/Kitchen/Stove")->Get<Lamp>()->room->name == "Hall");
    // The missing scene is reported before another frame runs, and that frame leaves the old scene
    // active.
    Scenes::Load("Nowhere");
    CHECK(log.lines != "");
    Frame(0.01f);
    CHECK(Scenes::ActiveName() == "Test");
}

TEST_CASE_FIXTURE(TestContent, "settings are records that code loads by path") {
    const auto* prices = LoadAsset<LampPrices>("LampPrices");
    REQUIRE(prices);
    CHECK(prices->prices == std::vector<float>{1.5f, 2});
    CHECK(prices->sample == LoadAsset<Template>("Test/Lamp"));
    LogWatch log;
    CHECK(LoadAsset<LampPrices>("None") == nullptr);
    CHECK(log.lines == "There is no LampPrices \"None\"\n");
    CHECK_THROWS_AS(Need(LoadAsset<Template>("None")).Create(), MissingReference);
}

TEST_CASE_FIXTURE(TestContent, "what a file gets wrong is logged with its place, and the rest works") {
    LogWatch log;
    // A text in the place of a file: its "file" entry gives the name that the log lines begin
    // with. One Lamp value, "kind", is right and must survive the wrong ones beside it.
    const Recipe recipe({JsonValue::ParseContent(R"({ "file": "x.json", "name": "Room", "colour": 1, "Sofa": {},
        "Lamp": { "watts": "many", "volts": 3, "bulb": "Bulb", "kind": "Cold", "spare": "None", "onLight": "Lamp.Explode" },
        "children": [{ "name": "Bulb" }] })")});
    // The whole log is compared, so the number, order and wording of the seven lines count. "Bulb"
    // exists as a child but has no Lamp, which is why that reference fails.
    CHECK(log.lines ==
          "x.json: Room: colour: unknown; components begin with a capital letter\n"
          "x.json: Room: Sofa: there is no such component\n"
          "x.json: Room: Lamp.watts: should be a whole number\n"
          "x.json: Room: Lamp.volts: there is no such field\n"
          "x.json: Room: Lamp.bulb: \"Bulb\" is no (anonymous namespace)::Lamp\n"
          "x.json: Room: Lamp.spare: there is no \"None\"\n"
          "x.json: Room: Lamp.onLight: there is no object \"Lamp\"\n");
    CHECK(recipe.Create(nullptr).front()->Get<Lamp>()->kind == Lamp::Kind::Cold);
}

// The path of a content file below the folder of its kind, without ending.
static std::string PathBelow(const std::string& folder, const std::string& file) {
    // The 6 stands for the slash and ".json". "templates/Test/Lamp.json" has 24 characters and
    // "templates" 9, so 9 are taken from position 10: "Test/Lamp". The file must lie below the
    // folder and end in ".json", or the count is wrong.
    return file.substr(folder.size() + 1, file.size() - folder.size() - 6);
}

TEST_CASE_FIXTURE(TestContent, "every content file is right") {
    LogWatch log;
    for (const std::string& file : Content::List("", ".json")) {
        std::string text;
        Content::Read(file, text);
        CHECK_NOTHROW_MESSAGE(JsonValue::ParseContent(text), file);
    }
    for (const std::string& file : Content::List("templates", ".json")) {
        std::string text;
        Content::Read(file, text);
        // A file with "like" describes a folder made from another one, whose templates need no
        // files that could be listed. Their paths are put together from the other folder: with
        // "like" Test in TestWood.json, templates/Test/Lamp.json is tried as TestWood/Lamp.
        const std::string folder = PathBelow("templates", file), like = JsonValue::ParseContent(text)["like"].AsText();
        if (like.empty()) Recipe({ObjectFiles::Template(folder)});
        else
            for (const std::string& other : Content::List("templates/" + like, ".json"))
                Recipe({ObjectFiles::Template(folder + "/" + PathBelow("templates/" + like, other))});
    }
    std::string scene;
    // Position 7 is behind "scenes/", so "scenes/Test/House.json" gives "Test". The exchange keeps
    // the last name, so a scene is built once as long as its files follow each other in the list.
    for (const std::string& file : Content::List("scenes", ".json"))
        if (const std::string name = file.substr(7, file.find('/', 7) - 7); name != std::exchange(scene, name))
            Recipe(ObjectFiles::Scene(name));
    for (const std::string& file : Content::List("settings", ".json")) {
        const std::string path = PathBelow("settings", file);  // named like its type where only one file has that type
        // "shop/LampPrices" would look for the type LampPrices. Files whose last part names no
        // type, or a living one, are passed over here.
        const TypeInfo* type = FindType(path.substr(path.rfind('/') + 1));
        if (type && !type->asLiving) LoadAsset(*type->type, path);
    }
    for (const std::string& file : Content::List("levels", ".json"))
        LoadAsset(*FindType("LevelData")->type, PathBelow("levels", file));
    for (const std::string& file : Content::List("materials", ".json"))
        FindAsset(typeid(Material), PathBelow("materials", file) + "/any");
    CHECK(log.lines == "");
}
