// Shows the in-game debugger to testers: F1, or four fingers at once, opens it. Development builds only.
#ifdef DEVELOPMENT
#include "engine/base/PerRun.h"
#include "engine/input/Input.h"
#include "engine/scene/FrameSteps.h"
#include "engine/ui/DebugWindow.h"
#include "sdk/debugger/Debugger.h"

static void Draw(DebugWidget& widget) {
    using Kind = DebugWidget::Kind;
    const std::string label = WithoutTags(widget.label);
    switch (widget.kind) {
        case Kind::Pair:
            if (!label.empty()) DebugWindow::Pair(label, WithoutTags(widget.text));
            else DebugWindow::Text(WithoutTags(widget.text));
            if (static_cast<DebugTextPair&>(widget).CanCopy()) {
                DebugWindow::SameLine();
                if (DebugWindow::Button("Copy")) widget.Press();
            }
            break;
        case Kind::Button:
            if (DebugWindow::Button(label)) widget.Press();
            break;
        case Kind::Input:
            DebugWindow::Field(widget.text.empty() ? widget.placeholder : "", widget.text);
            if (DebugWindow::Button(label)) widget.Type(std::string(widget.text));
            break;
        case Kind::Toggle:
            if (bool isOn = widget.isOn; DebugWindow::Toggle(label, isOn)) widget.Switch(isOn);
            break;
        case Kind::Foldout:
            if (DebugWindow::Button((widget.isOn ? "- " : "+ ") + label)) widget.Press();
            else if (widget.isOn)
                for (size_t i = 0; i < widget.children.size(); i++) Draw(*widget.children[i]);
            break;
        case Kind::Separator: DebugWindow::Separator(); break;
    }
}

// A press may build the screen anew, so it ends this frame's list.
static void DrawPage(Screen& screen) {
    const std::vector<std::unique_ptr<DebugWidget>>& widgets = screen.Widgets();
    for (size_t i = 0; i < widgets.size(); i++) {
        const Ref<DebugWidget> widget = widgets[i].get();
        Draw(*widget);
        if (!widget) return;
    }
}

static void DrawMenu() {
    for (const std::string& title : Debugger::Titles())
        if (DebugWindow::Button(title)) return void(Debugger::Show(title));
}

static FrameStep drawDebugger(FramePhase::Frame, 100, "debugger", [] {
    if (Input::KeyWentDown(KeyCode::F1) || Input::PointersDown() >= 4)
        Debugger::IsOpen() ? Debugger::Close() : Debugger::Open();
    const bool isWanted = Debugger::IsOpen() || Debugger::ShownPopup();
    static PerRun<bool> wasWanted;
    if (isWanted != *wasWanted) DebugWindow::SetOpen(isWanted);
    wasWanted = isWanted;
    if (Debugger::IsOpen() && DebugWindow::Begin("Debugger")) {
        if (DebugWindow::Button("Close")) Debugger::Close();
        else if (Screen* page = Debugger::Shown()) {
            DebugWindow::SameLine();
            if (DebugWindow::Button("Back")) Debugger::Back();
            else {
                DebugWindow::Text(Debugger::ShownTitle());
                DebugWindow::Separator();
                DrawPage(*page);
            }
        } else DrawMenu();
        DebugWindow::End();
    }
    if (const Debugger::Popup* popup = Debugger::ShownPopup(); popup && DebugWindow::Begin("Message")) {
        if (!popup->title.empty()) DebugWindow::Text(popup->title);
        DebugWindow::Text(popup->message);
        if (DebugWindow::Button("Ok")) Debugger::ClosePopup();
        DebugWindow::End();
    }
});
#endif
