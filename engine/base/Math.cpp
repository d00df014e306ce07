/*
 * Compares and rounds floats, and converts between quaternions and angles in degrees. Euler and
 * EulerAngles share one order of turns, so a change to one needs the other changed too. Degenerate
 * input gets a fixed answer instead of NaN.
 */
#include "engine/base/Math.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <limits>

bool Approximately(float a, float b) {
    return std::abs(b - a) <
           std::max(1e-6f * std::max(std::abs(a), std::abs(b)), 8 * std::numeric_limits<float>::denorm_min());
}

// Clamps as double, since float can't hold the largest int. NaN would pass through the clamp, so
// it becomes 0 first.
int RoundToInt(float value) {
    constexpr double low = std::numeric_limits<int>::min(), high = std::numeric_limits<int>::max();
    return std::isnan(value) ? 0 : int(Clamp(std::nearbyint(double(value)), low, high));
}

Quaternion Euler(float x, float y, float z) {
    // Degrees to radians and halved in one step: 90 gives Pi / 4.
    const float half = Pi / 360;
    const Quaternion aboutX(std::cos(x * half), std::sin(x * half), 0, 0);
    const Quaternion aboutY(std::cos(y * half), 0, std::sin(y * half), 0);
    const Quaternion aboutZ(std::cos(z * half), 0, 0, std::sin(z * half));
    return aboutY * aboutX * aboutZ;
}
Quaternion Euler(Vector3 degrees) { return Euler(degrees.x, degrees.y, degrees.z); }

Vector3 EulerAngles(Quaternion q) {
    // Rounding can push this just past 1, where asin gives NaN.
    const float sinX = Clamp(2 * (q.w * q.x - q.y * q.z), -1.0f, 1.0f);
    Vector3 angles(std::asin(sinX), 0, 0);
    // Here y and z turn about the same line, so z stays 0: Euler(90, 30, 10) comes back as (90,
    // 20, 0).
    if (std::abs(sinX) > 0.99999f) {            // looking straight up or down: all of the turn is about y
        angles.y = std::atan2(sinX * 2 * (q.x * q.y - q.w * q.z), 1 - 2 * (q.y * q.y + q.z * q.z));
    } else {
        angles.y = std::atan2(2 * (q.x * q.z + q.w * q.y), 1 - 2 * (q.x * q.x + q.y * q.y));
        angles.z = std::atan2(2 * (q.x * q.y + q.w * q.z), 1 - 2 * (q.x * q.x + q.z * q.z));
    }
    for (int axis = 0; axis < 3; axis++) {
        float& angle = angles[axis];
        angle *= 180 / Pi;
        if (angle < 0) angle += 360;
        // A tiny negative angle plus 360 rounds to 360 itself.
        if (angle >= 360) angle = 0;
    }
    return angles;
}

Quaternion LookRotation(Vector3 forward, Vector3 up) {
    const float length = glm::length(forward);
    if (!(length > 1e-12f)) return Quaternion(1, 0, 0, 0);
    forward /= length;
    Vector3 right = glm::cross(up, forward);
    // With up along forward the cross product vanishes and can't be normalized, so another axis
    // stands in.
    if (glm::dot(right, right) < 1e-10f)
        right = glm::cross(std::abs(forward.y) < 0.9f ? Vector3(0, 1, 0) : Vector3(0, 0, -1), forward);
    right = glm::normalize(right);
    return glm::quat_cast(glm::mat3(right, glm::cross(forward, right), forward));
}
