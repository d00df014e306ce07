#pragma once
#include "engine/scene/Component.h"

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
    void Rebuild() { samples.clear(); }         // after the points were changed

private:
    struct Sample {
        Vector3 position{0}, direction{0};
        float length = 0;                       // from the path's start to here
    };
    void Measure() const;
    void AddLines() const;
    void AddCurves() const;
    Sample At(float t) const;                   // local

    mutable std::vector<Sample> samples;        // empty until somebody asks
    mutable float worldLength = 0;
    mutable uint32_t measuredPose = 0;          // the object's pose version for which worldLength holds
};
