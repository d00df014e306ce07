#include "engine/spline/Spline.h"

#include "engine/base/TypeTable.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(Spline, Component, FIELD(points), FIELD(isClosed), FIELD(isStraight), FIELD(cornerRadius));

static Vector3 Unit(Vector3 vector) {
    const float length = glm::length(vector);
    return length > 0 ? vector / length : Vector3(0);
}

void Spline::AddLines() const {
    const size_t count = points.size(), lines = isClosed ? count : count - 1;
    const auto corner = [&](size_t index) { return points[index % count]; };
    const auto isRounded = [&](size_t index) { return cornerRadius > 0 && (isClosed || (index > 0 && index + 1 < count)); };

    // How much of both lines at a corner its rounding takes away: at most half of the shorter one.
    const auto cut = [&](size_t index) {
        if (!isRounded(index)) return 0.0f;
        const Vector3 before = corner(index) - corner(index + count - 1), after = corner(index + 1) - corner(index);
        const float turn = std::acos(Clamp(glm::dot(Unit(before), Unit(after)), -1.0f, 1.0f));
        return std::min(cornerRadius * std::tan(std::min(turn, Pi * 0.999f) / 2), std::min(glm::length(before), glm::length(after)) / 2);
    };
    for (size_t i = 0; i < lines; i++) {
        const Vector3 from = corner(i), to = corner(i + 1), along = Unit(to - from);
        const float nextCut = cut((i + 1) % count);
        samples.push_back({from + along * cut(i), along});
        samples.push_back({to - along * nextCut, along});
        if (nextCut <= 0) continue;
        const Vector3 next = Unit(corner(i + 2) - to);
        const float turn = std::acos(Clamp(glm::dot(along, next), -1.0f, 1.0f)), radius = nextCut / std::tan(turn / 2);
        const Vector3 inward = Unit(next - along * glm::dot(along, next)), center = to - along * nextCut + inward * radius;
        const int steps = int(std::ceil(turn / (Pi / 60)));
        for (int step = 1; step < steps; step++) {
            const float angle = turn * float(step) / float(steps), sine = std::sin(angle), cosine = std::cos(angle);
            samples.push_back({center + (along * sine - inward * cosine) * radius, along * cosine + inward * sine});
        }
    }
    if (isClosed) samples.push_back(samples.front());
}

// Centripetal Catmull-Rom curves: they pass through all points and never loop between them.
void Spline::AddCurves() const {
    constexpr int steps = 24;
    const int count = int(points.size()), curves = isClosed ? count : count - 1;
    const auto point = [&](int index) {
        if (isClosed) return points[size_t((index + count) % count)];
        if (index < 0) return points[0] * 2.0f - points[1];
        if (index >= count) return points[size_t(count - 1)] * 2.0f - points[size_t(count - 2)];
        return points[size_t(index)];
    };
    for (int i = 0; i < curves; i++) {
        const Vector3 p0 = point(i - 1), p1 = point(i), p2 = point(i + 1), p3 = point(i + 2);
        const auto knot = [](Vector3 from, Vector3 to) { return std::max(std::sqrt(glm::length(to - from)), 1e-4f); };
        const float k0 = knot(p0, p1), k1 = knot(p1, p2), k2 = knot(p2, p3);
        const Vector3 start = ((p1 - p0) / k0 - (p2 - p0) / (k0 + k1) + (p2 - p1) / k1) * k1;
        const Vector3 end = ((p2 - p1) / k1 - (p3 - p1) / (k1 + k2) + (p3 - p2) / k2) * k1;
        for (int step = 0; step < steps + (i + 1 == curves); step++) {
            const float t = float(step) / steps, t2 = t * t, t3 = t2 * t;
            const Vector3 position = p1 * (2 * t3 - 3 * t2 + 1) + start * (t3 - 2 * t2 + t) + p2 * (3 * t2 - 2 * t3) + end * (t3 - t2);
            const Vector3 speed = (p1 - p2) * (6 * t2 - 6 * t) + start * (3 * t2 - 4 * t + 1) + end * (3 * t2 - 2 * t);
            samples.push_back({position, Unit(speed)});
        }
    }
}

void Spline::Measure() const {
    measuredPose = 0;
    if (points.size() < 2) samples.assign(1, {points.empty() ? Vector3(0) : points[0], Vector3(0)});
    else if (isStraight) AddLines();
    else AddCurves();
    for (size_t i = 1; i < samples.size(); i++) samples[i].length = samples[i - 1].length + glm::length(samples[i].position - samples[i - 1].position);
}

Spline::Sample Spline::At(float t) const {
    if (samples.empty()) Measure();
    if (!std::isfinite(t)) t = 0;
    t = isClosed && (t < 0 || t > 1) ? t - std::floor(t) : Clamp01(t);
    const float length = t * samples.back().length;
    const auto next = std::upper_bound(samples.begin(), samples.end(), length, [](float wanted, const Sample& sample) { return wanted < sample.length; });
    if (next == samples.end()) return samples.back();
    const Sample& before = next[-1];
    const float share = (length - before.length) / (next->length - before.length);
    return {Lerp(before.position, next->position, share), Lerp(before.direction, next->direction, share), length};
}

Vector3 Spline::PositionAt(float t) const { return object->PointToWorld(At(t).position); }
Vector3 Spline::DirectionAt(float t) const { return Unit(Vector3(object->ToWorld() * Vector4(At(t).direction, 0))); }
Quaternion Spline::RotationAt(float t) const { return LookRotation(DirectionAt(t), Vector3(object->ToWorld()[1])); }

float Spline::Length() const {
    if (samples.empty()) Measure();
    if (measuredPose == object->PoseVersion()) return worldLength;
    measuredPose = object->PoseVersion();
    worldLength = 0;
    const Matrix& toWorld = object->ToWorld();
    for (size_t i = 1; i < samples.size(); i++) worldLength += glm::length(Vector3(toWorld * Vector4(samples[i].position - samples[i - 1].position, 0)));
    return worldLength;
}

float Spline::NearestTo(Vector3 point) const {
    if (samples.empty()) Measure();
    const Vector3 local = object->PointToLocal(point);
    float nearest = INFINITY, length = 0;
    for (size_t i = 1; i < samples.size(); i++) {
        const Vector3 from = samples[i - 1].position, line = samples[i].position - from;
        const float square = glm::dot(line, line), share = square > 0 ? Clamp01(glm::dot(local - from, line) / square) : 0;
        const Vector3 away = from + line * share - local;
        if (const float distance = glm::dot(away, away); distance < nearest) {
            nearest = distance;
            length = Lerp(samples[i - 1].length, samples[i].length, share);
        }
    }
    return samples.back().length > 0 ? length / samples.back().length : 0;
}
