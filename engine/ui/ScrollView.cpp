#include "engine/ui/ScrollView.h"

#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/tween/Ease.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"

#include <cmath>

TYPE_TABLE(ScrollView, Component, FIELD(horizontal), FIELD(vertical), FIELD(hasInertia), FIELD(deceleration),
    FIELD(elasticity), FIELD(scrollSensitivity), FIELD(content), FIELD(onValueChanged), FIELD(onDragBegin),
    FIELD(onDragEnd));

void ScrollView::OnWake() {
    if (content) return;
    Object* found = object->Find("Content");
    if (!found && object->ChildCount() > 0) found = object->Child(0);
    if (found) content = RectTransform::Of(found);
}

// Offsets count from the place where the upper left corners meet: x grows leftwards, y upwards.
Vector2 ScrollView::Hidden() const {
    if (!content) return Vector2(0);
    return glm::max(
        content->Size() * Vector2(content->object->LocalScale()) - Need<RectTransform>(this).Size(), Vector2(0));
}

static Vector2 UpperLeft(const RectTransform& rect, Vector2 scale) {
    const Vector4 area = rect.LocalArea();
    return Vector2(area.x, area.w) * scale;
}

Vector2 ScrollView::Offset() const {
    if (!content) return Vector2(0);
    const Vector2 corner =
        Vector2(content->object->LocalPosition()) + UpperLeft(*content, Vector2(content->object->LocalScale()));
    return (corner - UpperLeft(Need<RectTransform>(this), Vector2(1))) * Vector2(-1, 1);
}

void ScrollView::SetOffset(Vector2 offset) {
    if (!content) return;
    const Vector2 change = (offset - Offset()) * Vector2(horizontal, vertical) * Vector2(-1, 1);
    if (change != Vector2(0)) content->object->SetLocalPosition(content->object->LocalPosition() + Vector3(change, 0));
}

Vector2 ScrollView::Beyond(Vector2 offset) const { return offset - glm::clamp(offset, Vector2(0), Hidden()); }

Vector2 ScrollView::Position() const {
    const Vector2 hidden = Hidden(), offset = Offset();
    return {hidden.x > 0 ? offset.x / hidden.x : 0, hidden.y > 0 ? 1 - offset.y / hidden.y : 1};
}

void ScrollView::SetPosition(Vector2 position) {
    const Vector2 hidden = Hidden();
    SetOffset({position.x * hidden.x, (1 - position.y) * hidden.y});
}
void ScrollView::SetVerticalPosition(float position) { SetPosition({Position().x, position}); }
void ScrollView::SetHorizontalPosition(float position) { SetPosition({position, Position().y}); }

void ScrollView::SlideTo(Vector2 offset, float seconds) {
    velocity = Vector2(0);
    slideFrom = Offset();
    slideTo = offset;
    slideSeconds = seconds;
    slidePassed = 0;
    isSliding = seconds > 0;
    if (!isSliding) SetOffset(offset);
}

void ScrollView::Show(const RectTransform* element, float seconds) {
    if (!content || !element) return;
    const Vector3 middle = element->object->PointToWorld({(Vector2(0.5f) - element->pivot) * element->Size(), 0});
    const Vector2 inContent = content->ToLocal(Vector2(middle)) - UpperLeft(*content, Vector2(1));
    const Vector2 half = Need<RectTransform>(this).Size() * 0.5f;
    const Vector2 goal = glm::clamp(Vector2(inContent.x, -inContent.y) - half, Vector2(0), Hidden());
    SlideTo(goal, seconds);
}

// The further beyond an end, the harder it pulls.
static float Stretch(float beyond, float view) {
    const float pulled = (1 - 1 / (std::abs(beyond) * 0.55f / view + 1)) * view;
    return beyond < 0 ? -pulled : pulled;
}

// A list on a page that is swiped sideways leaves such drags to the pages.
ScrollView* ScrollView::OuterViewFor(const PointerEvent& event) const {
    const Vector2 moved = glm::abs(event.position - event.pressPosition);
    const auto follows = [&](const ScrollView* view) { return moved.x > moved.y ? view->horizontal : view->vertical; };
    ScrollView* outer = object->Parent() ? object->Parent()->GetInParents<ScrollView>() : nullptr;
    return !follows(this) && outer && outer->IsEnabled() && follows(outer) ? outer : nullptr;
}

void ScrollView::OnDragBegin(const PointerEvent& event) {
    if (handedTo && handedTo->IsDragging()) return;         // a second finger: the outer view follows the first
    if ((handedTo = OuterViewFor(event))) return handedTo->OnDragBegin(event);
    finger = event.id;
    fingerStart = event.pressPosition;
    dragStart = lastOffset = Offset();
    velocity = Vector2(0);
    isSliding = false;
    onDragBegin();
}

void ScrollView::OnDrag(const PointerEvent& event) {
    if (handedTo) return handedTo->OnDrag(event);
    if (event.id != finger) return;
    const Vector2 moved = (event.position - fingerStart) / Canvas::Scale() * Vector2(-1, 1);
    Vector2 offset = dragStart + moved;
    const Vector2 beyond = Beyond(offset), view = Need<RectTransform>(this).Size();
    for (int axis = 0; axis < 2; axis++)
        if (beyond[axis] != 0) offset[axis] += (elasticity > 0 ? Stretch(beyond[axis], view[axis]) : 0) - beyond[axis];
    SetOffset(offset);
}

void ScrollView::OnDragEnd(const PointerEvent& event) {
    if (handedTo) return handedTo->OnDragEnd(event);
    if (event.id == finger) LetGo();
}

void ScrollView::LetGo() {
    finger = -1;
    onDragEnd();
}

void ScrollView::OnDisable() {
    finger = -1;
    velocity = Vector2(0);
    isSliding = false;
}

static const ScrollView* ListAt(Vector2 position) {
    const Object* top = Input::IsInterfaceEnabled() ? Input::ElementAt(position) : nullptr;
    const ScrollView* view = top ? top->GetInParents<ScrollView>() : nullptr;
    while (view && !view->vertical)
        view = view->object->Parent() ? view->object->Parent()->GetInParents<ScrollView>() : nullptr;
    return view;
}

// The list under the pointer, else that in the middle: who opened it by a tab still has the pointer there.
bool ScrollView::TakesWheel() const {
    const ScrollView* pointed = ListAt(Input::PointerPosition());
    return (pointed ? pointed : ListAt(Display::Size() * 0.5f)) == this;
}

void ScrollView::OnLateFrame() {
    if (!content) return;
    // A drag's end never comes when the view that handed it over is gone, or follows a second finger by now.
    if (finger >= 0 && Input::PointersDown() == 0) LetGo();
    const float seconds = Time::UnscaledDelta();
    if (Input::WheelTurned() != 0 && finger < 0 && vertical && TakesWheel()) {
        constexpr float step = 200;
        const Vector2 from = isSliding ? slideTo : Offset();  // quick turns add up
        SlideTo(
            glm::clamp(from - Vector2(0, Input::WheelTurned() * step * scrollSensitivity), Vector2(0), Hidden()), .2f);
    }
    if (finger >= 0) {
        const Vector2 offset = Offset();
        if (seconds > 0) velocity = glm::mix(velocity, (offset - lastOffset) / seconds, Clamp01(seconds * 10));
        lastOffset = offset;
    } else if (isSliding) {
        slidePassed += seconds;
        const float t = Clamp01(slidePassed / slideSeconds);
        SetOffset(glm::mix(slideFrom, slideTo, Evaluate(Ease::OutCubic, t)));
        isSliding = t < 1;
    } else if (seconds > 0) RunOn(seconds);
    const Vector2 position = Position();
    if (position == lastTold) return;
    const bool isFirst = lastTold.x < -1e8f;
    lastTold = position;
    if (!isFirst) onValueChanged(position);
}

void ScrollView::RunOn(float seconds) {
    if (Input::PointerWentDown() && Need<RectTransform>(this).Contains(Input::PointerPosition()))
        velocity = Vector2(0);     // a touch holds it
    Vector2 offset = Offset();
    const Vector2 beyond = Beyond(offset);
    if (velocity == Vector2(0) && beyond == Vector2(0)) return;
    for (int axis = 0; axis < 2; axis++) {
        if (beyond[axis] != 0 && elasticity > 0) {          // back to the end, as a damped spring
            const float omega = 2 / elasticity, x = omega * seconds,
                        decay = 1 / (1 + x + 0.48f * x * x + 0.235f * x * x * x);
            const float pull = (velocity[axis] + omega * beyond[axis]) * seconds;
            velocity[axis] = (velocity[axis] - omega * pull) * decay;
            const float left = (beyond[axis] + pull) * decay;
            offset[axis] += left - beyond[axis];
            if (std::abs(left) < 0.5f && std::abs(velocity[axis]) < 10) {
                offset[axis] -= left;
                velocity[axis] = 0;
            }
        } else if (hasInertia) {
            velocity[axis] *= std::pow(deceleration, seconds);
            if (std::abs(velocity[axis]) < 1) velocity[axis] = 0;
            offset[axis] += velocity[axis] * seconds;
            if (elasticity <= 0) offset[axis] = Clamp(offset[axis], 0.0f, Hidden()[axis]);
        } else velocity[axis] = 0;
    }
    SetOffset(offset);
}
