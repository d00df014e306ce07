#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A small block between buckets that breaks when one of them is taken out by hand. Pins stand on a row of
// them and hold them until they slide out.
class BoosterBlock : public Component {
public:
    void DetectSurroundingObjects();            // breaks when one of its four sides is free
    void SetBlockedByPin(PinBase* pin);
    void RemovePinBlock();
    bool IsBlockedByPin() const;

    float detectionRadius = 2.5f;               // how far it looks
    float waitTime = 0;                         // seconds before it starts to watch
    bool isBlockedByPin = false;
    Ref<PinBase> associatedPin;
    std::vector<Ref<Bucket>> detectedBuckets;
};
