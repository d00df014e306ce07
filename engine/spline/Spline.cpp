/*
 * Turns the control points into a line in the object's space and keeps a copy of its places in the
 * world, from which positions, rotations and distances are worked out. The public queries go
 * through Places() first, which renews the copy when the line was cleared or the object's pose has
 * changed. Entry i of the copy belongs to entry i of the line, so an index found in one serves the
 * other.
 */
#include "engine/spline/Spline.h"

#include "engine/base/TypeTable.h"
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/mat3x3.hpp>

TYPE_TABLE(Spline, Component, FIELD(points), FIELD(isClosed), FIELD(isStraight), FIELD(cornerRadius));

const std::vector<Spline::Place>& Spline::Places() const {
    const uint32_t pose = object->PoseVersion();
    if (!line.IsEmpty() && seenPose == pose) return places;
    if (line.IsEmpty())
        isStraight ? line.BuildLines(points, isClosed, cornerRadius) : line.BuildCurves(points, isClosed);
    seenPose = pose;
    const Matrix& toWorld = object->ToWorld();
    places.clear();
    length = 0;
    for (const PathLine::Place& local : line.Places()) {
        const Vector3 position = object->PointToWorld(local.position),
                      direction = Unit(glm::mat3(toWorld) * local.direction);
        // Measured between world places, because the object's scale changes the length.
        if (!places.empty()) length += glm::length(position - places.back().position);
        places.push_back({position, LookRotation(direction, Vector3(toWorld[1]))});
    }
    return places;
}

PathLine::Between Spline::Find(float t) const {
    // On a closed path 1.25 becomes 0.25 and -0.25 becomes 0.75; exactly 1 stays and means the
    // end.
    return line.Find(isClosed && (t < 0 || t > 1) ? t - std::floor(t) : t);
}

Vector3 Spline::PositionAt(float t) const {
    const auto& places = Places();
    const auto [at, part] = Find(t);
    return Lerp(places[at].position, places[at + 1].position, part);
}
Quaternion Spline::RotationAt(float t) const {
    const auto& places = Places();
    const auto [at, part] = Find(t);
    const Quaternion &from = places[at].rotation, &to = places[at + 1].rotation;
    // A quaternion and its negative are the same turn; the sign is flipped so that the blend takes
    // the shorter way.
    return glm::normalize(from * (1 - part) + to * (glm::dot(from, to) < 0 ? -part : part));
}

float Spline::Length() const {
    Places();
    return length;
}

float Spline::NearestTo(Vector3 point) const {
    const auto& places = Places();
    float nearest = INFINITY, found = 0;
    for (size_t i = 1; i < places.size(); i++) {
        const Vector3 from = places[i - 1].position, way = places[i].position - from;
        const float square = glm::dot(way, way), share = square > 0 ? Clamp01(glm::dot(point - from, way) / square) : 0;
        const Vector3 away = from + way * share - point;
        if (const float distance = glm::dot(away, away); distance < nearest) {
            nearest = distance;
            // Local lengths, since t is a share of the local line, not of the world one.
            found = Lerp(line.Places()[i - 1].length, line.Places()[i].length, share);
        }
    }
    return line.Length() > 0 ? found / line.Length() : 0;
}
