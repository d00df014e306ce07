#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Math.h"
#include "engine/base/Ref.h"
#include "engine/fwd.h"

enum class Ease : uint8_t {
    Linear, InSine, OutSine, InOutSine, InQuad, OutQuad, InOutQuad, InCubic, OutCubic, InOutCubic,
    InQuart, OutQuart, InOutQuart, InQuint, OutQuint, InOutQuint, InExpo, OutExpo, InOutExpo,
    InBack, OutBack, InOutBack, InBounce, OutBounce, InOutBounce, Flash
};
float Evaluate(Ease ease, float t);

// Keyed values over time, as settings files hold them; smooth between keys, clamped outside.
struct CurveKey { float time = 0, value = 0, inTangent = 0, outTangent = 0; };
struct Curve {
    std::vector<CurveKey> keys;
    float Evaluate(float time) const;
};

enum class Loop : uint8_t { Restart, Yoyo, Incremental };

// A value on its way over time. Tweens:: makes and owns it; it is gone once complete or killed.
// Settings are chained at once after it was made: Tweens::Move(ball, to, 0.4f).SetEase(Ease::InQuad);
// Ease is out-quad where nothing else is said. Start values are read when it starts to move.
class Tween : public Living {
public:
    Tween& SetEase(Ease ease);
    Tween& SetEase(const Curve& curve);
    Tween& SetDelay(float seconds);
    Tween& SetLoops(int count, Loop loop = Loop::Restart);  // −1: endless
    Tween& SetUnscaled(bool unscaled = true);
    Tween& SetRelative(bool relative = true);   // the end value counts from the start value
    Tween& From();                              // jumps to the given value and moves back to the present one
    Tween& LinkTo(Object* owner);               // killed, without completing, when the owner is destroyed
    Tween& SetTarget(Living* target);           // for Kill, Complete and IsTweening by target
    Tween& OnStart(Callback<void()> call);
    Tween& OnStep(Callback<void()> call);       // after each loop
    Tween& OnUpdate(Callback<void()> call);
    Tween& OnComplete(Callback<void()> call);
    Tween& OnKill(Callback<void()> call);       // always, whatever ended it

    void Kill(bool complete = false);
    void Complete();                            // an endless one goes to the end of its cycle
    void Pause();
    void Resume();
    void Seek(float seconds);
    void Restart();
    bool IsPlaying() const;
    float Duration() const;                     // of one loop, seconds
    float Elapsed() const;

protected:
    friend class TweenRunner;
    friend class Sequence;
    Tween() = default;
    struct State* state = nullptr;
};

// Several tweens on one time line. Completing it skips the callbacks inside but fires its own.
class Sequence : public Tween {
public:
    Sequence& Append(Tween& tween);
    Sequence& Join(Tween& tween);               // beside the one appended last
    Sequence& Insert(float atSeconds, Tween& tween);
    Sequence& AppendInterval(float seconds);
    Sequence& PrependInterval(float seconds);
    Sequence& AppendCallback(Callback<void()> call);
    Sequence& InsertCallback(float atSeconds, Callback<void()> call);
};

// Makes tweens. The target's life is watched: with it gone, the tween is killed.
class Tweens {
public:
    static Tween& Move(Object* target, Vector3 to, float seconds);
    static Tween& LocalMove(Object* target, Vector3 to, float seconds);
    static Tween& LocalMoveX(Object* target, float to, float seconds);
    static Tween& LocalMoveY(Object* target, float to, float seconds);
    static Tween& LocalMoveZ(Object* target, float to, float seconds);
    static Sequence& Jump(Object* target, Vector3 to, float power, int jumps, float seconds);
    static Sequence& LocalJump(Object* target, Vector3 to, float power, int jumps, float seconds);
    static Tween& Path(Object* target, std::vector<Vector3> points, float seconds);         // Catmull-Rom through all
    static Tween& Scale(Object* target, Vector3 to, float seconds);
    static Tween& Scale(Object* target, float to, float seconds) { return Scale(target, Vector3(to), seconds); }
    static Tween& Rotate(Object* target, Vector3 toDegrees, float seconds);                 // the shorter way
    static Tween& LocalRotate(Object* target, Vector3 toDegrees, float seconds);
    static Tween& LocalRotatePastFull(Object* target, Vector3 toDegrees, float seconds);    // 360 is a whole turn
    static Tween& PunchPosition(Object* target, Vector3 punch, float seconds, int vibrato = 10, float elasticity = 1);
    static Tween& PunchScale(Object* target, Vector3 punch, float seconds, int vibrato = 10, float elasticity = 1);
    static Tween& PunchRotation(Object* target, Vector3 degrees, float seconds, int vibrato = 10, float elasticity = 1);
    static Tween& ShakePosition(Object* target, float seconds, Vector3 strength, int vibrato = 10, float randomness = 90);
    static Tween& ShakeRotation(Object* target, float seconds, Vector3 strength, int vibrato = 10, float randomness = 90);
    static Tween& ShakeScale(Object* target, float seconds, Vector3 strength, int vibrato = 10, float randomness = 90);

    // Any value: get is asked when the tween starts, set is called with each step.
    static Tween& Value(float from, float to, float seconds, Callback<void(float)> set);
    static Tween& To(Callback<float()> get, Callback<void(float)> set, float to, float seconds);
    static Tween& To(Callback<Vector3()> get, Callback<void(Vector3)> set, Vector3 to, float seconds);
    static Tween& To(Callback<Color()> get, Callback<void(Color)> set, Color to, float seconds);

    static Sequence& NewSequence();
    static Tween& DelayedCall(float seconds, Callback<void()> call, bool unscaled = false);

    // A target is an object, a component or whatever SetTarget named. They tell how many there were.
    static int Kill(const Living* target, bool complete = false);
    static int Complete(const Living* target);
    static bool IsTweening(const Living* target);
    static int KillAll(bool complete = false);
};
