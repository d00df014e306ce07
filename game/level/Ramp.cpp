#include "game/level/Ramp.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Time.h"
#include "game/level/LevelManager.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(Ramp, Component, FIELD(rampMaterial), FIELD(rampSpeed));

void Ramp::OnStart() {
    if (rampMaterial) rampMaterial->OwnMaterial().offset = rampVector;
}

void Ramp::OnFrame() {
    if (!rampMaterial || !LevelManager::instance || LevelManager::instance->IsGameEnded()) return;
    rampVector.y += rampSpeed * Time::Delta();
    rampMaterial->OwnMaterial().offset = rampVector;
}
