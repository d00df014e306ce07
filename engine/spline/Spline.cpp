#include "engine/spline/Spline.h"

#include "engine/base/TypeTable.h"
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(Spline, Component, FIELD(points), FIELD(isClosed), FIELD(isStraight), FIELD(cornerRadius));

static Vector3 Unit(Vector3 vector) {
    const float length = glm::length(vector);
    return length > 0 ? vector / length : Vector3(0);
}

const PathLine& Spline::Line() const {
    if (!line.IsEmpty()) return line;
    measuredPose = 0;
    if (isStraight) line.BuildLines(points, isClosed, cornerRadius);
    else line.BuildCurves(points, isClosed);
    return line;
}

PathLine::Place Spline::At(float t) const {
    if (!std::isfinite(t)) t = 0;
    return Line().At(isClosed && (t < 0 || t > 1) ? t - std::floor(t) : t);
}

Vector3 Spline::PositionAt(float t) const { return object->PointToWorld(At(t).position); }
Vector3 Spline::DirectionAt(float t) const { return Unit(Vector3(object->ToWorld() * Vector4(At(t).direction, 0))); }
Quaternion Spline::RotationAt(float t) const { return LookRotation(DirectionAt(t), Vector3(object->ToWorld()[1])); }

float Spline::Length() const {
    const auto& places = Line().Places();
    if (measuredPose == object->PoseVersion()) return worldLength;
    measuredPose = object->PoseVersion();
    worldLength = 0;
    const Matrix& toWorld = object->ToWorld();
    for (size_t i = 1; i < places.size(); i++) worldLength += glm::length(Vector3(toWorld * Vector4(places[i].position - places[i - 1].position, 0)));
    return worldLength;
}

float Spline::NearestTo(Vector3 point) const {
    const auto& places = Line().Places();
    const Vector3 local = object->PointToLocal(point);
    float nearest = INFINITY, length = 0;
    for (size_t i = 1; i < places.size(); i++) {
        const Vector3 from = places[i - 1].position, line = places[i].position - from;
        const float square = glm::dot(line, line), share = square > 0 ? Clamp01(glm::dot(local - from, line) / square) : 0;
        const Vector3 away = from + line * share - local;
        if (const float distance = glm::dot(away, away); distance < nearest) {
            nearest = distance;
            length = Lerp(places[i - 1].length, places[i].length, share);
        }
    }
    return places.back().length > 0 ? length / places.back().length : 0;
}
