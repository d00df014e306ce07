/*
 * Brings a row of balls in along a path and lets it jump into a box, batch by batch. OnStart notes
 * where the balls stand; Animation puts them back there and starts Run, which waits for RideIn,
 * sends off the batches and fades the image in. The tweens have this component as their target, so
 * one Kill stops them all.
 */
#include "game/in_no_scene/MainMenuAnimationBalls.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/tween/Animator.h"
#include "engine/ui/Image.h"
#include "engine/ui/UiMoves.h"
#include <algorithm>

// In no scene: the shipped menu plays MainMenuFakeBallAnimation.
TYPE_TABLE(MainMenuAnimationBalls, Component, FIELD(targetImage), FIELD(boxContainer), FIELD(ballContainer),
    FIELD(balls), FIELD(pointsBox), FIELD(places), FIELD(particals), FIELD(boxAnimator), FIELD(batchSize),
    FIELD(boxSpeed), FIELD(jumpPower), FIELD(speedMoveBallsOnStart), FIELD(batchDelay), FIELD(batchJumpDuration),
    FIELD(delayToStartFade), FIELD(crawlDuration), METHOD(Animation));

// Animation goes by these indices, so balls must not get shorter afterwards.
void MainMenuAnimationBalls::OnStart() {
    for (const Ref<Object>& ball : balls) {
        localPostionBalls.push_back(ball->LocalPosition());
        localScaleBalls.push_back(ball->LocalScale());
    }
}

void MainMenuAnimationBalls::Animation() {
    if (IsPlaying()) return;
    // Run is over as soon as the closing fade begins, so a new show can start during it; the old
    // fade would then bring the image back.
    Tweens::Kill(this);
    if (targetImage) targetImage->color = {1, 1, 1, 0};
    for (size_t i = 0; i < localPostionBalls.size(); i++) {
        balls[i]->SetParent(ballContainer);
        balls[i]->SetLocalPosition(localPostionBalls[i]);
        balls[i]->SetLocalScale(localScaleBalls[i]);
    }
    run = Run();
}

// Tells how long it takes.
float MainMenuAnimationBalls::RideIn() {
    if (places.empty()) return 0;
    // The time is shared among the places, but there is one leg fewer: two places and 1 second
    // give a single leg of 0.5, which is also what is returned.
    const float leg = speedMoveBallsOnStart / float(places.size());
    ballContainer->SetPose(places[0]->Position(), places[0]->Rotation());
    Sequence& ride = Tweens::NewSequence();
    for (size_t i = 1; i < places.size(); i++) {
        ride.Append(Tweens::Move(ballContainer, places[i]->Position(), leg));
        ride.Join(Tweens::Rotate(ballContainer, EulerAngles(places[i]->Rotation()), leg));
    }
    ride.SetTarget(this);
    return speedMoveBallsOnStart - leg;
}

Routine MainMenuAnimationBalls::Run() {
    const float rideSeconds = RideIn();
    co_await Seconds(rideSeconds);
    // From here on the balls move singly, no longer with ballContainer.
    for (const Ref<Object>& ball : balls) ball->SetParent(boxContainer);
    const int count = int(balls.size()), batch = std::max(batchSize, 1);
    if (count == 0) co_return;
    if (boxAnimator) {
        boxAnimator->speed = boxSpeed;
        boxAnimator->SetSwitch("IsRun", true);
    }

    for (int first = 0; first < count; first += batch) {
        std::vector<Vector3> queue;
        // Taken before the jumps, which move the front balls away. With batches of 4, ball 4
        // crawls to where ball 0 stood. crawlDuration has to stay below batchDelay, or the next
        // round notes places halfway.
        for (const Ref<Object>& ball : balls) queue.push_back(ball->Position());
        for (int i = first; i < std::min(first + batch, count); i++) {
            Jump(i);
            // In a batch of 4 from 0, ball 0 goes first, then 1 and 2 together, then 3.
            if (i % 2 == 0) co_await Seconds(0.02f);
        }
        for (int i = first + batch; i < count; i++)
            Tweens::Move(balls[size_t(i)], queue[size_t(i - batch)], crawlDuration)
                .SetEase(Ease::Linear)
                .SetTarget(this);
        const float pause = first + batch < count ? batchDelay : 0;
        co_await Seconds(pause);
    }
    co_await Seconds(delayToStartFade);
    if (targetImage) UiMoves::Fade(targetImage, 1, 0.5f).SetTarget(this);
}

void MainMenuAnimationBalls::Jump(int ball) {
    const Object* point = ball < int(pointsBox.size()) ? pointsBox[size_t(ball)].Get() : nullptr;
    if (!point) return;
    // Of 10 balls, 8 and 9 set off the particles, and 9 also switches the box's IsRun off. A ball
    // without a point stays where it is.
    const int behind = int(balls.size()) - 1 - ball;
    Tweens::Jump(balls[size_t(ball)], point->Position(), jumpPower, 1, batchJumpDuration).SetTarget(this);
    Tweens::Scale(balls[size_t(ball)], point->LocalScale(), batchJumpDuration)
        .SetTarget(this)
        .OnComplete([this, behind] {
            if (behind < 2 && particals) particals->Play();
            if (behind == 0 && boxAnimator) boxAnimator->SetSwitch("IsRun", false);
        });
}
