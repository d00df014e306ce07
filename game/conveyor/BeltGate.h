#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Stands at a place on the path of a belt and hears of every point that passes. Colliders would tell the same, but
// to measure dozens of them in each step took more time than all the rest of a level.
class BeltGate : public Component {
public:
    virtual void OnPointPassed(Object* point) = 0;          // within a fixed step; the point stands where it passed

    struct Place {
        float at = 0;                           // 0 to 1 on the path
        Ref<BeltGate> gate;
        bool LiesBetween(float from, float to) const { return (at < from ? at + 1 : at) < to; }  // to: past 1, too
    };
    static uint32_t Changes();  // how often gates came or went
    static std::vector<Place> On(const Spline& path);  // those that the path runs through

protected:
    void OnEnable() override;
    void OnDisable() override;  // whoever overrides these calls them too
};
