/*
 * Turns a secret bucket into an ordinary one: the cover goes off, an effect plays and the body
 * fades from its secret material to the bucket's own colour. CheckAndRevealHiddenBuckets starts
 * this for the neighbours of the bucket it is called on, and a delayed routine then refreshes them
 * and whatever stands around them. RevealHiddenBucket also follows the rope, so tied buckets show
 * themselves together.
 */
#include "game/board/buckets/Hidden.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/FXPoolManager.h"
#include "game/level/MetaLevel.h"
#include <algorithm>

RECORD_TABLE(Hidden, FIELD(hiddenRenderer));

static MeshRenderer* BodyOf(const Bucket* bucket) {
    // A half box is seen through its active half, so that is the part to fade; the result may be
    // null.
    if (Object* half = bucket->halfBox.isHalf ? bucket->halfBox.ActiveHalf() : nullptr)
        return half->GetInChildren<MeshRenderer>(true);
    return bucket->mainBoxRenderers.empty() ? nullptr : bucket->mainBoxRenderers[0].Get();
}

// Two buckets may swap their colours on the way, so the present one is asked for each time.
static void FadeToOwnColor(Ref<Bucket> bucket, Ref<MeshRenderer> body) {
    if (!MetaLevel::InUse() || !body->SharedMaterial()) return;
    // A copy, since UpdateBucketColor may put another material on the body while the fade still
    // has to start from the old look.
    const Material secret = *body->SharedMaterial();
    bucket->UpdateBucketColor();
    Tweens::Value(0, 1, 0.3f,
        [=](float part) {
            const Material* own = MetaLevel::InUse()->BucketMaterial(bucket->ballType);
            if (!own) return;
            Material& now = body->OwnMaterial();
            now.color = Lerp(secret.color, own->color, part);
            now.shade = Lerp(secret.shade, own->shade, part);
            now.light = Lerp(secret.light, own->light, part);
        })
        .LinkTo(body->object)                     // not its target: the lid of a half box opens meanwhile
        .OnComplete([bucket] {
            bucket->UpdateBucketColor();
            bucket->SetAroundBuckets();
        });
}

void Bucket::RevealHiddenBucket() {
    if (!hidden.isHidden) return;
    // Cleared before the call along the rope: if the partner's rope leads back here, this flag
    // ends the round trip.
    hidden.isHidden = false;
    if (hidden.hiddenRenderer) hidden.hiddenRenderer->SetActive(false);
    if (!multiBox.bucket) SetLidMesh("opening lid");
    if (MeshRenderer* body = BodyOf(this)) {
        FXPoolManager::PlayFX("particles/HiddenUnlock", body->Position());
        FadeToOwnColor(this, body);
    }
    if (rope.connectedBucket) rope.connectedBucket->RevealHiddenBucket();
}

void Bucket::CheckAndRevealHiddenBuckets() {
    std::vector<Ref<Bucket>> revealed;
    for (Bucket* bucket : GetAdjacentBucketsByRays()) {
        if (!bucket->hidden.isHidden) continue;
        bucket->RevealHiddenBucket();
        revealed.push_back(bucket);
    }
    if (!revealed.empty()) UpdateBucketsAfterReveal(revealed);
}

// The list comes by value, because the caller goes on at the first wait and its own list is gone
// by then.
Routine Bucket::UpdateBucketsAfterReveal(std::vector<Ref<Bucket>> revealed) {
    co_await Seconds(0.1f);
    std::vector<Bucket*> concerned;
    const auto add = [&](Bucket* bucket) {
        // Neighbours of several revealed buckets can coincide; each is listed, and so refreshed,
        // once.
        if (std::find(concerned.begin(), concerned.end(), bucket) == concerned.end()) concerned.push_back(bucket);
    };
    for (Bucket* bucket : revealed)
        if (bucket) {
            add(bucket);
            for (Bucket* neighbour : bucket->GetAdjacentBucketsByRays()) add(neighbour);
        }
    for (Bucket* neighbour : GetAdjacentBucketsByRays()) add(neighbour);
    for (Bucket* bucket : concerned) bucket->SetAroundBuckets();
}
