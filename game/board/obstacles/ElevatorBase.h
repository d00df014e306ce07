#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct ElevatorData;

// A lift under a few cells: when all of them are empty, the buckets that wait below rise into them together.
// Placed by the level builder; gone once it has risen.
class ElevatorBase : public Component, public IBucketBlocker {
public:
    void SetElevatorSize(int newWidth, int newHeight);
    void SetElevatorGroup(bool newIs2x2);
    void SetElevatorColors(const std::vector<BallTypes>& colors);
    void StoreOriginalBucketData();             // where the buckets stand that are there at the start
    bool BlockMoveABucket() const override { return true; }
    bool IsRising() const { return isRising; }
    static Vector2Int SizeOf(const ElevatorData& data);  // that of its cells, where the record has none
    static bool KeepsOut(const char* element, const LevelData& level, Vector2Int cell);  // what never leaves its cell

    int width = 2, height = 1;  // cells across and deep
    bool is2x2 = false;
    BallTypes bucketColor = BallTypes::Red;  // beyond the list of colours
    std::vector<Ref<Grid>> elevatorGrids;
    std::vector<Ref<Bucket>> underBuckets;  // held until they have risen

protected:
    void OnStart() override;

private:
    friend struct TypeTableOf<ElevatorBase>;
    void SetActiveChildBySize();
    std::vector<Vector3> UnderPlaces() const;
    void CreateUnderBuckets();
    void OnGridBucketChanged(Grid* cell, Bucket* previous);
    bool CanRise() const;
    bool AreGridsFree() const;
    Routine RiseWhenUnreserved();
    Routine Rise();
    Routine CheckAfterRise();
    Routine ColorLater();
    float OpenDoors();
    void Leave();

    const Template* bucketPrefab = nullptr;  // set by the template, as far as it wants its own …
    Ref<Object> spawnParent;
    float spawnHeight = -3;  // of the waiting buckets, counted from their cells
    float riseSpeed = 2;  // seconds

    Ref<Object> platform, holeMask;  // of the look for this size
    std::vector<Ref<Grid>> occupyGrids;  // the same cells, once it has started
    std::vector<Vector3> originalPositions;  // below bucketParent
    std::vector<BallTypes> elevatorColors;  // of the waiting buckets, by number
    bool isRising = false, waitsForGrids = false;
};
