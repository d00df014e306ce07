/*
 * Lets a click turn the switch and slides its knob after it. Set and a click change only isOn;
 * OnLateFrame then moves place towards it, and Show turns place into styles, tick and knob
 * position. OnEnable jumps there without a slide.
 */
#include "engine/ui/Switch.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/Interface.h"
#include "engine/ui/Plate.h"

TYPE_TABLE(Switch, Component, FIELD(isOn), FIELD(onChanged));

void Switch::Set(bool on) { isOn = on; }

void Switch::OnEnable() {
    place = isOn ? 1 : 0;
    Show();
}

void Switch::OnLateFrame() {
    const float goal = isOn ? 1 : 0;
    if (place == goal) return;
    const float step = Time::UnscaledDelta() / 0.12f;
    // A full slide takes 0.12 seconds; the clamp keeps a long frame from overshooting.
    place = Clamp(goal, place - step, place + step);
    Show();
}

void Switch::Show() {
    const bool looksOn = place >= 0.5f;
    if (Plate* plate = Get<Plate>()) plate->SetStyle(looksOn ? "switch.on" : "switch.off");
    if (Object* tick = object->Find("Tick")) tick->SetActive(looksOn);
    Object* knob = object->Find("Knob");
    if (!knob) return;
    if (Plate* plate = knob->Get<Plate>()) plate->SetStyle(looksOn ? "knob.on" : "knob.off");
    RectTransform* rect = RectTransform::Of(knob);
    const RectTransform* own = RectTransform::Of(object);
    if (!rect || !own) return;
    constexpr float edge = 6;
    // A switch 100 wide with a knob of 40 leaves 48, so x runs from -24 to 24.
    const float way = own->Size().x - rect->Size().x - 2 * edge;
    rect->SetAnchoredPosition({way * (place - 0.5f), rect->AnchoredPosition().y});
}

void Switch::OnPointerClick(const PointerEvent&) {
    if (!IsInteractable(object)) return;
    Set(!isOn);
    onChanged(isOn);
}
