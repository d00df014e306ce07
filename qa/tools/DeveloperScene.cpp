// The way into the scenes that only developers see, and out of them.
#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/Scenes.h"
#include "qa/pages/GamePage.h"
#include "qa/tools/KeyboardInputManager.h"
#include "sdk/debugger/Debugger.h"

namespace {
class DeveloperScene : public Component {
public:
    void OpenMenu() { Scenes::Load("MainMenu"); }
};

class DeveloperPage final : public GamePage {
public:
    DeveloperPage() : GamePage("Developer Tools", 1000, "") {}

private:
    void Build() override {
        screen->Label(
            "The scene shows the aids for films. Its test panel, with the tools that explain the board, and the keyboard shortcuts stay with the game afterwards.");
        AddWay("Open the developer scene", "Developer");
        AddWay("Open the showcase of toys and effects", "Showcase");
        AddWay("Open the sheet of styles", "Styles");
        AddWay("Back to the menu", "MainMenu");
        // Looked up when the page is built, so the switch appears only if the manager exists by
        // then. It starts from the current state and writes straight to the flag that the manager
        // tests in each frame.
        if (KeyboardInputManager::instance)
            screen->Toggle("Keyboard shortcuts", KeyboardInputManager::instance->areKeysPolled,
                [](bool on) { KeyboardInputManager::instance->areKeysPolled = on; });
    }

    // The button's lambda keeps the bare pointer, so the scene's name must live as long as the
    // button does. Build passes string literals, which last for the whole run; a temporary string
    // would not do.
    void AddWay(const char* label, const char* scene) {
        screen->Button(label, [scene] {
            Debugger::Close();
            Scenes::Load(scene);
        });
    }
};
DebuggerPage<DeveloperPage> page;
}

TYPE_TABLE(DeveloperScene, Component, METHOD(OpenMenu));
