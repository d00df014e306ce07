#pragma once
#include "engine/base/Math.h"
#include "engine/render/Gpu.h"
#include "engine/render/Texture.h"
#include <vector>

class Material;
class Mesh;

// What one copy of a mesh has for itself.
struct MeshLook {
    const Material* const* materials = nullptr; // by slot; a missing one leaves the mesh's own
    int materialCount = 0;                      // up to 4
    float weights[2] = {};                      // 0 … 1, of the mesh's blend shapes
    float alpha = 1;
    int order = 0;                              // among clear things: higher ones later
    bool isHole = false;                        // invisible, and hides what is behind it
};

// The soft shadow of one thing on the ground or on what it stands on.
struct ShadowSpot {
    Vector3 position{0};                        // y a little above the ground
    float turn = 0;                             // about y, radians
    Vector2 half{.46f, .46f};                   // half size of the thing's foot
    float radius = .2f;                         // of its corners
    float height = .6f;                         // of the thing: how far the shadow reaches
    float strength = 1;
    float lifted = 0;                           // how high the thing hovers above its shadow
};

// A flat picture in the world, such as a label, a glow or a piece of confetti.
struct PictureQuad {
    Vector3 corners[4];                         // top left, top right, bottom right, bottom left
    Vector4 area{0, 0, 1, 1};                   // of the texture: left, top, right, bottom
    Color tint;
    float glow = 0;                             // 1 adds its light to what is behind
};

// The table that a level stands on.
struct GroundLook {
    Color nearColor = Color::Hex(0xcddaf0);     // at the top left
    Color farColor = Color::Hex(0xafc0e2);      // and at the lower right; shadows take its tint
    Vector4 grid{0};                            // left, near, right, far edge of the cells; all 0: no cells
    float cell = 1.1f;
    Vector4 mapArea{-5, -9, 5, 9};              // left, near, right, far edge of the shadow map
    Texture shadowMap;                          // of what never moves; see Painter::PaintShadowMap
};

// Turns what a camera sees into few drawing calls: all copies of a mesh go out together, whatever their colours.
// Solid things come first, then the ground, shadows, clear things and pictures, in their order.
// Owned by the camera drawing; between Begin and End of a frame it only collects.
class Painter {
public:
    Painter();
    ~Painter();

    void Begin(const Matrix& worldToClip, float ambientLight = 0.75f);  // materials hold their shades for .75
    void Draw(const Mesh& mesh, const Matrix& place, const MeshLook& look = {});
    // Its line goes around what all rims together enclose; width in pixels.
    void DrawRim(const Mesh& mesh, const Matrix& place, const MeshLook& look, float width, Color color);
    void DrawGround(const GroundLook& look);
    void DrawShadow(const ShadowSpot& spot);
    void DrawPicture(const Texture& texture, const PictureQuad& quad, int order = 0, bool testsDepth = true);
    void End();                                 // draws it all into the Gpu's present target

    // The same over a background, into a part of the target. Without a graphics card what stands still is drawn once
    // and kept.
    void End(const Vector4& background, const PixelArea& area);

    // What was collected so far, seen from above, becomes a map of soft shadows; nothing of it is drawn.
    Texture PaintShadowMap(const Vector4& area);

private:
    struct Batch;
    struct State;
    State* state;
};
