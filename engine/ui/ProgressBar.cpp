/*
 * Moves a bar's fill towards a value over time. Set only notes start, goal and duration; the next
 * late frame works out the width and places the child "Fill".
 */
#include "engine/ui/ProgressBar.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/tween/Ease.h"
#include "engine/ui/RectTransform.h"

TYPE_TABLE(ProgressBar, Component, FIELD(value), FIELD(covered));

void ProgressBar::Set(float newValue, float newSeconds) {
    // A new move starts from what is in view, even in the middle of an earlier one; before the
    // first frame "shown" is -1 and the old value counts.
    from = shown < 0 ? value : shown;
    value = Clamp01(newValue);
    seconds = newSeconds;
    passed = 0;
    if (seconds <= 0) shown = value;            // a move that follows before the next frame starts here
}

void ProgressBar::OnLateFrame() {
    passed += Time::Delta();
    // The division is reached only while passed is below seconds, so a duration of 0 never
    // divides.
    const float now = passed < seconds ? Lerp(from, value, Evaluate(Ease::OutQuad, passed / seconds)) : Clamp01(value);
    Object* fill = object->Find("Fill");
    RectTransform* rect = fill ? RectTransform::Of(fill) : nullptr;
    const RectTransform* own = RectTransform::Of(object);
    if (!rect || !own) return;
    constexpr float edge = 5;
    // A bar of 200 x 40 leaves 190 x 30 for the fill. At 0.5 it is 95 wide; at 0.1 it would be 19
    // and is raised to its height of 30, so that the round ends fit. With 20 covered, 0.5 gives
    // 85, but 1 gives the full 190.
    const float height = own->Size().y - 2 * edge, length = own->Size().x - 2 * edge - (now < 1 ? covered : 0),
                width = now > 0 ? std::max(height, length * now) : 0;
    // The width is compared as well, because the bar itself may have changed its size while the
    // value stood still.
    if (now == shown && rect->Size().x == width) return;
    shown = now;
    fill->SetActive(width > 0);
    rect->left = rect->top = rect->bottom = edge;
    rect->width = width;
    rect->Place();
}
