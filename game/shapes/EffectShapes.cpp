// Small things that fly through the air.
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "game/shapes/BoardShapes.h"

#include <cmath>

using namespace shapes;

// Pairs four names with lambdas, each filling the builder it is handed with one small mesh centred
// near the origin. The star and the shard also set their first material, while the chain link and
// the streamer leave it as the builder has it. The link's geometry comes from ChainLink, which the
// chain between buckets uses too.
static NamedMesh star("star", [](MeshBuilder& mesh) {
    std::vector<ContourCorner> corners;
    for (int k = 0; k < 10; ++k) {
        const float angle = float(k) / 10 * 2 * Pi, radius = k % 2 ? .27f : .5f;
        corners.push_back({std::sin(angle) * radius, -std::cos(angle) * radius, k % 2 ? .03f : .08f});
    }
    for (const float side : {1.0f, -1.0f})
        mesh.Add(
            Sweep(RoundContour(corners, 3), {{0, 0}, {0, .07f, .05f}, {.10f, .13f, .03f}, {.2f, .15f}}, {.cap = true}),
            At(0, 0, 0, 0, 0, 0, Vector3(1, side, 1)));
    mesh.materials[0] = Material(0xffc93c, 0xe07a10, 1, 0xfff2a8);
});

// A splinter of something clear or hard: pointed at both ends.
static NamedMesh shard("shard", [](MeshBuilder& mesh) {
    const Vector3 corners[] = {
        {0, .5f, .05f}, {.28f, .08f, 0}, {0, -.02f, .24f}, {-.25f, .05f, -.04f}, {.03f, 0, -.25f}, {.05f, -.5f, 0}};
    const int faces[][3] = {{0, 2, 1}, {0, 3, 2}, {0, 4, 3}, {0, 1, 4}, {5, 1, 2}, {5, 2, 3}, {5, 3, 4}, {5, 4, 1}};
    for (const auto& face : faces) {
        const Vector3 a = corners[face[0]], b = corners[face[1]], c = corners[face[2]];
        Vector3 normal = glm::normalize(glm::cross(b - a, c - a));
        // The origin lies inside the splinter, so a + b + c points outward from it and a normal
        // that disagrees is turned round. Corners moved so that the origin falls outside would
        // break this test.
        if (glm::dot(normal, a + b + c) < 0) normal = -normal;
        mesh.Triangle(mesh.Add(a, normal), mesh.Add(b, normal), mesh.Add(c, normal));
    }
    mesh.materials[0] = Material(0xc9ecff, 0x5fb4ee, 1.3f, 0xffffff);
});

static NamedMesh chainLink("chain link", [](MeshBuilder& mesh) { mesh.Add(ChainLink()); });

static NamedMesh streamer("streamer", [](MeshBuilder& mesh) {
    Points curl;
    for (int k = 0; k <= 24; ++k) {
        // The 25 points make 2.2 turns while y climbs from -.5 to .5.
        const float angle = float(k) / 24 * 2.2f * 2 * Pi;
        curl.push_back({std::cos(angle) * .12f, float(k) / 24 - .5f, std::sin(angle) * .12f});
    }
    mesh.Add(Tube(curl, .04f, {.sides = 6}));
});
