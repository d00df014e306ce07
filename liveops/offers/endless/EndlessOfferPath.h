#pragma once
#include "engine/base/Math.h"
#include <array>

// A way of straight lines and arcs, each beginning where the last one ends. Nothing here allocates.
class EndlessOfferPath {
public:
    void Begin(Vector2 start);
    void AddLine(Vector2 end);
    void AddArc(Vector2 center, float radius, float startDegrees, float sweepDegrees);

    int SegmentCount() const { return _pathSegmentCount; }
    float Length() const { return _pathLength; }
    void EvaluatePath(float distance, Vector2& position, Vector2& tangent) const;   // it must have a segment
    float ProjectToPath(Vector2 point) const;   // how far along it comes nearest

private:
    struct PathSegment {
        bool IsArc = false;
        Vector2 Start{0}, End{0}, Center{0};
        float StartAngleRadians = 0, SweepRadians = 0, StartDistance = 0, Length = 0;

        Vector2 PointAt(float share) const;
        Vector2 TangentAt(float share) const;
        float NearestShare(Vector2 point) const;
    };
    void Add(PathSegment segment);

    std::array<PathSegment, 16> _pathSegments;  // more are dropped
    int _pathSegmentCount = 0;
    float _pathLength = 0;
    Vector2 lastPoint{0};
};
