#pragma once
#include "game/fwd.h"

// Flies to the first lock of its colour when its bucket leaves the board; else to a chain group of that colour.
struct Key {
    bool isKey = false;
    Ref<Object> keyRenderer;                    // its parent lies on the lid, its child 0 turns in the lock
    BallTypes keyColor = BallTypes::None;
    Ref<TrailRenderer> trailRenderer;

    void Initialize(Bucket* newBucket);
    void SetKeyColor() {}                       // the bucket's start look puts the material on
    void FindAndUnlock();
    void AnimateParentToZero();                 // with the lid, open
    void AnimateParentToHundred();              // and closed
    void SetParentToZero();

private:
    Bucket* FindLockBucketWithSameColor(BallTypes color) const;
    bool IsChainLock(const Bucket* lockBucket) const;
    void HandleKeyLogic(Bucket* keyBucket, Bucket* lockBucket);
    void HandleNormalLockLogic(Bucket* keyBucket, Bucket* lockBucket);
    void HandleChainLockLogic(Bucket* keyBucket, Bucket* lockBucket);
    void TakeOff(Object* lockLook, const Object* insert);
    void MoveParent(float height);

    Bucket* bucket = nullptr;
    Ref<Object> holder;                         // of the key on the lid, until it flies to a lock
    float upPosition = 0.05f;                   // of the holder while the lid is open
};
