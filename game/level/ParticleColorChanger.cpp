#include "game/level/ParticleColorChanger.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"

TYPE_TABLE(ParticleColorChanger, Component);

void ParticleColorChanger::ChangeColor(Color color) {
    for (Particles* particles : object->GetAllInChildren<Particles>()) particles->color = color;
}
