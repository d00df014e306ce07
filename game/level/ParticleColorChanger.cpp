/*
 * Colours the particle systems on and below its object; those with a mesh share one material,
 * which this component owns and must outlive.
 */
#include "game/level/ParticleColorChanger.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"

TYPE_TABLE(ParticleColorChanger, Component);

void ParticleColorChanger::ChangeColor(Color color) {
    dye.SetColor(color);
    for (Particles* particles : object->GetAllInChildren<Particles>()) {
        particles->color = color;
        if (particles->look.mesh) particles->look.materials = {&dye};
    }
}
