#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A box over 2 x 2 cells that holds the buckets below it until it opens. What a box crate, a colour box
// and a number box have in common.
class CoveringBox : public Component, public IBucketBlocker {
public:
    bool BlockMoveABucket() const override { return true; }

    // Makes the box of one record; none and logged when it would stick out of the board. kind: "Box crate"
    template <class Box>
    static Box* Spawn(
        LevelBase* levelBase, const Template* prefab, const char* kind, int row, int column, Grid*& originGrid) {
        Object* placed = Place(levelBase, prefab, kind, row, column, originGrid);
        return placed ? placed->Get<Box>() : nullptr;
    }

protected:
    // The cell of the block nearest to the front, at the left.
    void Cover(const LevelBase* levelBase, const Grid* originGrid);
    void ReleaseBuckets();  // they can be tapped at once if a way is free

    std::vector<Ref<Bucket>> blockedBuckets;
    std::vector<Ref<Grid>> coveredGrids;

private:
    void BlockBucket(Grid* cell);
    static Object* Place(
        LevelBase* levelBase, const Template* prefab, const char* kind, int row, int column, Grid*& originGrid);
};
