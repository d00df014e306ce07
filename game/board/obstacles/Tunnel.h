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
    bool CanSpawnBucket() const;                // no box covers the exit, and no carrier there holds another bucket
    Bucket* GetNextBucket();                    // leaves the queue, still inactive: the caller places it
    Carrier* FindCarrierInDirection() const;
    Vector2Int GetTunnelGridPosition() const;   // (row, column)
    void UpdateBucketCountText();

    // Sends the next bucket of the first tunnel that opens to this emptied cell there. The cell is taken at once.
    static void CheckForTunnelDispenseFromCarrier(Grid* cell, bool tellsLog);
    bool IsExit(Vector3 vacatedPosition) const; // the place beside it, on the side that it faces
    void BringOut(Bucket* next, Grid* cell, std::string name = "");     // what GetNextBucket gave flies to its cell
    static bool ServeOpenExits();               // those that open without a bucket leaving; true when one comes

    // Set by the template.
    Ref<MeshRenderer> tunnelHole;               // in the next bucket's colour
    Ref<Object> particleSpawnPoint;
    Ref<WorldText> bucketCountText;

protected:
    void OnStart() override;

private:
    friend struct TypeTableOf<Tunnel>;
    void RotateTunnelVisual();
    const Material* NextColor() const;
    Grid* Exit() const;                         // none off the board
    Routine Serve(Grid* exit);

    std::vector<Ref<Bucket>> nestedBucketQueue;
    Ref<Object> tunnelVisual;                   // its first child, turned to the exit
};
