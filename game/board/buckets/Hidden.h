#pragma once
#include "game/fwd.h"

// The bucket keeps its colour secret until a neighbour leaves; see Bucket::RevealHiddenBucket.
// Like all modifiers it is a part of every bucket, in force or not.
struct Hidden {
    bool isHidden = false;
    Ref<Object> hiddenRenderer;                 // the cover with the question mark
};
