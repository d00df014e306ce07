// Parts by which elements show what they hold and what they watch. Axes and origins as in ElementShapes.cpp.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "game/shapes/Palette.h"

using namespace shapes;

static const Material red(0xf2384a), bar(0xf3f6fd, 0x9aa8cf);

// ---- obstacle block, risen; its blend shape: sunk, with the socket round the bucket instead
static MeshBuilder Obstacle(float blockHeight, float socketHeight) {
    MeshBuilder mesh, block, socket;
    AddNamedMesh("obstacle", block);
    AddNamedMesh("obstacle socket", socket);
    mesh.Add(block, 0, blockHeight, 0).Add(socket, 0, socketHeight, 0);
    mesh.materials[0] = block.materials[0];
    return mesh;
}
static NamedMesh risingObstacle("rising obstacle", [](MeshBuilder& mesh) {
    mesh = Obstacle(0, -.75f);
    mesh.BlendTo(Obstacle(-.62f, 0));
});

// ---- traffic light: lies on the seam to a watched cell, points away from the player
static NamedMesh lightMark("light mark", [](MeshBuilder& mesh) {
    const auto arrow = [](float size) {
        return RoundContour(
            {{0, -.17f * size, .03f}, {.2f * size, .09f * size, .04f}, {-.2f * size, .09f * size, .04f}});
    };
    mesh.Add(Sweep(arrow(1), {{-.035f, 0}, {-.035f, .05f, .02f}, {0, .06f}}, {.cap = true}).Wear(coolWhite));
    mesh.Add(Sweep(arrow(1), {{0, .04f}, {0, .09f, .02f}, {.03f, .1f}}, {.cap = true}));
    mesh.materials[0] = Material(0xffc81e, 0xe07a00);
});

// ---- compass: from its case over the lid of the neighbour away from the player
static NamedMesh clamp("compass clamp", [](MeshBuilder& mesh) {
    mesh.Add(Tube(SmoothCurve({{0, .42f, -.4f}, {0, .60f, -.52f}, {0, .64f, -.72f}, {0, .52f, -.92f}}, .04f), .055f));
    mesh.Add(Cylinder(.17f, .07f, .03f), 0, .45f, -.93f);
    mesh.materials[0] = gold;
});

// ---- pin: its head, a cell of its bar, and the ring on the bucket that holds it; the bar runs at y .3
static NamedMesh pinHead("pin head", [](MeshBuilder& mesh) {
    mesh.Add(Ball(.24f, {}, 22, 14).Wear(red), 0, .30f, 0);
    mesh.Add(Cylinder(.17f, .07f, .03f).Wear(red), At(.27f, .30f, 0, 0, 0, Pi / 2));
    mesh.Add(Tube({{.1f, .30f, 0}, {.56f, .30f, 0}}, .095f, {.sides = 14}));
    mesh.materials[0] = bar;
});
static NamedMesh pinBar("pin bar", [](MeshBuilder& mesh) {
    mesh.Add(Tube({{-.55f, .30f, 0}, {.47f, .30f, 0}}, .095f, {.sides = 14}));
    for (const float x : {-.40f, -.04f, .32f})
        mesh.Add(Tube({{x - .06f, .30f, 0}, {x + .06f, .30f, 0}}, .104f, {.sides = 14, .paint = Dye(0xff6b73)}));
    mesh.materials[0] = bar;
});
static NamedMesh pinRing("pin ring", [](MeshBuilder& mesh) {                                    // at -.8 .5 0
    mesh.Add(Tube(ArcXZ(-.3f, 0, .27f, 0, 2 * Pi, 32, .12f), .05f, {.closed = true}));
    mesh.Add(Tube({{-.03f, .12f, 0}, {.3f, .12f, 0}, {.62f, .06f, 0}}, .05f));
    mesh.materials[0] = red;
});
