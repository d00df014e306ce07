#pragma once
#include "engine/base/Ref.h"
#include "game/fwd.h"

// Jumps into a waiting slot by itself as soon as it can.
struct AvailableBox : Living {
    bool isAvailableBox = false;
    Ref<Object> jumpAnimParent;                 // hops while nothing holds the bucket
    Ref<Object> availableGO;                    // its wings: folded on the lid, spread and beating on an open bucket
    float jumpPower = 0.5f, jumpDuration = 1;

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
    void StopListening();

    Bucket* bucket = nullptr;
    bool isAsking = false;                      // it looks for a slot once this frame's changes are done
    Ref<Tween> jumpTween;
};
