/*
 * Widgets that share no state with each other: a row or column layout, a looping gleam, a pulsing
 * text, an early stop for an animator, and floating clouds. Each is set going by a component
 * callback or by its layout, and then leaves the motion to tweens or a delayed call. The clouds go
 * through stages: Play collects them with their rest positions, Stop puts them back there, an
 * optional rise follows, and Float takes over when it ends.
 */
#include "game/in_no_scene/Widgets.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/scene/Need.h"
#include "engine/tween/Animator.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/in_no_scene/Cutouts.h"
#include <algorithm>

// In no scene: kept for screens that want it.
TYPE_TABLE(CenteredScalableLayoutGroup, LayoutGroup, FIELD(axis), FIELD(spacing), FIELD(scaleWhenFewer),
    FIELD(maxScaleWhenSingle));
// In no scene: kept for screens that want it.
TYPE_TABLE(AnimationShineButton, Component, FIELD(start), FIELD(end), FIELD(shine), FIELD(delay), FIELD(duration),
    FIELD(ease));
// In no scene: kept for screens that want it.
TYPE_TABLE(BlinkText, Component, FIELD(fadeOut));
// In no scene: kept for screens that want it.
TYPE_TABLE(UICloudFloatAnimator, Component, FIELD(playOnEnable), FIELD(playIntroRise), FIELD(skipFirstChild),
    FIELD(floatDuration), FIELD(introDuration), FIELD(introStagger), FIELD(floatMinY), FIELD(floatMaxY));
// In no scene: kept for screens that want it.
TYPE_TABLE(AnimationBalls, Component);

void CenteredScalableLayoutGroup::RebuildLayout() { Need<RectTransform>(this).LayOut(); }

Vector2 CenteredScalableLayoutGroup::ContentSize() const {  // it never decides
    return Need<RectTransform>(this).Size();
}

void CenteredScalableLayoutGroup::Arrange() {
    std::vector<RectTransform*> elements = Elements();
    // The axis doubles as a vector index, 0 for x and 1 for y, so one loop serves rows and
    // columns. Children past the fifth are neither moved nor scaled.
    const int count = std::min(int(elements.size()), MaxChildren), along = int(axis), across = 1 - along;
    if (count == 0) return;
    const Vector2 start(padding), free = Need<RectTransform>(this).Size() - start - Vector2(padding.z, padding.w);
    Vector2 size = free, at = start;
    // Gaps come off before the split: 320 free with three children and spacing 10 gives (320 - 20)
    // / 3 = 100 each. Gaps wider than the free length give 0, not a negative size.
    size[along] = std::max(0.0f, (free[along] - spacing * float(count - 1)) / float(count));
    size[across] = free[across];
    float scale = 1;
    // Each missing child adds a quarter of the extra. By default three children get 1 + 2 * 0.25 *
    // 0.2 = 1.1, and a single one gets the full 1.5.
    if (count < MaxChildren && scaleWhenFewer > 0)
        scale += float(MaxChildren - count) * 0.25f * ((count == 1 ? maxScaleWhenSingle : scaleWhenFewer) - 1);
    for (int i = 0; i < count; i++) {
        Put(elements[size_t(i)], at, size);
        // Set even when it is 1, which undoes the growth from an earlier pass with fewer children.
        elements[size_t(i)]->object->SetLocalScale(scale);
        at[along] += size[along] + spacing;
    }
}

void AnimationShineButton::OnStart() {
    if (!start || !end || !shine) return;
    // Both ends are read once, here and below, so the path doesn't follow a button that moves
    // later.
    const Vector3 from = start->LocalPosition();
    shine->SetLocalPosition(from);
    Sequence& run = Tweens::NewSequence();
    // The jump back comes after the wait, so between runs the gleam rests at the end. With the
    // defaults a round takes 2 + 1 = 3 seconds.
    run.AppendInterval(delay).AppendCallback([this, from] { shine->SetLocalPosition(from); });
    run.Append(Tweens::LocalMove(shine, end->LocalPosition(), duration).SetEase(ease));
    run.SetLoops(-1).SetTarget(this);
}

void BlinkText::OnStart() {
    auto* text = Get<Label>();
    if (fadeOut && !text) return;
    Tween& blink = fadeOut ? UiMoves::Fade(text, 0.3f, 1) : Tweens::Scale(object, 1.2f, 1);
    // Scaling works around the pivot; from the centre the text grows evenly to all sides.
    if (auto* rect = RectTransform::Of(object); rect && !fadeOut) rect->SetPivot(Vector2(0.5f));
    tween = &blink.SetEase(Ease::Linear).SetLoops(-1, Loop::Yoyo);
}

void BlinkText::OnDisable() {
    if (tween) tween->Kill();
}

void AnimationBalls::OnStart() {
    const Ref<Animator> animator = Get<Animator>();
    if (!animator) return;
    for (const AnimatorState& clip : animator->states) {
        if (clip.name != "Balls (1)_PositionsOnly") continue;
        float length = clip.seconds;
        // Keys may lie beyond the clip's stated length, and the later time counts: 5 seconds with
        // a last key at 10 stops after 2.
        for (const AnimatorTrack& track : clip.tracks)
            if (!track.keys.empty()) length = std::max(length, track.keys.back().time);
        // The lambda holds its own reference and tests it again, as the animator may be gone by
        // then.
        CallLater(length / 5, [animator] {
            LogInfo("AnimationBalls: Finish");
            if (animator) animator->SetEnabled(false);
        });
    }
}

// ---- clouds

// The last ones first; what is no cloud may hold some.
void UICloudFloatAnimator::Find(const Object* parent, size_t first) {
    const auto& children = parent->Children();
    // Only the top call skips children; deeper ones start from 0. A cloud's own children aren't
    // searched, so they move with it alone.
    for (size_t i = children.size(); i > first; i--) {
        Object* child = children[i - 1];
        if (child->Get<ImageCutoutCellProperty>() || child->name.starts_with("Cloud"))
            clouds.push_back({child, child->LocalPosition()});
        else Find(child, 0);
    }
}

void UICloudFloatAnimator::OnEnable() {
    if (playOnEnable) Play();
}

void UICloudFloatAnimator::Play() {
    // Must come before anything moves, since Find records the current positions as rest. Later
    // calls keep that list, so clouds added afterwards aren't picked up.
    if (clouds.empty()) Find(object, skipFirstChild ? 1 : 0);
    Stop();
    if (!playIntroRise) return Float();
    // One screen height in canvas units: 1920 pixels at a scale of 2 put the clouds 960 below
    // their rest.
    const Vector3 below(0, Display::Size().y / Canvas::Scale(), 0);
    Sequence& rise = Tweens::NewSequence();
    for (const Cloud& cloud : clouds) {
        if (!cloud.object) continue;
        cloud.object->SetLocalPosition(cloud.rest - below);
        rise.Join(Tweens::LocalMove(cloud.object, cloud.rest, introDuration).SetDelay(introStagger));
    }
    rise.SetTarget(this).OnComplete([this] { Float(); });
}

void UICloudFloatAnimator::Float() {
    // Each cloud draws its own height, so they don't move as one: a rest at 100 turns between 112
    // and 128 with the defaults.
    for (const Cloud& cloud : clouds)
        if (cloud.object)
            Tweens::LocalMoveY(cloud.object, cloud.rest.y + Random::Range(floatMinY, floatMaxY), floatDuration)
                .SetEase(Ease::InOutSine)
                .SetLoops(-1, Loop::Yoyo);
}

void UICloudFloatAnimator::Stop() {
    // The rise has this component as its target, the floating has the clouds, so both must be
    // killed. Without the return to rest, a new Float would start from wherever the last one broke
    // off.
    Tweens::Kill(this);
    for (const Cloud& cloud : clouds) {
        if (!cloud.object) continue;
        Tweens::Kill(cloud.object);
        cloud.object->SetLocalPosition(cloud.rest);
    }
}
