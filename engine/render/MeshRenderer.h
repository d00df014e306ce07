#pragma once
#include "engine/render/Material.h"
#include "engine/scene/Component.h"
#include <memory>

class MeshBuilder;

// Shows a mesh where its object stands. Templates place it; all renderers of one mesh are drawn in one go.
class MeshRenderer : public Component {
public:
    const Mesh* mesh = nullptr;                 // by name or in words: "tub", "rounded box 1.8 .6 1.8"
    std::vector<const Material*> materials;     // by slot, shared: "toys/Red"; a missing one leaves the mesh's own
    std::vector<float> weights;                 // of blend shapes, 0 to 100
    float alpha = 1;
    int order = 0;                              // among clear things: higher ones lie on top
    bool isHole = false;                        // invisible, and hides all behind it: one looks through the ground
    float lift = 0;                             // drawn that much higher than its object stands
    bool shadowsGround = false;                 // for what never moves: part of the ground's soft shadow

    int MaterialCount() const;                  // slots of the mesh
    const Material* SharedMaterial(int slot = 0) const;     // what the slot wears; none without a mesh
    void SetSharedMaterial(const Material* material, int slot = 0);
    Material& OwnMaterial(int slot = 0);  // a copy for this renderer alone, made on first use: change it freely

    int BlendShapeCount() const;
    float Weight(int shape) const;
    void SetWeight(int shape, float weight);

    Mesh& SetMesh(const MeshBuilder& builder);  // a mesh for this renderer alone
    Bounds LocalBounds() const;
    Bounds WorldBounds() const;

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    std::vector<std::unique_ptr<Material>> ownMaterials;
    std::shared_ptr<Mesh> ownMesh;  // stays until its last picture is drawn
};
