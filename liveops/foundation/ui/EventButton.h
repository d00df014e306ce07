#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Plate;
class Sequence;

// The look of an event's button on the main menu, from the template Events/Button. The event's own widget stands on the
// same object, hears its Button and says what to show; saying the same again changes nothing.
class EventButton : public Component {
public:
    static Ref<EventButton> Of(const Component* widget) { return widget->Get<EventButton>(); }

    // Hidden, it takes no room and no touch, but its object stays on: its widget goes on listening.
    void SetPresentation(bool isVisible, bool isInteractable = true);
    bool IsVisible() const;

    // The pill at its foot says one of these.
    void ShowLocked(int unlockLevel);
    void ShowTimer(std::string_view text);
    void ShowCall(std::string_view text);  // on gold: "Join", "Claim!"
    void ShowWaiting();  // pale, with three dots
    bool IsLocked() const { return lockedUntil > 0; }
    int LockedUntil() const { return lockedUntil; }  // a level; 0: it is open

    void SetFill(float share, float seconds = 0);  // of the arc, 0 … 1; there is none until this is called
    float Fill() const { return fill; }
    void SetBadge(int count);  // 0: none
    void SetBadgeText(std::string_view text);  // "!"; empty: none
    void Refuse(const std::string& notice);  // a tap while it is locked: it shakes, and the menu says why

    // What the player has left locked is open now: in 0.7 s its lock jumps off.
    static Sequence& SpringOff(Object* lock, Object* from);
    static bool IsAnySpringingOff();

    // Set in the template.
    Ref<Plate> disc, track, arc;
    Ref<Image> icon;
    Ref<Object> lock;
    Ref<Label> timerText, callText, badgeText;
    bool animateNotificationOpenClose = true;  // the badge pops in and out; unscaled seconds
    float notificationOpenDuration = 0.2f, notificationCloseDuration = 0.15f;
    Ease notificationOpenEase = Ease::OutBack, notificationCloseEase = Ease::InBack;

protected:
    int ExecutionOrder() const override { return -5; }
    void OnFrame() override;
    void OnDestroy() override;

private:
    void Wear(int unlockLevel, bool isCalling, bool isPale);
    void ShowFill(float share);
    void AnimateNotificationObject();

    Ref<Tween> opening;  // the lock springs off
    int lockedUntil = 0;
    float fill = 0;
    bool hasArc = false, hasBadge = false;
    double nextHop = 0;  // of the badge; unscaled seconds
};
