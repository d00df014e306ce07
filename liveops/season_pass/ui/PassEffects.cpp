/*
 * Moves scale and position of objects on the pass's screens. The repeating moves start when their
 * component is enabled and, when it is disabled, are killed and their object is put back. Tweens
 * carry their component as target, so killing by it leaves other components' tweens on the same
 * object alone.
 */
#include "liveops/season_pass/ui/PassEffects.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/RectTransform.h"

TYPE_TABLE(GlimraPass::PassButtonPressAnimation, Component, OPTIONAL_FIELD(animateRect), FIELD(pressScale),
    FIELD(duration), FIELD(ease));
TYPE_TABLE(
    GlimraPass::ScaleUpDownLoop, Component, FIELD(fromScale), FIELD(toScale), FIELD(durationPerWay), FIELD(ease));
TYPE_TABLE(GlimraPass::OnboardingArrowPingPong, Component, FIELD(targetAnchoredPosition), OPTIONAL_FIELD(targetPoint),
    FIELD(durationPerWay), FIELD(ease));
// In no scene: for a part that has to stand over another one of a different layout.
TYPE_TABLE(GlimraPass::UIPositionFollowPairs, Component, OPTIONAL_FIELD(sources), OPTIONAL_FIELD(followers),
    FIELD(delayFrames));

namespace GlimraPass {

void PassButtonPressAnimation::OnPointerDown(const PointerEvent&) {
    const auto* button = Get<Button>();
    if (!button || button->interactable) Press(true);
}

void PassButtonPressAnimation::Press(bool isDown) {
    // Lifting a finger can bring both an up and an exit; only a real change starts a tween.
    if (std::exchange(isPressed, isDown) == isDown) return;
    Tweens::Kill(this);
    Tweens::Scale(TargetRect(), normalScale * (isDown ? pressScale : 1), duration)
        .SetEase(ease)
        .SetUnscaled()
        .SetTarget(this);
}

void ScaleUpDownLoop::OnEnable() {
    object->SetLocalScale(fromScale);
    Tweens::Scale(object, toScale, durationPerWay).SetEase(ease).SetLoops(-1, Loop::Yoyo).SetTarget(this);
}

void ScaleUpDownLoop::OnDisable() {
    Tweens::Kill(this);
    object->SetLocalScale(fromScale);
}

void OnboardingArrowPingPong::OnEnable() {
    // Read at each enabling. OnDisable restores it, so repeated use doesn't let the arrow drift.
    start = object->LocalPosition();
    const Vector2 target = targetPoint ? targetPoint->AnchoredPosition() : targetAnchoredPosition;
    Tweens::LocalMove(object, {target, 0}, durationPerWay).SetEase(ease).SetLoops(-1, Loop::Yoyo).SetTarget(this);
}

void OnboardingArrowPingPong::OnDisable() {
    Tweens::Kill(this);
    object->SetLocalPosition(start);
}

Routine UIPositionFollowPairs::Follow() {
    for (int frame = 0; frame < delayFrames; frame++) co_await NextFrame();
    // Pairs go by index: with 3 sources and 2 followers, the third source is ignored. Empty
    // entries are skipped.
    for (size_t i = 0; i < std::min(sources.size(), followers.size()); i++)
        if (sources[i] && followers[i]) followers[i]->SetPosition(sources[i]->Position());
}

}
