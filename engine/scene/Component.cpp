/*
 * Holds the default behaviour of components and the list of work that belongs to them. Default
 * steps and messages report that nobody overrides them, through wantedSteps and isMessageUnheard.
 * Work hangs in a ring that starts at firstWork; Join and Leave keep it closed.
 */
#include "engine/scene/Component.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/ComponentWork.h"
#include "engine/scene/SceneRuntime.h"

TYPE_TABLE(Component, void, FIELD_AS(isEnabled, "enabled"), METHOD(SetEnabled), METHOD(Destroy));

// Leave moves firstWork on until the ring is empty, and no work keeps a pointer to the dead
// component.
Component::~Component() {
    while (firstWork) firstWork->Leave();
}

void Component::SetEnabled(bool enabled) {
    isEnabled = enabled;
    SceneRuntime::UpdateRunning(this);
}

void Component::Destroy() { SceneRuntime::DestroyLater(this); }
void Component::StopAllRoutines() { SceneRuntime::StopWork(this, true); }

// Whoever doesn't override a step has no part in it any more.
void Component::OnFixedStep() { wantedSteps &= uint8_t(~1); }
void Component::OnFrame() { wantedSteps &= uint8_t(~2); }
void Component::OnLateFrame() { wantedSteps &= uint8_t(~4); }

// And a message that nobody overrides may go on to a parent.
void Component::OnPointerDown(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnPointerUp(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnPointerClick(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnPointerEnter(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnPointerExit(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnDragBegin(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnDrag(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }
void Component::OnDragEnd(const PointerEvent&) { SceneRuntime::isMessageUnheard = true; }

// ---- routines and tasks

void ComponentWork::Join(Component* newOwner, Ends newEnds) {
    Leave();
    owner = newOwner;
    ends = newEnds;
    ComponentWork*& first = owner->firstWork;
    if (!first) first = next = previous = this;
    else {                                      // the list is a ring: before the first is the last
        next = first;
        // Read before the next line overwrites it.
        previous = first->previous;
        previous->next = next->previous = this;
    }
}

// Can be called again without effect. If the first one leaves, the next becomes first; if it was
// alone, its next is itself and the list becomes empty.
void ComponentWork::Leave() {
    if (!owner) return;
    ComponentWork*& first = owner->firstWork;
    if (first == this) first = next == this ? nullptr : next;
    next->previous = previous;
    previous->next = next;
    owner = nullptr;
    next = previous = nullptr;
}
