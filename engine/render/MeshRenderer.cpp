/*
 * Keeps what one renderer shows and enters it in SceneDrawing while it is enabled. A slot's
 * material is looked up in the renderer's list first and then in the mesh. What is made for this
 * renderer alone is owned by it, and the public pointers refer to that.
 */
#include "engine/render/MeshRenderer.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "engine/render/SceneDrawing.h"

TYPE_TABLE(MeshRenderer, Component, FIELD(mesh), FIELD(materials), FIELD(weights), FIELD(alpha), FIELD(order),
    FIELD(isHole), FIELD(shadowsGround));

void MeshRenderer::OnEnable() { SceneDrawing::Add(this); }
void MeshRenderer::OnDisable() { SceneDrawing::Remove(this); }

int MeshRenderer::MaterialCount() const {
    return mesh ? int(mesh->GetShape().materials.size()) : int(materials.size());
}

const Material* MeshRenderer::SharedMaterial(int slot) const {
    if (slot >= 0 && slot < int(materials.size()) && materials[size_t(slot)]) return materials[size_t(slot)];
    if (!mesh || slot < 0 || slot >= MaterialCount()) return nullptr;
    return &mesh->GetShape().materials[size_t(slot)];
}

void MeshRenderer::SetSharedMaterial(const Material* material, int slot) {
    if (slot < 0) return;
    if (slot >= int(materials.size())) materials.resize(size_t(slot) + 1);
    materials[size_t(slot)] = material;
}

// A slot's own material keeps its address once made. If a shared one was put on since, its values
// are copied into the own one, so a reference from an earlier call shows them too.
Material& MeshRenderer::OwnMaterial(int slot) {
    const size_t place = size_t(std::max(0, slot));
    if (place >= ownMaterials.size()) ownMaterials.resize(place + 1);
    std::unique_ptr<Material>& own = ownMaterials[place];
    const Material* worn = SharedMaterial(slot);
    if (!own) own = std::make_unique<Material>();
    if (worn != own.get()) *own = worn ? *worn : Material();
    SetSharedMaterial(own.get(), int(place));
    return *own;
}

int MeshRenderer::BlendShapeCount() const { return mesh ? mesh->GetShape().blendShapes : 0; }
float MeshRenderer::Weight(int shape) const {
    return shape >= 0 && shape < int(weights.size()) ? weights[size_t(shape)] : 0;
}

void MeshRenderer::SetWeight(int shape, float weight) {
    if (shape < 0) return;
    // Shapes skipped by the growth get weight 0, as Weight reports for those beyond the end.
    if (shape >= int(weights.size())) weights.resize(size_t(shape) + 1);
    weights[size_t(shape)] = weight;
}

Mesh& MeshRenderer::SetMesh(const MeshBuilder& builder) {
    ownMesh = std::make_shared<Mesh>(builder);
    mesh = ownMesh.get();
    return *ownMesh;
}

Bounds MeshRenderer::LocalBounds() const { return mesh ? mesh->GetShape().bounds : Bounds(); }

Bounds MeshRenderer::WorldBounds() const {
    const Bounds local = LocalBounds();
    Bounds world{object->PointToWorld(local.min), object->PointToWorld(local.min)};
    // Bits 0, 1 and 2 of corner pick x, y and z. Corner 0 is the start value above, and all eight
    // count because in a turned box any of them can lie outermost.
    for (int corner = 1; corner < 8; ++corner) {
        const Vector3 p = object->PointToWorld({corner & 1 ? local.max.x : local.min.x,
            corner & 2 ? local.max.y : local.min.y, corner & 4 ? local.max.z : local.min.z});
        world.Include({p, p});
    }
    return world;
}
