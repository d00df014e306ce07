// Buckets of special kinds: what makes them different from the plain tub and lid. Axes and origins as in
// ElementShapes.cpp; a lidded bucket's lid sits at y .374, an open one's rim at .6.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "game/shapes/BoardShapes.h"
#include "game/shapes/Palette.h"

#include <cmath>

using namespace shapes;

static const int32_t white = 0xffffff, ink = 0x39426e;
static const Material darkInk(ink, -1, .4f);

// Hook, stem and dot are laid out flat in x and z; only the whole is then tilted about x by .35,
// some 20 degrees, and enlarged. Positions inside are thus before the scale of 1.18.
static NamedMesh questionMark("question mark", [](MeshBuilder& mesh) {                          // at 0 .49 .03
    MeshBuilder flat;
    flat.Add(Tube(Join(ArcXZ(0, -.13f, .125f, Pi * 1.05f, Pi * 2.28f, 14), {{.02f, 0, .045f}, {0, 0, .10f}}), .05f,
        {.sides = 12}));
    flat.Add(Ball(.06f, {}, 14, 10), 0, 0, .235f);
    mesh.Add(flat, At(0, 0, 0, .35f, 0, 0, 1.18f));
    mesh.materials[0] = Material(white, 0xb3bfe2);
});

static NamedMesh countedLock("counted lock", [](MeshBuilder& mesh) {                            // at 0 .5 -.05
    MeshBuilder flat;
    // Each shackle is a leg, a half circle and a second leg, joined into one tube. The legs end at
    // z -.10 after the shift, inside the body, which begins at .10 - .27 = -.17, so no open end
    // shows.
    for (const float x : {-.145f, .145f})
        flat.Add(Tube(Join(Join({{x - .095f, .09f, 0}, {x - .095f, .09f, -.16f}},
                               ArcXZ(x, -.18f, .095f, Pi, 2 * Pi, 10, .09f)),
                          {{x + .095f, .09f, -.16f}, {x + .095f, .09f, 0}}),
                     .04f)
                     .Wear(steel),
            0, 0, -.10f);
    flat.Add(
        Loft(.33f, .27f, .12f, {{.02f, 0}, {0, .03f, .02f}, {0, .17f, .05f}, {.07f, .19f}}, {.cap = true}), 0, 0, .10f);
    flat.Add(Cylinder(.20f, .03f, .012f).Wear(Material(white, 0xc4cfe8, .3f)), 0, .185f, .10f);
    mesh.Add(flat, At(0, 0, 0, .5f, 0, 0, 1.12f));
});

namespace {
// ---- toggle: a soft cover with a zip, closed; its blend shape is open. It takes the lid's place: y .374 or .6
struct Zip {
    // From 0, closed, to 1, open.
    float open;
    // A point on the rim of the opening, in the direction of the angle. Opening widens it in z
    // from .045 to .325, but in x only from .37 to .39. The power draws the ends to a point: at a
    // sine of .5 the depth is .42 of the full one, not .5. It acts on the absolute value, so the
    // sign of the sine survives.
    Vector3 Edge(float angle) const {
        const float sine = std::sin(angle);
        return {(.37f + .02f * open) * std::cos(angle), .075f + .03f * open,
            (.045f + .28f * open) * sine * std::pow(std::abs(sine), .25f)};
    }
};
}
// Spans a cloth from the outer skirt to the zip's rim and adds the piping and the teeth. All
// counts are the same whatever the zip's state, since the closed and the open cover are blended
// vertex by vertex.
static MeshBuilder ToggleCover(Zip zip) {
    const ContourWalk outline(RoundSquare(.50f, .225f));
    MeshBuilder mesh = Cloth(
        72, 9,
        [&](float u, float v) {
            // Pairs each outline point with the rim point at its own angle, so the cloth runs
            // straight inward without twisting.
            const Vector2 outer = outline.At(u);
            const Vector3 inner = zip.Edge(std::atan2(outer.y, outer.x));
            // The first third is an upright skirt from -.085 to .03, with s at 0. From there s
            // goes from 0 to 1 and leads to the rim. The bulge is highest near s = .77 and ends at
            // about .08, close to the closed rim's .075; the piping covers the small difference.
            const float s = v < .34f ? 0 : (v - .34f) / .66f, shrink = v < .34f ? 1 : .98f;
            const float y = v < .34f
                                ? -.085f + .115f * (v / .34f)
                                : .03f + .055f * std::sin(Pi * std::min(1.0f, s * .62f + .02f)) + .03f * zip.open * s;
            return Vector3(outer.x * shrink * (1 - s) + inner.x * s, y, outer.y * shrink * (1 - s) + inner.z * s);
        },
        [](float, float v, MeshBuilder::Vertex& vertex) { vertex.open = v < .1f ? .85f : 1; });
    Points edge;
    for (int k = 0; k < 48; ++k) edge.push_back(zip.Edge(float(k) / 48 * 2 * Pi));
    mesh.Add(Tube(edge, .052f, {.closed = true, .sides = 8}).Wear(darkInk));
    MeshBuilder teeth;
    for (const float side : {-1.0f, 1.0f})
        for (int k = 0; k < 10; ++k) {
            // The teeth of one side are shifted by .036, about half of the .073 between two teeth,
            // so the rows interlock. The arc cosine gives the angle that belongs to x, and so the
            // depth of the rim there; it covers one half only, and side mirrors it.
            const float x = -.33f + .073f * float(k) + (side > 0 ? .036f : 0),
                        z = zip.Edge(std::acos(Clamp(x / .37f, -1.0f, 1.0f))).z * side;
            teeth.Add(Box(.042f, .07f, Lerp(.095f, .085f, zip.open), .015f, .012f, {.steps = 1, .filletSteps = 2}), x,
                .085f + .03f * zip.open, z - side * Lerp(.012f, .02f, zip.open));
        }
    return mesh.Add(teeth.Wear(Material(0xf3f6fd, 0x8d9ac2)));
}
static NamedMesh toggle("toggle", [](MeshBuilder& mesh) {
    mesh.Add(ToggleCover({0}));
    // The cover starts closed and its blend shape is the open one.
    mesh.BlendTo(ToggleCover({1}));
    mesh.isClosed = true;
});
// On the cover: .35 .105 0 closed, -.35 .135 -.04 open.
static NamedMesh slider("toggle slider", [](MeshBuilder& mesh) {
    mesh.Add(Box(.15f, .085f, .19f, .05f, .03f));
    // The arc stops at 95 percent, since closed joins the last point to the first; a full turn
    // would set two points on one place.
    mesh.Add(Tube(ArcXZ(0, .21f, .085f, 0, 2 * Pi * .95f, 16, .05f), .032f, {.closed = true, .sides = 8}));
    mesh.materials[0] = gold;
});

// ---- colour switch: turns about its middle, y .52, on an open tub .61
static NamedMesh colorSwitch("color switch", [](MeshBuilder& mesh) {
    MeshBuilder flat;
    flat.Add(Cylinder(.37f, .05f, .025f).Wear(Material(white, 0xb9c7e2)));
    MeshBuilder arrows;
    // Two equal arrows, half a turn apart. Each arc covers 1.9 of the 3.14 available, which leaves
    // room for the other's head.
    for (const float turn : {0.0f, Pi}) {
        arrows.Add(Tube(ArcXZ(0, 0, .265f, .35f, 2.25f, 14, .055f), .043f, {.sides = 8}), TurnY(turn));
        // The head sits where the arc begins, at angle .35, with its tip towards -z, and is turned
        // a little to follow the circle. The half turn comes last, so it carries the head along
        // with its arc.
        arrows.Add(Sweep(RoundContour({{-.125f, 0, .02f}, {.125f, 0, .02f}, {0, -.17f, .02f}}, 3),
                       {{0, 0}, {0, .055f, .02f}, {.02f, .06f}}, {.cap = true}),
            TurnY(turn) * At(std::cos(.35f) * .265f, .035f, std::sin(.35f) * .265f, 0, -.28f));
    }
    flat.Add(arrows.Wear(darkInk));
    mesh.Add(flat, At(0, 0, 0, .10f));
    mesh.Add(Ball(.145f, {}, 18, 12), At(0, .05f, .005f, 0, 0, 0, Vector3(1, .7f, 1)));
});

// ---- half boxes: the left one has a knob, the right one its socket
static void HalfTub(MeshBuilder& mesh, const Contour& outline) {
    // Keeps the heights of the whole tub, so a half stands level beside it, but has a thinner
    // wall. The deepest inset, .076, must stay under .08, half the width of the knob's neck, or
    // the outline would cross itself there.
    mesh.Add(Sweep(outline,
        {{.06f, 0, 0, .62f}, {.040f, .10f, .05f, .9f}, {.016f, .47f, .02f}, {0, .485f, .02f, 1, Tone(.72)},
            {0, .60f, .03f, 1, Tone(.72)}, {.058f, .60f, .03f, 1, Tone(.72)}, {.060f, .46f, .02f, .86f, Tone(.42)},
            {.076f, .09f, .02f, .5f, Tone(.30)}},
        {.cap = true}));
    mesh.isClosed = true;
}
static void HalfLid(MeshBuilder& mesh, const Contour& outline) {
    // The negative inset lets the lid jut out by .01 over its outline, while its foot is drawn in
    // by .03.
    mesh.Add(Sweep(outline,
        {{.03f, -.085f, 0, .8f}, {.012f, -.07f, .01f, .9f}, {-.010f, .025f, .035f, 1, Tone(.62)},
            {.030f, .058f, .03f, 1, Tone(.62)}, {.045f, .06f}},
        {.cap = true}));
    mesh.isClosed = true;
}
// Each point is x, z and the radius of its corner. The neck is .08 to either side of the middle
// and the head .15, so the knob is held in the socket.
static Contour KnobHalf() {
    return RoundContour({{-.475f, -.475f, .21f}, {-.015f, -.475f, .07f}, {-.015f, -.08f, .05f}, {.19f, -.15f, .09f},
                            {.19f, .15f, .09f}, {-.015f, .08f, .05f}, {-.015f, .475f, .07f}, {-.475f, .475f, .21f}},
        8);
}
// The knob's outline with some play: .115 against .08 at the neck, .19 against .15 at the head,
// and .225 against .19 in depth. The straight edges are .03 apart. A change to one half needs the
// same in the other.
static Contour SocketHalf() {
    return RoundContour({{.475f, -.475f, .21f}, {.475f, .475f, .21f}, {.015f, .475f, .07f}, {.015f, .115f, .05f},
                            {.225f, .19f, .10f}, {.225f, -.19f, .10f}, {.015f, -.115f, .05f}, {.015f, -.475f, .07f}},
        8);
}
static NamedMesh leftTub("half tub left", [](MeshBuilder& mesh) { HalfTub(mesh, KnobHalf()); });
static NamedMesh rightTub("half tub right", [](MeshBuilder& mesh) { HalfTub(mesh, SocketHalf()); });
static NamedMesh leftLid("half lid left", [](MeshBuilder& mesh) { HalfLid(mesh, KnobHalf()); });
static NamedMesh rightLid("half lid right", [](MeshBuilder& mesh) { HalfLid(mesh, SocketHalf()); });
// The lid grows out of the middle of its own half, which spans x -.475 to -.015, and not out of
// the middle of the whole box.
static NamedMesh openingLeftLid(
    "opening half lid left", [](MeshBuilder& mesh) { OpeningLid(mesh, "half lid left", -.24f); });
static NamedMesh openingRightLid(
    "opening half lid right", [](MeshBuilder& mesh) { OpeningLid(mesh, "half lid right", .24f); });

static NamedMesh plate("plate", [](MeshBuilder& mesh) {                 // a little box grows to fill it
    mesh.Add(Loft(.49f, .49f, .225f,
        {{.04f, 0, 0, .7f}, {0, .04f, .02f}, {0, .085f, .03f, 1, Tone(.72)}, {.06f, .085f, .02f, 1, Tone(.72)},
            {.075f, .05f, .01f, .85f, Tone(.4)}, {.2f, .05f, 0, .7f, Tone(.4)}},
        {.steps = 7, .cap = true}));
    mesh.materials[0] = Material(white, 0xa9b7de, .4f);
});

// A right wing; a left one is scaled by -1 along x. Folded at .16 .5 -.06, spread at .4 .66 -.02.
static NamedMesh wing("wing", [](MeshBuilder& mesh) {
    struct Feather {
        float turn, length, width, y;
    };
    // A unit ball is stretched into each feather, so the sizes are half axes. Shifting it by .85
    // of its length leaves the root just past the pivot: the first spans z from about .04 to -.50.
    // The turn comes after the shift and so swings it about the root. Each further feather is
    // shorter, turned more and .025 higher.
    for (const Feather& f :
        {Feather{.35f, .27f, .105f, 0}, Feather{.95f, .25f, .10f, .025f}, Feather{1.55f, .20f, .09f, .05f}})
        mesh.Add(Ball(1, {}, 16, 12),
            TurnY(-f.turn) * At(0, f.y, -f.length * .85f, 0, 0, 0, Vector3(f.width, .06f, f.length)));
    // Covers the place where the three roots meet.
    mesh.Add(Ball(.09f, Tone(.6), 12, 8), 0, .03f, 0);
    mesh.materials[0] = Material(white, 0xa9b9e4);
});

// An arrow strapped to the lid, pointing away from the player. At y .455.
static NamedMesh arrowBox("arrow box", [](MeshBuilder& mesh) {
    const Contour arrow = RoundContour({{0, -.50f, .07f}, {.42f, -.05f, .08f}, {.19f, -.05f, .03f}, {.19f, .42f, .08f},
        {-.19f, .42f, .08f}, {-.19f, -.05f, .03f}, {-.42f, -.05f, .08f}});
    // The same outline with negative insets gives a dark border up to .065 wide around the light
    // arrow, which is set on it at .075.
    MeshBuilder dark = Sweep(arrow, {{-.055f, 0}, {-.065f, .08f, .03f}, {0, .10f, .02f}}, {.cap = true});
    // Four straps, half a quarter turn off the axes, so they cross the corners. A lid's corner
    // lies (.49 - .225) * √2 + .225, about .60, from the middle; the strap passes it at .605
    // before it goes down the side.
    for (int k = 0; k < 4; ++k)
        dark.Add(Tube({{.10f, .02f, 0}, {.52f, .01f, 0}, {.585f, -.04f, 0}, {.605f, -.12f, 0}, {.59f, -.30f, 0}}, .052f,
                     {.sides = 8}),
            TurnY((float(k) + .5f) * Pi / 2));
    mesh.Add(dark.Wear(darkInk));
    mesh.Add(Sweep(arrow, {{0, 0}, {0, .08f, .04f}, {.05f, .10f}}, {.cap = true}), 0, .075f, 0);
    mesh.materials[0] = lilacWhite;
});

// ---- obstacle block
static const Material stone(0x9a93c4, 0x5a5190, .2f);
static NamedMesh obstacle("obstacle", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.52f, .52f, .10f,
        {{.03f, 0, 0, .7f}, {0, .05f, .03f}, {.02f, .50f, .05f}, {.10f, .56f, .04f}, {.5f, .56f}},
        {.steps = 3, .cap = true}));
    // The two bars are turned by 45 degrees either way and make a cross on the top.
    for (const float side : {-1.0f, 1.0f})
        mesh.Add(Box(.17f, .06f, .86f, .05f, .025f, {.paint = Tone(.78)}), At(0, .54f, 0, 0, side * Pi / 4));
    mesh.materials[0] = stone;
});
// A frame without a cap, open for what stands in it, with a post at each corner. Of the five
// stripes on a side, -1 and 1 are dark, as the remainder of -1 is -1 and counts as true; the
// others are yellow.
static NamedMesh obstacleSocket("obstacle socket", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.545f, .545f, .05f,
        {{.01f, 0, 0, .7f}, {0, .05f, .03f}, {.005f, .31f, .035f}, {.06f, .33f, .01f}, {.075f, .33f, .01f},
            {.08f, .1f, 0, .5f}},
        {.steps = 3}));
    for (const float x : {-.468f, .468f})
        for (const float z : {-.468f, .468f}) mesh.Add(Box(.2f, .7f, .2f, .035f, .03f, {.paint = Tone(.78)}), x, 0, z);
    // Warning stripes at the height of the lids, where no neighbour hides them.
    for (int side = 0; side < 4; side++)
        for (int stripe = -2; stripe <= 2; stripe++)
            mesh.Add(Box(.15f, .1f, .12f, .01f, .01f, {.steps = 1, .filletSteps = 1})
                         .Wear(stripe % 2 ? Material(0x343a5e, -1, .2f) : Material(0xffd028, 0xd98a00, .2f)),
                TurnY(float(side) * Pi / 2) * At(float(stripe) * .148f, .56f, .485f));
    mesh.materials[0] = stone;
});

// ---- pin box: a pencil over three lids, its point to the left; at y .6 with two rings at x -.17 and .17, .9 as large
static MeshBuilder Hexagon(float radius, float from, float to, Paint paint) {
    // A six-sided prism along x with open ends, which other parts must cover. Each side has four
    // vertices of its own, so the edges stay visible. The normals lean a little from the side's
    // middle towards its corners, which makes the flats look slightly rounded.
    MeshBuilder mesh;
    for (int k = 0; k < 6; ++k) {
        const float a = (float(k) + .5f) * Pi / 3, b = (float(k) + 1.5f) * Pi / 3, middle = (float(k) + 1) * Pi / 3;
        const auto corner = [&](float angle, float x) {
            return mesh.Add({x, std::cos(angle) * radius, std::sin(angle) * radius},
                {0, std::cos(middle) * .9f + std::cos(angle) * .3f, std::sin(middle) * .9f + std::sin(angle) * .3f},
                paint);
        };
        // The four corners are added one after another, so the first index is enough to name them
        // all; keep other vertices out between them.
        const int first = corner(a, from);
        corner(b, from);
        corner(b, to);
        corner(a, to);
        mesh.Quad(first, first + 1, first + 2, first + 3);
    }
    return mesh;
}
static MeshBuilder Point(float radius, float tip, float length, Paint paint) {
    // With a corner radius equal to the half width the outline is a circle. The insets leave a
    // radius of tip at the full length, and a last ring of .002 all but closes it.
    return Loft(radius, radius, radius, {{0, 0}, {radius - tip, length}, {radius - .002f, length + .002f}},
        {.steps = 4, .cap = true, .paint = paint});
}
static NamedMesh pencil("pencil", [](MeshBuilder& mesh) {
    mesh.Add(Hexagon(.125f, -1.30f, 1.20f, Dye(0xffc93c)));
    // The turn about z makes the cone point to -x. The wood ends at -1.56 with a radius of .045,
    // and the lead begins at -1.55 with .046, so it just encloses the wood's tip.
    mesh.Add(Point(.118f, .045f, .26f, Dye(0xffe2bb)), At(-1.30f, 0, 0, 0, 0, Pi / 2));
    mesh.Add(Point(.046f, .012f, .11f, Dye(ink)), At(-1.55f, 0, 0, 0, 0, Pi / 2));
    // Slightly wider than the pencil, .128 against .125, so it hides the open end of the prism.
    // Its own flat end at 1.34 is taken up by the next tube.
    mesh.Add(Tube({{1.20f, 0, 0}, {1.34f, 0, 0}}, .128f, {.sides = 14, .paint = Dye(0xc3cfec), .roundEnds = false}));
    mesh.Add(Tube({{1.34f, 0, 0}, {1.46f, 0, 0}}, .120f, {.sides = 14, .paint = Dye(0xff7fa0)}));
    mesh.Wear(Material(white, -1, .5f));
});
static NamedMesh pencilRing("pencil ring", [](MeshBuilder& mesh) {
    Points bow = ArcZY(0, .03f, .20f, 0, Pi, 12);
    // The leg in front already ends at the height where the bow begins, so the bow's first point
    // would only make a kink.
    bow.erase(bow.begin());
    mesh.Add(Tube(Join(Join({{0, -.20f, .24f}, {0, .03f, .235f}}, bow), {{0, -.20f, -.24f}}), .075f));
    for (const float z : {-.25f, .25f}) mesh.Add(Box(.26f, .06f, .16f, .07f, .03f), 0, -.16f, z);
    mesh.materials[0] = Material(white, 0xa3b1da);
});
