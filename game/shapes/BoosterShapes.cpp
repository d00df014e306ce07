// What boosters bring to the board: marks on buckets, the claw, the tray of the stash and the mania machine.
#include "engine/render/Mesh.h"
#include "game/shapes/BoardShapes.h"
#include "game/shapes/Palette.h"

using namespace shapes;

static const Material darkSteel(0x8e9fcb, 0x4f5f96);

// ---- marks

static NamedMesh chooseRing("choose ring", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.555f, .555f, .29f, {{0, 0}, {0, .03f, .012f}, {.06f, .03f, .012f}, {.06f, 0}}, {.steps = 7}));
    mesh.materials[0] = Material(0xffffff, 0xffffff, 0);
});

// Under a lifted bucket: its side in material slot 0, its top in 1.
static NamedMesh liftPlatform("lift platform", [](MeshBuilder& mesh) {
    mesh.Add(Box(.9f, .01f, .9f, .2f, .004f).Wear(darkSteel), 0, .1f, 0);
    mesh.Add(Box(1, .1f, 1, .24f, .03f));
    mesh.materials[0] = lilacWhite;
});

// ---- the claw; y 0 is the foot of the bucket that it holds

static NamedMesh pickerHub("picker hub", [](MeshBuilder& mesh) {
    mesh.Add(Cylinder(.05f, 40, .01f), 0, 1.5f, 0);
    mesh.Add(Cylinder(.13f, .3f, .05f), 0, 1.5f, 0);
    mesh.Add(Ball(.24f).Wear(gold), 0, 1.38f, 0);
    mesh.materials[0] = darkSteel;
});

// The right one, from its joint in the hub.
static NamedMesh pickerClaw("picker claw", [](MeshBuilder& mesh) {
    mesh.Add(Tube(SmoothCurve({{0, 0, 0}, {.42f, -.1f, 0}, {.66f, -.45f, 0}, {.6f, -.9f, 0}}, .06f), .075f));
    mesh.Add(Box(.14f, .3f, .42f, .06f, .05f).Wear(gold), .55f, -1.08f, 0);
    mesh.materials[0] = darkSteel;
});

// ---- things that hold loose balls

static MeshBuilder Basin(float half, float radius, float height, float floor) {
    return Loft(half, half, radius,
        {{.03f, 0, 0, .7f}, {0, height, .04f}, {.08f, height, .03f}, {.1f, floor, 0, .55f}, {.25f, floor, 0, .8f}},
        {.steps = 7, .cap = true});
}

static NamedMesh stashTray("stash tray", [](MeshBuilder& mesh) {
    mesh.Add(Basin(.46f, .16f, .5f, .06f));
    mesh.Add(Box(.3f, .08f, .06f, .03f, .02f).Wear(lilacWhite), 0, .24f, .45f);
    mesh.materials[0] = Material(0x9a63f5, 0x5930b5);
});

// Its nozzle points along the game's z.
static NamedMesh maniaMachine("mania machine", [](MeshBuilder& mesh) {
    mesh.Add(Basin(.76f, .32f, .8f, .3f));
    mesh.Add(Loft(.79f, .79f, .34f, {{.02f, .66f}, {0, .85f, .05f}, {.13f, .85f, .04f}, {.14f, .7f}}, {.steps = 7})
            .Wear(lilacWhite));
    mesh.Add(Cylinder(.24f, .5f, .03f).Wear(darkSteel), At(0, .4f, -.7f, -Pi / 2));
    mesh.Add(Cylinder(.3f, .16f, .05f).Wear(gold), At(0, .4f, -1.12f, -Pi / 2));
    mesh.Add(Cylinder(.2f, .02f, .005f).Wear(Material(0x26356f, -1, 0)), At(0, .4f, -1.275f, -Pi / 2));
    mesh.materials[0] = Material(0xf5483f, 0xa81f2c);
});

// ---- the button that adds a slot

static NamedMesh slotPlus("slot plus", [](MeshBuilder& mesh) {
    mesh.Add(Box(.15f, .07f, .5f, .06f, .03f));
    mesh.Add(Box(.46f, .07f, .17f, .06f, .03f));
    mesh.materials[0] = Material(0x35b63c, 0x1f8a34);
});
