#pragma once
#include "engine/ui/Graphic.h"
#include "engine/ui/Pen.h"

// Base of the parts of the endless offer whose shape is computed.
class EndlessOfferMeshGraphic : public Graphic {
public:
    // Four corners for each quad. Positions count from the rectangle's centre, places in the sprite from its lower
    // left corner; y goes up in both.
    using Quads = std::vector<PenCorner>;
    virtual void BuildMesh(Vector2 size, Quads& quads) = 0;

    const Sprite* sprite = nullptr;

protected:
    void Draw(Pen& pen) final;
    static Vector2 Direction(float radians) { return {std::cos(radians), std::sin(radians)}; }
    static Vector2 RightOf(Vector2 heading) { return {heading.y, -heading.x}; }

private:
    Quads mesh;                                 // kept, so that a frame allocates nothing
};
