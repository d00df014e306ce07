#pragma once
#include <glm/ext/quaternion_float.hpp>
#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

using Vector2 = glm::vec2;
using Vector3 = glm::vec3;
using Vector4 = glm::vec4;
using Vector2Int = glm::ivec2;
using Quaternion = glm::quat;                   // identity is Quaternion(1, 0, 0, 0): w first
using Matrix = glm::mat4;

// sRGB as it is on the screen, 0 to 1.
struct Color {
    float r = 1, g = 1, b = 1, a = 1;
    constexpr Color() = default;
    constexpr Color(float red, float green, float blue, float alpha = 1) : r(red), g(green), b(blue), a(alpha) {}
    static constexpr Color Hex(uint32_t rgb, float alpha = 1) {
        return {float(rgb >> 16 & 255) / 255, float(rgb >> 8 & 255) / 255, float(rgb & 255) / 255, alpha};
    }
    constexpr Color WithAlpha(float alpha) const { return {r, g, b, alpha}; }
    bool operator==(const Color&) const = default;
};

struct Bounds {
    Vector3 min{0}, max{0};
    Vector3 Center() const { return (min + max) * 0.5f; }
    Vector3 Size() const { return max - min; }
    void Include(const Bounds& other) {
        min = glm::min(min, other.min);
        max = glm::max(max, other.max);
    }
};

constexpr float Pi = 3.14159265358979f;
inline float Lerp(float from, float to, float t) { return from + (to - from) * t; }
inline Vector3 Lerp(Vector3 from, Vector3 to, float t) { return from + (to - from) * t; }
inline Color Lerp(Color from, Color to, float t) {
    return {Lerp(from.r, to.r, t), Lerp(from.g, to.g, t), Lerp(from.b, to.b, t), Lerp(from.a, to.a, t)};
}
// Where the bounds are crossed, low holds for what is below it.
template <class T> T Clamp(T value, T low, T high) { return value < low ? low : value > high ? high : value; }
inline float Clamp01(float value) { return Clamp(value, 0.0f, 1.0f); }

// Difference below max(1e-6 x the larger magnitude, 8 x the smallest positive float).
bool Approximately(float a, float b);
int RoundToInt(float value);                    // halves go to the even number
Quaternion Euler(Vector3 degrees);              // turns about z, then x, then y
Quaternion Euler(float x, float y, float z);
Vector3 EulerAngles(Quaternion rotation);       // degrees, 0 to 360
// Turns +z to forward and +y towards up; none for no direction.
Quaternion LookRotation(Vector3 forward, Vector3 up = Vector3(0, 1, 0));
