#pragma once
#include "game/fwd.h"

// Holds the bucket until a key of its colour, or several, have flown into it.
struct Lock {
    bool isLock = false;                        // also for a lock that takes several keys
    Ref<Object> lockRenderer;  // its children 1 and 2 are where the key goes in, the second one first
    BallTypes lockColor = BallTypes::None;
    bool isMultipleLock = false;
    int count = 0;  // keys that a multiple lock still needs
    Ref<WorldText> counterText;
    bool isOpening = false;  // its last key is on the way: further ones look for another lock
    Bucket* bucket = nullptr;

    void Initialize(Bucket* newBucket) { bucket = newBucket; }
    void SetLockColor() {}  // the bucket's start look puts the material on
    void UpdateCounterText(bool animate);
    void LockedClicked();  // rattles
};
