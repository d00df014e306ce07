#pragma once
#include "engine/scene/Component.h"

// A smooth path through control points, local to its object. Positions run from 0 to 1 by length.
class Spline : public Component {
public:
    std::vector<Vector3> points;
    bool isClosed = false;
    bool isStraight = false;                    // straight lines between points instead of curves

    Vector3 PositionAt(float t) const;          // in the world; t is clamped, or wraps on a closed path
    Quaternion RotationAt(float t) const;       // forward along the path, up as the object's
    Vector3 DirectionAt(float t) const;
    float Length() const;                       // in the world
    float NearestTo(Vector3 point) const;       // the t of the closest place
    void Rebuild();                             // after the points were changed

protected:
    void OnWake() override;

private:
    void Measure() const;
    mutable std::vector<float> lengths;         // local length up to each sample
    mutable std::vector<Vector3> samples;
};
