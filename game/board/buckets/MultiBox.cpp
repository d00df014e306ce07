#include "game/board/buckets/MultiBox.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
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
    for (MeshRenderer* lid : outerBucket->bucketAvailabilityRenderers)              // flat, so that the inner one can stand on it
        if (lid) lid->mesh = LoadAsset<Mesh>("opening lid plain");
}
