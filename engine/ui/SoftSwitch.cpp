#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/UiMoves.h"

namespace {

// What is switched on and off at once, but seen to fade, such as the dim and the spinner of a purchase. Touches never
// wait for it: what fades away is only a likeness.
class SoftSwitch : public Component {
public:
    float seconds = 0.15f;

protected:
    void OnEnable() override {
        CanvasGroup& group = Need<CanvasGroup>(this);
        goal = group.alpha;
        group.alpha = 0.05f * goal;             // seen, and in the way of touches, from its first frame
        UiMoves::Fade(&group, goal, seconds).SetUnscaled().SetTarget(this);
    }

    void OnDisable() override {
        Tweens::Kill(this);
        CanvasGroup& group = Need<CanvasGroup>(this);
        if (group.alpha > 0 && !object->IsBeingDestroyed()) LeaveFadingLikeness(object, seconds);
        group.alpha = goal;
    }

private:
    float goal = 1;
};

}

TYPE_TABLE(SoftSwitch, Component, FIELD(seconds));
