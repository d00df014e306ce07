#pragma once
#include "engine/base/Math.h"
#include "engine/render/Material.h"
#include <memory>
#include <string>
#include <vector>

class MeshBuilder;

// A finished shape, made on first use and kept for the process. Several parts of it can have materials of their own:
// slot 0 is the renderer's, the others come with the mesh unless a renderer replaces them.
class Mesh {
public:
    explicit Mesh(const MeshBuilder& builder, std::string newName = "");
    explicit Mesh(const struct NamedMesh& newMaker);        // made when somebody first asks for its shape
    ~Mesh();

    // Puts all vertices elsewhere, in their order. Begins before the mesh is first drawn.
    void MoveVertices(const std::vector<Vector3>& positions, const std::vector<Vector3>& normals);

    struct Shape {
        Bounds bounds;
        std::vector<Material> materials;        // by slot
        int blendShapes = 0;                    // forms that a renderer's weights blend in, 0 … 2
        bool isClear = false;                   // one of its own materials is
        uint32_t usedSlots = 0;                 // bit n: something wears slot n
        bool isHiddenAtRest = false;            // nothing is seen while all weights are 0
        bool isClosed = false;                  // its far side needn't be drawn
    };
    const Shape& GetShape() const {
        if (maker) MakeNow();
        return shape;
    }

    std::string name;
    const uint32_t id;                          // differs for every mesh of the process

    // A shape by name ("tub"), or by what it is ("rounded box 1.8 0.6 1.8"): see MeshRecipe.h. None when unknown.
    static const Mesh* Find(std::string_view nameOrRecipe);

    struct Buffers;                             // in the device's memory
    Buffers& Get() const {
        if (maker) MakeNow();
        return *buffers;
    }

private:
    void MakeNow() const;
    void Make(const MeshBuilder& builder) const;

    mutable const NamedMesh* maker = nullptr;   // until it is made
    mutable Shape shape;
    std::unique_ptr<Buffers> buffers;
};

// Names a shape that code makes; one static object in the .cpp that makes it:
// static NamedMesh tub("tub", [](MeshBuilder& mesh) { mesh.Add(Loft(…)); });
struct NamedMesh {
    NamedMesh(const char* name, void (*make)(MeshBuilder& mesh)) : name(name), make(make), next(first) { first = this; }
    const char* name;
    void (*make)(MeshBuilder& mesh);
    NamedMesh* next;
    static NamedMesh* first;
};
bool AddNamedMesh(std::string_view name, MeshBuilder& mesh);       // false when there is none of that name
