#pragma once
#include "engine/base/Math.h"
#include "engine/base/Ref.h"
#include "game/fwd.h"

// Two buckets with the same id swap their colours after every move, until one of them leaves.
struct SwitchColor : Living {
    bool isSwitchColor = false;
    int switchID = 0;
    Ref<Object> switchRenderer;
    Ref<Object> switchTransform;                // the part that spins
    Ref<SpriteRenderer> switchSpriteRenderer;   // shows the colour to come
    float animationDuration = 0.5f;

    void Initialize(Bucket* newBucket);
    void OnClickableUpdated();
    void MovingToArea();                        // ends it on both buckets
    void Cleanup();                             // when the bucket goes

private:
    void Switch();                              // after each move
    void SwitchRotateLoop();
    void RevertBucketBlendshape();
    void DisableSwitchColor();

    Bucket* bucket = nullptr;
    Ref<Bucket> otherBucket;
    bool currentColorState = false;             // the bucket wears the other's colour
    BallTypes originalBallType = BallTypes::None, otherBallType = BallTypes::None;
    Color originalColor, otherColor;
    Ref<Tween> switchTween, switchRendererTween;
    Ref<Sequence> bucketSequence;
};
