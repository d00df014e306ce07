#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

class Animator;
class Particles;

// In no scene: what is seen after Play is app/menu/MainMenuFakeBallAnimation.h.
// A show for a menu's box: a row of balls comes in along a path, then jumps into the box in batches while the rest
// move up. It can run again once it is over.
class MainMenuAnimationBalls : public Component {
public:
    void Animation();
    bool IsPlaying() const { return run.IsRunning(); }

    Ref<Image> targetImage;                     // comes into view at the end
    Ref<Object> boxContainer, ballContainer;
    std::vector<Ref<Object>> balls, pointsBox;  // each ball lands on the point of its index
    std::vector<Ref<Object>> places;            // the path of ballContainer
    Ref<Particles> particals;
    Ref<Animator> boxAnimator;
    int batchSize = 4;
    float boxSpeed = 1, jumpPower = 1.7f;
    float speedMoveBallsOnStart = 1;            // seconds, as are the next
    float batchDelay = 0.2f, batchJumpDuration = 0.5f, delayToStartFade = 1, crawlDuration = 0.18f;

protected:
    void OnStart() override;

private:
    Routine Run();
    float RideIn();
    void Jump(int ball);

    std::vector<Vector3> localPostionBalls, localScaleBalls;
    Routine run;
};
