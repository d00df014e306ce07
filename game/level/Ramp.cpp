/*
 * Scrolls a material by shifting its offset each frame until the game has ended.
 */
#include "game/level/Ramp.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Time.h"
#include "game/level/LevelManager.h"
#include "game/shapes/BoardShapes.h"
#include <cmath>

TYPE_TABLE(Ramp, Component, FIELD(rampMaterial), FIELD(rampSpeed));

void Ramp::OnStart() {
    if (rampMaterial) rampMaterial->OwnMaterial().offset = rampVector;
}

void Ramp::OnFrame() {
    if (!rampMaterial || !LevelManager::instance || LevelManager::instance->IsGameEnded()) return;
    // The remainder keeps the offset within one rib distance, where the pattern repeats, so the
    // wrap doesn't show and the number never grows large.
    rampVector.x = std::fmod(rampVector.x - rampSpeed * BeltRibDistance * Time::Delta(), BeltRibDistance);
    rampMaterial->OwnMaterial().offset = rampVector;
}
