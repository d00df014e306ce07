/*
 * While the back key goes down, OnFrame lets each enabled component with a button in reach bid for
 * it, and the highest order takes wanted. OnLateFrame then clears the bid and clicks the winner's
 * button.
 */
#include "engine/ui/BackKey.h"

#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/ui/Button.h"
#include "engine/ui/DebugWindow.h"
#include "engine/ui/RectTransform.h"

TYPE_TABLE(BackKey, Component);

// Pressed once all were asked: what lies below a popup must not close with it.
static PerRun<Ref<BackKey>> wanted;
static PerRun<uint32_t> lastOrder;

// Switching one on again gives it a new highest number, so it counts as the latest.
void BackKey::OnEnable() { order = ++*lastOrder; }
void BackKey::OnDisable() {
    if (wanted.Get() == this) wanted = nullptr;
}

void BackKey::OnFrame() {
    if (!Input::KeyWentDown(KeyCode::Back) || !Input::IsInterfaceEnabled() || DebugWindow::IsOpen()) return;
    const Button* button = Get<Button>();
    const RectTransform* rect = RectTransform::Of(object);
    const Object* top = rect && button && button->CanBePressed() ? Input::ElementAt(rect->OnDisplay()) : nullptr;
    if (top && top->IsChildOf(object) && (!*wanted || wanted->order < order)) wanted = this;
}

void BackKey::OnLateFrame() {
    if (wanted.Get() != this) return;
    // Cleared before the click, so that no bid is left over if the button can't be pressed any
    // more.
    wanted = nullptr;
    if (Button* button = Get<Button>()) button->Click();
}
