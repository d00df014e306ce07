#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

// What happens when Play is pressed: balls hop into the front tub of the menu's belt, then the level comes. Refused
// without a life, which the player can then get.
class MainMenuFakeBallAnimation : public Component {
public:
    void StartAnimation();
    void Undo();                                // the level can't be entered: everything stands as before

    // Set in the scene file.
    std::vector<Ref<Object>> balls;
    Ref<Object> tub;
    Ref<Object> bucketObj, bucketNewObj;        // what it has in the old art, and in the new
    Ref<Object> cover;                          // lies over the menu until the level is there
    Ref<Object> playButton;
    Event<> onLastBallJumped;

protected:
    friend struct TypeTableOf<MainMenuFakeBallAnimation>;
    void OnStart() override;

private:
    void OnBallStartJump();
    void PlayBoxAnimator();
    void OnLastBallJumped();

    struct Rest {
        Ref<Object> ball;
        Vector3 position, scale;
    };
    std::vector<Rest> jumped;                   // where they were before
};
