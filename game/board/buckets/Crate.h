#pragma once
#include "game/fwd.h"

// Every bucket that starts towards a slot knocks on the crate; it breaks at the last knock.
struct Crate {
    bool isCrate = false;
    Ref<Object> crateRenderer;
    Ref<WorldText> crateCountText;
    int crateCount = 0;                         // knocks left
    std::vector<Ref<Object>> crateMeshes;       // stages of damage, the first is whole

    void Initialize(Bucket* newBucket);
    void SetCrateCount();                       // refreshes label and stage
    void UpdateCrateMeshes();
    void DecreaseCount();

private:
    Bucket* bucket = nullptr;
    int startCrateCount = 0;
};
