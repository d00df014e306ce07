#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A box over four cells that hides what is below; buckets of its colour that leave the board send it an
// orb each, and the last one opens it. Placed by the level builder.
class ColorBox : public Component, public IBucketBlocker {
public:
    void Initialize(LevelBase* levelBase, Grid* originGrid, BallTypes newColor, int count);
    BallTypes Color() const { return color; }
    bool BlockMoveABucket() const override { return true; }

private:
    friend struct TypeTableOf<ColorBox>;
    BallTypes color = BallTypes::None;
};
