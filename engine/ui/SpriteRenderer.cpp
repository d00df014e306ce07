/*
 * Draws flat pictures in the scene as quads. Enabling a component enters it in SceneDrawing and
 * disabling takes it out. Paint, registered by the static at the end, walks the entered ones for a
 * camera and hands the corners of those it sees to the Painter.
 */
#include "engine/ui/SpriteRenderer.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/render/CameraLayer.h"
#include "engine/render/Painter.h"
#include "engine/render/SceneDrawing.h"
#include "engine/ui/Sprite.h"

TYPE_TABLE(
    SpriteRenderer, Component, FIELD(sprite), FIELD(color), FIELD(size), FIELD(facesEye), FIELD(glow), FIELD(order));

void SpriteRenderer::OnEnable() { SceneDrawing::Add(this); }
void SpriteRenderer::OnDisable() { SceneDrawing::Remove(this); }

static void Paint(Painter& painter, const Camera& camera) {
    for (const SpriteRenderer* renderer : *SceneDrawing::shown<SpriteRenderer>) {
        const Sprite* sprite = renderer->sprite;
        if (!sprite || renderer->color.a <= 0 || !camera.Sees(renderer)) continue;
        const Matrix& place = renderer->object->ToWorld();
        // A size of 0 falls back for that axis alone: a picture 250 pixels wide becomes 2.5 units,
        // before the object's matrix stretches it.
        const Vector2 size(renderer->size.x > 0 ? renderer->size.x : float(sprite->width) / 100,
            renderer->size.y > 0 ? renderer->size.y : float(sprite->height) / 100);
        Vector3 right = Vector3(place[0]) * (size.x / 2), up = Vector3(place[1]) * (size.y / 2);
        // Only the directions come from the camera; the lengths stay as size and the object's
        // matrix made them.
        if (renderer->facesEye)
            right = camera.object->Right() * glm::length(right), up = camera.object->Up() * glm::length(up);
        const Vector3 middle(place[3]);
        painter.DrawPicture(sprite->Whole(),
            {.corners = {middle - right + up, middle + right + up, middle + right - up, middle - right - up},
                .tint = renderer->color,
                .glow = renderer->glow},
            renderer->order);
    }
}
static SceneThings sprites(&Paint);
