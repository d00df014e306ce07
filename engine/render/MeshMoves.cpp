/*
 * Builds each tween from two closures, one reading a value of the renderer and one writing it
 * back, and sets the renderer as its target. The closures hold the bare pointer, so the renderer
 * must still be there whenever one of them runs.
 */
#include "engine/render/MeshMoves.h"

#include "engine/render/MeshRenderer.h"

Tween& MeshMoves::BlendShape(MeshRenderer* mesh, int shape, float to, float seconds) {
    return Tweens::To(
        [=] { return mesh->Weight(shape); }, [=](float weight) { mesh->SetWeight(shape, weight); }, to, seconds)
        .SetTarget(mesh);
}
Tween& MeshMoves::Fade(MeshRenderer* mesh, float to, float seconds) {
    return Tweens::To([=] { return mesh->alpha; }, [=](float alpha) { mesh->alpha = alpha; }, to, seconds)
        .SetTarget(mesh);
}
Tween& MeshMoves::Recolor(MeshRenderer* mesh, Color to, float seconds, int slot) {
    // Even reading goes through OwnMaterial, so the slot has its own copy before a color is
    // written.
    return Tweens::To([=] { return mesh->OwnMaterial(slot).color; },
        [=](Color color) { mesh->OwnMaterial(slot).SetColor(color); }, to, seconds)
        .SetTarget(mesh);
}
Tween& MeshMoves::Offset(MeshRenderer* mesh, Vector2 to, float seconds, int slot) {
    return Tweens::To([=] { return mesh->OwnMaterial(slot).offset; },
        [=](Vector2 offset) { mesh->OwnMaterial(slot).offset = offset; }, to, seconds)
        .SetTarget(mesh);
}
