/*
 * Turns control points into a dense row of places, each with position, direction and distance from
 * the start, and finds spots on it by share of the length. BuildLines makes straight pieces with
 * arcs at the corners, BuildCurves a smooth curve through all points. Both end in Measure, which
 * fills in the distances and the guide that Find needs, so places must not change without it.
 */
#include "engine/spline/PathLine.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

Vector3 Unit(Vector3 vector) {
    const float length = glm::length(vector);
    return length > 0 ? vector / length : Vector3(0);
}

void PathLine::BuildLines(const std::vector<Vector3>& points, bool isClosed, float cornerRadius) {
    places.clear();
    if (points.size() < 2) return BuildCurves(points, isClosed);
    const size_t count = points.size(), lines = isClosed ? count : count - 1;
    const auto corner = [&](size_t index) { return points[index % count]; };
    const auto isRounded = [&](size_t index) {
        return cornerRadius > 0 && (isClosed || (index > 0 && index + 1 < count));
    };

    // How much of both lines at a corner its rounding takes away: at most half of the shorter one.
    const auto cut = [&](size_t index) {
        if (!isRounded(index)) return 0.0f;
        // Adding count before subtracting 1 keeps the unsigned index from wrapping at corner 0.
        const Vector3 before = corner(index) - corner(index + count - 1), after = corner(index + 1) - corner(index);
        // Rounding can push the product just past 1, where acos has no answer.
        const float turn = std::acos(Clamp(glm::dot(Unit(before), Unit(after)), -1.0f, 1.0f));
        // A right angle with radius 1 cuts tan(45 degrees) = 1 from both lines. If the shorter is
        // 1 long, only 0.5 is cut, so that the cuts at its two ends never overlap. The cap on the
        // turn keeps the tangent finite when the line doubles back.
        return std::min(cornerRadius * std::tan(std::min(turn, Pi * 0.999f) / 2),
            std::min(glm::length(before), glm::length(after)) / 2);
    };
    for (size_t i = 0; i < lines; i++) {
        const Vector3 from = corner(i), to = corner(i + 1), along = Unit(to - from);
        const float nextCut = cut((i + 1) % count);
        places.push_back({from + along * cut(i), along});
        places.push_back({to - along * nextCut, along});
        // Also skips corners without a turn, where the radius below would divide by zero.
        if (nextCut <= 0) continue;
        const Vector3 next = Unit(corner(i + 2) - to);
        // Worked out again from the cut, because a short line may have made the arc smaller than
        // cornerRadius.
        const float turn = std::acos(Clamp(glm::dot(along, next), -1.0f, 1.0f)), radius = nextCut / std::tan(turn / 2);
        const Vector3 inward = Unit(next - along * glm::dot(along, next)),
                      center = to - along * nextCut + inward * radius;
        // At most 3 degrees a step, so a right angle takes about 30. The loop leaves out both ends
        // of the arc, which are the ends of the straight pieces.
        const int steps = int(std::ceil(turn / (Pi / 60)));
        for (int step = 1; step < steps; step++) {
            const float angle = turn * float(step) / float(steps), sine = std::sin(angle), cosine = std::cos(angle);
            places.push_back({center + (along * sine - inward * cosine) * radius, along * cosine + inward * sine});
        }
    }
    // Repeats the start, so that the way back to it is measured as well.
    if (isClosed) places.push_back(Place(places.front()));
    Measure();
}

// Centripetal Catmull-Rom curves.
void PathLine::BuildCurves(const std::vector<Vector3>& points, bool isClosed) {
    places.clear();
    if (points.size() < 2) {
        // Two equal places give a line of length 0, on which Find still has a next place to look
        // at.
        places.assign(2, {points.empty() ? Vector3(0) : points[0]});
        return Measure();
    }
    constexpr int steps = 24;
    const int count = int(points.size()), curves = isClosed ? count : count - 1;
    const auto point = [&](int index) {
        if (isClosed) return points[size_t((index + count) % count)];
        // An open line has no neighbour beyond its ends, so one is mirrored: points at 0 and 3 get
        // another at -3.
        if (index < 0) return points[0] * 2.0f - points[1];
        if (index >= count) return points[size_t(count - 1)] * 2.0f - points[size_t(count - 2)];
        return points[size_t(index)];
    };
    for (int i = 0; i < curves; i++) {
        const Vector3 p0 = point(i - 1), p1 = point(i), p2 = point(i + 1), p3 = point(i + 2);
        // The square root of the distance is what makes the curve centripetal; the lower bound
        // prevents a division by zero when points coincide.
        const auto knot = [](Vector3 from, Vector3 to) { return std::max(std::sqrt(glm::length(to - from)), 1e-4f); };
        const float k0 = knot(p0, p1), k1 = knot(p1, p2), k2 = knot(p2, p3);
        // Multiplied by k1 because t runs from 0 to 1 over the piece, not over its knot length.
        const Vector3 start = ((p1 - p0) / k0 - (p2 - p0) / (k0 + k1) + (p2 - p1) / k1) * k1;
        const Vector3 end = ((p2 - p1) / k1 - (p3 - p1) / (k1 + k2) + (p3 - p2) / k2) * k1;
        // Each curve leaves its end to the start of the next; only the last adds it. Three open
        // points make 24 + 25 = 49 places.
        for (int step = 0; step < steps + (i + 1 == curves); step++) {
            const float t = float(step) / steps, t2 = t * t, t3 = t2 * t;
            const Vector3 position =
                p1 * (2 * t3 - 3 * t2 + 1) + start * (t3 - 2 * t2 + t) + p2 * (3 * t2 - 2 * t3) + end * (t3 - t2);
            const Vector3 speed = (p1 - p2) * (6 * t2 - 6 * t) + start * (3 * t2 - 4 * t + 1) + end * (3 * t2 - 2 * t);
            places.push_back({position, Unit(speed)});
        }
    }
    Measure();
}

void PathLine::Measure() {
    for (size_t i = 1; i < places.size(); i++)
        places[i].length = places[i - 1].length + glm::length(places[i].position - places[i - 1].position);
    // With places at lengths 0, 1, 4 and 10 the guide stands for 0, 2.5, 5 and 7.5 and holds 0, 1,
    // 2, 2.
    guide.resize(places.size());
    size_t at = 0;
    for (size_t i = 0; i < guide.size(); i++) {
        const float length = Length() * float(i) / float(guide.size());
        while (at + 2 < places.size() && places[at + 1].length <= length) at++;
        guide[i] = uint32_t(at);
    }
}

PathLine::Between PathLine::Find(float share) const {
    share = share > 0 ? std::min(share, 1.0f) : 0;          // 0 also for what is no number
    const float length = share * Length();
    // A share of 1 would point past the end of the guide, hence the limit. In the example above,
    // 0.5 means length 5 and starts at place 2, which gives a part of (5 - 4) / 6.
    size_t at = guide[std::min(size_t(share * float(guide.size())), guide.size() - 1)];
    while (at > 0 && places[at].length > length) at--;      // rounding
    while (at + 2 < places.size() && places[at + 1].length <= length) at++;
    const float step = places[at + 1].length - places[at].length;
    // Two places at the same spot have no way between them, so the first is taken.
    return {at, step > 0 ? (length - places[at].length) / step : 0};
}

PathLine::Place PathLine::At(float share) const {
    const auto [at, part] = Find(share);
    const Place &from = places[at], &to = places[at + 1];
    return {Lerp(from.position, to.position, part), Lerp(from.direction, to.direction, part),
        Lerp(from.length, to.length, part)};
}
