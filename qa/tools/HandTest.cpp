#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "game/flow/tutorial/HandController.h"

using FtueKit::HandManager;

namespace {
// Tries the tutorial hands by key: T taps, D drags, P pinches, S stops. For a scene that has UI/Hands.
class HandTest : public Component {
public:
    Ref<Object> tapTargetObj, dragTargetObj;    // of the interface
    Ref<Object> dragStartObj;                   // in the world

protected:
    void OnFrame() override {
        if (Input::KeyWentDown(KeyCode::T)) HandManager::OnPlayTapAnim->Raise(tapTargetObj, false, true);
        if (Input::KeyWentDown(KeyCode::D))
            HandManager::OnPlayDragAnim->Raise(dragStartObj, true, dragTargetObj, false, true);
        if (Input::KeyWentDown(KeyCode::P)) HandManager::OnPlayPinchOutAnim->Raise(dragStartObj, true);
        if (Input::KeyWentDown(KeyCode::S)) HandManager::OnStopAnim->Raise();
    }
};
}

// In no scene: a developer puts it into one to try the hands
TYPE_TABLE(HandTest, Component, FIELD(tapTargetObj), FIELD(dragTargetObj), FIELD(dragStartObj));
