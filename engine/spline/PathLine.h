#pragma once
#include "engine/base/Math.h"
#include <vector>

// A line through control points, measured, so that a place on it is found by the share of its length.
class PathLine {
public:
    struct Place {
        Vector3 position{0}, direction{0};
        float length = 0;                       // from the line's start to here
    };
    void BuildCurves(const std::vector<Vector3>& points, bool isClosed);        // through all points, without loops between them
    void BuildLines(const std::vector<Vector3>& points, bool isClosed, float cornerRadius);
    void Clear() { places.clear(); }
    bool IsEmpty() const { return places.empty(); }

    Place At(float share) const;                // 0 to 1; not for an empty line
    float Length() const { return places.back().length; }
    const std::vector<Place>& Places() const { return places; }

private:
    void Measure();
    std::vector<Place> places;
};
