#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A small block between buckets that breaks when one of them is taken out by hand. Pins stand on a row of
// them and hold them until they slide out. A broken one stays switched off.
class BoosterBlock : public Component {
public:
    void DetectSurroundingObjects();            // breaks when one of its four sides is free
    void DestroyBoosterBlock();                 // breaks, unless a standing pin holds it
    void SetBlockedByPin(PinBase* pin);
    void RemovePinBlock();
    bool IsBlockedByPin() const;
    void BreakWhenTaken(Grid* grid);            // its cell is open now: whoever comes there breaks it
    const std::vector<Ref<Bucket>>& GetDetectedBuckets() const { return detectedBuckets; }
    const std::vector<Ref<Object>>& GetDetectedBlocks() const { return detectedBlocks; }
    const std::vector<Ref<BoosterBlock>>& GetDetectedBoosterBlocks() const { return detectedBoosterBlocks; }
    // The nearest one that way, or none. 0 away from the player, 1 towards him, 2 left, 3 right.
    Bucket* GetBucketInDirection(int directionIndex) const;
    Object* GetBlockInDirection(int directionIndex) const;
    BoosterBlock* GetBoosterBlockInDirection(int directionIndex) const;

    float detectionRadius = 2.5f;               // how far it looks
    float waitTime = 0;                         // seconds before it starts to watch
    bool isBlockedByPin = false;
    Ref<PinBase> associatedPin;
    std::vector<Ref<Bucket>> detectedBuckets;

protected:
    void OnEnable() override;
    void OnStart() override;

private:
    void OnGridBucketChanged(Grid* grid, Bucket* previousBucket);
    friend struct TypeTableOf<BoosterBlock>;
    struct Seen {                               // a neighbour as it was in the last frame
        Ref<Bucket> bucket;
        bool isClickabe, isOnArea;
    };

    Routine StartWorks();
    Routine CheckBucketClicks();
    Routine CheckBoosterBlockDestruction();
    bool LooksAt(Vector3 way);
    bool WasTakenOut(Seen& seen) const;
    void Hide();
    void ClearLists();
    void FlyApart();

    Ref<MeshRenderer> bricks;                   // its shape 0 is flying apart; set by the template
    std::vector<Ref<Object>> detectedBlocks;    // walls
    std::vector<Ref<BoosterBlock>> detectedBoosterBlocks;
};
