/*
 * Casts rays backwards and to both sides on every second frame, and removes its object once one of
 * them meets neither a "Block" nor a bucket.
 */
#include "game/level/NavmeshBlocker.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Time.h"
#include "game/board/buckets/Bucket.h"

TYPE_TABLE(NavmeshBlocker, Component, FIELD(rayDistance), FIELD(rayLayerMask));

void NavmeshBlocker::OnFrame() {
    if (framesSeen < 2) {
        framesSeen++;
        return;
    }
    if (Time::FrameCount() % 2 != 0) return;
    for (Vector3 way : {-object->Forward(), object->Right(), -object->Right()}) {
        RayHit hit;
        const bool isBlocked = Physics::Raycast({Position(), way}, rayDistance, &hit, uint32_t(rayLayerMask)) &&
                               (hit.collider->object->tag == "Block" || hit.collider->Get<Bucket>());
        // One open side is enough, so the remaining rays are skipped.
        if (!isBlocked) return object->Destroy();
    }
}
