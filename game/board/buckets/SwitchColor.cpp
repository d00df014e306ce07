/*
 * Lets two buckets with the same switchID trade colours after each move, until one of them leaves
 * for a slot. Initialize pairs them, and just the one that finds the other listens for moves; its
 * Switch then changes and animates both. MovingToArea ends the trade on both sides, and Cleanup
 * drops the listener and the running tweens.
 */
#include "game/board/buckets/SwitchColor.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/LevelBase.h"
#include "game/level/MetaLevel.h"

RECORD_TABLE(SwitchColor, FIELD(switchRenderer), FIELD(switchTransform), FIELD(switchSpriteRenderer));

static constexpr float HeightOnLid = -0.09f;    // of the spinning part; on an open bucket 0

void SwitchColor::Initialize(Bucket* newBucket) {
    if (!newBucket) return LogError("SwitchColor: Initialize'da bucket null olamaz");
    bucket = newBucket;
    // If the partner was initialized first, it has already filled in otherBucket, and a second
    // search would be wrong. A bucket left without a partner becomes a plain one.
    if (isSwitchColor && !otherBucket && !FindPartner()) {
        LogWarning("SwitchColor: {0} has no partner with id {1}", bucket->object->name, switchID);
        isSwitchColor = false;
    }
    if (switchRenderer) switchRenderer->SetActive(isSwitchColor);
    if (!isSwitchColor) return;
    ShowColors();
    SwitchRotateLoop();
}

// The first of the two listens for both, so that their colours change places in one go.
bool SwitchColor::FindPartner() {
    if (!LevelBase::instance) return false;
    for (Bucket* other : LevelBase::instance->buckets) {
        // Passes over buckets that already have a partner, so of three with one id the third stays
        // alone.
        if (!other || other == bucket || !other->switchColor.isSwitchColor || other->switchColor.switchID != switchID ||
            other->switchColor.otherBucket)
            continue;
        otherBucket = other;
        // The partner may not have been initialized yet; its own bucket pointer is then still
        // null, which Switch allows for.
        other->switchColor.otherBucket = bucket;
        LevelBase::instance->onMoveDone.Add(this, &SwitchColor::Switch);
        return true;
    }
    return false;
}

// ---- after a move

void SwitchColor::Switch() {
    if (!otherBucket || !otherBucket->switchColor.isSwitchColor)
        return LevelBase::instance->onMoveDone.Remove(this, &SwitchColor::Switch);
    // Both types change before either bucket is redrawn, as ShowColors reads the partner's.
    std::swap(bucket->ballType, otherBucket->ballType);
    for (SwitchColor* each : {this, &otherBucket->switchColor}) {
        if (!each->bucket) continue;            // not started yet: it will look at its colour then
        // A hidden bucket changes its type but not its look, which would give the colour away.
        if (!each->bucket->hidden.isHidden) each->bucket->UpdateBucketColor();
        each->ShowColors();
        each->DipLid();
        each->Spin();
    }
}

// The spinning part wears the partner's colour, the one that this bucket gets with the next move.
void SwitchColor::ShowColors() {
    const MetaLevel* theme = MetaLevel::InUse();
    if (theme && switchSpriteRenderer && otherBucket)
        switchSpriteRenderer->SetSharedMaterial(theme->BucketMaterial(otherBucket->ballType));
}

void SwitchColor::DipLid() {
    // Ends a dip that is still under way, so that two quick moves don't leave two of them running
    // on one bucket.
    if (bucketSequence) bucketSequence->Complete();
    bucket->AnimateBlendShapes(50, 0.2f);
    bucketSequence = &Tweens::NewSequence().AppendInterval(0.2f);
    bucketSequence->LinkTo(bucket->object).OnComplete([this] { RevertBucketBlendshape(); });
}

// Asked when the dip ends and not when it starts, as the move may have changed whether the bucket
// can be clicked: 0 is the open lid, 100 the closed one.
void SwitchColor::RevertBucketBlendshape() { bucket->AnimateBlendShapes(bucket->isClickabe() ? 0 : 100, 0.2f); }

void SwitchColor::Spin() {
    if (!switchTransform) return;
    // Idle loop and quick spin share switchTween, so one has to stop before the other turns the
    // same part. The idle loop returns when the spin is done.
    if (switchTween) switchTween->Kill();
    switchTween = &Tweens::LocalRotatePastFull(switchTransform, {0, -360, 0}, animationDuration)
                       .SetRelative()
                       .SetEase(Ease::OutCubic);
    switchTween->OnComplete([this] { SwitchRotateLoop(); });
}

void SwitchColor::SwitchRotateLoop() {
    if (!switchTransform) return;
    // A relative full turn ends at the angle where it began, and the linear ease keeps the speed
    // even, so the repeats show no seam.
    switchTween = &Tweens::LocalRotatePastFull(switchTransform, {0, -360, 0}, 16)
                       .SetRelative()
                       .SetEase(Ease::Linear)
                       .SetLoops(-1);
}

void SwitchColor::OnClickableUpdated() {
    // May be called before Initialize has set the bucket.
    if (!switchTransform || !bucket) return;
    if (switchRendererTween) switchRendererTween->Kill();
    switchRendererTween =
        &Tweens::LocalMoveY(switchTransform, bucket->isClickabe() ? 0 : HeightOnLid, animationDuration)
             .SetEase(Ease::OutBack);
}

// ---- the end. Each bucket keeps the colour that it has.

void SwitchColor::MovingToArea() {
    DisableSwitchColor();
    // Calls DisableSwitchColor and not MovingToArea, so the two don't call each other in turn.
    if (otherBucket && otherBucket->switchColor.isSwitchColor) otherBucket->switchColor.DisableSwitchColor();
}

void SwitchColor::DisableSwitchColor() {
    isSwitchColor = false;
    if (switchRenderer) Tweens::Scale(switchRenderer, 0, 0.3f).SetEase(Ease::InBack);
    // Either of the two may be the listener, so both remove themselves.
    if (LevelBase::instance) LevelBase::instance->onMoveDone.Remove(this, &SwitchColor::Switch);
}

void SwitchColor::Cleanup() {
    if (!isSwitchColor) return;
    if (LevelBase::instance) LevelBase::instance->onMoveDone.Remove(this, &SwitchColor::Switch);
    // The cast gives the list a single element type; a Sequence pointer among Tween pointers would
    // not compile.
    for (Tween* tween : {switchTween.Get(), switchRendererTween.Get(), static_cast<Tween*>(bucketSequence.Get())})
        if (tween) tween->Kill();
}
