#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

// A card over the dimmed screen that opens and closes: see the template UI/Popup. Its button "Card/Close" closes it.
//     { "name": "Info", "template": "UI/Popup", "active": false }        … "onClick": "Popups/Info.Open"
class Popup : public Component {
public:
    void Open();                                // also an object that was never active
    void Close();                               // switches the object off when it is gone from view
    bool IsOpen() const { return isOpen; }

    Ref<Object> staysBright;  // lies above the dim while this is in view: the coin counter, where things cost

    Event<> onOpen, onClose;  // at once
    Event<> onGone;  // once it is out of view

protected:
    friend struct TypeTableOf<Popup>;
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void Lift(bool isLifted);
    bool isOpen = false;
};
