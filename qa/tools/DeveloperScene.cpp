// The way into the scene "Developer", and out of it.
#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/Scenes.h"
#include "qa/pages/GamePage.h"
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
            "The scene shows the aids for films. Its test panel, with the tools that explain the board, stays over the game afterwards.");
        screen->Button("Open the developer scene", [] {
            Debugger::Close();
            Scenes::Load("Developer");
        });
    }
};
DebuggerPage<DeveloperPage> page;
}

TYPE_TABLE(DeveloperScene, Component, METHOD(OpenMenu));
