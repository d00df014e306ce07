#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// What both popups of a purchase do: come to the front, and go by themselves after so many seconds of real time.
// The menu and the level each have the two.
class PurchasePopup : public Component {
public:
    void Hide();
    bool IsShowing() const { return Panel()->IsActiveSelf(); }

    Ref<Object> panelObject;  // none: its own object

protected:
    void ShowFor(float seconds);
    virtual void OnTimeUp() { Hide(); }

private:
    Object* Panel() const { return panelObject ? panelObject.Get() : object; }
    Routine CloseAfter(float seconds);
    Routine autoClose;
};

// Covers the screen with a spinner while a purchase is under way.
class IAPLoadingPopup : public PurchasePopup {
public:
    static PerRun<Ref<IAPLoadingPopup>> Instance;
    void Show();

    Ref<Object> spinnerTransform;  // turns by itself; none: the child "icon"
    float autoCloseTimeout = 30;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnTimeUp() override;

private:
    void OnPurchaseStarted(const std::string&) { Show(); }
    void OnPurchaseResult(bool) { Hide(); }
    bool isListeningIAP = false;
};

// Says for a moment that a purchase didn't come about.
class IAPErrorPopup : public PurchasePopup {
public:
    void Show(const std::string& message);  // a key of the table "UIs"

    Ref<Label> messageText;
    float autoCloseDuration = 2;
};

// Fills an empty reference with the scene's popup; false when there is none.
template <class Popup> bool FindPurchasePopup(Ref<Popup>& popup) {
    if (!popup) popup = FindFirst<Popup>(true);
    return bool(popup);
}
