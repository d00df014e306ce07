#pragma once
#include "engine/scene/Component.h"
#include "engine/spline/PathLine.h"

// A smooth path through control points, local to its object. Positions run from 0 to 1 by length.
class Spline : public Component {
public:
    std::vector<Vector3> points;
    bool isClosed = false;
    bool isStraight = false;                    // straight lines between points instead of curves
    float cornerRadius = 0;  // of straight lines: rounds their corners, so four points make a stadium

    Vector3 PositionAt(float t) const;  // in the world; t is clamped, or wraps on a closed path
    Quaternion RotationAt(float t) const;  // forward along the path, up as the object's
    float Length() const;  // in the world
    float NearestTo(Vector3 point) const;  // the t of the closest place
    void Rebuild() { line.Clear(); }  // after the points were changed

private:
    struct Place {
        Vector3 position{0};
        Quaternion rotation{1, 0, 0, 0};
    };
    const std::vector<Place>& Places() const;  // of the line, in the world; measured anew when the object has moved
    PathLine::Between Find(float t) const;

    mutable PathLine line;  // local; built when somebody first asks
    mutable std::vector<Place> places;
    mutable uint32_t seenPose = 0;
    mutable float length = 0;
};
