#include "game/conveyor/BeltGate.h"
#include "engine/base/PerRun.h"
#include "engine/spline/Spline.h"
#include <glm/geometric.hpp>

namespace {
struct Gates {
    std::vector<Ref<BeltGate>> all;
    uint32_t changes = 1;
};
}
static PerRun<Gates> gates;
static constexpr float Reach = 0.3f;            // from the path to the gate

void BeltGate::OnEnable() {
    gates->all.push_back(this);
    gates->changes++;
}

void BeltGate::OnDisable() {
    std::erase(gates->all, this);
    gates->changes++;
}

uint32_t BeltGate::Changes() { return gates->changes; }

std::vector<BeltGate::Place> BeltGate::On(const Spline& path) {
    std::vector<Place> places;
    for (BeltGate* gate : gates->all) {
        const float at = path.NearestTo(gate->Position());
        if (glm::distance(path.PositionAt(at), gate->Position()) < Reach) places.push_back({at, gate});
    }
    return places;
}
