// Boxes that throw buckets, as they open.
#include "engine/render/Mesh.h"
#include "game/shapes/BoardShapes.h"
#include <cmath>

using namespace shapes;

static MeshBuilder Named(const char* name) {
    MeshBuilder part;
    AddNamedMesh(name, part);
    return part.Wear(Material(part.materials[0]));
}

// A chest under its awning, which rolls up at the far edge. Shape 0 squashes it, shape 1 opens it.
static NamedMesh rollingChest("rolling chest", [](MeshBuilder& mesh) {
    mesh.Add(Named("chest"));
    mesh.Add(Named("chest inside"), 0, .485f, -.02f);
    const size_t firstOfAwning = mesh.vertices.size();
    mesh.Add(Named("awning"), 0, .5f, 0);
    mesh.Add(Named("chest disc"), 0, .645f, 0);

    MeshBuilder squashed = mesh, open = mesh;
    for (MeshBuilder::Vertex& vertex : squashed.vertices) vertex.position *= Vector3(1.03f, .86f, 1.03f);
    for (size_t k = firstOfAwning; k < open.vertices.size(); ++k) {
        MeshBuilder::Vertex& vertex = open.vertices[k];
        const float angle = (vertex.position.z + .5f) / 1.03f * 2 * Pi;
        vertex.normal = Vector3(0, std::sin(angle), -std::cos(angle));
        vertex.position = Vector3(vertex.position.x, .57f, -.44f) + .115f * vertex.normal;
    }
    mesh.BlendTo(squashed);
    mesh.BlendTo(open);
});
