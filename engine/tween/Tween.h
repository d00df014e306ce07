#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Math.h"
#include "engine/base/Ref.h"
#include "engine/fwd.h"
#include "engine/tween/Ease.h"

enum class Loop : uint8_t { Restart, Yoyo, Incremental };

// A value on its way over time. Tweens:: makes and owns it; it is gone once complete or killed.
// Settings are chained at once after it was made: Tweens::Move(ball, to, 0.4f).SetEase(Ease::InQuad);
// Ease is out-quad where nothing else is said. Start values are read when it starts to move.
class Tween : public Living {
public:
    Tween& SetEase(Ease ease);
    Tween& SetEase(const Curve& curve);         // linear with less than two keys
    Tween& SetDelay(float seconds);
    Tween& SetLoops(int count, Loop loop = Loop::Restart);  // −1: endless
    Tween& SetUnscaled(bool unscaled = true);
    Tween& SetRelative(bool relative = true);   // the end value counts from the start value
    Tween& From();                              // jumps to the given value and moves back to the present one
    Tween& LinkTo(Object* owner);               // killed, without completing, when the owner is destroyed
    Tween& SetTarget(Living* target);           // for Kill, Complete and IsTweening by target; killed when it dies
    Tween& SetTag(std::string tag);             // several may share one: Tweens::KillTagged
    Tween& KeepWhenDone();  // waits at its end, so that it can Restart; only Kill or a death ends it
    Tween& OnStart(Callback<void()> call);
    Tween& OnStep(Callback<void()> call);  // after each loop
    Tween& OnUpdate(Callback<void()> call);
    Tween& OnComplete(Callback<void()> call);
    Tween& OnKill(Callback<void()> call);  // always, whatever ended it

    void Kill(bool complete = false);
    void Complete();  // an endless one goes to the end of its cycle
    void Pause();
    void Resume();
    void Seek(float seconds);  // counted after the delay, loops included
    void Restart();  // from the values that it first started with
    bool IsPlaying() const;  // neither paused nor done
    float Duration() const;  // of one loop, seconds
    float Elapsed() const;  // after the delay, loops included

protected:
    friend struct TweenState;
    Tween() = default;
    struct TweenState* state = nullptr;
};

// Several tweens on one time line. Completing it skips the callbacks on the line but fires its own;
// the tweens inside complete with it. Kill, Complete and IsTweening by target don't look inside.
class Sequence : public Tween {
public:
    Sequence& Append(Tween& tween);
    Sequence& Join(Tween& tween);  // beside the one appended last
    Sequence& Insert(float atSeconds, Tween& tween);
    Sequence& AppendInterval(float seconds);
    Sequence& AppendCallback(Callback<void()> call);
    Sequence& InsertCallback(float atSeconds, Callback<void()> call);

private:
    friend struct TweenState;
    Sequence() = default;
};

// Makes tweens. The target's life is watched: with it gone, the tween is killed.
class Tweens {
public:
    static Tween& Move(Object* target, Vector3 to, float seconds);
    static Tween& MoveX(Object* target, float to, float seconds);
    static Tween& MoveY(Object* target, float to, float seconds);
    static Tween& LocalMove(Object* target, Vector3 to, float seconds);
    static Tween& LocalMoveX(Object* target, float to, float seconds);
    static Tween& LocalMoveY(Object* target, float to, float seconds);
    static Tween& LocalMoveZ(Object* target, float to, float seconds);
    static Tween& AddMove(Object* target, Vector3 by, float seconds);  // adds up with other moves of the same object
    static Tween& Jump(Object* target, Vector3 to, float power, int jumps, float seconds);
    static Tween& LocalJump(Object* target, Vector3 to, float power, int jumps, float seconds);
    // Leads from where it is through all points, as a Catmull-Rom curve.
    static Tween& Path(Object* target, std::vector<Vector3> points, float seconds);
    static Tween& Scale(Object* target, Vector3 to, float seconds);
    static Tween& Scale(Object* target, float to, float seconds) { return Scale(target, Vector3(to), seconds); }
    static Tween& ScaleX(Object* target, float to, float seconds);
    static Tween& ScaleY(Object* target, float to, float seconds);
    static Tween& ScaleZ(Object* target, float to, float seconds);
    static Tween& Rotate(Object* target, Vector3 toDegrees, float seconds);  // the shorter way
    static Tween& LocalRotate(Object* target, Vector3 toDegrees, float seconds);
    static Tween& LocalRotatePastFull(Object* target, Vector3 toDegrees, float seconds);  // 360 is a whole turn

    // There and back: they end exactly where they began. Local values; vibrato counts swings a second.
    static Tween& PunchPosition(Object* target, Vector3 punch, float seconds, int vibrato = 10, float elasticity = 1);
    static Tween& PunchScale(Object* target, Vector3 punch, float seconds, int vibrato = 10, float elasticity = 1);
    static Tween& PunchRotation(Object* target, Vector3 degrees, float seconds, int vibrato = 10, float elasticity = 1);
    static Tween& ShakePosition(
        Object* target, float seconds, Vector3 strength, int vibrato = 10, float randomness = 90, bool fadesOut = true);
    static Tween& ShakeRotation(
        Object* target, float seconds, Vector3 strength, int vibrato = 10, float randomness = 90, bool fadesOut = true);

    // Any value: get is asked when the tween starts, set is called with each step. With what they
    // belong to as a target, the tween ends when that dies: Tweens::To(…).SetTarget(label);
    static Tween& Value(float from, float to, float seconds, Callback<void(float)> set);
    static Tween& To(Callback<float()> get, Callback<void(float)> set, float to, float seconds);
    static Tween& To(Callback<Vector2()> get, Callback<void(Vector2)> set, Vector2 to, float seconds);
    static Tween& To(Callback<Vector3()> get, Callback<void(Vector3)> set, Vector3 to, float seconds);
    static Tween& To(Callback<Color()> get, Callback<void(Color)> set, Color to, float seconds);

    static Sequence& NewSequence();
    static Tween& DelayedCall(float seconds, Callback<void()> call);

    // A target is an object, a component or whatever SetTarget named. They tell how many there were.
    static int Kill(const Living* target, bool complete = false);
    static int Complete(const Living* target);
    static bool IsTweening(const Living* target);
    static int KillAll(bool complete = false);
    static int KillTagged(std::string_view tag, bool complete = false);
    static std::vector<Tween*> AllBelow(const Object* root);  // that move the root, its children or their components
};
