// Lifts of any size up to three by three cells.
#include "engine/render/Mesh.h"
#include "game/shapes/BoardShapes.h"
#include "game/shapes/Palette.h"

using namespace shapes;

// Width of the frame's rim. The floor and the doors are drawn in by it, and the plate by .01 more,
// so they must change together.
static constexpr float Rim = .05f;

// A round sign with two arrows upwards: more waits below.
static MeshBuilder UpSign() {
    // The arrows point to -z. Their tips and feet span z -.095 to .095, so the pair sits in the
    // middle, and the tubes are half sunk in the disc, whose top is at .05.
    MeshBuilder sign = Cylinder(.2f, .05f, .02f);
    const Material ink(0x7a3f00, -1, 0);
    for (const float z : {-.045f, .055f})
        sign.Add(Tube({{-.09f, .055f, z + .04f}, {0, .055f, z - .05f}, {.09f, .055f, z + .04f}}, .025f, {.sides = 6})
                .Wear(ink));
    return sign;
}

// Four golden posts on a low rim, and a railing as high as the lids: buckets of full size stand inside.
template <int Across, int Deep> static void LiftFrame(MeshBuilder& mesh) {
    // The inner wall leans in by .005 towards its foot, so the edge of the floor, at exactly Rim,
    // is hidden under it.
    const float halfX = CellSize / 2 * Across, halfZ = CellSize / 2 * Deep;
    mesh.Add(Loft(
        halfX, halfZ, .16f, {{0, 0}, {0, .09f, .025f}, {Rim, .09f, .02f}, {Rim + .005f, 0, 0, .4f}}, {.steps = 7}));
    for (const float x : {-halfX + .045f, halfX - .045f})
        for (const float z : {-halfZ + .045f, halfZ - .045f}) {
            mesh.Add(Tube({{x, .04f, z}, {x, .60f, z}}, .04f, {.sides = 8}));
            mesh.Add(Ball(.07f, Tone(.75), 12, 8), x, .64f, z);
        }
    mesh.Add(Loft(halfX, halfZ, .16f, {{0, .57f}, {0, .66f, .03f}, {.1f, .66f, .03f}, {.1f, .57f}}, {.steps = 7}));
    // One sign for each cell, .3 of a cell to the right of its middle and as much to the far side.
    for (int column = 0; column < Across; column++)
        for (int row = 0; row < Deep; row++)
            mesh.Add(UpSign(), CellSize * (float(column) + .8f) - halfX, .68f, CellSize * (float(row) + .2f) - halfZ);
    mesh.materials[0] = gold;
}

template <int Across, int Deep> static void LiftFloor(MeshBuilder& mesh) {
    mesh.Add(Loft(CellSize / 2 * Across - Rim, CellSize / 2 * Deep - Rim, .12f,
        {{0, .012f, 0, .45f}, {.09f, .012f, 0, .85f}}, {.steps = 7, .cap = true}));
    mesh.materials[0] = Material(0x303a6b, -1, 0);
}

template <int Across, int Deep> static void LiftPlate(MeshBuilder& mesh) {
    // The .01 keeps the plate clear of the rim, and its top at .012 is level with the floor.
    mesh.Add(Loft(CellSize / 2 * Across - Rim - .01f, CellSize / 2 * Deep - Rim - .01f, .11f,
        {{0, -.10f}, {0, .012f, .02f}, {.03f, .012f}}, {.steps = 7, .cap = true}));
}

// Two doors that meet in the middle; blend shape 0 draws them in to the sides.
template <int Across, int Deep> static void LiftDoors(MeshBuilder& mesh) {
    const float halfX = CellSize / 2 * Across - Rim, halfZ = CellSize / 2 * Deep - Rim;
    for (const float side : {-1.0f, 1.0f}) {
        mesh.Add(Loft(halfX / 2 - .008f, halfZ, .05f, {{0, .014f}, {0, .034f, .01f}, {.02f, .034f}}, {.cap = true}),
            side * halfX / 2, 0, 0);
        // Two stripes for each cell of depth, sunk .004 into the leaf. With Deep 1 they lie at
        // half of halfZ on either side of the middle.
        for (int stripe = 0; stripe < 2 * Deep; stripe++)
            mesh.Add(Loft(.035f, .11f, .02f, {{0, .03f}, {0, .04f, .006f}, {.01f, .04f}}, {.cap = true})
                         .Wear(Material(0xffc23c, 0xc9790f, .3f)),
                side * .07f, 0, (float(stripe) + .5f) * halfZ / float(Deep) - halfZ);
    }
    mesh.materials[0] = Material(0x8a97c6, -1, .3f);
    // Copied after the last part is added, since a blend shape needs the same vertices in the same
    // order.
    MeshBuilder open = mesh;
    for (MeshBuilder::Vertex& vertex : open.vertices) {
        // The leaves stop .008 short of the middle, so the sign of x tells which leaf a vertex
        // belongs to. Each leaf shrinks to a strip .02 wide: x 0 would go to halfX - .02, and x
        // halfX stays.
        const float side = vertex.position.x < 0 ? -1.0f : 1.0f;
        vertex.position.x = side * (halfX - .02f * (halfX - side * vertex.position.x) / halfX);
        vertex.position.y = std::min(vertex.position.y, .02f);
    }
    mesh.BlendTo(open);
}

template <int Across, int Deep> struct LiftSize {
    // In each initialiser the outer name is the member, the inner one the parameter.
    LiftSize(const char* frame, const char* floor, const char* plate, const char* doors)
        : frame(frame, LiftFrame<Across, Deep>),
          floor(floor, LiftFloor<Across, Deep>),
          plate(plate, LiftPlate<Across, Deep>),
          doors(doors, LiftDoors<Across, Deep>) {}
    NamedMesh frame, floor, plate, doors;
};
// LIFT(2, 1) defines lift2x1 with "lift frame 2x1" and its three companions, across before deep.
#define LIFT(across, deep)                                                               \
    static LiftSize<across, deep> lift##across##x##deep("lift frame " #across "x" #deep, \
        "lift floor " #across "x" #deep, "lift plate " #across "x" #deep, "lift doors " #across "x" #deep)
LIFT(1, 1);
LIFT(2, 1);
LIFT(3, 1);
LIFT(1, 2);
LIFT(2, 2);
LIFT(3, 2);
LIFT(1, 3);
LIFT(2, 3);
LIFT(3, 3);
