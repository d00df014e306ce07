/*
 * Turns each call into a TweenState from TweenState::Make, which is told what moves, in which way,
 * on which target, to what end and for how long. The helpers then fill in what their way needs
 * besides: an axis mask, hops, a list of swings, or callbacks that read and write a value. The
 * caller gets the state's handle by reference and can go on setting it.
 */
#include "engine/tween/Tween.h"

#include "engine/base/Random.h"
#include "engine/tween/TweenState.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

static Tween& Start(Moved moved, Object* target, Vector3 to, float seconds, Way way = Way::Straight) {
    return TweenState::Make(moved, way, target, Vector4(to, 0), seconds).handle;
}
static Tween& OneAxis(Moved moved, int axis, Object* target, float to, float seconds) {
    // The end fills all four components, so it is there whichever axis is picked. The mask then
    // has one bit set: x is 1, y is 2, z is 4.
    TweenState& tween = TweenState::Make(moved, Way::Straight, target, Vector4(to), seconds);
    tween.axes = uint8_t(1 << axis);
    return tween.handle;
}

Tween& Tweens::Move(Object* target, Vector3 to, float seconds) { return Start(Moved::Position, target, to, seconds); }
Tween& Tweens::MoveX(Object* target, float to, float seconds) {
    return OneAxis(Moved::Position, 0, target, to, seconds);
}
Tween& Tweens::MoveY(Object* target, float to, float seconds) {
    return OneAxis(Moved::Position, 1, target, to, seconds);
}
Tween& Tweens::LocalMove(Object* target, Vector3 to, float seconds) {
    return Start(Moved::LocalPosition, target, to, seconds);
}
Tween& Tweens::LocalMoveX(Object* target, float to, float seconds) {
    return OneAxis(Moved::LocalPosition, 0, target, to, seconds);
}
Tween& Tweens::LocalMoveY(Object* target, float to, float seconds) {
    return OneAxis(Moved::LocalPosition, 1, target, to, seconds);
}
Tween& Tweens::LocalMoveZ(Object* target, float to, float seconds) {
    return OneAxis(Moved::LocalPosition, 2, target, to, seconds);
}
// Here the vector is a distance and not a place. It travels in the slot of the end value, and only
// Way::Added tells the two apart.
Tween& Tweens::AddMove(Object* target, Vector3 by, float seconds) {
    return Start(Moved::Position, target, by, seconds, Way::Added);
}
Tween& Tweens::Scale(Object* target, Vector3 to, float seconds) { return Start(Moved::Scale, target, to, seconds); }
Tween& Tweens::ScaleX(Object* target, float to, float seconds) { return OneAxis(Moved::Scale, 0, target, to, seconds); }
Tween& Tweens::ScaleY(Object* target, float to, float seconds) { return OneAxis(Moved::Scale, 1, target, to, seconds); }
Tween& Tweens::ScaleZ(Object* target, float to, float seconds) { return OneAxis(Moved::Scale, 2, target, to, seconds); }
Tween& Tweens::Rotate(Object* target, Vector3 toDegrees, float seconds) {
    return Start(Moved::Rotation, target, toDegrees, seconds);
}
Tween& Tweens::LocalRotate(Object* target, Vector3 toDegrees, float seconds) {
    return Start(Moved::LocalRotation, target, toDegrees, seconds);
}
Tween& Tweens::LocalRotatePastFull(Object* target, Vector3 toDegrees, float seconds) {
    return Start(Moved::LocalEuler, target, toDegrees, seconds);
}

// ---- jumps and paths

static Tween& Hop(Moved moved, Object* target, Vector3 to, float power, int jumps, float seconds) {
    TweenState& tween = TweenState::Make(moved, Way::Hops, target, Vector4(to, 0), seconds);
    tween.power = power;
    tween.hops = std::max(jumps, 1);
    return tween.handle;
}
Tween& Tweens::Jump(Object* target, Vector3 to, float power, int jumps, float seconds) {
    return Hop(Moved::Position, target, to, power, jumps, seconds);
}
Tween& Tweens::LocalJump(Object* target, Vector3 to, float power, int jumps, float seconds) {
    return Hop(Moved::LocalPosition, target, to, power, jumps, seconds);
}

Tween& Tweens::Path(Object* target, std::vector<Vector3> points, float seconds) {
    // The points share the list that Swing uses for its offsets, in the order given. Their end
    // times, which Swing works out, stay at the default.
    TweenState& tween = TweenState::Make(Moved::Position, Way::Path, target, Vector4(0), seconds);
    for (Vector3 point : points) tween.swings.push_back({point});
    return tween.handle;
}

// ---- there and back

// So many swings, each a little longer than the one before; the last one leads home.
template <class Offset>
static Tween& Swing(Moved moved, Object* target, float seconds, int vibrato, bool slowsDown, Offset offset) {
    TweenState& tween = TweenState::Make(moved, Way::Swings, target, Vector4(0), seconds);
    // Vibrato 10 over 0.5 seconds makes 5 swings. However short the tween, there are 2: one out
    // and one home.
    const int count = std::max(int(float(vibrato) * seconds), 2);
    float sum = 0;
    for (int i = 0; i < count; i++) {
        // Ends are first added up in parts. With slowsDown swing i lasts i + 1 parts, so 5 swings
        // end at 1, 3, 6, 10 and 15; without it each lasts one part.
        sum += slowsDown ? float(i + 1) : 1;
        // The strength given to offset falls evenly, for 5 swings 1, 0.8, 0.6 and 0.4. The last
        // swing doesn't ask offset: its zero is what brings the target home.
        tween.swings.push_back({i + 1 < count ? offset(i, 1 - float(i) / float(count)) : Vector3(0), sum});
    }
    // The total is known only now. Divided by it, the ends become fractions of the whole time,
    // here 1/15 up to exactly 1.
    for (TweenState::Swing& swing : tween.swings) swing.end /= sum;
    return tween.handle;
}

static Tween& Punch(Moved moved, Object* target, Vector3 punch, float seconds, int vibrato, float elasticity) {
    // Even swings go with the punch, odd ones against it and shortened by elasticity, which counts
    // for 1 at most. With 5 swings and elasticity 0.5 the factors are 1, -0.4, 0.6, -0.2 and then
    // home.
    return Swing(moved, target, seconds, vibrato, true,
        [=](int i, float strength) { return punch * (i % 2 ? -strength * std::min(elasticity, 1.0f) : strength); });
}
Tween& Tweens::PunchPosition(Object* target, Vector3 punch, float seconds, int vibrato, float elasticity) {
    return Punch(Moved::LocalPosition, target, punch, seconds, vibrato, elasticity);
}
Tween& Tweens::PunchScale(Object* target, Vector3 punch, float seconds, int vibrato, float elasticity) {
    return Punch(Moved::Scale, target, punch, seconds, vibrato, elasticity);
}
Tween& Tweens::PunchRotation(Object* target, Vector3 degrees, float seconds, int vibrato, float elasticity) {
    return Punch(Moved::LocalRotation, target, degrees, seconds, vibrato, elasticity);
}

// Each swing goes to the other side, off the straight line by up to so many degrees of randomness.
static Tween& Shake(
    Moved moved, Object* target, float seconds, Vector3 strength, int vibrato, float randomness, bool fadesOut) {
    float angle = Random::Range(0.0f, 360.0f);
    const float reach = glm::length(strength);
    // fadesOut works twice: later swings last longer in Swing and reach less far below. The lambda
    // keeps its own running angle, which relies on Swing calling it once per swing and in order.
    return Swing(moved, target, seconds, vibrato, fadesOut, [=](int i, float left) mutable {
        // Half a turn leads to the other side and randomness bends it: with 30, the next swing
        // lies 150 to 210 degrees further on.
        if (i > 0) angle += 180 + Random::Range(-randomness, randomness);
        const float radians = angle * Pi / 180, side = i % 2 ? -1.0f : 1.0f;
        // The sum counts the axes in use. On a single axis a random angle could give the same sign
        // twice running, so side alone decides there.
        const bool isOneAxis = (strength.x != 0) + (strength.y != 0) + (strength.z != 0) == 1;
        const Vector3 way =
            strength * (isOneAxis ? Vector3(side)
                                  : Vector3(std::cos(radians), std::sin(radians), side * Random::Range(0.3f, 1.0f)));
        const float length = glm::length(way);
        // Brings the direction to the length of strength: (3, 4, 0) gives 5, and fading over 5
        // swings gives 5, 4, 3 and 2. Zero strength has no length to divide by and stays zero.
        return length > 0 ? way * (reach / length * (fadesOut ? left : 1)) : Vector3(0);
    });
}
Tween& Tweens::ShakePosition(
    Object* target, float seconds, Vector3 strength, int vibrato, float randomness, bool fadesOut) {
    return Shake(Moved::LocalPosition, target, seconds, strength, vibrato, randomness, fadesOut);
}
Tween& Tweens::ShakeRotation(
    Object* target, float seconds, Vector3 strength, int vibrato, float randomness, bool fadesOut) {
    return Shake(Moved::LocalRotation, target, seconds, strength, vibrato, randomness, fadesOut);
}

// ---- any value

static TweenState& Any(Callback<Vector4()> get, Callback<void(Vector4)> set, Vector4 to, float seconds) {
    // Gives back the state and not the handle, as Value still has to set the start. Values of
    // every type travel as a Vector4, padded where they are shorter.
    TweenState& tween = TweenState::Make(Moved::Other, Way::Straight, nullptr, to, seconds);
    tween.get = std::move(get);
    tween.set = std::move(set);
    return tween;
}
Tween& Tweens::Value(float from, float to, float seconds, Callback<void(float)> set) {
    TweenState& tween = Any(nullptr, [set = std::move(set)](Vector4 value) { set(value.x); }, Vector4(to), seconds);
    // There is no getter to ask for the start, so it has to be given here.
    tween.hasGivenStart = true;
    tween.from = Vector4(from);
    return tween.handle;
}
Tween& Tweens::To(Callback<float()> get, Callback<void(float)> set, float to, float seconds) {
    return Any([get = std::move(get)] { return Vector4(get()); },
        [set = std::move(set)](Vector4 value) { set(value.x); }, Vector4(to), seconds)
        .handle;
}
Tween& Tweens::To(Callback<Vector2()> get, Callback<void(Vector2)> set, Vector2 to, float seconds) {
    return Any([get = std::move(get)] { return Vector4(get(), 0, 0); },
        [set = std::move(set)](Vector4 value) { set(Vector2(value)); }, Vector4(to, 0, 0), seconds)
        .handle;
}
Tween& Tweens::To(Callback<Vector3()> get, Callback<void(Vector3)> set, Vector3 to, float seconds) {
    return Any([get = std::move(get)] { return Vector4(get(), 0); },
        [set = std::move(set)](Vector4 value) { set(Vector3(value)); }, Vector4(to, 0), seconds)
        .handle;
}
Tween& Tweens::To(Callback<Color()> get, Callback<void(Color)> set, Color to, float seconds) {
    // Packs both the start and the end, so their channels stand in the same order, which the
    // setter relies on too.
    const auto pack = [](Color color) { return Vector4(color.r, color.g, color.b, color.a); };
    return Any([get = std::move(get), pack] { return pack(get()); },
        [set = std::move(set)](Vector4 value) { set({value.x, value.y, value.z, value.w}); }, pack(to), seconds)
        .handle;
}

Sequence& Tweens::NewSequence() {
    TweenState& sequence = TweenState::Make(Moved::Nothing, Way::Straight, nullptr, Vector4(0), 0);
    sequence.isSequence = true;
    // A linear ease leaves time as it is, so the sequence adds no easing on top of that of its
    // parts.
    sequence.ease = Ease::Linear;
    return sequence.handle;
}
Tween& Tweens::DelayedCall(float seconds, Callback<void()> call) {
    // Moves nothing and just lasts its seconds. The call hangs on OnStep, which leaves OnComplete
    // free for the caller.
    return TweenState::Make(Moved::Nothing, Way::Straight, nullptr, Vector4(0), seconds).handle.OnStep(std::move(call));
}
