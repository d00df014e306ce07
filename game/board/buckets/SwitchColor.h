#pragma once
#include "engine/base/Ref.h"
#include "game/fwd.h"

// Two buckets with the same id swap their colours after every move, until one of them leaves.
struct SwitchColor : Living {
    bool isSwitchColor = false;
    int switchID = 0;
    Ref<Object> switchRenderer;
    Ref<Object> switchTransform;                // the part that spins, and rises with the bucket
    Ref<MeshRenderer> switchSpriteRenderer;     // wears the colour to come
    float animationDuration = 0.5f;

    void Initialize(Bucket* newBucket);
    void OnClickableUpdated();
    void MovingToArea();                        // ends it on both buckets
    void Cleanup();                             // when the bucket goes

private:
    bool FindPartner();
    void Switch();                              // after each move, for both
    void ShowColors();
    void Spin();
    void SwitchRotateLoop();
    void DipLid();
    void RevertBucketBlendshape();
    void DisableSwitchColor();

    Bucket* bucket = nullptr;
    Ref<Bucket> otherBucket;
    Ref<Tween> switchTween, switchRendererTween;
    Ref<Sequence> bucketSequence;
};
