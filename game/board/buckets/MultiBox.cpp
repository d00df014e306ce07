#include "game/board/buckets/MultiBox.h"
#include "game/board/buckets/Bucket.h"

void MultiBox::Initialize(Bucket* outerBucket) {
    if (!isMultiBox || !bucket) return;
    mainBucket = outerBucket;
    bucket->ballType = boxColor;
    bucket->multiBox.isMultiBox = true;
    bucket->multiBox.mainBucket = outerBucket;
    bucket->UpdateBucketColor();
    outerBucket->UpdateTextColor(boxColor);
    bucket->object->SetActive(true);
    outerBucket->SetLidMesh("opening lid plain");           // so that the inner one can stand on it
}
