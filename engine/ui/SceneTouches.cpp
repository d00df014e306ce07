// Fingers reach the things of the scene where no interface lies over them.
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"

static TouchLayer sceneLayer(100, [](Vector2 position, bool onlyFirst) {
    std::vector<Object*> found;
    const Camera* camera = Camera::Main();
    if (!camera) return found;
    const Ray ray = camera->ScreenToRay(position);
    RayHit hit;
    if (onlyFirst && Physics::Raycast(ray, camera->farthest, &hit)) found.push_back(hit.collider->object);
    if (!onlyFirst)
        for (const RayHit& each : Physics::RaycastAll(ray, camera->farthest)) found.push_back(each.collider->object);
    return found;
});
