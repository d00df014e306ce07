// How a bucket looks: its colours, the lid that opens when it may be tapped, labels, and what boosters do to it.
#include "game/board/buckets/Bucket.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/Log.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Outline.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/SpriteRenderer.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/ScriptableManager.h"
#include "game/level/MetaLevel.h"
#include <glm/gtc/quaternion.hpp>

// Turns the state of a bucket into what the player sees, and leaves the rules for tapping to
// others. SetOutline leads the lid: through AnimateBlendShapes it reaches TweenLid and
// SetAvailabilityVisual, where weight 0 is open and 100 is closed, and _hasAnimatedBlendShapes
// remembers which way it went last. AnimatorUp and AnimatorDown share the liftTweens, and
// ReturnFromLift puts the parts back into the poses that RememberPoses stored, so that one has to
// run before the first lift. The other effects keep or target their tweens so that a repeated call
// replaces the running one.
static void Show(Object* part, bool isShown = true) {
    if (part) part->SetActive(isShown);
}

// ---- start

void Bucket::RememberPoses() {
    // Stores local poses, so they hold only under the parent that a part has now. A part that is
    // missing keeps the default pose.
    const auto remember = [](Pose& pose, Object* part) {
        if (part) pose = {part->LocalPosition(), part->LocalRotation()};
    };
    remember(sandboxPose, sandboxAlt);
    remember(platformPose, boosterPlatformParent);
    remember(keyPose, keyParent);
    remember(hiddenPose, hidden.hiddenRenderer);
    if (const Bucket* inner = multiBox.InnerBucket()) remember(multiBoxPose, inner->object);
    remember(ropePose, rope.ropeRenderer);
    remember(arrowPose, arrow);
}

// Does nothing without a part, a renderer below it or a material, so callers may pass optional
// parts unchecked.
void Bucket::Dress(Object* part, const Material* material) {
    MeshRenderer* renderer = part ? part->GetInChildren<MeshRenderer>(true) : nullptr;
    if (renderer && material) renderer->SetSharedMaterial(material);
}

void Bucket::SetLidMesh(const char* mesh) {
    for (MeshRenderer* lid : bucketAvailabilityRenderers)
        if (lid) lid->mesh = LoadAsset<Mesh>(mesh);
}

// ---- colours

void Bucket::ChangeBucketColor(const Material* material, bool updateCover) {
    // Without a material or main renderers nothing is repainted, not even the cover. Half and
    // paint have looks of their own and are passed the same material.
    if (!material || mainBoxRenderers.empty()) return;
    for (MeshRenderer* renderer : mainBoxRenderers)
        if (renderer) renderer->SetSharedMaterial(material);
    if (updateCover) Dress(boxCover, material);
    if (halfBox.isHalf) halfBox.UpdateColor(material);
    if (paint.isPaint) paint.UpdateColor(material);
}

// The colour comes from the theme in use; without a theme the bucket keeps its present one.
void Bucket::UpdateBucketColor() {
    if (mainBoxRenderers.empty()) return LogLine(LogLevel::Warning, this, "WUT");
    if (const MetaLevel* theme = MetaLevel::InUse()) ChangeBucketColor(theme->BucketMaterial(ballType), true);
}

// ---- the lid

void Bucket::AnimateBlendShapes(float finalValue, float duration) {
    // The weight runs from 0, open, to 100, closed, and everything that belongs to the lid follows
    // it here. The rope end takes 0.3 s whatever the duration.
    for (MeshRenderer* lid : bucketAvailabilityRenderers) TweenLid(lid, finalValue, duration);
    // Below 50 counts as open: a weight of 0 brings the box to height 0, a weight of 100 sinks it
    // to -0.3.
    SetAvailabilityVisual(finalValue < 50, duration);
    if (halfBox.isHalf && halfBox.ActiveHalf())
        TweenLid(halfBox.ActiveHalf()->GetInChildren<MeshRenderer>(true), finalValue, duration);
    if (rope.IsLeftEnd()) rope.SetLeftBlendShape(finalValue, 0.3f);
    else rope.SetRightBlendShape(finalValue, 0.3f);
    // The key follows only a clear opening or closing; a weight of 50 would leave it where it is.
    // A tapped bucket or one in a slot doesn't move its key at all.
    if (key.isKey && !_isClicked && !isOnArea) {
        if (finalValue < 10) key.AnimateParentToZero();
        else if (finalValue > 90) key.AnimateParentToHundred();
    }
    if (Bucket* inner = multiBox.InnerBucket()) inner->AnimateBlendShapes(finalValue, duration);
}

// Starts from the weight the lid has at that moment, so an opening lid that is told to close turns
// round without a jump. A mesh without blend shapes is passed over.
void Bucket::TweenLid(MeshRenderer* lid, float weight, float duration) {
    if (!lid || lid->BlendShapeCount() == 0) return;
    // Two tweens on one lid would write the same weight in turns. This finds the earlier one
    // through the target set below.
    Tweens::Kill(lid);
    const Ref<MeshRenderer> shape = lid;
    ScriptableManager::EaseAsAvailable(
        Tweens::To([shape] { return shape->Weight(0); }, [shape](float now) { shape->SetWeight(0, now); }, weight,
            ScriptableManager::AvailableDuration(duration)))
        .SetTarget(lid)
        .LinkTo(lid->object);
}

void Bucket::SetAvailabilityVisual(bool available, float duration) {
    duration = ScriptableManager::AvailableDuration(duration);
    if (mainBox) {
        Tweens::Kill(mainBox);
        ScriptableManager::EaseAsAvailable(Tweens::LocalMoveY(mainBox, available ? 0 : -0.3f, duration));
    }
    if (mainBoxGlass) {
        Tweens::Kill(mainBoxGlass);
        // Only the height is changed; width and depth are carried over as they are.
        const Vector3 glass = mainBoxGlass->LocalScale();
        ScriptableManager::EaseAsAvailable(
            Tweens::Scale(mainBoxGlass, {glass.x, available ? 1 : 0.5f, glass.z}, duration));
    }
}

void Bucket::SetOutline(bool isOutline, bool skipBlendShapeClose) {
    try {
        // A bucket that has a slot shows no rim, whatever the caller asks; the lid below is
        // handled apart from that.
        const bool isShown = isOutline && !area;
        for (Outline* outline : outlines)
            if (outline) outline->SetEnabled(isShown);
        Outline* half =
            halfBox.isHalf && halfBox.ActiveHalf() ? halfBox.ActiveHalf()->GetInChildren<Outline>(true) : nullptr;
        if (half) half->SetEnabled(isShown);

        // The lid of an active toggle is left alone in both directions.
        const bool isZipped = toggle.isToggleActive;
        // Opens only once, and closes only what was opened before. A bucket in a slot, on its way
        // or just tapped keeps its lid, as does one whose caller asks to skip the closing. A
        // closing passed over because of _isClicked clears that flag, so it spares the lid one
        // time.
        if (isOutline) {
            if (isClickabeR && !_hasAnimatedBlendShapes && !isZipped) {
                AnimateBlendShapes(0, 0.3f);
                _hasAnimatedBlendShapes = true;
            }
        } else if (_hasAnimatedBlendShapes && !isZipped && !isOnArea && !isMoving && !_isClicked &&
                   !skipBlendShapeClose) {
            AnimateBlendShapes(100, 0.3f);
            _hasAnimatedBlendShapes = false;
        } else _isClicked = false;
        if (Bucket* inner = multiBox.InnerBucket()) inner->SetOutline(isOutline, skipBlendShapeClose);
    } catch (const std::exception& error) {
        LogLine(LogLevel::Warning, this, "Bucket.SetOutline error for {0}: {1}", object->name, error.what());
    }
}

// ---- the label

void Bucket::SetText() {
    // The inner bucket of a pair without a label of its own writes on the outer one's. With no
    // label at all the call does nothing.
    WorldText* label = percentText                                  ? percentText.Get()
                       : multiBox.isMultiBox && multiBox.mainBucket ? multiBox.mainBucket->percentText.Get()
                                                                    : nullptr;
    if (!label) return;
    label->SetText(std::to_string(RoundToInt(percent)) + "%");
}

// If the theme has no colour for this type, the label keeps the one it has.
void Bucket::UpdateTextColor(BallTypes colorType) {
    const Color* color = MetaLevel::InUse() ? MetaLevel::InUse()->TextColor(colorType) : nullptr;
    if (percentText && color) percentText->color = *color;
}

void Bucket::ResetTextColor() {
    if (percentText) percentText->color = Color();
}

// Shifts the number 0.05 away from the rope partner: to the left on the left bucket, to the right
// on the right one. The shift is added to the present place, so a second call would move it to
// 0.1.
void Bucket::AdjustIceCountTextPosition() {
    const Bucket* partner = rope.connectedBucket;
    if (!partner || !ice.isIce || !ice.iceCountText) return;
    const float away = object->Position().x < partner->object->Position().x ? -0.05f : 0.05f;
    Object* label = ice.iceCountText->object;
    label->SetLocalPosition(label->LocalPosition() + Vector3(away, 0, 0));
}

// The inner bucket fills under the eyes of the player: it gets a label and a shine of its own.
void Bucket::PrepareMultibucketForFill() {
    // Creates new objects on each call and points the inner bucket at them, so one call per inner
    // bucket is enough. From then on SetText on the inner bucket writes on its own label and no
    // longer on the outer one's.
    Bucket* inner = multiBox.InnerBucket();
    if (!inner) return;
    // Takes over place, turn and size relative to the parent, so the copy sits on the inner bucket
    // as the original sits on its own parent.
    const auto copyPlace = [&](const Component* from, const char* name) {
        Object* copy = Object::Create(name, inner->object);
        copy->SetLocalPosition(from->object->LocalPosition());
        copy->SetLocalRotation(from->object->LocalRotation());
        copy->SetLocalScale(from->object->LocalScale());
        return copy;
    };
    if (percentText) {
        auto* label = copyPlace(percentText, "PercentText")->AddComponent<WorldText>();
        label->text = percentText->text;
        label->size = percentText->size;
        label->color = percentText->color;
        label->outline = percentText->outline;
        label->outlineWidth = percentText->outlineWidth;
        inner->percentText = label;
    }
    if (shine) {
        auto* glow = copyPlace(shine, "Shine")->AddComponent<SpriteRenderer>();
        glow->sprite = shine->sprite;
        glow->color = shine->color;
        glow->size = shine->size;
        glow->facesEye = shine->facesEye;
        glow->glow = shine->glow;
        inner->shine = glow;
    }
}

void Bucket::DisableObjectsBeforeMove() {
    Show(sandboxAlt, false);
    Show(toggle.toggleRenderer, false);
}

// ---- trembling and refusing

void Bucket::SetShake(bool isShaking) {
    // A bucket that is moving or going away is left alone, since the tremble and the reset below
    // would disturb its way.
    if (isMoving || inDestruction) return;
    const bool shakes = shakeTween && shakeTween->IsPlaying();
    // Asking for the present state does nothing: the shake isn't started anew and listeners hear
    // only real changes. It also means that shakeTween exists in the branch that kills it.
    if (isShaking == shakes) return;
    if (isShaking) shakeTween = &Tweens::ShakePosition(object, 10, {0, 0.04f, 0}, 10, 90, false).SetLoops(-1);
    else {
        shakeTween->Kill();
        // The resting place is the origin of the parent; a shake stopped midway would otherwise
        // leave the bucket slightly off.
        object->SetLocalPosition(Vector3(0));
    }
    OnShakeStateChanged.Raise(this, isShaking);
}

void Bucket::PlayInvalidClickShakeFeedback() {
    // The callbacks run later, so they hold references of their own instead of this and a plain
    // pointer.
    const Ref<Bucket> self = this;
    const Ref<Object> model = object->ChildCount() > 0 ? object->Child(0) : nullptr;
    const Quaternion upright(1, 0, 0, 0);
    Tweens::ShakeRotation(object, 0.3f, {0, 0, 100}, 90, 10)
        .OnStart([self] { self->OnShakeStateChanged.Raise(self, true); })
        .OnComplete([self, upright] {
            self->object->SetRotation(upright);
            self->OnShakeStateChanged.Raise(self, false);
        })
        .OnUpdate([self, model, upright] {  // it only trembles: the whole swing would take it through its neighbours
            // Turns the first child back by 86 % of the swing. When the bucket leans 50 degrees,
            // the model shows only 7 of them.
            if (model) model->SetLocalRotation(glm::slerp(upright, glm::inverse(self->object->LocalRotation()), 0.86f));
        })
        .OnKill([model, upright] {
            // Sets the model straight even if the shake is cut short.
            if (model) model->SetLocalRotation(upright);
        });
}

// Only that: it may still be coming down from a booster's lift.
void Bucket::StopSqueeze() {
    // The scale goes back to 1 so that the next effect doesn't build on a half-squeezed bucket.
    // squash must exist; the callers check that first.
    if (squeeze) squeeze->Kill();
    squash->SetLocalScale(1);
}

// Flat, then tall, then back to normal. With 0.3 s the steps take 0.06, 0.09 and 0.15 s. The lower
// limits keep each step long enough for short times: 0.1 s becomes 0.06 + 0.06 + 0.1 = 0.22 s.
void Bucket::Squeeze(float seconds) {
    if (!squash) return;
    StopSqueeze();
    const float top = std::max(seconds / 2, 0.12f);
    squeeze = &Tweens::NewSequence()
                   .Append(Tweens::Scale(squash, {1.06f, 0.88f, 1.06f}, 0.06f))
                   .Append(Tweens::Scale(squash, {0.94f, 1.1f, 0.94f}, top - 0.06f))
                   .Append(Tweens::Scale(squash, 1, std::max(seconds - top, 0.1f)))
                   .SetTarget(squash);
}

void Bucket::Wobble() {
    if (!squash) return;
    StopSqueeze();
    squeeze = &Tweens::PunchScale(squash, {0.08f, 0, 0.08f}, 0.2f, 1, 0);
}

// Only a bucket resting in a slot answers, and not once it has started to go.
void Bucket::Poke() {
    if (isOnArea && !inDestruction) Wobble();
}

// At rest the rim is clear: the open lid tells more than an outline would.
void Bucket::AnimateOutlineWarning() {
    for (const Ref<Outline>& rim : outlines) {
        if (!rim) continue;
        // The reference to the rim is used only while the tween is built; the inner lambdas keep a
        // copy of their own, as they outlive the loop.
        const auto turn = [&rim](Color color) -> Tween& {
            return Tweens::To([rim] { return rim->color; }, [rim](Color now) { rim->color = now; }, color, 0.25f);
        };
        // Quick repeated taps would otherwise pile up warnings on one rim. Red takes 0.25 s,
        // fading to clear another 0.25 s.
        Tweens::Kill(rim);
        Tweens::NewSequence().Append(turn(Color(1, 0, 0))).Append(turn(Color(1, 1, 1, 0))).SetTarget(rim);
    }
}

void Bucket::SetShine(bool status) {
    if (!shine) return;
    if (shineTween && shineTween->IsPlaying()) shineTween->Kill();
    const Ref<SpriteRenderer> glow = shine;
    // Already hidden, so there is nothing to fade out.
    if (!status && !glow->object->IsActiveSelf()) return;
    // Ends a fade that is still running, so that a shine switched on during a fade-out doesn't
    // have two tweens pulling at its alpha.
    Tweens::Kill(glow);
    Tween& fade = Tweens::To(
        [glow] { return glow->color.a; }, [glow](float alpha) { glow->color.a = alpha; }, status ? 1 : 0, 0.5f)
                      .SetTarget(glow);
    if (!status) {
        // Stays active until the fade is over; hiding it at once would cut the fade off.
        fade.OnComplete([glow] { glow->object->SetActive(false); });
        return;
    }
    // Grows from nothing in 0.5 s while it fades in, and makes one even turn every 4 s until it is
    // switched off.
    glow->object->SetLocalScale(0);
    Tweens::Scale(glow->object, 1, 0.5f);
    glow->object->SetActive(true);
    shineTween =
        &Tweens::LocalRotatePastFull(glow->object, {0, 0, 360}, 4).SetRelative().SetEase(Ease::Linear).SetLoops(-1);
}

// ---- lifted, so that the player sees what a booster can take: on a platform, or with an arrow above

static bool UsesPicker() { return BoosterManager::Catalogue().useNewMove; }

// Shared by the way up and the way down, so both agree on the height. The rope rises RopeAbove
// further than the platform.
static constexpr float LiftTime = 0.15f, LiftHeight = 0.12f, RopeAbove = 0.015f;

// The way up uses the first four places, the way down the other four. Both clear all eight first,
// since an old tween would pull the same part the other way.
void Bucket::KillLiftTweens() {
    for (Ref<Tween>& tween : liftTweens)
        if (tween) tween->Kill();
}

// Shows the arrow or lifts the bucket, depending on the booster settings. The arrow grows while it
// bobs by 0.3 without end, until AnimatorDown kills the tweens.
void Bucket::AnimatorUp() {
    KillLiftTweens();
    isAnimationUp = true;
    if (UsesPicker()) {
        if (!arrow) return;
        arrow->SetActive(true);
        arrow->SetLocalScale(0);
        arrow->SetLocalPosition(arrowPose.position);
        liftTweens[0] =
            &Tweens::LocalMoveY(arrow, 0.3f, 0.8f).SetRelative().SetEase(Ease::InOutQuad).SetLoops(-1, Loop::Yoyo);
        liftTweens[1] = &Tweens::Scale(arrow, 1, 0.4f);
        return;
    }
    if (!bucketAnimator) return;
    bucketAnimator->SetLocalPosition(Vector3(0));
    // These parts hang elsewhere and would stay behind; under the animator they rise with the
    // bucket. ReturnFromLift hands them back.
    for (Object* part : {keyParent.Get(), hidden.hiddenRenderer.Get(),
             multiBox.InnerBucket() ? multiBox.InnerBucket()->object : nullptr})
        if (part) part->SetParent(bucketAnimator);
    if (toggle.isToggle) toggle.SetStateTemp(true);
    liftTweens[0] = &Tweens::LocalMoveY(bucketAnimator, LiftHeight, LiftTime);
    if (sandboxAlt) {
        sandboxAlt->SetActive(true);
        sandboxAlt->SetLocalPosition(sandboxPose.position);
        liftTweens[1] = &Tweens::LocalMoveY(sandboxAlt, sandboxPose.position.y + MOVE_BUCKET_OFFSET, LiftTime);
    }
    if (rope.connectedBucket && rope.ropeRenderer) {
        liftTweens[2] =
            &Tweens::LocalMoveY(rope.ropeRenderer, ropePose.position.y + MOVE_BUCKET_OFFSET + RopeAbove, LiftTime);
    }
    if (boosterPlatformParent) {
        // The move below is relative, so it has to start from the resting place; after a lift that
        // was cut short, the heights would add up.
        boosterPlatformParent->SetLocalPosition(platformPose.position);
        liftTweens[3] = &Tweens::LocalMoveY(boosterPlatformParent, MOVE_BUCKET_OFFSET, LiftTime).SetRelative();
    }
}

// The callback is used only with the arrow, where it runs at once, before the arrow shrinks.
void Bucket::AnimatorDown(Callback<void()> hide) {
    KillLiftTweens();
    isAnimationUp = false;
    if (UsesPicker()) {
        if (hide) hide();
        if (arrow) liftTweens[4] = &Tweens::Scale(arrow, 0, 0.4f).OnComplete([arrow = arrow] { Show(arrow, false); });
        return;
    }
    if (!bucketAnimator) return;
    // Puts the part at its lifted height first, so the way down looks the same even if the way up
    // was interrupted.
    const auto lower = [](Object* part, Vector3 from, float to) {
        part->SetLocalPosition(from);
        return Ref<Tween>(&Tweens::LocalMoveY(part, to, LiftTime));
    };
    const Vector3 lift(0, MOVE_BUCKET_OFFSET, 0);
    liftTweens[4] = lower(bucketAnimator, {0, LiftHeight, 0}, 0);
    // The parts change parents only when the bucket is down again; until then they have to sink
    // with it.
    liftTweens[4]->OnComplete([self = Ref<Bucket>(this)] { self->ReturnFromLift(); });
    if (toggle.isToggle) toggle.ResetStateTemp();
    if (sandboxAlt)
        liftTweens[5] = lower(sandboxAlt, sandboxPose.position + lift, sandboxPose.position.y - MOVE_BUCKET_OFFSET);
    if (rope.connectedBucket && rope.ropeRenderer)
        liftTweens[6] = &Tweens::LocalMoveY(rope.ropeRenderer, ropePose.position.y, LiftTime);
    if (boosterPlatformParent)
        liftTweens[7] = lower(boosterPlatformParent, platformPose.position + lift, platformPose.position.y);
}

// Hands the parts back after a lift. Without moveDefaultParent they stay where they are.
void Bucket::ReturnFromLift() {
    Show(sandboxAlt, false);
    const auto putBack = [this](Object* part, const Pose& pose) {
        if (!part || !moveDefaultParent) return;
        // The parent comes first: the stored poses are local to it and would mean another place
        // under the animator.
        part->SetParent(moveDefaultParent);
        part->SetLocalPosition(pose.position);
        part->SetLocalRotation(pose.rotation);
    };
    putBack(keyParent, keyPose);
    putBack(hidden.hiddenRenderer, hiddenPose);
    if (const Bucket* inner = multiBox.InnerBucket()) putBack(inner->object, multiBoxPose);
    if (halfBox.isHalf && halfBox.halfRoot) {
        halfBox.halfRoot->SetLocalPosition(Vector3(0));
        halfBox.halfRoot->SetLocalRotation(Quaternion(1, 0, 0, 0));
    }
}
