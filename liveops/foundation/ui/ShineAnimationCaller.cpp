/*
 * Enabling the caller runs the gleam once and starts a routine that fires the animator's trigger
 * at intervals, if there are an animator and a trigger name. Disabling stops the routine, so the
 * next enabling counts from the beginning.
 */
#include "liveops/foundation/ui/ShineAnimationCaller.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Animator.h"
#include "engine/tween/Tween.h"

TYPE_TABLE(AnimationShineButtonOnCall, Component, FIELD(start), FIELD(end), FIELD(shine), FIELD(delay), FIELD(duration),
    FIELD(ease), METHOD(Animate));
TYPE_TABLE(ShineAnimationCaller, Component, OPTIONAL_FIELD(animationShineButtonOnCall), OPTIONAL_FIELD(animator),
    FIELD(triggerName), FIELD(scaleUpTriggerName), FIELD(triggerInterval), FIELD(duration), METHOD(Animate));

void AnimationShineButtonOnCall::Animate() {
    if (!shine || !start || !end) return;
    // The move below carries this component as its target, so a call during the delay or the run
    // drops the old move and starts over.
    Tweens::Kill(this);
    shine->SetLocalPosition(start->LocalPosition());
    Tweens::LocalMove(shine, end->LocalPosition(), duration).SetDelay(delay).SetEase(ease).SetTarget(this);
}

void ShineAnimationCaller::OnWake() {
    if (!animator) animator = Get<Animator>();
}

void ShineAnimationCaller::OnEnable() {
    Animate();
    if (animator && !triggerName.empty()) triggering = KeepTriggering();
}

void ShineAnimationCaller::Animate() {
    if (animationShineButtonOnCall) animationShineButtonOnCall->Animate();
}

Routine ShineAnimationCaller::KeepTriggering() {
    animator->SetTrigger(triggerName);
    // The trigger above counts as second 0. With 5 and 60 it fires again at 5, 10 and so on up to
    // 55, twelve times in all; an interval of 0 leaves it at one.
    for (float elapsed = triggerInterval; triggerInterval > 0 && elapsed < duration; elapsed += triggerInterval) {
        co_await UnscaledSeconds(triggerInterval);
        animator->SetTrigger(triggerName);
    }
}

void ShineAnimationCaller::TriggerScaleUpAnimation() {
    if (animator && !scaleUpTriggerName.empty()) animator->SetTrigger(scaleUpTriggerName);
}
