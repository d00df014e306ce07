/*
 * Helps to film the game: one component samples the positions of an object's descendants, another
 * moves a drawn hand with the pointer in place of the system's arrow, and the rest hide the arrow
 * or turn an object. The recorder fixes its list of objects in OnStart, adds to it in each fixed
 * step and stops on Space.
 */
#include "qa/tools/RecordingAids.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/platform/SystemCursor.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"

TYPE_TABLE(GroupMotionCaptureToAnim, Component, FIELD(isRecording));
TYPE_TABLE(CursorHand, Component, FIELD(handIcon), FIELD(canvas), FIELD(clickScale), FIELD(clickDuration),
    FIELD(releaseDuration));
TYPE_TABLE(RecorderCanvasHideSystemCursor, Component);
TYPE_TABLE(Rotate, Component);
TYPE_TABLE(TestCompression, Component);

void GroupMotionCaptureToAnim::OnStart() {
    recordedChildren.clear();
    AddChildrenOf(object, "");
}

void GroupMotionCaptureToAnim::AddChildrenOf(const Object* parent, const std::string& pathSoFar) {
    for (Object* child : parent->Children()) {
        // Skips the inactive child with everything below it. Objects that become active later
        // aren't recorded either.
        if (!child->IsActive()) continue;
        // Paths are relative to the recorder's object: Tub under Turntable becomes
        // "Turntable/Tub".
        recordedChildren.push_back({pathSoFar + child->name, child, {}});
        AddChildrenOf(child, pathSoFar + child->name + "/");
    }
}

void GroupMotionCaptureToAnim::OnFixedStep() {
    if (!isRecording) return;
    // Sampled in fixed steps, so the positions are evenly spaced in game time whatever the frame
    // rate.
    for (RecordedChild& child : recordedChildren)
        if (child.transform) child.positions.push_back(child.transform->LocalPosition());
}

void GroupMotionCaptureToAnim::OnFrame() {
    if (!isRecording || !Input::KeyWentDown(KeyCode::Space)) return;
    isRecording = false;
    LogInfo("🎬 Kayıt durdu.");
}

void CursorHand::OnStart() { SystemCursor::SetVisible(false); }

void CursorHand::OnFrame() {
    object->SetLocalPosition(Vector3(Need<RectTransform>(canvas).ToLocal(Input::PointerPosition()), 0));
    const auto scale = [this](float to, float seconds, Ease ease) {
        // Stops the press tween before the release tween starts, or both would set the scale at
        // once.
        Tweens::Kill(handIcon);
        Tweens::Scale(handIcon, to, seconds).SetEase(ease);
    };
    if (Input::PointerWentDown()) scale(clickScale, clickDuration, Ease::OutQuad);
    if (Input::PointerWentUp()) scale(1, releaseDuration, Ease::OutBack);
}

void CursorHand::OnDestroy() {
    SystemCursor::SetVisible(true);
    // The icon may be destroyed before this component, so it is tested first.
    if (handIcon) Tweens::Kill(handIcon);
}

void RecorderCanvasHideSystemCursor::OnEnable() { SystemCursor::SetVisible(false); }
void RecorderCanvasHideSystemCursor::OnDisable() { SystemCursor::SetVisible(true); }

void Rotate::OnFrame() {
    // Scaled by the frame's time, so the speed is the same at any frame rate.
    angle.y += 100 * Time::Delta();
    object->SetLocalEuler(angle);
}
