#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

class Button;

// Lets a button that starts a video be pressed only while there is one, shows its "LoadingCircle" while an ad is
// under way, and tells the SDK that the offer was seen. On the button's own object.
class MavrinAdButtonController : public Component {
public:
    static void AttachToAdButtons(Component* owner);        // those below it that are named like one

    static bool CheckAdAvailability();
    void UpdateState(bool isAdReady);
    std::string GetRewardedType() const;        // by the nearest name that tells

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine Poll();
    void OnVideoLoaded(bool) { UpdateState(CheckAdAvailability()); }
    Object* FindLoadingCircle(const Object* below) const;

    Ref<Button> button;
    Ref<Object> loadingCircle;
    bool hasAttemptedToFindLoadingCircle = false;
    Routine pollRoutine;
};
