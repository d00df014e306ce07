/*
 * Builds a route from lines and arcs and converts between a distance along it and a point. Begin
 * resets it, AddLine and AddArc append segments that each know their starting distance, and then
 * EvaluatePath and ProjectToPath can search them.
 */
#include "liveops/offers/endless/EndlessOfferPath.h"
#include <cmath>

static Vector2 Outward(float radians) { return {std::cos(radians), std::sin(radians)}; }

void EndlessOfferPath::Begin(Vector2 start) {
    _pathSegmentCount = 0;
    _pathLength = 0;
    lastPoint = start;
}

void EndlessOfferPath::AddLine(Vector2 end) {
    Add({.Start = lastPoint, .End = end, .Length = glm::length(end - lastPoint)});
}

// Doesn't read lastPoint: the caller must choose center and angle so that the arc starts there.
// Center (0, 0), radius 10, start 0 and sweep 90 run from (10, 0) to (0, 10), with length 15.7.
void EndlessOfferPath::AddArc(Vector2 center, float radius, float startDegrees, float sweepDegrees) {
    const float start = startDegrees * Pi / 180, sweep = sweepDegrees * Pi / 180;
    Add({.IsArc = true,
        .Start = center + radius * Outward(start),
        .End = center + radius * Outward(start + sweep),
        .Center = center,
        .StartAngleRadians = start,
        .SweepRadians = sweep,
        .Length = std::abs(sweep) * radius});
}

void EndlessOfferPath::Add(PathSegment segment) {
    // Lengths are divisors further down, so segments of almost no length are left out. A dropped
    // segment leaves lastPoint unchanged.
    if (segment.Length < 0.001f || _pathSegmentCount == int(_pathSegments.size())) return;
    segment.StartDistance = _pathLength;
    _pathSegments[size_t(_pathSegmentCount++)] = segment;
    _pathLength += segment.Length;
    lastPoint = segment.End;
}

Vector2 EndlessOfferPath::PathSegment::PointAt(float share) const {
    if (!IsArc) return glm::mix(Start, End, share);
    // The radius isn't stored; it is length over sweep, as in 15.7 / 1.57 = 10.
    return Center + Length / std::abs(SweepRadians) * Outward(StartAngleRadians + SweepRadians * share);
}

Vector2 EndlessOfferPath::PathSegment::TangentAt(float share) const {
    if (!IsArc) return (End - Start) / Length;
    // A quarter turn ahead of the radius, in the direction of the sweep.
    return Outward(StartAngleRadians + SweepRadians * share + std::copysign(Pi / 2, SweepRadians));
}

float EndlessOfferPath::PathSegment::NearestShare(Vector2 point) const {
    if (!IsArc) return Clamp01(glm::dot(point - Start, End - Start) / (Length * Length));
    const float turned = std::atan2(point.y - Center.y, point.x - Center.x) - StartAngleRadians;
    // The remainder brings the angle into -Pi to Pi: from 170 to -170 degrees is -340, which
    // becomes 20.
    return Clamp01(std::remainder(turned, 2 * Pi) / SweepRadians);
}

void EndlessOfferPath::EvaluatePath(float distance, Vector2& position, Vector2& tangent) const {
    const PathSegment *segment = _pathSegments.data(), *last = segment + _pathSegmentCount - 1;
    while (segment < last && segment->StartDistance + segment->Length < distance) segment++;
    // With segments of 100 and 50, distance 120 gives share 0.4 of the second. Distances outside
    // the path stop at its ends.
    const float share = Clamp01((distance - segment->StartDistance) / segment->Length);
    position = segment->PointAt(share);
    tangent = segment->TangentAt(share);
}

float EndlessOfferPath::ProjectToPath(Vector2 point) const {
    float distance = 0, nearest = INFINITY;
    for (size_t i = 0; i < size_t(_pathSegmentCount); i++) {
        const PathSegment& segment = _pathSegments[i];
        const float share = segment.NearestShare(point), away = glm::length(segment.PointAt(share) - point);
        // On a tie the earlier segment wins.
        if (away >= nearest) continue;
        nearest = away;
        distance = segment.StartDistance + segment.Length * share;
    }
    return distance;
}
