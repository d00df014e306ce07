#pragma once
#include "game/fwd.h"

// Counts the player's taps down; at 0 it explodes, and the level is lost unless a bucket can still go. Moving its
// bucket away defuses it.
struct Bomb {
    bool isBomb = false;
    Ref<Object> bombRenderer;
    Ref<WorldText> bombCountText;
    int bombCount = 0;  // taps left
    bool isExploding = false;

    void Initialize(Bucket* newBucket) { bucket = newBucket; }
    void SetBombCount();  // refreshes the label: white, red from 3 on
    void DefuseBomb();
    void DecreaseCount();  // nothing calls it: LevelBase::DecreaseBombBuckets counts down

private:
    Bucket* bucket = nullptr;
};
