#pragma once
#include <cstdint>
#include <vector>

// How a value gets from its start to its end. Flash leads there and back.
enum class Ease : uint8_t {
    Linear,
    InSine,
    OutSine,
    InOutSine,
    InQuad,
    OutQuad,
    InOutQuad,
    InCubic,
    OutCubic,
    InOutCubic,
    InQuart,
    OutQuart,
    InOutQuart,
    InQuint,
    OutQuint,
    InOutQuint,
    InExpo,
    OutExpo,
    InOutExpo,
    InBack,
    OutBack,
    InOutBack,
    InBounce,
    OutBounce,
    InOutBounce,
    Flash
};
float Evaluate(Ease ease, float t);             // t from 0 to 1

// Keyed values over time, as settings files hold them; smooth between keys, clamped outside.
struct CurveKey {
    float time = 0, value = 0, inTangent = 0, outTangent = 0;
};
struct Curve {
    std::vector<CurveKey> keys;
    float Evaluate(float time) const;
};
