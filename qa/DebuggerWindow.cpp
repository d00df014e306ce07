// Shows the in-game debugger to testers: F1, or four fingers at once, opens it. Players' builds lack this folder.
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/input/Input.h"
#include "engine/scene/FrameSteps.h"
#include "engine/ui/DebugWindow.h"
#include "sdk/debugger/Debugger.h"

static DebuggerHost host;

static void DrawAll(const std::vector<std::unique_ptr<DebugWidget>>& widgets, Ref<DebugWidget>& pressed);

static void DrawPair(DebugTextPair& pair, Ref<DebugWidget>& pressed) {
    const bool isHeading = pair.text.empty() && !pair.CanCopy();
    const std::string line = isHeading || !pair.ShowsLabel()
                                 ? pair.label + pair.text
                                 : "<color=#9FB3D1>" + pair.label + "</color>  " + pair.text;
    if (!pair.CanCopy()) DebugWindow::Text(line);
    else if (DebugWindow::Row(line + "  <color=#66D9FF>[copy]</color>")) pressed = &pair;
}

static void Draw(DebugWidget& widget, Ref<DebugWidget>& pressed) {
    using Kind = DebugWidget::Kind;
    switch (widget.kind) {
        case Kind::Pair: DrawPair(static_cast<DebugTextPair&>(widget), pressed); break;
        case Kind::Button:
            if (DebugWindow::Row(widget.label)) pressed = &widget;
            break;
        case Kind::Input:
            if (DebugWindow::Entry(widget.label, widget.placeholder, widget.text)) pressed = &widget;
            break;
        case Kind::Toggle:
            if (bool isOn = widget.isOn; DebugWindow::Toggle(WithoutTags(widget.label), isOn)) pressed = &widget;
            break;
        case Kind::Foldout:
            if (DebugWindow::Row((widget.isOn ? "▼ " : "► ") + widget.label)) pressed = &widget;
            if (widget.isOn) DrawAll(widget.children, pressed);
            break;
        case Kind::Separator: DebugWindow::Separator(); break;
    }
}

static void DrawAll(const std::vector<std::unique_ptr<DebugWidget>>& widgets, Ref<DebugWidget>& pressed) {
    for (const auto& widget : widgets) Draw(*widget, pressed);
}

// A press may build the screen anew or fail, so it waits until all is drawn.
static void DrawPage(const Screen& screen) {
    if (DebugWindow::Button("Back")) return Debugger::Back();
    DebugWindow::SameLine();
    DebugWindow::Text(Debugger::ShownTitle());
    DebugWindow::BeginList(Debugger::ShownTitle());
    Ref<DebugWidget> pressed;
    DrawAll(screen.Widgets(), pressed);
    DebugWindow::EndList();
    try {
        if (pressed) pressed->Press();
    } catch (...) {
        LogCaughtException(nullptr, "debugger");
    }
}

static void DrawMenu() {
    DebugWindow::Text("Debugger");
    DebugWindow::BeginList("menu");
    for (const std::string& title : Debugger::Titles()) {
        const Screen* page = Debugger::Preview(title);
        if (DebugWindow::MenuRow(title, page->image, page->imageColor)) Debugger::Show(title);
    }
    DebugWindow::EndList();
}

static void DrawPopup(const Debugger::Popup& popup) {
    if (!popup.title.empty()) DebugWindow::Text("<color=yellow>" + popup.title + "</color>");
    const bool isRead = DebugWindow::Row("Ok");
    DebugWindow::BeginList("popup");
    DebugWindow::Text(popup.message);
    DebugWindow::EndList();
    if (isRead) Debugger::ClosePopup();
}

static void DrawWindow() {
    if (const Debugger::Popup* popup = Debugger::ShownPopup()) return DrawPopup(*popup);
    if (DebugWindow::Button("Close")) return Debugger::Close();
    DebugWindow::SameLine();
    if (const Screen* page = Debugger::Shown()) DrawPage(*page);
    else DrawMenu();
}

// Escape: what is on top goes.
static void StepBack() {
    if (Debugger::ShownPopup()) Debugger::ClosePopup();
    else if (Debugger::Shown()) Debugger::Back();
    else Debugger::Close();
}

static FrameStep drawDebugger(FramePhase::Frame, 100, "debugger", [] {
    static PerRun<bool> hadFourFingers, wasWanted;
    const bool hasFourFingers = Input::PointersDown() >= 4;
    const bool didFingersLand = !std::exchange(*hadFourFingers, hasFourFingers) && hasFourFingers;
    if (Input::KeyWentDown(KeyCode::F1) || didFingersLand) Debugger::IsOpen() ? Debugger::Close() : Debugger::Open();
    if (Input::KeyWentDown(KeyCode::Back)) StepBack();

    const bool isWanted = Debugger::IsOpen() || Debugger::ShownPopup();
    if (std::exchange(*wasWanted, isWanted) != isWanted) DebugWindow::SetOpen(isWanted);
    if (!isWanted || !DebugWindow::Begin("Debugger")) return;
    DrawWindow();
    DebugWindow::End();
});
