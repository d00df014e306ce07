#pragma once
#include "game/fwd.h"

// Every ball that lands in any bucket wears the ice down by one; meanwhile nothing fills this bucket.
struct Ice {
    bool isIce = false;
    Ref<Object> iceRenderer;
    Ref<WorldText> iceCountText;
    int iceCount = 0;                           // balls left

    void Initialize(Bucket* newBucket) { bucket = newBucket; }
    void SetIceCount();                         // refreshes the label
    void DecreaseCount();

private:
    Bucket* bucket = nullptr;                   // the owner of this record
};
