/*
 * Computes easing and keyed curves. Only the "in" form of each easing family is written out; the
 * out and in-out forms are made by mirroring it, which depends on the order of the enum. A curve
 * finds the two keys around a time and blends them with a cubic that respects their tangents.
 */
#include "engine/tween/Ease.h"

#include "engine/base/Math.h"
#include "engine/base/TypeTable.h"
#include <algorithm>
#include <cmath>

RECORD_TABLE(CurveKey, FIELD(time), FIELD(value), FIELD(inTangent), FIELD(outTangent));
RECORD_TABLE(Curve, FIELD(keys));

static float In(Ease ease, float t) {
    constexpr float overshoot = 1.70158f;
    switch (ease) {
        case Ease::InSine: return 1 - std::cos(t * Pi / 2);
        case Ease::InQuad: return t * t;
        case Ease::InCubic: return t * t * t;
        case Ease::InQuart: return t * t * t * t;
        case Ease::InQuint: return t * t * t * t * t;
        // The power alone gives 1/1024 at 0, not 0.
        case Ease::InExpo: return t <= 0 ? 0 : std::exp2(10 * (t - 1));
        // Dips below 0 first, then reaches exactly 1 at t = 1.
        case Ease::InBack: return t * t * ((overshoot + 1) * t - overshoot);
        case Ease::InBounce: {
            constexpr float steep = 7.5625f;
            // The bounce is computed from its end: parabolas that each reach 1 at their edges,
            // with "floor" as their lowest value, then turned upside down.
            t = 1 - t;
            if (t < 1 / 2.75f) return 1 - steep * t * t;
            const float center = t < 2 / 2.75f ? 1.5f : t < 2.5f / 2.75f ? 2.25f : 2.625f;
            const float floor = t < 2 / 2.75f ? 0.75f : t < 2.5f / 2.75f ? 0.9375f : 0.984375f;
            t -= center / 2.75f;
            return 1 - (steep * t * t + floor);
        }
        default: return t;
    }
}

// Each kind is listed as in, out and in-out: the out form is the in form turned round.
float Evaluate(Ease ease, float t) {
    // Same as 1 - (1 - t)^2. This kind, Linear and Flash are answered before the clamping below.
    if (ease == Ease::OutQuad) return t * (2 - t);
    if (ease == Ease::Linear) return t;
    if (ease == Ease::Flash) return t < 0.5f ? 2 * t : 2 - 2 * t;
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    // OutCubic has place 7, so form 1, and its in form is 7 - 1 = 6 places after InSine: InCubic.
    // New kinds must come in threes, before Flash.
    const int place = int(ease) - int(Ease::InSine), form = place % 3;
    const Ease in = Ease(int(Ease::InSine) + place - form);
    if (form == 0) return In(in, t);
    if (form == 1) return 1 - In(in, 1 - t);
    if (in == Ease::InBack) {                   // swings wider, since each half has less room
        constexpr float overshoot = 1.70158f * 1.525f;
        const auto half = [](float x) { return x * x * ((overshoot + 1) * x - overshoot) / 2; };
        return t < 0.5f ? half(2 * t) : 1 - half(2 - 2 * t);
    }
    // InOutQuad at 0.75 is 1 - 0.5 * 0.5 / 2 = 0.875.
    return t < 0.5f ? In(in, 2 * t) / 2 : 1 - In(in, 2 - 2 * t) / 2;
}

float Curve::Evaluate(float time) const {
    if (keys.empty()) return 0;
    // The first key later than the time, so keys must be sorted. Of several keys at one time the
    // last becomes "before", which keeps the span above 0.
    const auto next = std::upper_bound(
        keys.begin(), keys.end(), time, [](float wanted, const CurveKey& key) { return wanted < key.time; });
    if (next == keys.begin()) return keys.front().value;
    if (next == keys.end()) return keys.back().value;
    const CurveKey& before = next[-1];
    if (std::isinf(before.outTangent) || std::isinf(next->inTangent)) return before.value;      // a step
    // Tangents are slopes per unit of time; multiplied by the span they fit t, which runs from 0
    // to 1.
    const float span = next->time - before.time, t = (time - before.time) / span, t2 = t * t, t3 = t2 * t;
    return before.value * (2 * t3 - 3 * t2 + 1) + before.outTangent * span * (t3 - 2 * t2 + t) +
           next->value * (3 * t2 - 2 * t3) + next->inTangent * span * (t3 - t2);
}
