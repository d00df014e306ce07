#include "engine/render/Mesh.h"

#include "engine/render/Gl.h"
#include "engine/render/MeshBuilder.h"
#include "engine/render/MeshRecipe.h"
#include "engine/scene/Assets.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

NamedMesh* NamedMesh::first = nullptr;

static uint32_t Pack(const Vector3& normal) {
    const auto bits = [](float value) {
        return uint32_t(int(Clamp(value, -1.0f, 1.0f) * 511 + (value < 0 ? -0.5f : 0.5f))) & 1023;
    };
    return bits(normal.x) | bits(normal.y) << 10 | bits(-normal.z) << 20;
}

static uint32_t lastId = 0;

Mesh::Mesh(const MeshBuilder& builder, std::string newName)
    : name(std::move(newName)), id(++lastId), buffers(new Buffers) {
    Make(builder);
}
Mesh::Mesh(const NamedMesh& newMaker) : name(newMaker.name), id(++lastId), maker(&newMaker), buffers(new Buffers) {}

void Mesh::MakeNow() const {
    MeshBuilder builder;
    std::exchange(maker, nullptr)->make(builder);
    Make(builder);
}

// Gives triangles their front where their normals point: mirrored parts and outlines of either direction have it
// inside.
static void TurnOutwards(std::vector<uint32_t>& triangles, const std::vector<MeshBuilder::Vertex>& vertices) {
    for (size_t first = 0; first < triangles.size(); first += 3) {
        const MeshBuilder::Vertex &a = vertices[triangles[first]], &b = vertices[triangles[first + 1]],
                                  &c = vertices[triangles[first + 2]];
        const Vector3 front = glm::cross(b.position - a.position, c.position - a.position);
        if (glm::dot(front, a.normal + b.normal + c.normal) < 0) std::swap(triangles[first + 1], triangles[first + 2]);
    }
}

void Mesh::Make(const MeshBuilder& builder) const {
    auto& [bounds, materials, blendShapes, isClear, usedSlots, isHiddenAtRest, isClosed] = shape;
    MeshBuilder dyed;  // has a material for each dye that nobody gave one
    dyed.materials = builder.materials;
    const auto part = [](float share, float all) { return uint8_t(Clamp01(share) * all + .5f); };
    const std::vector<MeshBuilder::Vertex>& vertices = builder.vertices;
    blendShapes = int(std::min<size_t>(2, builder.forms.size()));

    bool runs = false;
    buffers->vertices.reserve(vertices.size());
    for (const MeshBuilder::Vertex& vertex : vertices) {
        const Vector3 place(vertex.position.x, vertex.position.y, -vertex.position.z);
        if (&vertex == &vertices.front()) bounds = {place, place};
        bounds.Include({place, place});
        const bool isDyed = vertex.slot == 0 && vertex.paint.dye >= 0;
        const int slot = isDyed ? dyed.SlotOf(Material::Dyed(vertex.paint.dye, 1)) : vertex.slot;
        buffers->vertices.push_back({{place.x, place.y, place.z}, Pack(vertex.normal), part(vertex.paint.tone, 254),
            part(vertex.open, 255), uint8_t(slot), 0});
        runs |= vertex.along != 0;
        usedSlots |= 1u << std::min(slot, 31);
    }
    materials = std::move(dyed.materials);
    for (size_t slot = 0; slot < materials.size(); ++slot)
        isClear |= (usedSlots >> slot & 1) && materials[slot].IsClear();
    if (runs)
        for (const MeshBuilder::Vertex& vertex : vertices) buffers->along.push_back(vertex.along);
    for (int form = 0; form < blendShapes; ++form)
        for (size_t k = 0; k < vertices.size(); ++k) {
            const MeshBuilder::Vertex& there = builder.forms[size_t(form)][k];
            const Vector3 step = there.position - vertices[k].position;
            buffers->forms[form].push_back({{step.x, step.y, -step.z}, Pack(there.normal)});
        }
    isHiddenAtRest = blendShapes > 0 && bounds.min == bounds.max;
    isClosed = builder.isClosed;
    for (int form = 0; form < blendShapes; ++form)
        for (const MeshBuilder::Vertex& vertex : builder.forms[size_t(form)]) {
            const Vector3 place(vertex.position.x, vertex.position.y, -vertex.position.z);
            bounds.Include({place, place});
        }
    buffers->indices = builder.triangles;
    if (isClosed) TurnOutwards(buffers->indices, blendShapes ? builder.forms[0] : vertices);
    buffers->indexCount = GLsizei(buffers->indices.size());
}

void Mesh::MoveVertices(const std::vector<Vector3>& positions, const std::vector<Vector3>& normals) {
    if (maker) MakeNow();
    buffers->moves = buffers->hasMoved = true;
    buffers->timesMoved++;
    Bounds& bounds = shape.bounds;
    bounds = {positions.front(), positions.front()};
    for (size_t k = 0; k < buffers->vertices.size(); ++k) {
        const Vector3& place = positions[k];
        bounds.Include({place, place});
        MeshVertex& vertex = buffers->vertices[k];
        std::copy_n(&place.x, 3, vertex.position);
        vertex.normal = Pack({normals[k].x, normals[k].y, -normals[k].z});
    }
}

Mesh::~Mesh() {
    if (!buffers->vertexArray) return;
    glDeleteVertexArrays(1, &buffers->vertexArray);
    glDeleteBuffers(GLsizei(buffers->buffers.size()), buffers->buffers.data());
}

template <class Values> static void Upload(std::vector<GLuint>& buffers, GLenum target, Values& values) {
    GLuint& buffer = buffers.emplace_back();
    glGenBuffers(1, &buffer);
    glBindBuffer(target, buffer);
    glBufferData(target, GLsizeiptr(values.size() * sizeof values[0]), values.data(), GL_STATIC_DRAW);
    values = {};
}

void Mesh::Buffers::Use() {
    const bool isNew = !vertexArray;
    if (!isNew) glBindVertexArray(vertexArray);
    if (std::exchange(hasMoved, false) && !isNew) {
        glBindBuffer(GL_ARRAY_BUFFER, vertexBuffer);
        glBufferData(
            GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(MeshVertex)), vertices.data(), GL_STREAM_DRAW);
    }
    if (!isNew) return;
    glGenVertexArrays(1, &vertexArray);
    glBindVertexArray(vertexArray);
    Upload(buffers, GL_ELEMENT_ARRAY_BUFFER, indices);
    const bool runs = !along.empty(), blends[] = {!forms[0].empty(), !forms[1].empty()};
    std::vector<MeshVertex> kept;
    if (moves) kept = vertices;
    Upload(buffers, GL_ARRAY_BUFFER, vertices);
    vertexBuffer = buffers.back();
    vertices = std::move(kept);
    glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, sizeof(MeshVertex), nullptr);
    glVertexAttribPointer(1, 4, GL_INT_2_10_10_10_REV, GL_TRUE, sizeof(MeshVertex), reinterpret_cast<void*>(12));
    glVertexAttribPointer(2, 4, GL_UNSIGNED_BYTE, GL_FALSE, sizeof(MeshVertex), reinterpret_cast<void*>(16));
    for (GLuint place = 0; place < 3; ++place) glEnableVertexAttribArray(place);
    if (runs) {
        Upload(buffers, GL_ARRAY_BUFFER, along);
        glVertexAttribPointer(3, 1, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(3);
    }
    for (GLuint form = 0; form < 2; ++form) {
        if (!blends[form]) continue;
        Upload(buffers, GL_ARRAY_BUFFER, forms[form]);
        glVertexAttribPointer(4 + form, 3, GL_FLOAT, GL_FALSE, sizeof(FormVertex), nullptr);
        glVertexAttribPointer(
            11 + form, 4, GL_INT_2_10_10_10_REV, GL_TRUE, sizeof(FormVertex), reinterpret_cast<void*>(12));
        glEnableVertexAttribArray(4 + form);
        glEnableVertexAttribArray(11 + form);
    }
}

static const NamedMesh* FindMaker(std::string_view name) {
    const NamedMesh* named = NamedMesh::first;
    while (named && named->name != name) named = named->next;
    return named;
}
bool AddNamedMesh(std::string_view name, MeshBuilder& mesh) {
    const NamedMesh* const named = FindMaker(name);
    if (named) named->make(mesh);
    return named;
}

// Meshes hold nothing of a run, so every run shares them.
const Mesh* Mesh::Find(std::string_view nameOrRecipe) {
    static auto& known = *new std::map<std::string, std::unique_ptr<Mesh>, std::less<>>;
    if (const auto found = known.find(nameOrRecipe); found != known.end()) return found->second.get();
    const std::string name(nameOrRecipe);
    if (const NamedMesh* maker = FindMaker(name)) return (known[name] = std::make_unique<Mesh>(*maker)).get();
    MeshBuilder builder;
    if (!ReadMeshRecipe(nameOrRecipe, builder)) return nullptr;
    return (known[name] = std::make_unique<Mesh>(builder, name)).get();
}

static AssetLoader meshes(typeid(Mesh), [](std::string_view path) -> const void* { return Mesh::Find(path); });
