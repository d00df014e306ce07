#pragma once
#include "engine/scene/Component.h"

// In no scene, and none of the game's own shaders asks for it.
// What a picture tells a shader that cuts it out or dissolves it, beside its colours and its place in the sprite.

// The cell that an image belongs to.
class ImageCutoutCellProperty : public Component {
public:
    int cellID = 0;
    Vector4 SecondChannel() const { return {float(cellID) / 100, 0, 0, 0}; }    // the same for each corner
};

// The part of its sprite that an image shows.
class ImageSimpleDissolveProperty : public Component {
public:
    Vector4 SecondChannel() const;              // least u and v, greatest u and v
};

// The cell that a picture in the scene belongs to.
class SpriteCutoutCellProperty : public Component {
public:
    static constexpr const char* PropertyName = "_CellID";
    int cellID = 0;

protected:
    void OnStart() override;  // hands it to the renderer of its object
};
