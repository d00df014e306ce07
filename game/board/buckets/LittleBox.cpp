/*
 * Makes a bucket little by shrinking its parts and blocking half of its 100 ball places, and whole
 * again when a partner joins it. Reserve marks it as taken while the partner is on its way; Merge
 * then frees the places and lets the parts grow.
 */
#include "game/board/buckets/LittleBox.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"

RECORD_TABLE(LittleBox, FIELD(scaleObjs), FIELD(plate));

void LittleBox::Initialize(Bucket* newBucket) {
    currentBucket = newBucket;
    if (!isLittle) return;
    // Only width and depth shrink; each part keeps its height.
    for (Object* part : scaleObjs)
        if (part) part->SetLocalScale({SCALEX, part->LocalScale().y, SCALEZ});
    if (plate) plate->SetActive(true);
    if (Object* corner = newBucket->firstBallPoint) {
        wholeCorner = corner->LocalPosition();
        corner->SetLocalPosition(wholeCorner * Vector3(0.5f, 1, SCALEZ));
    }
}

// Four rows of three in each layer, and one more in every second layer: 50 in all.
static bool HasBallPoint(int index) {
    // Index 70 is column 0, row 4, layer 2 and counts; index 45 is the same spot in layer 1 and
    // doesn't. That makes 4 layers of 12, plus 2.
    const int column = index % 5, row = index / 5 % 5, layer = index / 25;
    return row == 4 ? column == 0 && layer % 2 == 0 : column <= 2;
}

// Calls with true and false must alternate: the offset below is added and taken back, so a
// repeated call would push the two places further away.
void LittleBox::TamperBallPoints(bool occupy) {
    for (int index = 0; index < 100; index++) {
        Object* place = currentBucket->_ballPoints[size_t(index)];
        if (HasBallPoint(index)) continue;
        if (occupy) Object::Create("Occupy", place);
        else if (place->ChildCount() > 0) place->Child(0)->DestroyNow();
    }
    for (const size_t index : {20, 70})         // these two would lie outside: they hide between the others
        if (Object* place = currentBucket->_ballPoints[index])
            place->SetLocalPosition(place->LocalPosition() + Vector3(0.07f, 0.07f, -0.35f) * (occupy ? 1.0f : -1.0f));
}

bool LittleBox::IsSuitable(const Bucket* other) const {
    // isMerging keeps a further box from joining one that already has its partner.
    return isLittle && !isMerging && other->little.isLittle && currentBucket &&
           other->ballType == currentBucket->ballType;
}

void LittleBox::Merge() {
    constexpr float seconds = 0.4f;
    isLittle = false;
    isMerging = true;
    if (!currentBucket->_ballPoints.empty()) TamperBallPoints(false);
    for (Object* part : scaleObjs)
        if (part) Tweens::Scale(part, 1, seconds).SetEase(Ease::OutBack);
    if (currentBucket->firstBallPoint) Tweens::LocalMove(currentBucket->firstBallPoint, wholeCorner, seconds);
    if (plate)
        Tweens::DelayedCall(seconds, [plate = plate] {
            if (plate) plate->SetActive(false);
        });
}
