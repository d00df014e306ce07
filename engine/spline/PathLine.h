#pragma once
#include "engine/base/Math.h"
#include <cstdint>
#include <vector>

Vector3 Unit(Vector3 vector);                   // of length 1; a vector without length stays as it is

// A line through control points, measured, so that a place on it is found by the share of its length.
class PathLine {
public:
    struct Place {
        Vector3 position{0}, direction{0};
        float length = 0;                       // from the line's start to here
    };
    // Through all points, without loops between them.
    void BuildCurves(const std::vector<Vector3>& points, bool isClosed);
    void BuildLines(const std::vector<Vector3>& points, bool isClosed, float cornerRadius);
    void Clear() { places.clear(); }
    bool IsEmpty() const { return places.empty(); }

    Place At(float share) const;                // 0 to 1; not for an empty line
    // A spot between two places: the one before it, and its share of the way to the next one.
    struct Between {
        size_t place = 0;
        float part = 0;
    };
    Between Find(float share) const;
    float Length() const { return places.back().length; }
    const std::vector<Place>& Places() const { return places; }

private:
    void Measure();
    std::vector<Place> places;                  // at least two, unless the line is empty
    std::vector<uint32_t> guide;                // for equal shares of the length: the place before it
};
