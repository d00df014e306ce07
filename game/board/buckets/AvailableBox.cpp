#include "game/board/buckets/AvailableBox.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Animator.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/BusSystem.h"
#include "game/level/LevelBase.h"

RECORD_TABLE(AvailableBox, FIELD(jumpAnimParent), FIELD(availableGO));

void AvailableBox::Initialize(Bucket* newBucket) {
    if (!newBucket) return LogError("AvailableBox: Initialize'da bucket null olamaz");
    if (availableGO) availableGO->SetActive(isAvailableBox);
    if (!isAvailableBox) return;
    bucket = newBucket;
    if (jumpAnimParent)
        jumpTween = &Tweens::LocalJump(jumpAnimParent, Vector3(0), jumpPower, 1, jumpDuration).SetLoops(-1);
    if (LevelBase::instance) LevelBase::instance->onMoveDone.Add(this, &AvailableBox::CheckArea);
    BusSystem::onAreaCleared->Add(this, &AvailableBox::OnAreaCleared);
    bucket->onBlockedByFeature.Add(this, &AvailableBox::OnBucketBlockUpdated);
    OnBucketBlockUpdated(bucket->isBlocedFromAFeature());
}

// ---- it goes by itself

void AvailableBox::CheckArea() {
    if (!bucket) return LogError("AvailableBox: Bucket null - CheckArea çağrılamıyor");
    if (LevelBase::instance && LevelBase::instance->isPlayerNext) return;
    if (isAvailableBox && !bucket->area && bucket->isClickabe() && bucket->CanMoveToArea()) bucket->Leave();
}

void AvailableBox::OnAreaCleared(Area*) { CheckArea(); }

void AvailableBox::OnClickableUpdated(bool clickable) {
    if (!bucket || bucket->area) return;
    UpdateIconHeight(clickable);
    if (!clickable || isAsking) return;
    isAsking = true;                            // whoever has freed it may be in the middle of changing the board
    Tweens::DelayedCall(0, [this] {
        isAsking = false;
        CheckArea();
    }).LinkTo(bucket->object);
}

// ---- looks

void AvailableBox::OnBucketBlockUpdated(bool blocked) {
    if (!jumpTween) return;
    if (!blocked) return jumpTween->Restart();
    jumpTween->Seek(0);                         // back on its feet
    jumpTween->Pause();
}

void AvailableBox::UpdateIconHeight(bool clickable) {
    if (auto* wings = availableGO ? availableGO->Get<Animator>() : nullptr) wings->SetSwitch("Spread", clickable);
}

// ---- the end

void AvailableBox::MovingToArea() {
    if (isAvailableBox) DisableSwitchColor();
}

void AvailableBox::DisableSwitchColor() {
    if (jumpTween) jumpTween->Kill();
    if (jumpAnimParent) jumpAnimParent->SetLocalPosition(Vector3(0));
    isAvailableBox = false;
    if (availableGO) availableGO->SetActive(false);
    StopListening();
}

void AvailableBox::StopListening() {
    if (LevelBase::instance) LevelBase::instance->onMoveDone.Remove(this, &AvailableBox::CheckArea);
    BusSystem::onAreaCleared->Remove(this, &AvailableBox::OnAreaCleared);
}

void AvailableBox::Cleanup() {
    if (!isAvailableBox || !bucket) return;
    if (jumpTween) jumpTween->Kill();
    StopListening();
}
