/*
 * Shows the state of a lock: the number of keys it still needs, and a rattle when it is tapped
 * while shut.
 */
#include "game/board/buckets/Lock.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Object.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"

RECORD_TABLE(Lock, FIELD(lockRenderer));

void Lock::UpdateCounterText(bool animate) {
    if (!counterText) return;
    counterText->SetText(std::to_string(count));
    if (!animate) return;
    // A punch cut short would leave the label at an odd size, so the scale is put back before the
    // next one starts.
    Tweens::Kill(counterText->object);
    counterText->object->SetLocalScale(1);
    Tweens::PunchScale(counterText->object, Vector3(0.5f), 0.3f);
}

void Lock::LockedClicked() {
    if (!lockRenderer) return;
    Tweens::Complete(lockRenderer);             // it rattles from its place, however fast one taps
    Tweens::ShakeRotation(lockRenderer, 0.3f, {0, 0, 100}, 90, 10);
}
