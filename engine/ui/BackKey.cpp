#include "engine/ui/BackKey.h"

#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/ui/Button.h"
#include "engine/ui/DebugWindow.h"
#include "engine/ui/RectTransform.h"
#include <utility>

TYPE_TABLE(BackKey, Component);

void BackKey::OnFrame() {
    if (!Input::KeyWentDown(KeyCode::Back) || !Input::IsInterfaceEnabled() || DebugWindow::IsOpen()) return;
    const RectTransform* rect = RectTransform::Of(object);
    const Object* top = rect ? Input::ElementAt(rect->OnDisplay()) : nullptr;
    isWanted = top && top->IsChildOf(object);
}

void BackKey::OnLateFrame() {
    if (!std::exchange(isWanted, false)) return;
    if (Button* button = Get<Button>()) button->Click();
}
