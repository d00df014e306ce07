#pragma once
#include "game/board/obstacles/CoveringBox.h"

// A crate over four cells, nailed up with three planks. Each bucket that leaves a cell beside it tears
// one off, and with the last one the crate breaks. Placed by the level builder.
class BoxCrate : public CoveringBox {
public:
    static constexpr int START_COUNT = 3;
    void Initialize(LevelBase* levelBase, Grid* originGrid);

protected:
    friend struct TypeTableOf<BoxCrate>;

private:
    void SubscribeToGrid(const LevelBase* levelBase, int row, int column);
    void OnGridBucketChanged(Grid* cell, Bucket* previousBucket);
    void ThrowPlank(Object* plank, int index);
    void Break();

    Ref<Object> boxVisual;                      // these are set by the template
    std::vector<Ref<Object>> pieces;            // planks, in the order in which they go
    int counter = START_COUNT;                  // hits that it still takes
    std::vector<Ref<Grid>> subscribedGrids;
};
