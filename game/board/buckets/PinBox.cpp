#include "game/board/buckets/PinBox.h"
#include "engine/base/EnumName.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"

RECORD_TABLE(PinBox, FIELD(pinBoxObj), FIELD(pinT), FIELD(pinHolderT), FIELD(pinRotateT));

static std::string NotImplemented(PinDirection direction) {
    return Format("This ({0}) Pin Direction is not implemented in PinBox feature yet!", EnumName(direction));
}

Vector2Int PinDirectionExtensions::ToGridDirection(PinDirection direction) {
    const Vector2Int step = StepOf(direction);
    if (step == Vector2Int(0, 0)) throw ArgumentOutOfRangeException("direction", NotImplemented(direction));
    return step;
}

void PinBox::Initialize(Bucket* newBucket) {
    if (!isPinBox) return;
    if (!newBucket) return LogWarning("PinBox Bucket is null!");
    if (StepOf(pinDirection) == Vector2Int(0, 0))
        return LogLine(LogLevel::Error, newBucket, NotImplemented(pinDirection));
    bucket = newBucket;
    if (pinBoxObj) pinBoxObj->SetActive(true);
    // It comes out to its own left side.
    if (pinRotateT) pinRotateT->SetLocalEuler({0, ForWay(pinDirection, {0.0f, 90.0f, -90.0f, 180.0f, 0.0f}), 0});
    if (pinT && (pinDirection == PinDirection::Forward || pinDirection == PinDirection::Back))
        pinT->SetLocalScale({1.3f, 1, 1});
    if (!LevelBase::instance) return;

    const Vector2Int step = PinDirectionExtensions::ToGridDirection(pinDirection), own(bucket->row, bucket->column);
    Grid* cell;
    for (int k = 0; k < 3; k++) {
        if (!LevelBase::instance->TryGetGrid(own + step * (k - 1), cell) || !cell->bucket()) continue;
        blockeds[k] = cell->bucket();
        blockeds[k]->BlockByFeature(this);
    }
    if (LevelBase::instance->TryGetGrid(own + step * 2, cell))
        cell->onBucketChanged.Add(this, &PinBox::OnListeningGridBucketChanged);
}

void PinBox::OnListeningGridBucketChanged(Grid* grid, Bucket*) {
    if (grid->bucket()) return;
    grid->onBucketChanged.Remove(this, &PinBox::OnListeningGridBucketChanged);
    SlideOut();
}

// A mover that takes its own bucket along pulls the pin out of the others.
void PinBox::OnTakenAway(Bucket* taken) {
    if (taken == bucket) SlideOut();
    else taken->ReleaseByFeature(this);
}

void PinBox::SlideOut() {
    if (isSlidingOut || !bucket->IsHeldBy(this)) return;        // or it is out
    isSlidingOut = true;
    if (!pinT || !pinHolderT) return OnPinReleased();
    Tweens::LocalMoveX(pinT, -1.5f, 0.3f).SetRelative().SetEase(Ease::OutQuart);
    Tweens::Scale(pinT, 0, 0.3f).SetEase(Ease::InQuad);
    Tweens::Scale(pinHolderT, 0, 0.3f).SetDelay(0.2f).SetEase(Ease::InBack);
    Tweens::LocalMoveY(pinHolderT, 0.5f, 0.3f)
        .SetDelay(0.2f)
        .SetRelative()
        .SetEase(Ease::OutCubic)
        .OnComplete([self = Ref<PinBox>(this)] {
            if (self) self->OnPinReleased();
        });
}

// A rope pulls even a pinned bucket into a slot. Its pin stays behind and lets the others go.
void PinBox::MovingToArea() {
    if (pinBoxObj) pinBoxObj->SetActive(false);
    for (Bucket* held : blockeds)
        if (held) held->ReleaseByFeature(this);
}

void PinBox::OnPinReleased() {
    isSlidingOut = false;
    for (Bucket* held : blockeds)
        if (held) held->ReleaseByFeature(this);
    LevelBase* level = LevelBase::InPlay();
    if (!level) return;
    LookAtBoardAgain();
    level->CheckFail();
}
