#pragma once
#include "engine/base/Ref.h"
#include "game/fwd.h"

// Jumps into a waiting slot by itself as soon as it can.
struct AvailableBox : Living {
    bool isAvailableBox = false;
    Ref<Object> jumpAnimParent;                 // hops while nothing holds the bucket
    Ref<Object> availableGO;                    // the sign on its lid
    float jumpPower = 0.5f, jumpDuration = 1, animationDuration = 0.5f;

    void Initialize(Bucket* newBucket);
    void CheckArea();                           // leaves now if it may; also heard after every move
    void OnClickableUpdated(bool clickable);
    void MovingToArea();                        // ends it
    void Cleanup();                             // when the bucket goes

private:
    void OnAreaCleared(Area* area);
    void OnBucketBlockUpdated(bool blocked);
    void UpdateIconHeight(bool clickable);
    void DisableSwitchColor();

    Bucket* bucket = nullptr;
    Ref<Tween> jumpTween, availableTween;
};
