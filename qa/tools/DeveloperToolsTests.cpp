/*
 * Plays the developers' tools through the real scenes, with keys, button presses and captured log
 * lines. Developer brings a game to the developer scene first, since the tools under test come
 * from there; the test of the board tools starts a level directly and adds its components by hand.
 * LogOf swaps the log handler while a piece of work runs, so that its lines can be compared.
 */
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/platform/SystemCursor.h"
#include "engine/scene/Scenes.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/DataManager.h"
#include "game/level/LevelBase.h"
#include "qa/tools/InputField.h"
#include "qa/tools/KeyboardInputManager.h"
#include "qa/tools/Pathfinding.h"
#include "qa/tools/RecordingAids.h"
#include "qa/tools/TestCanvas.h"
#include "sdk/debugger/Debugger.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace {
// A game that has been through the developer scene.
struct Developer : TestGame {
    Developer() {
        RunUntil("scene MainMenu", 5);
        Visit("Developer");
    }
    void Visit(const char* scene) {
        Scenes::Load(scene);
        Wait(0.5f);
    }
};

// Ends each entry with a line break, which is why the expected texts end in one too. The former
// handler is put back before the lines are returned.
std::string LogOf(const auto& work) {
    std::string lines;
    const LogHandler before = SetLogHandler([&lines](const LogEntry& entry) { lines += entry.Text() + "\n"; });
    work();
    SetLogHandler(before);
    return lines;
}
}

TEST_CASE("the developers' tools outlive their scene once, and no key acts until a tester says so") {
    Developer game;
    const Ref<TestCanvas> first = TestCanvas::Instance.Get();
    game.Visit("Developer");
    // The second visit brings another set of tools, which must give way to the first.
    CHECK(FindAll<TestCanvas>() == std::vector{first.Get()});
    CHECK(FindAll<KeyboardInputManager>().size() == 1);

    game.Visit("MainMenu");
    BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, 7);
    // These would raise the level, spend a life and clear the preferences if the keys were on.
    for (const char* key : {"key L", "key Digit1", "key C"}) game.Do(key);
    CHECK(game.Is("level 1"));
    CHECK(game.Is("lives 5"));

    REQUIRE(Debugger::Press("Developer Tools/Keyboard shortcuts"));
    // The manager ignores keys while the debug window is open, so it has to close before the next
    // ones are sent.
    Debugger::Close();
    game.Frame();
    // The level goes 1, 2, 3 and back to 2, while the stored one stays at 3. In the menu Digit1
    // spends a life, 5 to 4, and Y takes 999 from the 7 boosters, which must stop at 0.
    for (const char* key : {"key L", "key L", "key K", "key Digit1", "key Y"}) game.Do(key);
    CHECK(game.Is("level 2"));
    CHECK(game.Is("lives 4"));
    CHECK(DataManager::instance->level == 3);
    CHECK(BoosterManager::instance->GetBoosterCount(BoosterTypes::ExtraSlot) == 0);
}

TEST_CASE("the test panel goes to a typed level, refuses nonsense, and wins only in a level") {
    Developer game;
    game.Visit("MainMenu");
    TestCanvas& panel = *TestCanvas::Instance.Get();
    game.Do("press GoToButton");
    for (auto [typed, warning] : {std::pair("x", "Geçersiz level sayısı!\n"), {"0", "Level 1'den küçük olamaz!\n"}}) {
        panel.levelInputField->text = typed;
        CHECK(LogOf([&] { panel.OnLevelSelectButtonClicked(); }) == warning);
    }
    // Delete removes the "0" left by the loop above. The jump leads to 25, the win counts for
    // nothing in the menu, and one step back gives 24.
    for (const char* line :
        {"key Delete", "type 25", "press LevelSelectButton", "press WinButton", "press PreviousLevelButton"})
        game.Do(line);
    CHECK(game.Is("level 24"));
    CHECK(game.Is("scene MainMenu"));
    CHECK_FALSE(panel.isLevelSelectPanelOpen);

    game.Visit("SampleScene");
    // From 24 this leads to 25, and the win in the level makes it 26.
    game.Do("press NextLevelButton");
    REQUIRE(game.RunUntil("playing", 10));
    game.Do("press WinButton");
    CHECK(game.Is("won"));
    CHECK(game.Is("level 26"));
}

TEST_CASE("the two board tools explain a frozen bucket each in its way, and an empty board harms neither") {
    TestGame game({.level = "Level_1"});
    REQUIRE(game.RunUntil("playing", 10));
    Object* tools = Object::Create();
    auto* debugger = tools->AddComponent<PathfindingDebugger>();
    auto* test = tools->AddComponent<PathfindingTest>();
    test->showDetailedResults = true;
    // Freezes one bucket and thaws the rest. Bucket [1,1] then has nothing of its own to hold it,
    // only no way out.
    for (Bucket* bucket : LevelBase::instance->buckets) bucket->ice.isIce = bucket->row == 1 && bucket->column == 0;
    const auto report = [&] {
        debugger->DebugLogAllBucketsStatus();
        debugger->DebugPerformanceTest();
        test->RunPathfindingTest();
    };
    const std::string lines = LogOf(report);
    // The first tool names just the ice for [1,0]; the second adds the missing path. Two of four
    // buckets can be tapped, hence 50.0%.
    for (const char* line : {"Bucket [1,0]: BLOCKED - ICE\n", "Bucket [1,1]: BLOCKED - NO_PATH_TO_ROW_0\n",
             "SUMMARY: 2 reachable, 2 blocked\n", "Bucket [1,0]: BLOKLU - Sebepler: ICE, NO_PATH_TO_ROW_0",
             "Tıklanabilir Oranı: 50.0%\n"})
        CHECK_MESSAGE(Contains(lines, line), lines);

    debugger->DebugVisualizeAllBuckets();
    CHECK(FindObject("/DebugLine"));
    // Just longer than the 2 seconds that a line lasts by default.
    game.Wait(2.1f);
    CHECK_FALSE(FindObject("/DebugLine"));
    LevelBase::instance->buckets.clear();
    CHECK(Contains(LogOf(report), "Tested 0 buckets in 0ms\n"));
}

TEST_CASE("the aids for films record until Space, follow the mouse and give the arrow back") {
    Developer game;
    // A reference, not a copy, so that the sizes read below are those of the running recorder.
    const auto& recorded = FindFirst<GroupMotionCaptureToAnim>()->recordedChildren;
    REQUIRE(recorded.size() == 2);
    CHECK(recorded[1].path == "Turntable/Tub");
    game.Do("key Space");
    const size_t samples = recorded[0].positions.size();
    InputSource::PointerDown(0, {640, 900});
    InputSource::PointerUp(0, {640, 900});
    // Leaves time for the icon to return to its full size, and for new samples to show up if Space
    // had not stopped the recording.
    game.Wait(0.3f);
    CHECK((samples > 10 && recorded[0].positions.size() == samples));
    const CursorHand* hand = FindFirst<CursorHand>();
    CHECK(hand->object->LocalPosition() == Vector3(100, -60, 0));
    CHECK(hand->handIcon->LocalScale() == Vector3(1));
    CHECK_FALSE(SystemCursor::IsVisible());
    game.Do("press MenuButton");
    CHECK(game.RunUntil("scene MainMenu", 1));
    CHECK(SystemCursor::IsVisible());
}
