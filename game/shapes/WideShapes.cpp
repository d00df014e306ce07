// What spans several cells, and the parts of the row of slots. Axes and origins as in ElementShapes.cpp.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "game/shapes/BoardShapes.h"
#include "game/shapes/Palette.h"

#include <algorithm>
#include <cmath>

using namespace shapes;

static const int32_t white = 0xffffff, ink = 0x39426e;
// The two colours of gold, with the third number of the material raised to 1.3.
static const Material brightGold(0xffc23c, 0xc77a12, 1.3f);

// ---- send box: an open hand, and a lid with a button over two buckets
static NamedMesh hand("hand", [](MeshBuilder& mesh) {                   // at 0 .45 -.1, its palm to the left
    // Built standing, with the fingers along y. The matrix at the end works from right to left:
    // the hand is tilted and enlarged by 1.10 first, then turned a quarter about y.
    MeshBuilder upright;
    upright.Add(Ball(1, {}, 20, 14), At(0, .22f, 0, 0, 0, 0, Vector3(.205f, .19f, .12f)));
    struct Finger {
        float turn, length;
    };
    // The roots lie .126 apart, less than the two radii of .078 together, so the fingers merge
    // inside the palm. The outer tips reach x .207 and part from the middle one. The middle tip
    // stands at y .605, the others at about .557.
    for (const Finger& f : {Finger{-.30f, .50f}, Finger{0, .56f}, Finger{.30f, .50f}})
        upright.Add(Tube({{f.turn * .42f, .28f, 0}, {f.turn * .42f + std::sin(f.turn) * f.length * .55f,
                                                        .28f + std::cos(f.turn) * f.length * .58f, 0}},
            .078f, {.sides = 12}));
    // The thumb, which starts inside the ball of the palm so that no seam shows.
    upright.Add(Tube({{-.12f, .20f, .02f}, {-.30f, .33f, .04f}}, .072f, {.sides = 12}));
    upright.Add(Cylinder(.165f, .12f, .05f, Dye(white)), 0, -.05f, 0);
    mesh.Add(upright, TurnY(-Pi / 2) * At(0, 0, 0, -.34f, 0, 0, 1.10f));
});
static NamedMesh sendLid("send lid", [](MeshBuilder& mesh) {            // between the buckets, y .36; along z
    // Without a cap this stays an open frame: up the outside, over the top at .13 and down the
    // inside. The half depth has CellSize / 2 added, so that it goes round two cells.
    mesh.Add(Loft(.53f, .53f + CellSize / 2, .20f,
        {{.02f, 0, 0, .7f}, {0, .06f, .03f}, {0, .13f, .04f}, {.075f, .13f, .03f}, {.085f, .02f, 0, .6f}},
        {.steps = 7}));
    // A bar across the middle. Its ends at .51 lie within the frame, whose inner edge is at .455,
    // so it joins both sides. The dark disc on it is wider than the button by .065 and shows as a
    // ring round it.
    mesh.Add(Loft(.51f, .24f, .10f, {{0, 0}, {0, .12f, .04f}, {.05f, .13f}}, {.cap = true}), 0, .12f, 0);
    mesh.Add(Cylinder(.30f, .09f, .03f).Wear(Material(ink)), 0, .24f, 0);
    mesh.materials[0] = coolWhite;
});
static NamedMesh sendGlass("send glass", [](MeshBuilder& mesh) {        // .06 above the lid
    // At .50 its wall stands inside the thickness of the lid's frame, between .455 and .53, so the
    // lower edge of the glass is hidden.
    mesh.Add(Loft(.50f, .50f + CellSize / 2, .18f, {{0, 0}, {0, .20f, .11f}, {.12f, .22f}}, {.steps = 7, .cap = true}));
    // The assignment yields the stored material, so the two lines below change the mesh itself and
    // not a copy.
    Material& clear = mesh.materials[0] = Material(0xcfe6ff, 0x7fb0ee);
    clear.color.a = .10f;
    clear.isIce = true;
});
static NamedMesh sendButton("send button", [](MeshBuilder& mesh) {      // .29 above the lid
    // With half width, half depth and corner radius all equal, the rounded square becomes a
    // circle. The last inset of .2 leaves a flat cap of radius .035.
    mesh.Add(Loft(
        .235f, .235f, .235f, {{0, 0}, {0, .13f, .07f}, {.10f, .16f, .1f}, {.2f, .165f}}, {.steps = 8, .cap = true}));
});
static NamedMesh target("target", [](MeshBuilder& mesh) {               // at 0 .56 .02
    // Each disc starts .015 below the top of the one under it and ends .015 above it, so no two
    // faces share a plane. The first and third are white, the others keep material 0. They are
    // stacked flat and then tilted as one.
    MeshBuilder flat;
    flat.Add(Cylinder(.37f, .07f, .03f).Wear(Material(white, 0xb9c7e2, .3f)));
    flat.Add(Cylinder(.315f, .03f, .01f), 0, .055f, 0);
    flat.Add(Cylinder(.215f, .03f, .01f).Wear(Material(white, 0xb9c7e2, .3f)), 0, .07f, 0);
    flat.Add(Cylinder(.115f, .03f, .01f), 0, .085f, 0);
    mesh.Add(flat, TurnX(.30f));
});

// Under a target: a plate on a coil. Pressed together .31 high; shape 0 lets it go.
static MeshBuilder SendSpring(float height, float bend) {
    MeshBuilder mesh;
    Points turns;
    // Four turns in 90 steps, whatever the height, so that coils of different heights have
    // matching vertices. The coil ends at height - .09, where its thickness reaches into the
    // plate. The bend grows with the square of the part, so the foot stays upright and the top
    // arrives under the shifted plate.
    for (int k = 0; k <= 90; ++k) {
        const float part = float(k) / 90, angle = part * 8 * Pi;
        turns.push_back(
            {std::cos(angle) * .24f, .03f + part * (height - .12f), std::sin(angle) * .24f + bend * part * part});
    }
    mesh.Add(Tube(turns, .036f, {.sides = 7}).Wear(Material(0xdfe6f5, 0x7c8bc0)));
    mesh.Add(Cylinder(.38f, .08f, .03f).Wear(lilacWhite), 0, height - .08f, bend);
    return mesh;
}
static NamedMesh sendSpring("send spring", [](MeshBuilder& mesh) {
    // The mesh itself is the pressed spring; full weight of the shape lifts the top of the plate
    // from .31 to 1.17. Both come from the same function, which keeps their vertices in step.
    mesh = SendSpring(.31f, 0);
    mesh.BlendTo(SendSpring(1.17f, -.056f));
});

// ---- box area: a striped chest and fences round the cells that it watches
static const Material teal(0x14b1bd, 0x087588, .3f), cream(0xfff6e2, 0xc9bfe2, .2f);
// Odd parts wear cream, even ones keep material 0, which the caller sets. The part is taken by
// value, so painting it leaves the caller's own untouched.
static void InTurns(MeshBuilder& mesh, int k, MeshBuilder part, const Matrix& place) {
    mesh.Add(k % 2 ? part.Wear(cream) : part, place);
}

static NamedMesh chest("chest", [](MeshBuilder& mesh) {
    // Boards .200 wide at a spacing of .196 overlap by .004, so no gap opens between the stripes.
    for (int k = 0; k < 5; ++k) InTurns(mesh, k, Box(.200f, .50f, .96f, .05f, .03f), At(float(k - 2) * .196f, 0, 0));
    mesh.materials[0] = teal;
});
static NamedMesh awning("awning", [](MeshBuilder& mesh) {               // at y .5
    for (int k = 0; k < 5; ++k) {
        const float x = float(k - 2) * .196f * 1.04f;
        InTurns(mesh, k,
            Cloth(
                6, 18,
                [x](float u, float v) {
                    // The depth runs from z -.50 over 1.03. The rolling chest turns z back into an
                    // angle with these same two numbers, so change them there too. The max is
                    // needed because the sine of Pi can come out slightly below 0, and a
                    // fractional power of that is not a number.
                    return Vector3(x + (u - .5f) * .204f,
                        .02f + .125f * std::pow(std::max(0.0f, std::sin(std::min(v, 1.0f) * Pi)), .55f) +
                            .016f * std::sin(u * Pi),
                        -.50f + v * 1.03f);
                },
                [](float, float, MeshBuilder::Vertex&) {}),
            Matrix(1));
        // The flap that hangs over the front edge, from .10 below the foot of the awning to .02
        // above it, where the cloth ends.
        InTurns(mesh, k, Loft(.102f, .06f, .045f, {{0, 0, 0, .9f}, {0, .12f, .02f}}, {.steps = 5, .cap = true}),
            At(x, -.10f, .50f));
    }
    mesh.materials[0] = Material(0x14b1bd, 0x087588, .08f);
});
static NamedMesh chestInside("chest inside", [](MeshBuilder& mesh) {    // at 0 .485 -.02
    // Its top comes to .505 when placed, just over the chest's .50, so the dark area covers the
    // stripes once the awning is rolled away.
    mesh.Add(Box(.84f, .02f, .84f, .12f, .01f));
    mesh.materials[0] = Material(0x0a5666, -1, 0);
});
static NamedMesh chestDisc("chest disc", [](MeshBuilder& mesh) {        // at 0 .645 0
    mesh.Add(Cylinder(.29f, .05f, .025f), TurnX(.08f));
    mesh.materials[0] = Material(white, 0xb9c7e2);
});
static NamedMesh fence("fence", [](MeshBuilder& mesh) {
    const ContourWalk outline(RoundSquare(.495f, .2f));
    // The count is even so that the colours still alternate where the ring closes: board 19 is
    // cream beside board 0 in teal. Boards .19 long sit about .18 apart and overlap a little.
    for (int k = 0; k < 20; ++k) {
        Vector2 along;
        const Vector2 place = outline.At((float(k) + .5f) / 20, &along);
        // The board's x axis is turned to follow the outline. The angle is negated because a
        // positive turn about y takes x towards -z.
        InTurns(mesh, k, Box(.19f, .1f, .115f, .02f, .02f, {.steps = 2, .filletSteps = 2}),
            At(place.x, .56f, place.y, 0, -std::atan2(along.y, along.x)));
    }
    // The posts stand under the rounded corners, and their tops at .58 end inside the boards,
    // which begin at .56.
    for (const float x : {-.44f, .44f})         // it stands as high as the lids, where no neighbour hides it
        for (const float z : {-.44f, .44f}) mesh.Add(Tube({{x, 0, z}, {x, .58f, z}}, .035f, {.sides = 8}));
    mesh.materials[0] = teal;
});

// ---- over four cells, around their common corner
static NamedMesh boxCrate("box crate", [](MeshBuilder& mesh) {
    // The first three numbers are the size, the last three the middle of the foot.
    const auto plank = [&](float width, float height, float depth, float x, float y, float z) {
        mesh.Add(Box(width, height, depth, .03f, .025f, {.steps = 2, .filletSteps = 2}), x, y, z);
    };
    const float q = 1.02f;
    for (const float x : {-q, q})
        for (const float z : {-q, q}) plank(.17f, .60f, .17f, x, 0, z);
    // The boards are 1.9 long between posts whose inner faces are 1.87 apart, so each end runs
    // .015 into a post. Their faces at 1.09 stay behind the posts' at 1.105.
    for (const float y : {.04f, .33f})
        for (const float side : {q + .03f, -q - .03f}) {
            plank(1.9f, .20f, .08f, 0, y, side);
            plank(.08f, .20f, 1.9f, side, y, 0);
        }
    for (const float z : {-q, 0.0f, q}) plank(2.2f, .08f, z != 0 ? .17f : .15f, 0, .56f, z);
    // These end at .625, below the .64 of the planks that they cross, so the tops don't flicker
    // where they meet.
    for (const float x : {-q, q}) plank(.17f, .07f, 2.0f, x, .555f, 0);
    mesh.materials[0] = Material(0xc98545, 0x8a4f2a, .25f);
});
static NamedMesh cratePlank("crate plank", [](MeshBuilder& mesh) {      // at x -.6, 0, .6 and y .63, turned a little
    mesh.Add(Box(.40f, .09f, 2.26f, .05f, .035f, {.steps = 3, .filletSteps = 3}));
    MeshBuilder nails;
    for (const float z : {-1.0f, 1.0f})
        for (const float x : {-.09f, .09f}) nails.Add(Cylinder(.032f, .02f, .01f, Dye(0x7a4a26)), x, .085f, z);
    mesh.Add(nails.Wear(Material(white, -1, .25f)));
    mesh.materials[0] = Material(0xf0b56c, 0xa9642f, .25f);
});

// The side of the jelly, from its foot over its crown: inset and height.
static Vector2 JellySide(float v) {
    static const Vector2 points[] = {{.05f, 0}, {0, .08f}, {.02f, .25f}, {.07f, .37f}, {.16f, .42f}, {.235f, .45f},
        {.245f, .52f}, {.28f, .60f}, {.36f, .64f}, {.62f, .65f}, {1.03f, .65f}};
    // Ten spans between eleven points. The upper limit just under 1 keeps k within 0 to 9.
    const float place = Clamp(v, 0.0f, .99999f) * 10;
    const int k = int(place);
    const float f = place - float(k);
    // Past either end the end point is repeated, so the curve needs no extra points there.
    const auto at = [](int j) { return points[Clamp(j, 0, 10)]; };
    const Vector2 a = at(k - 1), b = at(k), c = at(k + 1), d = at(k + 2);
    // A Catmull-Rom curve, which passes through every point of the table. For v .25, k is 2 and f
    // is .5, which gives an inset of .041 and a height of .3175, between the points {.02, .25} and
    // {.07, .37}.
    return b + .5f * f * (c - a + f * (2.0f * a - 5.0f * b + 4.0f * c - d + f * (3.0f * (b - c) + d - a)));
}
static NamedMesh jelly("jelly", [](MeshBuilder& mesh) {                 // at y .06 on its dish
    const ContourWalk outline(RoundContour({{-1, -1, .52f}, {1, -1, .52f}, {1, 1, .52f}, {-1, 1, .52f}}, 16));
    mesh.Add(Cloth(
        160, 26,
        [&](float u, float v) {
            const Vector2 side = JellySide(v), place = outline.At(u);
            // Twenty flutes, with eight of the 160 steps for each. They are deepest at inset 0,
            // 3.6 percent in and out, are down to 2.7 percent at inset .1, and vanish from .2 on,
            // so the crown is smooth.
            const float flutes = 1 + .036f * std::max(0.0f, 1 - side.x * side.x / .04f) * std::cos(20 * u * 2 * Pi);
            // The last inset, 1.03, is more than 1.02, so the cloth runs slightly past the middle
            // and leaves no hole in the crown.
            return Vector3(place.x * (1.02f - side.x) * flutes, side.y, place.y * (1.02f - side.x) * flutes);
        },
        [](float, float v, MeshBuilder::Vertex& vertex) { vertex.open = .80f + .20f * std::min(1.0f, v * 2.5f); }));
});
static NamedMesh jellyDish("jelly dish", [](MeshBuilder& mesh) {
    // The top at .08 is higher than the jelly's foot at .06, so the jelly sinks in a little and no
    // gap shows.
    mesh.Add(Loft(1.07f, 1.07f, .56f, {{.08f, 0, 0, .7f}, {0, .05f, .03f}, {.06f, .08f}}, {.steps = 10, .cap = true}));
    mesh.materials[0] = Material(white, 0xa9b7de, .4f);
});
static NamedMesh numberBox("number box", [](MeshBuilder& mesh) {
    mesh.Add(
        Loft(1.06f, 1.06f, .30f, {{.03f, 0, 0, .7f}, {0, .05f, .03f}, {0, .40f, .07f}, {.12f, .43f, .05f}, {.5f, .43f}},
            {.steps = 8, .cap = true}));
    mesh.materials[0] = Material(0x5f6fa8, ink);
});
static NamedMesh numberLid("number lid", [](MeshBuilder& mesh) {        // at y .43
    mesh.Add(Loft(.98f, .98f, .26f, {{0, 0}, {0, .10f, .05f}, {.08f, .12f}}, {.steps = 8, .cap = true}));
    mesh.materials[0] = lilacWhite;
});
static NamedMesh numberDial("number dial", [](MeshBuilder& mesh) {      // at y .54
    // A round ridge .11 high, then a step down at inset .31 to a flat middle at .05. Placed at y
    // .54, the dial begins .01 inside the lid, which ends at .55.
    mesh.Add(Loft(.78f, .78f, .78f,
        {{0, 0}, {0, .09f, .04f}, {.06f, .11f, .03f}, {.28f, .11f, .02f}, {.31f, .05f, .01f, .8f}, {.5f, .05f}},
        {.steps = 12, .cap = true}));
    // One for each ball of the loop below; a change of the count must be made in both.
    const Material colors[] = {Material(0xf7353f, 0xbd1a34, 1, 0xff9d95), Material(0xff8d00, 0xce5600, 1, 0xffc77b),
        Material(0xffef0a, 0xfbae00, 1, 0xfcfeae), Material(0x3cdb80, 0x1b9c74, 1, 0x9efab0),
        Material(0x4dcaff, 0x1490e0, 1, 0xb3efff), Material(0x3c7fff, 0x2c55da, 1, 0x8dc1ff),
        Material(0x7900ca, 0x440090, 1, 0xc78bf4), Material(0xff7db7, 0xe03495, 1, 0xfcc8e0)};
    for (int k = 0; k < 8; ++k) {
        // Ball 0 lies at the far side, ball 2 at the right, and so on clockwise seen from above.
        // Flattened to .7, a ball reaches from about .035 to .195 and is partly sunk in the ridge.
        const float angle = float(k) / 8 * 2 * Pi;
        mesh.Add(Ball(.115f, {}, 16, 10).Wear(colors[k]),
            At(std::sin(angle) * .635f, .115f, -std::cos(angle) * .635f, 0, 0, 0, Vector3(1, .7f, 1)));
    }
    mesh.materials[0] = Material(0xdfe7f8, 0x8f9fcb);
});

// ---- candy box: a wrapper on the first cell, a piece of chocolate over each other one, at y .47
static NamedMesh candyPiece("candy piece", [](MeshBuilder& mesh) {
    mesh.Add(Box(1.09f, .12f, .58f, .07f, .04f));
    for (const float x : {-.265f, .265f})
        mesh.Add(Loft(.235f, .235f, .09f, {{0, 0}, {.015f, .10f, .04f}, {.065f, .115f, .02f}, {.10f, .085f, .01f, .9f}},
                     {.steps = 5, .cap = true, .paint = Tone(.56)}),
            x, .11f, 0);
    mesh.materials[0] = Material(0x7a4322, 0x4a2415);
});
static NamedMesh candyWrapper("candy wrapper", [](MeshBuilder& mesh) {
    mesh.Add(Box(1.02f, .78f, .92f, .16f, .12f));
    MeshBuilder stripes;
    // Every stripe is two boxes, one for front and back and one for the top. They stand .01 and
    // .015 proud of the body and stop short of its rounded edges.
    for (const float x : {-.30f, 0.0f, .30f}) {
        stripes.Add(Box(.14f, .70f, .94f, .03f, .02f), x, 0, 0);
        stripes.Add(Box(.14f, .04f, .80f, .05f, .02f), x, .755f, 0);
    }
    mesh.Add(stripes.Wear(Material(white, 0xd3b9e4, .5f)));
    mesh.materials[0] = Material(0xff4f8f, 0xb81f66);
});
static NamedMesh candyFoil("candy foil", [](MeshBuilder& mesh) {
    std::vector<ContourCorner> corners{{-.10f, -.33f, .01f}};
    // Even corners lie at .12 and odd ones at .24, which makes three teeth. Ending on an even k
    // gives both ends the same depth.
    for (int k = 0; k <= 6; ++k) corners.push_back({k % 2 ? .24f : .12f, -.33f + float(k) * .11f, .015f});
    corners.push_back({-.10f, .33f, .01f});
    mesh.Add(Sweep(RoundContour(corners, 2), {{0, 0}, {0, .20f, .02f}, {.02f, .21f}}, {.cap = true}));
    mesh.materials[0] = Material(0xdfe7f8, 0x8f9fcb, 1.3f);
});

// ---- direction loop: the arrow lies on the seam to the next cell, y .5, pointing away from the player
static NamedMesh loopTile("loop tile", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.55f, .55f, .12f, {{0, 0}, {0, .04f, .02f}, {.03f, .04f}}, {.cap = true}));
    mesh.materials[0] = Material(0x6cc3b4, 0x3f8f8c, 0);
});
static NamedMesh loopArrow("loop arrow", [](MeshBuilder& mesh) {
    const Contour arrow = RoundContour({{0, -.25f, .04f}, {.21f, 0, .04f}, {.095f, 0, .01f}, {.095f, .20f, .05f},
                                           {-.095f, .20f, .05f}, {-.095f, 0, .01f}, {-.21f, 0, .04f}},
        4);
    // The negative inset widens the outline by .05, so this layer shows as a pale border round the
    // arrow above, which starts .02 below its top.
    mesh.Add(Sweep(arrow, {{-.05f, 0}, {-.055f, .06f, .02f}, {0, .075f}}, {.cap = true}).Wear(lilacWhite));
    mesh.Add(Sweep(arrow, {{0, 0}, {0, .06f, .03f}, {.035f, .07f}}, {.cap = true}), 0, .055f, 0);
    mesh.materials[0] = Material(0x10b49a, 0x057468);
});

// ---- rainbow slider: six rings .125 apart, the lowest at y .085
static NamedMesh rainbowRing("rainbow ring", [](MeshBuilder& mesh) {
    // The arc stops one step short of the full circle: 35 steps give 36 points, and closing the
    // tube adds the last step. A full arc would repeat the first point.
    mesh.Add(Tube(ArcXZ(0, 0, .335f, 0, 2 * Pi * 35 / 36, 35), .085f, {.closed = true, .sides = 12}));
});

// ---- chain ring: a collar at y .36, and golden links to the neighbours' hooks
static NamedMesh collar("chain collar", [](MeshBuilder& mesh) {
    Points ring;
    // The outline is flat in x and y; its y becomes z, so that the collar lies level.
    for (const Vector2& p : RoundSquare(.515f, .235f)) ring.push_back({p.x, 0, p.y});
    mesh.Add(Tube(ring, .062f, {.closed = true}));
    mesh.materials[0] = brightGold;
});
static NamedMesh hook("chain hook", [](MeshBuilder& mesh) {
    mesh.Add(Cylinder(.12f, .08f, .03f));
    mesh.Add(Tube(ArcXY(0, .10f, .07f, 0, Pi, 10), .032f, {.sides = 8}));
    mesh.materials[0] = brightGold;
});
static NamedMesh goldenLink("golden chain link", [](MeshBuilder& mesh) {            // along z
    mesh.Add(ChainLink(), TurnY(Pi / 2));
    mesh.materials[0] = brightGold;
});

// ---- barrier: the cone sinks .645 when down
static NamedMesh barrierFrame("barrier frame", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.55f, .55f, .16f, {{0, 0, 0, .7f}, {0, .06f, .02f}, {.075f, .06f, .02f}, {.08f, 0, 0, .5f}}));
    // The floor reaches to .48, under the inner wall of the rim, which stands at .47 to .475.
    mesh.Add(
        Loft(.48f, .48f, .10f, {{0, .015f, 0, .75f}, {.1f, .015f}}, {.cap = true}).Wear(Material(0x7585b3, -1, 0)));
    mesh.materials[0] = Material(white, 0xa3b1da, .3f);
});
static NamedMesh cone("barrier cone", [](MeshBuilder& mesh) {
    // Radius of the cone at a height: .36 at y .06, .07 at y .69, in a straight line between.
    const auto radius = [](float y) { return .36f - .29f * (y - .06f) / .63f; };
    // Neighbouring bands ask for the radius at the same height, so their edges meet; at y .21 both
    // get about .291.
    const auto band = [&](float from, float to) {
        return Loft(
            radius(from), radius(from), radius(from), {{0, from}, {radius(from) - radius(to), to}}, {.steps = 8});
    };
    mesh.Add(Box(.84f, .07f, .84f, .16f, .03f));
    mesh.Add(band(.06f, .21f));
    mesh.Add(band(.34f, .46f));
    mesh.Add(Loft(radius(.57f), radius(.57f), radius(.57f),
        {{0, .57f}, {radius(.57f) - radius(.69f), .69f, .03f}, {radius(.57f) - .01f, .69f}},
        {.steps = 8, .cap = true}));
    const Material stripe(white, 0xcdbfe0);
    mesh.Add(band(.21f, .34f).Wear(stripe));
    mesh.Add(band(.46f, .57f).Wear(stripe));
    mesh.materials[0] = Material(0xff7a1f, 0xc93f0c);
});

// ---- booster block: bricks, whole and flying apart
static void Bricks(MeshBuilder& mesh, float apart) {
    struct Brick {
        float x, y, z, width, turnY, turnZ, rise;
    };
    static const Brick bricks[] = {{-.17f, 0, .16f, .32f, .3f, .2f, 0}, {.17f, 0, .16f, .32f, -.5f, -.2f, 0},
        {-.17f, 0, -.16f, .32f, .4f, .1f, 0}, {.17f, 0, -.16f, .32f, -.2f, -.3f, 0},
        {0, .22f, .16f, .66f, .35f, .25f, .30f}, {-.17f, .22f, -.16f, .32f, -.6f, .5f, .22f},
        {.17f, .22f, -.16f, .32f, .5f, -.4f, .16f}};
    for (const Brick& b : bricks) {
        Matrix place = TurnY(apart * b.turnY) * TurnZ(apart * b.turnZ);
        // Replaces only the translation, so each brick turns about the middle of its own foot.
        // With apart at 1 the first brick goes from x -.17 to -.2975, and the long one rises from
        // .22 to .52.
        place[3] = Vector4(b.x * (1 + apart * .75f), b.y + apart * b.rise, b.z * (1 + apart * .7f), 1);
        mesh.Add(Box(b.width, .215f, .31f, .03f, .03f, {.steps = 2, .filletSteps = 2}), place);
    }
    mesh.materials[0] = Material(0xef8354, 0xa8452f, .25f);
}
static NamedMesh bricks("bricks", [](MeshBuilder& mesh) {               // its blend shape: flying apart
    Bricks(mesh, 0);
    MeshBuilder apart;
    // The same table in the same order gives matching vertices, as the blend needs.
    Bricks(apart, 1);
    mesh.BlendTo(apart);
});

// ---- slots
static NamedMesh puddle("slot puddle", [](MeshBuilder& mesh) {          // paint that spreads from a coloured slot
    // The corners go round the outline in order, with y as depth: two bulges at the far edge,
    // three longer runs of paint at the near one.
    mesh.Add(Sweep(RoundContour({{-.47f, -.50f, .16f}, {-.30f, -.60f, .08f}, {-.14f, -.50f, .06f}, {.05f, -.56f, .08f},
                                    {.20f, -.50f, .05f}, {.47f, -.50f, .16f}, {.47f, .46f, .06f}, {.40f, .68f, .07f},
                                    {.28f, .68f, .07f}, {.22f, .50f, .05f}, {.06f, .50f, .04f}, {.02f, .60f, .05f},
                                    {-.07f, .60f, .05f}, {-.12f, .50f, .05f}, {-.20f, .50f, .04f}, {-.25f, .74f, .07f},
                                    {-.38f, .74f, .07f}, {-.47f, .46f, .06f}},
                       6),
        {{0, 0, 0, .9f}, {0, .03f, .025f}, {.03f, .035f, .01f}, {.04f, .035f}}, {.cap = true}));
});
static NamedMesh dashes("slot dashes", [](MeshBuilder& mesh) {          // round a temporary slot
    const ContourWalk outline(RoundSquare(.45f, .185f));
    for (int k = 0; k < 12; ++k) {
        Points dash;
        for (int j = 0; j <= 5; ++j) {
            // A dash takes the share from .21 to .79 of its twelfth, and six points let it bend
            // round the corners. Its height equals its radius, so it rests on the ground.
            const Vector2 place = outline.At((float(k) + .21f + float(j) / 5 * .58f) / 12);
            dash.push_back({place.x, .045f, place.y});
        }
        mesh.Add(Tube(dash, .045f));
    }
    mesh.materials[0] = Material(0xfff9ef, 0xbdb3d6, .25f);
});
static NamedMesh coin("coin", [](MeshBuilder& mesh) {                   // upright parts tilt it .7 to the eye
    mesh.Add(Cylinder(.13f, .05f, .02f));
    mesh.Add(Cylinder(.09f, .02f, .008f).Wear(Material(0xffe48a, 0xffc23c)), 0, .045f, 0);
    mesh.materials[0] = gold;
});
static NamedMesh countDisc("count disc", [](MeshBuilder& mesh) {
    mesh.Add(Cylinder(.19f, .05f, .02f));
    mesh.materials[0] = Material(0x2f80ee, 0x1f5dbd);
});
