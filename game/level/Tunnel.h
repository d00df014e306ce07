#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include "game/level/Directions.h"

// Stands on a cell with a queue of buckets inside; whenever the cell before it is emptied, the next one
// comes out. Placed by the level builder, stays for the level. Its waiting buckets are inactive children.
class Tunnel : public Component {
public:
    TunnelDirection direction = TunnelDirection::None;          // where the exit lies

    void Initialize(const std::vector<BallTypes>& colors, TunnelDirection newDirection);
    bool HasBuckets() const { return !nestedBucketQueue.empty(); }
    Bucket* PeekBucket() const;                 // the next one, or none
    bool CanSpawnBucket() const;                // no carrier at the exit holds another bucket
    Bucket* GetNextBucket();                    // leaves the queue, still inactive: the caller places it
    Carrier* FindCarrierInDirection() const;
    Vector2Int GetTunnelGridPosition() const;   // (row, column)
    void UpdateBucketCountText();

    // Set by the template.
    Ref<MeshRenderer> tunnelHole;               // in the next bucket's colour
    Ref<Object> particleSpawnPoint;
    Ref<WorldText> bucketCountText;

protected:
    void OnStart() override;

private:
    friend struct TypeTableOf<Tunnel>;
    std::vector<Ref<Bucket>> nestedBucketQueue;
    Ref<Object> tunnelVisual;                   // its first child, turned to the exit
};
