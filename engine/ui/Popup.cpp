#include "engine/ui/Popup.h"

#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/UiMoves.h"

TYPE_TABLE(Popup, Component, FIELD(onOpen), FIELD(onClose), FIELD(onGone), METHOD(Open), METHOD(Close));

void Popup::OnWake() {
    const Object* close = object->Find("Card/Close");
    if (Button* button = close ? close->Get<Button>() : nullptr) button->onClick.Add(this, &Popup::Close);
}

void Popup::Open() {
    if (isOpen) return;
    UiMoves::PopIn(object);
    isOpen = true;
    onOpen();
}

void Popup::Close() {
    if (!isOpen) return;
    isOpen = false;
    onClose();
    UiMoves::PopOut(object, [popup = Ref<Popup>(this)] { if (popup) popup->onGone(); });
}
