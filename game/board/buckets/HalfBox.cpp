#include "game/board/buckets/HalfBox.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Ground.h"
#include "engine/render/MeshRenderer.h"
#include "game/board/buckets/Bucket.h"

RECORD_TABLE(HalfBox, FIELD(halfRoot), FIELD(mainBucketVisual), FIELD(mainBucketGlassVisual), FIELD(mainBucketFloor),
    FIELD(halfBucketVisual), FIELD(otherHalfBucketVisual));

void HalfBox::Initialize(Bucket* newBucket) {
    currentBucket = newBucket;
    if (!isHalf) return;
    ShowWhole(false);
    for (Object* half : {halfBucketVisual.Get(), otherHalfBucketVisual.Get()})
        if (half) half->SetActive(half == ActiveHalf());
}

void HalfBox::ShowWhole(bool isWhole) {
    for (Object* part : {mainBucketVisual.Get(), mainBucketGlassVisual.Get(), mainBucketFloor.Get()})
        if (part) part->SetActive(isWhole);
    if (auto* shadow = currentBucket && currentBucket->shadow ? currentBucket->shadow->Get<GroundShadow>() : nullptr)
        shadow->SetEnabled(isWhole);
    if (halfRoot) halfRoot->SetActive(!isWhole);
}

bool HalfBox::IsSuitable(const Bucket* other) const {
    return isHalf && other->halfBox.isHalf && other->halfBox.isOtherHalf != isOtherHalf && !otherHalfBucket &&
           currentBucket && other->ballType == currentBucket->ballType;
}

void HalfBox::UpdateColor(const Material* material) {
    if (Object* half = ActiveHalf())
        for (auto* renderer : half->GetAllInChildren<MeshRenderer>(true)) renderer->SetSharedMaterial(material);
}

void HalfBox::Merged() {
    otherHalfBucket = nullptr;
    isHalf = false;
    ShowWhole(true);
}
