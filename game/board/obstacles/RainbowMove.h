#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A stack of rings that closes its cell and slides away into the place of a neighbour that leaves.
// Placed by the level builder.
class RainbowMove : public Component {
public:
    void Initialize(Grid* startGrid);
    void ReleaseGridBlockImmediate();           // the caller then destroys it
    bool IsInReserveGrid(const Grid* cell) const;   // it is about to slide there

private:
    std::vector<Ref<Grid>> path;                // cells ahead, while it slides
};
