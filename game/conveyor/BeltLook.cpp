#include "game/conveyor/BeltLook.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/spline/Spline.h"
#include "game/shapes/BoardShapes.h"
#include <cmath>

TYPE_TABLE(BeltLook, Component, FIELD(path), FIELD(rails), FIELD(surface));

static constexpr float StepLength = 0.1f;       // short enough for round bends

void BeltLook::OnWake() {
    if (!path) return;
    const int steps = int(std::ceil(path->Length() / StepLength));
    shapes::Contour outline;                    // its z points toward the player
    for (int i = 0; i < steps; i++) {
        const Vector3 place = path->object->PointToLocal(path->PositionAt(float(i) / float(steps)));
        outline.push_back({place.x, -place.z});
    }
    if (rails) rails->SetMesh(BeltRails(outline));
    if (surface) surface->SetMesh(BeltSurface(outline));
}
