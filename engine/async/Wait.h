#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Coroutine.h"
#include "engine/base/Ref.h"
#include <exception>

class Tween;

// A wait for a moment of the frame or of a clock, in routines and tasks: co_await Seconds(0.3f);
class MomentWait {
public:
    enum class Kind : uint8_t { NextFrame, EndOfFrame, NextFixedStep, NextTurn, GameTime, UnscaledTime, RealTime };
    explicit MomentWait(Kind kind, double seconds = 0) : kind(kind), seconds(seconds) {}

    bool await_ready() const { return false; }
    template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
        handle.promise().Sleep(&Begin, this);
    }
    void await_resume() const {}

protected:
    static void Begin(void* wait, SleepId id);
    Kind kind;
    double seconds;
};

// The same, but given up, with OperationCanceledException, as soon as the token is cancelled.
class CancellableWait : public MomentWait {
public:
    CancellableWait(MomentWait wait, CancellationToken token) : MomentWait(wait), token(std::move(token)) {}
    bool await_ready() const { return token.IsCancelled(); }
    template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
        handle.promise().Sleep(&Begin, this);
    }
    void await_resume() {
        onCancel.Remove();
        token.ThrowIfCancelled();
    }

private:
    static void Begin(void* wait, SleepId id);
    CancellationToken token;
    CancellationCallback onCancel;
};

inline MomentWait NextFrame() { return MomentWait(MomentWait::Kind::NextFrame); }
inline MomentWait EndOfFrame() { return MomentWait(MomentWait::Kind::EndOfFrame); }             // after drawing
inline MomentWait NextFixedStep() { return MomentWait(MomentWait::Kind::NextFixedStep); }  // after the step's triggers
// 0 seconds end in the next frame.
inline MomentWait Seconds(double seconds) { return MomentWait(MomentWait::Kind::GameTime, seconds); }
inline MomentWait UnscaledSeconds(double seconds) { return MomentWait(MomentWait::Kind::UnscaledTime, seconds); }
inline MomentWait Yield() { return MomentWait(MomentWait::Kind::NextTurn); }  // the main-thread queue's next turn
inline CancellableWait NextFrame(CancellationToken token) { return {NextFrame(), std::move(token)}; }
inline CancellableWait EndOfFrame(CancellationToken token) { return {EndOfFrame(), std::move(token)}; }
inline CancellableWait Seconds(double seconds, CancellationToken token) { return {Seconds(seconds), std::move(token)}; }
inline CancellableWait UnscaledSeconds(double seconds, CancellationToken token) {
    return {UnscaledSeconds(seconds), std::move(token)};
}

// A wait for a condition: asked at once, then in each frame after the tweens.
class ConditionCheck {
protected:
    explicit ConditionCheck(bool (*isTrue)(ConditionCheck* wait)) : isTrue(isTrue) {}
    static void Begin(void* wait, SleepId id);

private:
    friend class FrameWaits;
    bool (*isTrue)(ConditionCheck* wait);
    std::exception_ptr error;  // thrown by the condition; goes on into the coroutine

protected:
    void RethrowError() const {
        if (error) std::rethrow_exception(error);
    }
};
template <class F> class ConditionWait : ConditionCheck {
public:
    explicit ConditionWait(F condition) : ConditionCheck(&Ask), condition(condition) {}
    bool await_ready() { return condition(); }
    template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
        handle.promise().Sleep(&Begin, static_cast<ConditionCheck*>(this));
    }
    void await_resume() const { RethrowError(); }

private:
    static bool Ask(ConditionCheck* wait) { return static_cast<ConditionWait*>(wait)->condition(); }
    F condition;
};
template <class F> ConditionWait<F> Until(F condition) {
    static_assert(std::is_trivially_destructible_v<F>,
        "the compiler would destroy such a condition twice: let it hold references, numbers and Refs only");
    return ConditionWait<F>(condition);
}

// A wait for the end of a tween, whatever ends it. The tween has a name before it is awaited:
// Tween& hop = Tweens::Jump(…).OnComplete(…); co_await Finished(hop);
struct IsGone {
    LifeHandle life;
    bool operator()() const { return !life.IsAlive(); }
};
ConditionWait<IsGone> Finished(Tween& tween);
