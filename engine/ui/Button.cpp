/*
 * Turns pointer events into clicks and moves the plate under the finger. OnPointerDown claims one
 * finger, and enter, exit and up follow only that one. A click is noted in lastClick, then Click
 * raises onAnyClick before onClick. OnLateFrame moves the plate along and changes its style when
 * interactable has changed.
 */
#include "engine/ui/Button.h"

#include "engine/base/TypeTable.h"
#include "engine/input/PointerEvent.h"
#include "engine/scene/Time.h"
#include "engine/tween/Ease.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Interface.h"
#include "engine/ui/Plate.h"

#include <glm/geometric.hpp>

TYPE_TABLE(
    Button, Component, FIELD(onClick), FIELD(interactable), FIELD(settleSeconds), FIELD(disabledStyle), METHOD(Click));

constinit PerRun<Event<Button*>> Button::onAnyClick;

namespace {
struct ButtonClick {
    Ref<Object> button;
    Vector2 position{0};
    double goneAt = 0;                          // unscaled time
};
}

// The last one of any button.
static PerRun<ButtonClick> lastClick;

bool Button::IsForOneThatWent(Vector2 press) {
    const ButtonClick& last = *lastClick;
    // At a scale of 0.5 the second tap is dropped within 20 display pixels of the first, for 0.3
    // seconds after the button went.
    return last.button && !last.button->IsActive() && Time::UnscaledNow() < last.goneAt + 0.3 &&
           glm::distance(press, last.position) < 40 * Canvas::Scale();
}

bool Button::IsSettling() const { return Time::UnscaledNow() < shownAt + double(settleSeconds); }
bool Button::CanBePressed() const {
    return interactable && IsActiveAndEnabled() && !IsSettling() && IsInteractable(object);
}

void Button::Click() {
    if (!CanBePressed()) return;
    onAnyClick->Raise(this);
    onClick();
}

void Button::OnEnable() {
    shownAt = Time::UnscaledNow();
    WearStyle();
}

void Button::OnDisable() {
    if (lastClick->button == object) lastClick->goneAt = Time::UnscaledNow();
    finger = -1;
    isDown = false;
    pressSeconds = -1;
    if (Plate* plate = Get<Plate>()) plate->press = 0;
}

void Button::WearStyle() {
    // An empty enabledStyle means that the plate wears its normal style. Nothing happens while the
    // look already fits interactable.
    const bool looksEnabled = enabledStyle.empty();
    if (looksEnabled == interactable || disabledStyle.empty()) return;
    Plate* plate = Get<Plate>();
    if (!plate) return;
    const PlateLook worn = plate->look;
    // Has to be a copy, as the next line overwrites enabledStyle.
    const std::string next = interactable ? enabledStyle : disabledStyle;
    enabledStyle = interactable ? "" : plate->style;
    plate->SetStyle(next);
    plate->look.radius = worn.radius;           // the shape stays
    plate->look.bottomRadius = worn.bottomRadius;
    plate->look.lipHeight = worn.lipHeight;
}

void Button::Press(bool down) {
    const Plate* plate = Get<Plate>();
    if (isDown == down) return;
    isDown = down;
    // Starts from where the plate is now, so a finger that leaves halfway down causes no jump.
    pressFrom = plate ? plate->press : 0;
    pressSeconds = 0;
}

void Button::OnLateFrame() {
    WearStyle();
    if (pressSeconds < 0) return;
    pressSeconds += Time::UnscaledDelta();
    // Down takes 0.06 seconds and up 0.12: after 0.03 seconds t is 0.5 on the way down, but 0.25
    // on the way up.
    const float t = Clamp01(pressSeconds / (isDown ? 0.06f : 0.12f));
    if (Plate* plate = Get<Plate>())
        plate->press = Lerp(pressFrom, isDown ? 1.0f : 0.0f, isDown ? t : Evaluate(Ease::OutBack, t));
    if (t >= 1) pressSeconds = -1;
}

void Button::OnPointerDown(const PointerEvent& event) {
    if (finger >= 0 || !CanBePressed() || IsForOneThatWent(event.position)) return;
    finger = event.id;
    Press(true);
}

void Button::OnPointerUp(const PointerEvent& event) {
    if (finger != event.id) return;
    finger = -1;
    Press(false);
}

void Button::OnPointerEnter(const PointerEvent& event) {
    if (finger == event.id) Press(true);
}
void Button::OnPointerExit(const PointerEvent& event) {
    if (finger == event.id) Press(false);
}
void Button::OnPointerClick(const PointerEvent& event) {
    if (!CanBePressed() || IsForOneThatWent(event.position)) return;
    *lastClick = {object, event.position};
    // lastClick has to be set by now: if a handler switches this button off, OnDisable notes the
    // time only for the button named there.
    Click();
}
