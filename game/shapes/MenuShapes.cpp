// Shapes of the menu and the win screen.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"

#include <algorithm>
#include <cmath>

using namespace shapes;

// The belt on which the next levels wait. It runs away from the player, from z .95 to -16.
static constexpr float halfWidth = .6f, railWidth = .105f, nearEnd = .95f, farEnd = -16;

static NamedMesh rails("menu rails", [](MeshBuilder& mesh) {
    const Profile profile{{0, 0, 0, .7f}, {0, .17f, .05f}, {.051f, .17f}};
    const LoftStyle style{.steps = 3, .cap = true};
    const float halfLength = (nearEnd - farEnd) / 2, middle = (nearEnd + farEnd) / 2;
    for (const float side : {-1.0f, 1.0f})
        mesh.Add(Loft(railWidth / 2, halfLength, .05f, profile, style), side * (halfWidth + railWidth / 2), 0, middle);
    mesh.Add(Loft(halfWidth + railWidth, railWidth / 2, .05f, profile, style), 0, 0, nearEnd);
    mesh.materials[0] = Material(0xfff9ef, 0xbdb3d6, .25f);
});

// Ribs across it, darker at the rails.
static NamedMesh surface("menu belt", [](MeshBuilder& mesh) {
    constexpr float step = .07f;
    const float across[] = {-halfWidth, -halfWidth + .09f, 0, halfWidth - .09f, halfWidth},
                open[] = {.62f, .95f, 1, .95f, .62f};
    const int steps = int(std::lround((nearEnd - farEnd) / step));
    int previous = -1;
    for (int i = 0; i <= steps; i++)
        for (const bool begins : {false, true}) {           // each edge twice, so that tones don't blend
            const bool isRib = (begins ? i : i - 1) % 4 == 0;
            int first = -1;
            for (int j = 0; j < 5; j++) {
                const int vertex =
                    mesh.Add({across[j], .03f, nearEnd - float(i) * step}, {0, 1, 0}, Tone(isRib ? .25 : .5), open[j]);
                if (j == 0) first = vertex;
            }
            if (previous >= 0 && !begins)
                for (int j = 0; j < 4; j++) mesh.Quad(previous + j, previous + j + 1, first + j + 1, first + j);
            previous = first;
        }
    mesh.materials[0] = Material(0x66769f, -1, 0);
});

// Of a tub: turns on two knobs below its rim and leans back.
static NamedMesh tubHandle("tub handle", [](MeshBuilder& mesh) {
    constexpr float width = .53f, height = .08f, back = .55f, foot = .5f;
    Points bow;
    for (int step = 0; step <= 24; step++) {
        const float angle = float(step) / 24 * Pi, up = std::pow(std::max(std::sin(angle), 0.0f), .6f);
        bow.push_back({-std::cos(angle) * width, foot + up * height, -up * back});
    }
    mesh.Add(Tube(bow, .036f));
    for (const float side : {-1.0f, 1.0f}) mesh.Add(Ball(.075f, {}, 20, 14), side * (width - .03f), foot, 0);
    mesh.materials[0] = Material(0xfff9ef, 0xbdb3d6, .6f);
});

// For balls that are seen from near; stands on y 0.
static NamedMesh bigBall("big ball", [](MeshBuilder& mesh) {
    mesh.Add(Ball(1, {}, 40, 28), 0, 1, 0);
    mesh.isClosed = true;
});

// A coin with a star, lying; large enough for the win screen.
static NamedMesh starCoin("star coin", [](MeshBuilder& mesh) {
    constexpr float radius = .2f;
    mesh.Add(Loft(radius, radius, radius,
        {{.01f, -.035f, 0, .75f}, {0, -.02f, .012f, .9f}, {0, .03f, .016f}, {.04f, .03f, .008f},
            {.05f, .018f, .006f, .8f}, {.06f, .018f, 0, .95f}},
        {.steps = 9, .cap = true}));
    Contour star;
    for (int i = 0; i < 10; i++) {
        const float angle = float(i) / 10 * 2 * Pi + Pi / 2, reach = i % 2 ? .058f : .108f;
        star.push_back({std::cos(angle) * reach, std::sin(angle) * reach});
    }
    mesh.Add(Plate(star, .026f, .012f, Tone(.95)), 0, .014f, 0);
    mesh.materials[0] = Material(0xffbe1a, 0xe07f00, 1, 0xfff0a0);
});

// Fills a tub up to its rim and above.
static NamedMesh coinHeap("coin heap", [](MeshBuilder& mesh) {
    static constexpr float coins[][6] = {           // where, and how it is turned
        {-.24f, .56f, .22f, .35f, .3f, .1f}, {.04f, .56f, .25f, .4f, 1.1f, 0}, {.26f, .56f, .2f, .3f, .2f, -.3f},
        {-.27f, .58f, -.02f, .2f, .5f, .4f}, {.27f, .6f, -.05f, .2f, .7f, -.4f}, {-.17f, .64f, -.24f, .2f, .3f, .3f},
        {.14f, .66f, -.22f, .3f, .9f, -.2f}, {0, .64f, .08f, .55f, .2f, .05f}, {-.17f, .7f, -.02f, .5f, .1f, .25f},
        {.18f, .71f, 0, .55f, .6f, -.2f}, {.01f, .8f, -.12f, .7f, .4f, .08f}};
    MeshBuilder coin;
    AddNamedMesh("star coin", coin);
    for (const auto& c : coins) mesh.Add(coin, At(c[0], c[1], c[2], c[3], c[4], c[5]));
    mesh.materials = coin.materials;
    mesh.Add(
        Loft(.37f, .37f, .1f, {{0, .4f}, {0, .5f, .04f}, {.05f, .5f}}, {.cap = true}).Wear(Material(0xf0a010, -1, 0)));
});
