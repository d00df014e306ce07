/*
 * Opens and closes a card with a movement and lifts one other object above the dim meanwhile. Open
 * and Close change isOpen at once, while onGone waits for the end of the movement. An object that
 * is switched on or off directly goes through OnEnable and OnDisable, which keep isOpen and the
 * lift in step.
 */
#include "engine/ui/Popup.h"

#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/UiMoves.h"

TYPE_TABLE(
    Popup, Component, FIELD(staysBright), FIELD(onOpen), FIELD(onClose), FIELD(onGone), METHOD(Open), METHOD(Close));

// A card that opens in the place of one that was switched off keeps the screen dimmed, which would flash otherwise.
static PerRun<int> frameOfLastCut;

void Popup::OnWake() {
    const Object* close = object->Find("Card/Close");
    if (Button* button = close ? close->Get<Button>() : nullptr) button->onClick.Add(this, &Popup::Close);
}

void Popup::OnEnable() {
    isOpen = true;
    Lift(true);
}

void Popup::OnDisable() {
    // Close has already cleared isOpen, so if it is still set the card was switched off directly,
    // and only then is the frame noted.
    if (std::exchange(isOpen, false)) frameOfLastCut = Time::FrameCount();
    for (const Popup* other : FindAll<Popup>())
        if (other != this && other->staysBright == staysBright) return;         // one followed the other
    Lift(false);
}

void Popup::Lift(bool isLifted) {
    if (!staysBright) return;
    Canvas* canvas = staysBright->Get<Canvas>();
    if (!canvas) canvas = staysBright->AddComponent<Canvas>();
    const Canvas* own = Canvas::Of(object);
    canvas->order = own ? own->order + 1 : 1;
    canvas->ownsOrder = isLifted;
}

void Popup::Open() {
    if (isOpen) return;
    UiMoves::PopIn(object, frameOfLastCut == Time::FrameCount());
    // OnEnable sets this too, but it does not run when the card is opened again while its object
    // is still active on the way out.
    isOpen = true;
    onOpen();
}

void Popup::Close() {
    if (!isOpen) return;
    // Cleared before the event, so that a handler that calls Close again returns at once.
    isOpen = false;
    onClose();
    // The popup may be destroyed before the movement ends, so the callback holds a Ref and tests
    // it.
    UiMoves::PopOut(object, [popup = Ref<Popup>(this)] {
        if (popup) popup->onGone();
    });
}
