// What lies on, hangs over or stands between buckets. Shapes stand where they belong on a lidded bucket in the middle
// of the origin, unless they move by themselves: those have their origin where they turn or grow. The first
// material is the one that a level colours.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "game/shapes/BoardShapes.h"
#include "game/shapes/Palette.h"

#include <cmath>
#include <glm/geometric.hpp>

using namespace shapes;

// Builds the meshes of the board's elements, from ice and crates to the boxing glove. Each is a
// name with a lambda that puts together simple solids, placed by At matrices, in the builder it
// receives. A part added plainly falls to the first material, while one that must keep its own
// look goes through Wear or carries a Paint. Helpers such as Crate, Rope and Hang make the
// variants of one element from a few numbers. Elements that move are split into several meshes,
// and the notes beside them say where one part sits on another.
static const Material whiteDisc(0xffffff, 0xb9c7e2), wood(0xd99a58, 0x9a5a30, .25f);
static const int32_t white = 0xffffff, ink = 0x2b315c;

namespace {
struct Drop {
    float x, height, radius;
};
}

// The scale stands on the right, so it acts on the shape in its own axes before place moves it;
// the position in place is not stretched.
static Matrix Stretched(const Matrix& place, float x, float y, float z) {
    return place * At(0, 0, 0, 0, 0, 0, Vector3(x, y, z));
}

// ---- ice
static NamedMesh ice("ice", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.535f, .535f, .17f, {{.03f, 0}, {0, .05f, .04f}, {0, .54f, .09f}, {.12f, .56f}}, {.cap = true}));
    // clear refers to the stored material itself, so the two lines after it change the mesh and
    // not a copy.
    Material& clear = mesh.materials[0] = Material(0x9adcff, 0x58b4f2);
    clear.color.a = .11f;
    clear.isIce = true;
});
static NamedMesh snow("ice snow", [](MeshBuilder& mesh) {
    // x, z, radius
    const Vector3 lumps[] = {{-.36f, -.38f, .17f}, {-.12f, -.44f, .12f}, {.14f, -.42f, .15f}, {.38f, -.37f, .13f},
        {-.46f, -.12f, .10f}, {.46f, -.12f, .09f}, {-.42f, .40f, .15f}, {-.24f, .47f, .10f}, {.44f, .43f, .12f}};
    // The vector's y is used as the z of the place and its z as the radius. Flattening keeps the
    // lumps low: the first reaches .55 + .17 * .55, about .64.
    for (const Vector3& lump : lumps)
        mesh.Add(Ball(lump.z, {}, 14, 10), Stretched(At(lump.x, .55f, lump.y), 1, .55f, .9f));
    // Icicles on the front edge. The insets are fractions of the radius, so thick and thin ones
    // taper alike, while height only moves the lower end: the first hangs down to .50 - .24 = .26.
    for (const auto& [x, height, radius] : {Drop{-.42f, .24f, .07f}, Drop{-.27f, .14f, .055f}, Drop{.43f, .17f, .06f}})
        mesh.Add(Loft(radius, radius, radius,
                     {{radius * .92f, -height}, {radius * .80f, -height + .02f, .02f}, {radius * .05f, 0, .03f},
                         {radius * .6f, .045f}},
                     {.steps = 4, .cap = true}),
            x, .50f, .50f);
    mesh.materials[0] = Material(0xf7fcff, 0xa9cdf2);
});

// ---- crate
static void Crate(MeshBuilder& mesh, int damage) {          // 0 … 4: planks that are gone
    const auto plank = [&](float width, float height, float depth, float x, float y, float z) {
        mesh.Add(Box(width, height, depth, .03f, .025f), x, y, z);
    };
    for (const float x : {-.46f, .46f})
        for (const float z : {-.46f, .46f}) plank(.15f, .56f, .15f, x, 0, z);
    for (const float y : {.05f, .30f})
        for (const float side : {.49f, -.49f}) {
            // The lower row and the upper planks at the back and left always stay. The upper right
            // plank goes at damage 3, the upper front one at 4.
            if (damage < 4 || y < .1f || side < 0) plank(.86f, .17f, .07f, 0, y, side);
            if (damage < 3 || y < .1f || side < 0) plank(.07f, .17f, .86f, side, y, 0);
        }
    // The limit depends on the lid plank: the back one (z < 0) goes at damage 1, the front one at
    // 2 and the wide middle one at 4. With damage 2 only the middle plank is left on top.
    for (const float z : {-.41f, 0.0f, .41f})
        if (damage < (z < 0 ? 1 : z > 0 ? 2 : 4)) plank(1.06f, .07f, z != 0 ? .15f : .24f, 0, .55f, z);
    mesh.materials[0] = wood;
}
static NamedMesh crate("crate", [](MeshBuilder& mesh) { Crate(mesh, 0); });
static NamedMesh crate1("crate 1", [](MeshBuilder& mesh) { Crate(mesh, 1); });
static NamedMesh crate2("crate 2", [](MeshBuilder& mesh) { Crate(mesh, 2); });
static NamedMesh crate3("crate 3", [](MeshBuilder& mesh) { Crate(mesh, 3); });
static NamedMesh crate4("crate 4", [](MeshBuilder& mesh) { Crate(mesh, 4); });

// ---- bomb, around its middle
static NamedMesh bomb("bomb", [](MeshBuilder& mesh) {
    mesh.Add(Ball(.30f, {}, 26, 18));
    // The cap is tilted to stand square on the ball: its place leans from the vertical by atan(.13
    // / .255), about .47, close to the .5 it is turned by. It lies some .29 from the centre, just
    // under the surface at .30, so no gap shows.
    mesh.Add(Cylinder(.10f, .10f, .03f, Tone(.75)), At(.13f, .255f, -.05f, 0, 0, -.5f));
    mesh.Add(Tube(ArcXY(.30f, .34f, .12f, Pi * .95f, Pi * .15f, 10, -.05f), .026f, {.paint = Dye(0xe9c58b)}));
    mesh.materials[0] = Material(0x3a4170, 0x1c2048);
});
static NamedMesh spark("bomb spark", [](MeshBuilder& mesh) {            // at .42 .39 .05 of the bomb
    mesh.Add(Ball(.055f, Dye(0xfff2a0)));
    for (int k = 0; k < 6; ++k) {
        const float angle = float(k) / 6 * 2 * Pi;
        mesh.Add(Tube({{0, 0, 0}, {std::cos(angle) * .11f, std::sin(angle) * .11f, 0}}, .018f,
            {.sides = 6, .paint = Dye(0xffa21f)}));
    }
    mesh.Wear(Material(white, -1, .2f));
});

// ---- lock and key: made lying flat, then tilted to the eye
static MeshBuilder Padlock() {
    MeshBuilder lock;
    lock.Add(
        Loft(.25f, .21f, .10f, {{.02f, 0}, {0, .03f, .02f}, {0, .17f, .05f}, {.07f, .19f}}, {.cap = true}), 0, 0, .10f);
    // The points must follow each other along the bow: left leg, half circle, right leg. Both legs
    // begin at z 0, inside the body, whose far edge is at .10 - .21 = -.11.
    const Points shackle =
        Join(Join({{-.145f, .09f, 0}, {-.145f, .09f, -.12f}}, ArcXZ(0, -.14f, .145f, Pi, 2 * Pi, 12, .09f)),
            {{.145f, .09f, -.12f}, {.145f, .09f, 0}});
    lock.Add(Tube(shackle, .045f).Wear(steel));
    lock.Add(Cylinder(.052f, .02f, .005f).Wear(Material(ink, -1, 0)), 0, .185f, .06f);
    lock.Add(Box(.05f, .02f, .13f, .02f, .005f).Wear(Material(ink, -1, 0)), 0, .185f, .13f);
    return lock;
}
// At 0 .5 -.02.
static NamedMesh lock("lock", [](MeshBuilder& mesh) { mesh.Add(Padlock(), At(0, 0, 0, .50f, 0, 0, 1.22f)); });
static NamedMesh key("key", [](MeshBuilder& mesh) {                                             // at -.02 .585 0
    MeshBuilder flat;
    // Nineteen steps over 19/20 of a turn leave the last twentieth for the closed tube to bridge,
    // so the ring is evenly divided.
    flat.Add(Tube(ArcXZ(0, -.20f, .125f, 0, 2 * Pi * 19 / 20, 19, .06f), .05f, {.closed = true}));
    flat.Add(Tube({{0, .06f, -.07f}, {0, .06f, .33f}}, .048f));
    for (const float z : {.20f, .31f}) flat.Add(Tube({{0, .06f, z}, {.13f, .06f, z}}, .04f));
    // The key is put together flat in a builder of its own so that one matrix can tilt, turn and
    // scale all its parts as a whole.
    mesh.Add(flat, At(0, 0, 0, .2f, -.6f, 0, .98f));
});
static NamedMesh keyDisc("key disc", [](MeshBuilder& mesh) {                                    // at 0 .535 0
    mesh.Add(Cylinder(.36f, .05f, .025f), At(0, 0, 0, .12f));
    mesh.materials[0] = whiteDisc;
});

// ---- rope over two buckets
static MeshBuilder Rope(const Points& points, float radius = .034f) {
    const Points line = SmoothCurve(points, .045f);
    const int count = int(line.size());
    float length = 0;
    for (int k = 1; k < count; ++k) length += glm::distance(line[size_t(k - 1)], line[size_t(k)]);
    MeshBuilder mesh;
    for (int strand = 0; strand < 3; ++strand) {
        Points twisted;
        for (int k = 0; k < count; ++k) {
            // The direction at a point is taken from its two neighbours; at the ends the clamped
            // index makes it one-sided instead of reading past the line.
            const Vector3 along =
                glm::normalize(line[size_t(std::min(k + 1, count - 1))] - line[size_t(std::max(k - 1, 0))]);
            // Where the line runs along z the cross product vanishes and normalizing it would give
            // no valid direction, so x steps in. The band across the middle of the rope needs this
            // at its top.
            const Vector3 aside = glm::cross(Vector3(0, 0, 1), along),
                          side = glm::length(aside) > 1e-4f ? glm::normalize(aside) : Vector3(1, 0, 0);
            // One full twist per .16 of length, whatever the number of points: a line .8 long gets
            // 5 turns. The last term sets the strands a third of a turn apart.
            const float angle = float(k) / float(count - 1) * length / .16f * 2 * Pi + float(strand) * 2 * Pi / 3;
            twisted.push_back(
                line[size_t(k)] + (side * std::cos(angle) + glm::cross(along, side) * std::sin(angle)) * radius * .75f);
        }
        mesh.Add(Tube(twisted, radius, {.sides = 6, .roundEnds = false}));
    }
    return mesh;
}
// One end lies higher, over an open bucket.
static MeshBuilder Lifted(MeshBuilder rope, float side) {
    for (MeshBuilder::Vertex& vertex : rope.vertices) {
        // Both factors run from 0 to 1, so the lift fades in across the middle and up from the
        // foot. With side 1, a vertex at x 0, y .25 gets .5 * .5 * .175, about .044; the rope's
        // ends near y .02 stay put.
        const float part = Clamp01((vertex.position.x * side + .15f) / .3f),
                    height = Clamp01((vertex.position.y - .05f) / .4f);
        vertex.position.y += .175f * part * height;
    }
    return rope;
}
static NamedMesh rope("rope", [](MeshBuilder& mesh) {
    for (const float z : {.26f, -.26f})
        mesh.Add(Rope({{-1.06f, .02f, z}, {-1.07f, .28f, z}, {-1, .45f, z}, {-.80f, .50f, z}, {-.55f, .50f, z},
            {-.30f, .50f, z}, {-.12f, .46f, z}, {0, .40f, z}, {.12f, .46f, z}, {.30f, .50f, z}, {.55f, .50f, z},
            {.80f, .50f, z}, {1, .45f, z}, {1.07f, .28f, z}, {1.06f, .02f, z}}));
    mesh.Add(Rope({{0, .30f, -.34f}, {0, .46f, -.26f}, {0, .50f, 0}, {0, .46f, .26f}, {0, .30f, .34f}}, .04f));
    mesh.Add(Ball(.11f, {}, 14, 10), Stretched(At(0, .50f, .26f), 1.1f, .8f, 1));
    mesh.materials[0] = Material(0xf3d29a, 0xb57a3c, .2f);
    // Both copies are taken before the first BlendTo, so each starts from the plain rope. Geometry
    // added after this point would be missing from them.
    const MeshBuilder left = Lifted(mesh, -1), right = Lifted(mesh, 1);
    mesh.BlendTo(left);
    mesh.BlendTo(right);
    mesh.isClosed = true;
});

// ---- paint on an open bucket
static NamedMesh paint("paint", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.40f, .40f, .14f, {{0, 0}, {0, .03f, .03f}, {.05f, .035f}}, {.steps = 7, .cap = true}), 0, .53f, 0);
    // Each run starts on the paint, bends over the edge and then hangs by its height, leaning
    // slightly inward: the longest ends at y .57 - .36 = .21.
    for (const auto& [x, height, radius] :
        {Drop{-.30f, .22f, .06f}, Drop{-.13f, .36f, .075f}, Drop{.10f, .16f, .055f}, Drop{.27f, .30f, .07f}})
        mesh.Add(Tube(
            {{x, .60f, .40f}, {x, .615f, .46f}, {x, .57f, .50f}, {x, .57f - height, .49f - height * .07f}}, radius));
});
static NamedMesh brush("paint brush", [](MeshBuilder& mesh) {                                   // at 0 .72 -.1
    MeshBuilder flat;
    flat.Add(Tube({{0, 0, -.02f}, {0, 0, -.42f}}, .045f, {.paint = Dye(0xe9a35c)}));
    flat.Add(Loft(.085f, .06f, .03f, {{0, 0}, {0, .12f, .01f}, {.02f, .12f}}, {.cap = true, .paint = Dye(0xdfe6f5)}),
        At(0, 0, -.04f, Pi / 2));
    // Lofts grow along y, and the quarter turn lays them along z. The metal band runs from -.04 to
    // -.04 + .12 = .08, just where the bristles begin, and the handle starts inside it at -.02.
    flat.Add(Loft(.08f, .05f, .03f, {{0, 0}, {0, .15f, .03f}, {.03f, .17f}}, {.cap = true, .paint = Tone(.8)}),
        At(0, 0, .08f, Pi / 2));
    mesh.Add(flat, At(0, 0, 0, .12f, -.85f, 0, 1.45f));
});

// ---- cage
static NamedMesh cage("cage", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.545f, .545f, .22f, {{0, 0}, {0, .08f, .035f}, {.10f, .08f, .035f}, {.10f, 0}}, {.steps = 7}));
    Points rim;
    for (const Vector2& p : RoundSquare(.495f, .2f)) rim.push_back({p.x, .66f, p.y});
    mesh.Add(Tube(rim, .038f, {.closed = true}));
    std::vector<Vector2> bars;
    for (const float side : {-1.0f, 1.0f})
        for (const float along : {-.25f, 0.0f, .25f})
            bars.insert(bars.end(), {{along, .495f * side}, {.495f * side, along}});
    // The corner bars stand under the rounded rim: its corner has its centre at .495 - .2 = .295,
    // and .2 * cos(45°), about .141, further out gives .436. Changing the rim's size or rounding
    // means changing this too.
    for (const float x : {-.437f, .437f})
        for (const float z : {-.437f, .437f}) bars.push_back({x, z});
    for (const Vector2& bar : bars)
        mesh.Add(Tube({{bar.x, .05f, bar.y}, {bar.x, .66f, bar.y}}, .030f, {.sides = 7, .roundEnds = false}));
    Points bow;                                 // the top, open enough to show the colour of what is caught
    for (int k = 0; k <= 12; ++k) {
        const float x = -.495f + .99f * float(k) / 12;
        // Half an ellipse from rim to rim, .81 high in the middle, where the arrow sits. The max
        // keeps a rounding error at the ends from putting a negative number under the root.
        bow.push_back({x, .66f + .15f * std::sqrt(std::max(0.0f, 1 - x * x / (.495f * .495f))), 0});
    }
    mesh.Add(Tube(bow, .034f, {.sides = 7, .roundEnds = false}));
    mesh.materials[0] = Material(0x56659f, 0x333d72, .5f);
});
static NamedMesh cageArrow("cage arrow", [](MeshBuilder& mesh) {        // at 0 .81 0; points away from the player
    mesh.Add(Cylinder(.235f, .04f, .02f).Wear(whiteDisc));
    // This disc is the one part without Wear, so it takes the first material. Being .035 narrower
    // and .02 higher than the white one, it leaves a white border round itself.
    mesh.Add(Cylinder(.20f, .06f, .02f));
    mesh.Add(Plate({{0, -.15f}, {.135f, .01f}, {.055f, .01f}, {.055f, .135f}, {-.055f, .135f}, {-.055f, .01f},
                       {-.135f, .01f}},
                 .04f, .014f)
                 .Wear(whiteDisc),
        0, .05f, 0);
    mesh.materials[0] = Material(0x2f78f2, -1, .3f);
});
static NamedMesh pathMark("path mark", [](MeshBuilder& mesh) {          // four corners round a cell
    for (int corner = 0; corner < 4; corner++) {
        const Points bracket = SmoothCurve({{.2f, 0, .49f}, {.38f, 0, .48f}, {.48f, 0, .38f}, {.49f, 0, .2f}}, .05f);
        mesh.Add(Tube(bracket, .05f, {.sides = 8}), TurnY(float(corner) * Pi / 2));
    }
    mesh.materials[0] = Material(0x46527f, 0x252c52, .5f);
});

// ---- chain over two buckets
MeshBuilder ChainLink() {
    Points points;
    for (const float side : {1.0f, -1.0f})
        for (int k = 0; k <= 8; ++k) {
            // For side 1 the angle runs from -Pi/2 to Pi/2, for side -1 from Pi/2 to 3 Pi/2, so
            // the second half circle starts where the first one stops going round. The straight
            // sides are just the jumps between the halves, the last one made by closing the tube.
            const float angle = -Pi / 2 * side + float(k) / 8 * Pi;
            points.push_back({.085f * side + std::cos(angle) * .085f, 0, std::sin(angle) * .085f});
        }
    return Tube(points, .042f, {.closed = true, .sides = 8});
}
static const Material chainSteel(0xa9b5dc, 0x4d5a92, 1.3f);
static NamedMesh chain("chain", [](MeshBuilder& mesh) {                 // at 0 .56 0
    // Links sit 2/9, about .22, apart but are .34 long along their centre line, so neighbours
    // reach into each other. Turning every other one by nearly a quarter lets them interlock.
    for (int k = 0; k < 9; ++k) mesh.Add(ChainLink(), At(float(k - 4) * 2 / 9, 0, 0, k % 2 ? Pi / 2 * .92f : .12f));
    mesh.materials[0] = chainSteel;
});
static NamedMesh chainGrid("steel chain link", [](MeshBuilder& mesh) {  // one of them, along z
    mesh.Add(ChainLink(), TurnY(Pi / 2));
    mesh.materials[0] = chainSteel;
});
static NamedMesh bolt("chain bolt", [](MeshBuilder& mesh) {             // at -1.12 and 1.12
    mesh.Add(Cylinder(.17f, .34f, .06f));
    mesh.Add(Cylinder(.10f, .16f, .05f, Tone(.62)), 0, .33f, 0);
    mesh.materials[0] = Material(0x7c8bc0, 0x4d5a92, 1.3f);
});

// ---- curtain over two buckets, or cell by cell
namespace {
struct Drapery {
    float width, folds;
    int columns;
    float depth = 1.02f, height = .80f, fall = .22f;  // it falls toward the player
};
}

// Lays a grid of vertices over the cloth from back to front, adds a hanging strip along the front
// edge, and last moves dyed vertices to a material of their own. It needs at least one column and
// an empty builder, whose first material it sets.
static void Hang(MeshBuilder& mesh, const Drapery& cut) {
    const int rows = 10;
    // The cosine is the same at both side edges, so curtains hung cell by cell meet at equal
    // height.
    const auto fold = [&](float x) { return std::cos(x / cut.width * 2 * Pi * cut.folds); };
    // k goes from 0 at the back to 1 at the front. The cloth falls with its square, and the folds
    // deepen from .45 to full strength. With the default cut a crest is at .80 + .0135 at the back
    // and at .80 - .22 + .03 = .61 in front.
    const auto height = [&](float x, float z) {
        const float k = z / cut.depth + .5f;
        return cut.height - cut.fall * k * k + .030f * fold(x) * (.45f + .55f * k);
    };
    const Paint hem = Dye(0xffd36a);
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= cut.columns; ++column) {
            const float x = -cut.width / 2 + cut.width * float(column) / float(cut.columns),
                        z = -cut.depth / 2 + cut.depth * float(row) / rows, e = .004f;
            // The slopes are measured on height itself over a distance of 2e, so the shading
            // follows any change to that formula.
            const Vector3 normal(
                -(height(x + e, z) - height(x - e, z)) / (2 * e), 1, -(height(x, z + e) - height(x, z - e)) / (2 * e));
            const int now = mesh.Add(
                {x, height(x, z), z}, glm::normalize(normal), row >= rows - 1 ? hem : Paint{}, .86f + .14f * fold(x));
            // A row holds columns + 1 vertices, so now - columns - 1 is the one behind this vertex
            // and now - columns - 2 its left neighbour. This relies on vertices being numbered one
            // after another, with no other Add in the loop.
            if (row > 0 && column > 0) mesh.Quad(now - cut.columns - 2, now - 1, now, now - cut.columns - 1);
        }
    for (int column = 0; column <= cut.columns; ++column) {  // the front hem hangs down a little
        const float x = -cut.width / 2 + cut.width * float(column) / float(cut.columns), y = height(x, cut.depth / 2);
        // The strip gets its own upper vertices, at the same places as the last row but with
        // normals facing forward, so the edge looks folded and not rounded. Two vertices per
        // column make top - 2 and top - 1 the previous pair.
        const int top = mesh.Add({x, y, cut.depth / 2}, {0, .5f, .86f}, hem);
        mesh.Add({x, y - .10f, cut.depth / 2 + .01f}, {0, .1f, 1}, hem, .85f + .15f * fold(x));
        if (column > 0) mesh.Quad(top - 2, top - 1, top + 1, top);
    }
    const Material cloth(0x7a5be0, 0x47309f, .35f);
    // A dye of -1 means none. Clearing it after the change of slot keeps the hem from being
    // coloured both by its material and by its dye.
    for (MeshBuilder::Vertex& vertex : mesh.vertices)
        if (vertex.paint.dye >= 0) {
            vertex.slot = mesh.SlotOf(Material::Dyed(vertex.paint.dye, cloth.gloss));
            vertex.paint.dye = -1;
        }
    mesh.materials[0] = cloth;
}
// Columns go with folds: 72 / 9 and 40 / 5 both give 8 columns to a fold. More folds need more
// columns to stay round.
static NamedMesh curtain("curtain", [](MeshBuilder& mesh) { Hang(mesh, {2.12f, 9, 72}); });
static NamedMesh curtainTop("curtain top", [](MeshBuilder& mesh) { Hang(mesh, {CellSize, 5, 40}); });
static NamedMesh curtainRow("curtain row", [](MeshBuilder& mesh) {
    Hang(mesh, {.width = CellSize, .folds = 5, .columns = 40, .depth = .8f, .height = .62f, .fall = .1f});
});
static NamedMesh rodMiddle("curtain rod 1", [](MeshBuilder& mesh) {  // to be stretched along x
    mesh.Add(Tube({{-.5f, 0, 0}, {.5f, 0, 0}}, .05f));
    mesh.materials[0] = gold;
});
static NamedMesh rodEnd("curtain knob", [](MeshBuilder& mesh) {
    mesh.Add(Ball(.095f, Tone(.6)));
    mesh.materials[0] = gold;
});
static NamedMesh curtainDisc("curtain disc", [](MeshBuilder& mesh) {  // at 0 .78 -.05
    mesh.Add(Cylinder(.27f, .05f, .025f), At(0, 0, 0, .15f));
    mesh.materials[0] = Material(0xfff6e2, 0xd9b98a);
});

// ---- traffic light: lamps lie at z .3, 0 and -.3 of its plate; all of it tilted to the eye
static NamedMesh trafficLight("traffic light", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.265f, .535f, .185f, {{0, 0}, {0, .10f, .03f}, {.06f, .10f}}, {.cap = true})
            .Wear(Material(white, 0xaab7d8)));
    mesh.Add(Loft(.23f, .50f, .15f, {{.03f, 0}, {0, .03f, .02f}, {0, .16f, .05f}, {.06f, .18f}}, {.cap = true}));
    // Between Pi and 2 Pi the sine is negative, so each hood curves round the far side of its lamp
    // and leaves the side toward the player open.
    for (int k = -1; k <= 1; ++k)
        mesh.Add(Tube(ArcXZ(0, 0, .15f, Pi, 2 * Pi, 12), .03f, {.sides = 8}).Wear(Material(0x262d58, -1, .3f)), 0, .21f,
            float(k) * .30f);
    mesh.materials[0] = Material(0x39426e, 0x1f2650);
});
static NamedMesh lamp("traffic lamp",
    [](MeshBuilder& mesh) { mesh.Add(Ball(.135f, {}, 20, 12), At(0, .17f, 0, 0, 0, 0, Vector3(1, .55f, 1))); });

// ---- compass
static NamedMesh compass("compass", [](MeshBuilder& mesh) {
    // The profile climbs to .24 and comes down again on the inside to .19, the height of the dial.
    // The rim's inner edge at .50 - .11 = .39 lies within the dial's radius of .40, so no gap
    // opens.
    mesh.Add(Loft(.50f, .50f, .50f,
        {{.03f, 0, 0, .8f}, {0, .05f, .04f}, {0, .24f, .06f}, {.09f, .24f, .03f}, {.11f, .19f, .01f}}, {.steps = 10}));
    mesh.Add(Cylinder(.40f, .19f, .01f).Wear(Material(0xfff6e2, 0xd8c49a, .2f)));
    for (int k = 0; k < 4; ++k) {
        const float angle = float(k) * Pi / 2;
        mesh.Add(Cylinder(.035f, .02f, .005f).Wear(Material(0x8c7a5a)), std::sin(angle) * .33f, .185f,
            std::cos(angle) * .33f);
    }
    mesh.Add(Ball(.06f), 0, .26f, 0);
    mesh.materials[0] = gold;
});
static NamedMesh needle("compass needle", [](MeshBuilder& mesh) {  // at 0 .21 0; red points away from the player
    mesh.Add(Plate({{0, -.33f}, {.10f, 0}, {-.10f, 0}}, .05f, .012f, Dye(0xf2384a)));
    mesh.Add(Plate({{.10f, 0}, {0, .33f}, {-.10f, 0}}, .05f, .012f, Dye(0x8c9ac2)));
});

// ---- pin
static NamedMesh pin("pin", [](MeshBuilder& mesh) {
    mesh.Add(Tube({{-.80f, .30f, 0}, {.98f, .30f, 0}}, .095f, {.sides = 14}));
    // The stripes are .009 thicker than the bar, so their surface lies outside it and the two do
    // not flicker through each other.
    for (int k = 0; k < 5; ++k)
        mesh.Add(Tube({{-.42f + float(k) * .30f, .30f, 0}, {-.34f + float(k) * .30f, .30f, 0}}, .104f,
            {.sides = 14, .paint = Dye(0xff6b73)}));
    mesh.Add(Ball(.22f, {}, 22, 14).Wear(Material(0xf2384a)), -.90f, .30f, 0);
    mesh.Add(Cylinder(.16f, .07f, .03f).Wear(Material(0xf2384a)), At(-.66f, .30f, 0, 0, 0, Pi / 2));
    mesh.materials[0] = Material(0xf3f6fd, 0x9aa8cf);
});

// ---- elevator: the bucket in it stands at y .12, .86 as large
static NamedMesh elevator("elevator", [](MeshBuilder& mesh) {
    mesh.Add(
        Loft(.555f, .555f, .21f, {{0, 0}, {0, .09f, .035f}, {.075f, .09f, .03f}, {.085f, 0, 0, .3f}}, {.steps = 7}));
    mesh.Add(Loft(.48f, .48f, .14f, {{0, .012f, 0, .5f}, {.05f, .012f, 0, .8f}}, {.steps = 7, .cap = true})
            .Wear(Material(0x303a6b, -1, 0)));
    for (const float x : {-.50f, .50f})
        for (const float z : {-.50f, .50f}) {
            mesh.Add(Tube({{x, .04f, z}, {x, .62f, z}}, .042f, {.sides = 8}));
            mesh.Add(Ball(.072f, Tone(.75), 12, 8), x, .66f, z);
        }
    mesh.materials[0] = gold;
});

// ---- carrier: moves to the right
static NamedMesh carrier("carrier", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.55f, .50f, .10f, {{0, 0}, {0, .05f, .02f}, {.03f, .05f}}, {.cap = true}));
    for (const float z : {-.49f, .49f})
        mesh.Add(Tube({{-.50f, .07f, z}, {.50f, .07f, z}}, .045f).Wear(Material(0xeef2fa, -1, .3f)));
    mesh.materials[0] = Material(0x66769f, -1, .1f);
});
static NamedMesh chevron("carrier arrow", [](MeshBuilder& mesh) {  // at -.27, 0, .27 and y .05
    // The right-hand matrix acts first: it shifts and turns one arm, then the left one swings the
    // pair round to point along x. An arm's inner end lies at .085 - .16 * cos(45°), about -.03,
    // past the middle, so the two arms overlap at the tip.
    for (const float side : {-1.0f, 1.0f})
        mesh.Add(Loft(.16f, .05f, .05f, {{0, 0}, {0, .035f, .02f}, {.025f, .035f}}, {.steps = 5, .cap = true}),
            At(0, 0, 0, 0, -Pi / 2, 0, 1.05f) * At(side * .085f, 0, .02f, 0, -side * Pi / 4));
    mesh.materials[0] = Material(0xcfe0ff, 0x9fb6e8, .1f);
});

// A bucket hides the arrows below it: this one lies on the seam to the next cell, as high as the lids.
static NamedMesh carrierSign("carrier sign", [](MeshBuilder& mesh) {
    // Called twice for an arrow with a border: the second is .03 smaller all round and .015
    // higher, so the white one shows only at its edges.
    const auto chevron = [&](float length, float width, float height, const Material& material) {
        for (const float side : {-1.0f, 1.0f})
            mesh.Add(Loft(length, width, width, {{0, 0}, {0, height, .02f}, {.02f, height}}, {.steps = 5, .cap = true})
                         .Wear(material),
                At(0, 0, 0, 0, -Pi / 2, 0, 1.0f) * At(side * .085f, 0, .02f, 0, -side * Pi / 4));
    };
    chevron(.175f, .08f, .06f, Material(0xffffff, 0xc9d3ee, .3f));
    chevron(.145f, .05f, .075f, Material(0x5f7fd0, 0x3a56a6, .5f));
});

// ---- tunnel: an arch, its mouth toward the player, in the colour of the next bucket
static Contour Arch(float halfWidth, float height) {
    Contour outline{{-halfWidth, 0}};
    for (int k = 14; k >= 0; --k) {
        const float angle = float(k) / 14 * Pi;
        outline.push_back({std::cos(angle) * halfWidth, -(height - halfWidth) - std::sin(angle) * halfWidth});
    }
    outline.push_back({halfWidth, 0});
    return outline;
}
static NamedMesh tunnel("tunnel", [](MeshBuilder& mesh) {
    mesh.Add(Plate(Arch(.47f, .62f), .96f, .05f).Wear(Material(0xe9effb, 0x9aabd6, .4f)), At(0, 0, -.50f, Pi / 2));
    // Closed at the back.
    mesh.Add(Plate(Arch(.47f, .62f), .02f, .02f).Wear(Material(0xe9effb, 0x9aabd6, .4f)), At(0, 0, -.49f, Pi / 2, Pi));
    mesh.Add(Plate(Arch(.535f, .69f), .20f, .05f), At(0, 0, .32f, Pi / 2));
    MeshBuilder hole = Plate(Arch(.37f, .52f), .02f, .004f, Tone(0));
    for (MeshBuilder::Vertex& vertex : hole.vertices) vertex.open = .34f;
    // The frame of the mouth ends at .32 + .20 = .52 and the dark plate at .512 + .02 = .532, so
    // it shows just in front of the frame.
    mesh.Add(hole, At(0, 0, .512f, Pi / 2));
});

// ---- boxing glove on a spring
static const Material cardboard(0xf0b56c, 0xb8733a, .3f);
static NamedMesh boxingBox("boxing box", [](MeshBuilder& mesh) {
    // After the rim at .50 the profile turns down the inside to a floor near .10, which leaves the
    // box open for the spring.
    mesh.Add(Loft(.49f, .49f, .10f,
        {{.02f, 0, 0, .7f}, {0, .05f, .03f}, {0, .50f, .03f}, {.07f, .50f, .02f}, {.08f, .12f, 0, .35f},
            {.2f, .10f, 0, .3f}},
        {.cap = true}));
    mesh.materials[0] = cardboard;
});
static NamedMesh boxingLid("boxing lid", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.52f, .52f, .12f, {{0, 0}, {0, .11f, .04f}, {.06f, .12f}}, {.cap = true}));
    mesh.materials[0] = Material(0xffcd8c, 0xc98545, .3f);
});
static NamedMesh boxingSpring("boxing spring", [](MeshBuilder& mesh) {
    Points turns;
    for (int k = 0; k < 70; ++k) {
        // Four turns in all; the step count of 70 leaves about 17 points to each.
        const float angle = float(k) / 70 * 8 * Pi;
        turns.push_back({std::cos(angle) * .13f, float(k) / 70 * .36f, std::sin(angle) * .13f});
    }
    mesh.Add(Tube(turns, .024f, {.sides = 6}));
    mesh.materials[0] = Material(0xdfe6f5, 0x7c8bc0);
});
static NamedMesh boxingGlove("boxing glove", [](MeshBuilder& mesh) {
    mesh.Add(Ball(.27f, {}, 24, 16), At(0, 0, 0, 0, 0, 0, Vector3(1, 1.08f, .92f)));
    mesh.Add(Ball(.125f, Tone(.6), 16, 12), At(-.23f, -.04f, .10f, 0, 0, .35f, Vector3(.85f, 1.45f, .95f)));
    // The cuff's top at -.40 + .13 = -.27 reaches into the fist, whose stretched ball ends at -.27
    // * 1.08, about -.29.
    mesh.Add(Cylinder(.185f, .13f, .05f, Dye(white)), 0, -.40f, 0);
    mesh.materials[0] = Material(0xf2384a);
});
