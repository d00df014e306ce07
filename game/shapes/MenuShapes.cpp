// The belt of the main menu, on which the next levels wait. It runs away from the player, from z .95 to -16.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"

#include <cmath>

using namespace shapes;

static constexpr float halfWidth = .6f, railWidth = .105f, nearEnd = .95f, farEnd = -16;

static NamedMesh rails("menu rails", [](MeshBuilder& mesh) {
    const Profile profile{{0, 0, 0, .7f}, {0, .17f, .05f}, {.051f, .17f}};
    const LoftStyle style{.steps = 3, .cap = true};
    const float halfLength = (nearEnd - farEnd) / 2, middle = (nearEnd + farEnd) / 2;
    for (const float side : {-1.0f, 1.0f}) mesh.Add(Loft(railWidth / 2, halfLength, .05f, profile, style), side * (halfWidth + railWidth / 2), 0, middle);
    mesh.Add(Loft(halfWidth + railWidth, railWidth / 2, .05f, profile, style), 0, 0, nearEnd);
    mesh.materials[0] = Material(0xfff9ef, 0xbdb3d6, .25f);
});

// Ribs across it, darker at the rails.
static NamedMesh surface("menu belt", [](MeshBuilder& mesh) {
    constexpr float step = .07f;
    const float across[] = {-halfWidth, -halfWidth + .09f, 0, halfWidth - .09f, halfWidth}, open[] = {.62f, .95f, 1, .95f, .62f};
    const int steps = int(std::lround((nearEnd - farEnd) / step));
    int previous = -1;
    for (int i = 0; i <= steps; i++)
        for (const bool begins : {false, true}) {           // each edge twice, so that tones don't blend
            const bool isRib = (begins ? i : i - 1) % 4 == 0;
            int first = -1;
            for (int j = 0; j < 5; j++) {
                const int vertex = mesh.Add({across[j], .03f, nearEnd - float(i) * step}, {0, 1, 0}, Tone(isRib ? .25 : .5), open[j]);
                if (j == 0) first = vertex;
            }
            if (previous >= 0 && !begins)
                for (int j = 0; j < 4; j++) mesh.Quad(previous + j, previous + j + 1, first + j + 1, first + j);
            previous = first;
        }
    mesh.materials[0] = Material(0x66769f, -1, 0);
});

// For balls that are seen from near; stands on y 0.
static NamedMesh bigBall("big ball", [](MeshBuilder& mesh) { mesh.Add(Ball(1, {}, 40, 28), 0, 1, 0); });
