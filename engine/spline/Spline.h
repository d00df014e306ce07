#pragma once
#include "engine/scene/Component.h"
#include "engine/spline/PathLine.h"

// A smooth path through control points, local to its object. Positions run from 0 to 1 by length.
class Spline : public Component {
public:
    std::vector<Vector3> points;
    bool isClosed = false;
    bool isStraight = false;                    // straight lines between points instead of curves
    float cornerRadius = 0;                     // of straight lines: rounds their corners, so four points make a stadium

    Vector3 PositionAt(float t) const;          // in the world; t is clamped, or wraps on a closed path
    Quaternion RotationAt(float t) const;       // forward along the path, up as the object's
    Vector3 DirectionAt(float t) const;
    float Length() const;                       // in the world
    float NearestTo(Vector3 point) const;       // the t of the closest place
    void Rebuild() { line.Clear(); }         // after the points were changed

private:
    const PathLine& Line() const;               // built when somebody first asks
    PathLine::Place At(float t) const;          // local

    mutable PathLine line;
    mutable float worldLength = 0;
    mutable uint32_t measuredPose = 0;          // the object's pose version for which worldLength holds
};
