/*
 * Runs tweens and sequences. A runner per run holds them and steps them once a frame: the clock
 * gives a place in time, MoveTo() turns it into a loop and a place within it, and Apply() writes a
 * value or RunLine() moves the children of a sequence. Simple moves take a shorter way between
 * loop ends. Callbacks may kill, seek or create tweens at nearly any point, so ending only marks a
 * tween, and its memory is freed after the frame's steps. A tween that joins a sequence is owned
 * and moved by it from then on.
 */
#include "engine/async/Wait.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Time.h"
#include "engine/tween/TweenState.h"
#include <algorithm>
#include <climits>
#include <cmath>
#include <glm/gtc/quaternion.hpp>

namespace {
// All tweens of a run that stand on their own, in the order in which they were made.
class TweenRunner {
public:
    ~TweenRunner() {
        // Joined tweens must leave the list first; their sequence deletes them, and the loop below
        // would do so a second time.
        RemoveLeavers();
        for (TweenState* tween : running) delete tween;
    }
    void StepAll();
    void RemoveLeavers() {
        // Before the deletion below, because this test reads the tweens. Those with a parent are
        // only dropped from the list, not freed.
        std::erase_if(running, [](const TweenState* tween) { return tween->isEnded || tween->parent; });
        for (TweenState* tween : std::exchange(ended, {})) delete tween;
    }
    template <class Call> int ForEach(Call call) {
        int count = 0;
        // The end is fixed beforehand, so tweens made by the call aren't visited. Going by index
        // stays valid when the list grows.
        for (size_t i = 0, end = running.size(); i < end; i++)
            if (!running[i]->isEnded && !running[i]->parent) count += call(*running[i]);
        return count;
    }

    std::vector<TweenState*> running;
    std::vector<TweenState*> ended;             // their memory stays until nobody can be using it
    bool hasLeavers = false;                    // some of "running" have ended or joined a sequence
};
}
static PerRun<TweenRunner> runner;

// Frames of 0.02 s add up to a little less than 0.1: a tween may end this much early.
static constexpr double early = 1e-5;

void TweenRunner::StepAll() {
    // Indexed by isUnscaled: the scaled clock first, the unscaled one second.
    const double clocks[] = {Time::Now() + early, Time::UnscaledNow() + early};
    const bool standsStill = Time::Delta() <= 0;
    for (size_t i = 0, end = running.size(); i < end; i++) {            // callbacks may add others
        // The list may move in memory when a callback adds a tween, but the tween itself doesn't.
        TweenState& tween = *running[i];
        if (standsStill && !tween.isUnscaled) continue;
        const double now = clocks[tween.isUnscaled];
        // The short way, which Step() has allowed. It only serves within the present loop; from t
        // = 1 on the full Step() handles loop ends and completion.
        if (tween.isPlain && tween.life.IsAlive()) {
            if (const float t = float(now - tween.loopStart) * tween.pace; t < 1) {
                tween.StepPlain(t);
                continue;
            }
        }
        tween.Step(now);
    }
    // Only now, when no callback or step of this loop can still be using an ended tween.
    if (std::exchange(hasLeavers, false)) RemoveLeavers();
}
static FrameStep stepTweens(FramePhase::Tweens, 0, "tweens", [] { runner->StepAll(); });

ConditionWait<IsGone> Finished(Tween& tween) { return Until(IsGone{tween.Life()}); }

// ---- life

TweenState::~TweenState() {
    // A sequence owns the tweens on its line. Items that are callbacks hold null here, which
    // delete ignores.
    for (Item& item : line) delete item.tween;
}

// Creates a tween on the heap and hands it to the runner. It doesn't read the start value yet;
// that happens at the first move, so settings and a delay can still follow.
TweenState& TweenState::Make(Moved moved, Way way, Object* object, Vector4 given, float seconds) {
    auto* tween = new TweenState;
    tween->moved = moved;
    tween->way = way;
    tween->object = object;
    tween->given = given;
    // Negative, infinite and NaN lengths become 0, which makes a tween that is done at its first
    // move.
    tween->seconds = std::isfinite(seconds) ? std::max(seconds, 0.0f) : 0;
    tween->start = Time::Now();
    if (object) {
        tween->life = tween->targetLife = object->Life();
        tween->target = object;
    } else if (moved != Moved::Nothing && moved != Moved::Other) {
        // The caller still gets a usable tween; the next step ends it.
        tween->isOrphan = true;
        LogWarning("[Tween] The object to be moved is missing");
    }
    runner->running.push_back(tween);
    return *tween;
}

double TweenState::Clock() const { return isUnscaled ? Time::UnscaledNow() : Time::Now(); }

bool TweenState::IsOrphaned() const {
    // A handle without a slot was never set and watches nothing, so it can't be gone.
    const auto isGone = [](LifeHandle watched) { return watched.slot && !watched.IsAlive(); };
    return isOrphan || isGone(life) || isGone(targetLife) || isGone(link);
}

// Calls a callback and keeps what it throws away from the other tweens. False means that the tween
// has ended meanwhile, and the caller must go no further.
bool TweenState::Tell(const Callback<void()>& call, const char* what) {
    if (!call) return true;
    try {
        call();
    } catch (...) {
        LogCaughtException(targetLife.IsAlive() ? target : nullptr, what);
    }
    return !isEnded;
}

// What a get or set throws ends the tween: it would only fail again in the next frame.
template <class Call> bool TweenState::Guard(Call call) {
    try {
        call();
    } catch (...) {
        LogCaughtException(targetLife.IsAlive() ? target : nullptr, "tween");
        End();
    }
    return !isEnded;
}

void TweenState::End() {
    if (isEnded) return;
    // Set before the kill callback, so that a Kill() from inside it returns at once.
    isEnded = true;
    isPlain = false;
    handle.EndLife();
    // The children end first and are told so before the sequence itself. They keep their place in
    // the line, since their memory belongs to it.
    for (size_t i = 0; i < line.size(); i++)
        if (line[i].tween) line[i].tween->End();
    Tell(onKill, "kill callback of a tween");
    if (parent) return;                         // which owns its memory
    // Not deleted here: functions further up the call stack may still be working with this tween.
    runner->ended.push_back(this);
    runner->hasLeavers = true;
}

void TweenState::Complete() {
    if (isEnded || isDone) return;
    if (IsOrphaned()) return End();
    const int wanted = loops;
    // In its third loop, "loop" is 2 and the tween is treated as one of 3 loops, which ends with
    // this one. The wish for endless loops is restored below for a later Restart().
    if (loops < 0) loops = loop + 1;            // to the end of the present cycle
    // Infinity lies past any end, so the exact final value is written. Heard::Tweens leaves out
    // the callbacks on a sequence's line.
    MoveTo(INFINITY, Heard::Tweens);
    loops = wanted;
    if (isKept) isPaused = true;
    else if (!parent) End();
}

// ---- steps

void TweenState::StepPlain(float t) {
    if (isReversed) t = 1 - t;
    const Vector3 value = Vector3(from) + Vector3(change) * Evaluate(ease, t);
    if (moved == Moved::LocalPosition) object->SetLocalPosition(value);
    else if (moved == Moved::Position) object->SetPosition(value);
    else object->SetLocalScale(value);
}

// The full step of a tween that stands on its own: checks whether it may run, moves it, ends it
// when done, and decides whether the following frames may take the short way.
void TweenState::Step(double now) {
    if (isEnded || parent) return;
    if (IsOrphaned()) return End();
    // "start" already contains the delay, so an earlier clock means that it is still waiting.
    if (isPaused || now < start) return;
    MoveTo(now - start, Heard::All);
    if (isEnded) return;
    if (isDone) {
        if (isKept) isPaused = true;
        else End();
        return;
    }
    // The short way only looks at "life", so a tween that also watches another object has to stay
    // with full steps.
    const bool isWatchedByOthers = (link.slot && link != life) || targetLife != life;
    // Every setting that StepPlain() doesn't know has to be excluded here; a new one that alters
    // values or needs callbacks belongs in this condition too.
    isPlain = !isPaused && !parent && way == Way::Straight &&       // a callback may have changed the first two
              (moved == Moved::LocalPosition || moved == Moved::Position || moved == Moved::Scale) && axes == 7 &&
              seconds > 0 && !isWatchedByOthers && !onUpdate && !curve && !(loopKind == Loop::Incremental && loop > 0);
    // The start of the present loop, kept as a double because a float would lose the small steps
    // after a long run.
    loopStart = start + double(loop) * double(seconds);
    pace = 1 / seconds;
}

// Brings the tween to a time counted from its start, forwards or backwards. The order is fixed:
// begin, start callback, value, update, one step call per loop end passed, complete.
// Heard::Nothing moves the values but tells none of these callbacks.
void TweenState::MoveTo(double to, Heard heard) {
    if (!hasBegun && !Guard([this] { Begin(); })) return;
    if (!hasToldStart && heard != Heard::Nothing) {
        hasToldStart = true;
        if (!Tell(onStart, "start callback of a tween")) return;
    }
    // Without length an endless tween would never advance, so it counts as a single loop.
    const int all = loops < 0 && seconds > 0 ? INT_MAX : std::max(loops, 1);
    // How many loops have passed, 2.2 for instance. The comparison comes first, so a tween without
    // length is done at 0 instead of dividing by 0.
    const double share = to >= double(all) * double(seconds) ? all : to / double(seconds);
    const bool wasDone = std::exchange(isDone, share >= all);
    const int loopsBefore = wasDone ? all : loop;
    // When done it stays on the last loop instead of entering a new one, so a yoyo of two loops
    // ends reversed, back at its start.
    loop = isDone ? all - 1 : int(std::max(share, 0.0));
    elapsed = isDone ? Total() : std::max(to, 0.0);
    const double within = isDone ? double(seconds) : elapsed - double(loop) * double(seconds);
    isReversed = loopKind == Loop::Yoyo && loop % 2;

    if (isSequence) RunLine(within, heard);
    else if (moved != Moved::Nothing) Apply(seconds > 0 ? float(within / double(seconds)) : 1);
    if (isEnded || heard == Heard::Nothing) return;
    if (!Tell(onUpdate, "update callback of a tween")) return;
    // With three loops, a move from 0.5 to 2.2 loops makes two step calls and the move to the end
    // makes the third. Going backwards makes none.
    for (int i = loopsBefore, end = isDone ? all : loop; i < end && onStep; i++)
        if (!Tell(onStep, "step callback of a tween")) return;
    // Told when the end is reached, not when a finished tween is moved to its end again.
    if (isDone && !wasDone) Tell(onComplete, "complete callback of a tween");
}

// Rotations go through the same four numbers as all other values.
static Vector4 Numbers(const Quaternion& turn) { return {turn.x, turn.y, turn.z, turn.w}; }
// The constructor takes w first, while the four numbers hold it last.
static Quaternion Turn(const Vector4& numbers) { return {numbers.w, numbers.x, numbers.y, numbers.z}; }

// Fixes start, end and difference at the first move. Later changes to the object don't alter them.
void TweenState::Begin() {
    hasBegun = true;
    if (moved == Moved::Nothing) return;
    if (!hasGivenStart) from = Read();
    const bool isTurn = moved == Moved::Rotation || moved == Moved::LocalRotation;
    // An added move counts from 0 and contributes only its own steps, so that others can move the
    // same value.
    if (way == Way::Added) from = Vector4(0);
    // A relative turn adds its angles to the present angles; adding quaternion numbers wouldn't
    // give a turn.
    if (isTurn) to = Numbers(Euler(Vector3(given) + (isRelative ? EulerAngles(Turn(from)) : Vector3(0))));
    else to = isRelative ? from + given : given;
    change = to - from;
    if (way == Way::Path) {
        std::vector<Vector3> points{Vector3(from)};
        for (const Swing& stop : swings) {
            const Vector3 point = isRelative ? stop.offset + Vector3(from) : stop.offset;
            // A stop equal to the one before it is left out, so the path gets no piece without
            // length.
            if (point != points.back()) points.push_back(point);
        }
        path = std::make_unique<PathLine>();
        path->BuildCurves(points, false);
        // Apply() writes this at the end, so the last stop is hit exactly.
        to = Vector4(points.back(), 0);
    }
}

// ---- values

Vector4 TweenState::Read() const {
    switch (moved) {
        case Moved::Position: return {object->Position(), 0};
        case Moved::LocalPosition: return {object->LocalPosition(), 0};
        case Moved::Scale: return {object->LocalScale(), 0};
        case Moved::Euler: return {EulerAngles(object->Rotation()), 0};
        case Moved::LocalEuler: return {object->LocalEuler(), 0};
        case Moved::Rotation: return Numbers(object->Rotation());
        case Moved::LocalRotation: return Numbers(object->LocalRotation());
        case Moved::Other: return get ? get() : Vector4(0);
        default: return Vector4(0);
    }
}

void TweenState::Write(Vector4 value) {
    // Three bits, one per axis. With 5, x and z are written and y keeps whatever it has now.
    if (axes != 7) {
        const Vector4 present = Read();
        for (int axis = 0; axis < 3; axis++)
            if (!(axes >> axis & 1)) value[axis] = present[axis];
    }
    switch (moved) {
        case Moved::Position: return object->SetPosition(Vector3(value));
        case Moved::LocalPosition: return object->SetLocalPosition(Vector3(value));
        case Moved::Scale: return object->SetLocalScale(Vector3(value));
        case Moved::Euler: return object->SetRotation(Euler(Vector3(value)));
        case Moved::LocalEuler: return object->SetLocalEuler(Vector3(value));
        case Moved::Rotation: return object->SetRotation(Turn(value));
        case Moved::LocalRotation: return object->SetLocalRotation(Turn(value));
        case Moved::Other: return set(value);
        default: return;
    }
}

// The offset at t from stops that each have their own end between 0 and 1. The easing runs anew
// from stop to stop, and after the last one the offset is 0, back at the start.
static Vector3 OffsetOf(const std::vector<TweenState::Swing>& swings, Ease ease, float t) {
    Vector3 before{0};
    float begin = 0;
    for (const TweenState::Swing& swing : swings) {
        if (t < swing.end) return Lerp(before, swing.offset, Evaluate(ease, (t - begin) / (swing.end - begin)));
        before = swing.offset;
        begin = swing.end;
    }
    return Vector3(0);
}

// Turns a share of the loop into a value and writes it. A curve goes before the easing; swings get
// the bare share, because OffsetOf() eases each of them itself.
void TweenState::Apply(float t) {
    if (isReversed) t = 1 - t;
    const float v = way == Way::Swings ? t : curve ? curve->Evaluate(t) : Evaluate(ease, t);
    // At exactly 1 the end itself is used, free of the rounding in from + change.
    Vector4 value = v == 1 ? to : from + change * v;
    // Each further loop goes on from where the one before ended.
    if (loopKind == Loop::Incremental) value += change * float(loop);
    switch (way) {
        case Way::Straight:
            if (moved == Moved::Rotation || moved == Moved::LocalRotation)
                value = v == 1 ? to : Numbers(glm::slerp(Turn(from), Turn(to), v));
            break;
        // If 0.2 was added so far and 0.5 is due, 0.3 goes on top of the value as it stands now,
        // including what others did to it.
        case Way::Added: {
            const Vector4 step = value - added;
            added = value;
            value = Read() + step;
            break;
        }
        case Way::Swings: {
            const Vector3 offset = OffsetOf(swings, ease, t);
            value = from + Vector4(offset, 0);
            // The offset is a turn of its own, applied in the frame of the starting rotation.
            // Where it is 0 the start is written unchanged.
            if (moved == Moved::LocalRotation && offset != Vector3(0)) value = Numbers(Turn(from) * Euler(offset));
            break;
        }
        case Way::Path: value = v == 1 ? to : Vector4(path->At(v).position, 0); break;
        case Way::Hops:
            if (v == 1) break;
            // The place within the present hop. 4 * hop * (1 - hop) is 0 at both ends and 1 in the
            // middle: with two hops, v = 0.25 is the top of the first, a full "power" above the
            // base.
            const float hop = v * float(hops) - std::floor(v * float(hops));
            value.y = from.y + 4 * hop * (1 - hop) * power + Evaluate(Ease::OutQuad, v) * change.y;
            break;
    }
    Guard([&] { Write(value); });
}

// ---- the time line of a sequence

void TweenState::PutOnLine(float at, TweenState& tween) {
    if (tween.parent || tween.isEnded || &tween == this)
        return LogWarning("[Tween] Only a tween that runs on its own can join a sequence");
    if (tween.loops < 0) {
        LogWarning("[Tween] An endless tween runs only once in a sequence");
        tween.loops = 1;
    }
    tween.parent = this;
    tween.isPlain = false;
    // Makes the runner drop it from its list after the next steps; until then its parent keeps it
    // from being stepped twice.
    runner->hasLeavers = true;
    lastAt = at;
    // Fixed at this moment, so delay, loops and length have to be set before a tween joins.
    const float begin = at + tween.delay, end = begin + float(tween.Total());
    // Sorted by beginning, which RunLineTo() relies on to stop early. Items with equal times keep
    // the order in which they were added.
    const auto place = std::find_if(line.begin(), line.end(), [&](const Item& item) { return item.at > begin; });
    line.insert(place, {begin, end, &tween, nullptr});
    seconds = std::max(seconds, end);
}

// Brings the line to a place within the present loop. Loops that have passed since the last call
// are first played to their ends one by one, so that children finish and callbacks aren't skipped.
void TweenState::RunLine(double within, Heard heard) {
    const bool isYoyo = loopKind == Loop::Yoyo;
    if (loop < lineLoop) {                      // sought back: from the beginning, in silence
        RunLineTo(0, Heard::Nothing);
        lineLoop = 0;
        // Before 0, so that callbacks at 0 count as not yet passed.
        lineAt = -1;
        heard = Heard::Nothing;
    }
    // Skips an even number, so a yoyo keeps its direction: from loop 0 to 100 it skips 98 and
    // plays two.
    if (loop - lineLoop > 64) lineLoop += (loop - lineLoop - 2) & ~1;       // after a long stall
    while (lineLoop < loop) {
        RunLineTo(isYoyo && lineLoop % 2 ? 0 : double(seconds), heard);
        if (isEnded) return;
        lineLoop++;
        // The way back starts from where the line stands, so nothing is rewound.
        if (isYoyo) continue;
        // Puts the children back to their starts without callbacks before the next round.
        if (loopKind == Loop::Restart) RunLineTo(0, Heard::Nothing);
        else
            for (Item& item : line)
                if (item.tween) item.tween->hasBegun = item.tween->isDone = false;  // goes on from where it ended
        lineAt = -1;
    }
    double to = isReversed ? double(seconds) - within : within;
    // The easing of a sequence bends the time of its whole line, on top of the easing of each
    // child.
    if (seconds > 0 && curve) to = double(curve->Evaluate(float(to / double(seconds))) * seconds);
    else if (seconds > 0 && ease != Ease::Linear) to = double(Evaluate(ease, float(to / double(seconds))) * seconds);
    RunLineTo(to, heard);
}

// Moves the line from where it stood to a new place and touches the items in between: in order
// going forwards, in reverse going back.
void TweenState::RunLineTo(double to, Heard heard) {
    // Noted before anything runs. If a callback seeks the sequence, lineAt differs from "to"
    // afterwards and the outer run gives up.
    const double from = std::exchange(lineAt, to);
    const auto moveOn = [&](TweenState& tween, double place) {
        if (tween.isEnded) return;
        if (tween.IsOrphaned()) tween.End();
        else tween.MoveTo(place, heard);
    };
    const auto isOver = [&] { return isEnded || lineAt != to; };            // killed or sought by a callback
    if (to >= from) {
        for (size_t i = 0; i < line.size() && double(line[i].at) <= to && !isOver(); i++) {
            const Item& item = line[i];
            if (item.tween) {
                // Children that were finished before are left alone. One that ends in this stretch
                // gets infinity and so lands on its exact end.
                if (double(item.end) > from || !item.tween->hasBegun)
                    moveOn(*item.tween, to >= double(item.end) ? INFINITY : to - double(item.at));
            } else if (double(item.at) > from && heard == Heard::All) Tell(item.call, "callback of a sequence");
        }
        return;
    }
    // From the last to the first, so where several children move one value, the earliest has the
    // last word.
    for (size_t i = line.size(); i-- > 0 && !isOver();) {
        const Item& item = line[i];
        if (double(item.at) > from || double(item.end) < to) continue;
        if (item.tween) {
            // A child that never began has no start value to go back to.
            if (item.tween->hasBegun) moveOn(*item.tween, std::max(to - double(item.at), 0.0));
        } else if (double(item.at) < from && heard == Heard::All) Tell(item.call, "callback of a sequence");
    }
}

Sequence& Sequence::Append(Tween& tween) { return Insert(state->seconds, tween); }
// Beside the item added last: after Append(a) and Append(b), a joined tween starts together with
// b.
Sequence& Sequence::Join(Tween& tween) { return Insert(state->lastAt, tween); }
Sequence& Sequence::Insert(float atSeconds, Tween& tween) {
    state->PutOnLine(std::max(atSeconds, 0.0f), TweenState::Of(tween));
    return *this;
}
Sequence& Sequence::AppendInterval(float seconds) {
    // A tween joined after an interval starts where the interval starts, not after it.
    state->lastAt = state->seconds;
    state->seconds += std::max(seconds, 0.0f);
    return *this;
}
Sequence& Sequence::AppendCallback(Callback<void()> call) { return InsertCallback(state->seconds, std::move(call)); }
Sequence& Sequence::InsertCallback(float atSeconds, Callback<void()> call) {
    const float at = std::max(atSeconds, 0.0f);
    auto& line = state->line;
    line.insert(std::find_if(line.begin(), line.end(), [&](const TweenState::Item& item) { return item.at > at; }),
        {at, at, nullptr, std::move(call)});
    state->lastAt = at;
    state->seconds = std::max(state->seconds, at);
    return *this;
}

// ---- settings and control

#define SETTING(name, parameter, change) \
    Tween& Tween::name(parameter) {      \
        state->isPlain = false;          \
        change;                          \
        return *this;                    \
    }
// Each of these ends the short way, and the next full Step() decides about it anew. A curve with
// fewer than two keys is ignored in favour of Linear.
SETTING(SetEase, Ease ease, state->ease = ease; state->curve = nullptr)
SETTING(SetEase, const Curve& curve, state->ease = Ease::Linear;
    state->curve = curve.keys.size() < 2 ? nullptr : std::make_unique<Curve>(curve))
SETTING(SetRelative, bool relative, state->isRelative = relative)
SETTING(KeepWhenDone, , state->isKept = true)
SETTING(SetTag, std::string tag, state->tag = std::move(tag))
SETTING(OnStart, Callback<void()> call, state->onStart = std::move(call))
SETTING(OnStep, Callback<void()> call, state->onStep = std::move(call))
SETTING(OnUpdate, Callback<void()> call, state->onUpdate = std::move(call))
SETTING(OnComplete, Callback<void()> call, state->onComplete = std::move(call))
SETTING(OnKill, Callback<void()> call, state->onKill = std::move(call))
#undef SETTING

Tween& Tween::SetDelay(float seconds) {
    // Only the difference is added, so setting 1 and then 3 gives a delay of 3, not 4.
    state->start += double(seconds) - double(state->delay);
    state->delay = seconds;
    return *this;
}
Tween& Tween::SetLoops(int count, Loop loop) {
    state->isPlain = false;
    state->loops = count == 0 ? 1 : count;
    state->loopKind = loop;
    return *this;
}
Tween& Tween::SetUnscaled(bool unscaled) {
    // The time already passed carries over to the other clock, so the tween doesn't jump.
    const double passed = state->Clock() - state->start;
    state->isPlain = false;
    state->isUnscaled = unscaled;
    state->start = state->Clock() - passed;
    return *this;
}
Tween& Tween::From() {
    if (state->isOrphan || state->moved == Moved::Nothing || state->hasBegun) return *this;
    // Begins at once instead of at the first step, because the present value is needed as the end.
    // The starting value is then shown right away, even before a delay has passed.
    state->Begin();
    std::swap(state->from, state->to);
    state->change = state->to - state->from;
    state->Apply(0);
    return *this;
}
Tween& Tween::LinkTo(Object* owner) {
    state->isPlain = false;
    // No owner is treated like one that is gone: the tween ends at its next step.
    if (owner) state->link = owner->Life();
    else state->isOrphan = true;
    return *this;
}
Tween& Tween::SetTarget(Living* target) {
    state->isPlain = false;
    state->target = target;
    if (target) state->targetLife = target->Life();
    else state->isOrphan = true;                // what was destroyed comes as none
    return *this;
}

void Tween::Kill(bool complete) {
    if (complete) state->Complete();
    // Completing ends most tweens already, and then this does nothing. One that is kept after its
    // end still needs it.
    state->End();
}
void Tween::Complete() { state->Complete(); }
void Tween::Pause() {
    if (state->isPaused) return;
    state->isPaused = true;
    state->isPlain = false;
    state->pausedAt = state->Clock();
}
void Tween::Resume() {
    // A finished tween that was kept can't be resumed; it takes a Restart() or a Seek() back.
    if (!state->isPaused || state->isDone) return;
    state->isPaused = false;
    // Shifts the start by the length of the pause, so that the tween goes on from the same place.
    state->start += state->Clock() - state->pausedAt;
}
void Tween::Seek(float seconds) {
    if (state->isEnded || state->IsOrphaned()) return;
    state->isPlain = false;
    state->start = state->Clock() - double(seconds);
    // For a paused tween the pause counts from here, so Resume() goes on from the sought place.
    state->pausedAt = state->Clock();
    state->MoveTo(double(seconds), Heard::Tweens);
    if (state->isDone && !state->isKept && !state->parent) state->End();
}
void Tween::Restart() {
    if (state->isEnded || state->IsOrphaned()) return;
    state->isPlain = state->isPaused = false;
    // Puts the starting value back without telling callbacks. A tween that never began has nothing
    // to put back.
    if (state->hasBegun) state->MoveTo(0, Heard::Nothing);
    state->isDone = false;                      // where it begins is also the end of one without length
    // Lets the callbacks at the beginning of a sequence be told again.
    state->lineAt = -1;
    state->start = state->Clock() + double(state->delay);
}
bool Tween::IsPlaying() const { return !state->isPaused && !state->isDone && !state->isEnded; }
float Tween::Duration() const { return state->seconds; }
float Tween::Elapsed() const {
    // The short way keeps no elapsed time, so it comes from the clock.
    if (!state->isPlain) return float(state->elapsed);
    return float(std::max(state->Clock() - state->start, 0.0));
}

// ---- by target

template <class Call> static int ForEachOf(const Living* target, Call call) {
    if (!target) return 0;
    // Tweens are matched by life, not by address, which a later object might share.
    const LifeHandle life = target->Life();
    return runner->ForEach([&](TweenState& tween) {
        if (tween.targetLife != life) return false;
        // Asked before the call, which may finish the tween. Waiting ones get the call too, but
        // aren't counted.
        const bool isMoving = !tween.isDone;    // one that is kept after its end only waits
        call(tween);
        return isMoving;
    });
}
int Tweens::Kill(const Living* target, bool complete) {
    return ForEachOf(target, [=](TweenState& tween) { tween.handle.Kill(complete); });
}
int Tweens::Complete(const Living* target) {
    return ForEachOf(target, [](TweenState& tween) { tween.Complete(); });
}
bool Tweens::IsTweening(const Living* target) {
    return ForEachOf(target, [](TweenState&) {});
}
int Tweens::KillAll(bool complete) {
    // Children of sequences aren't visited themselves; they end with their sequence.
    return runner->ForEach([=](TweenState& tween) {
        tween.handle.Kill(complete);
        return true;
    });
}
int Tweens::KillTagged(std::string_view tag, bool complete) {
    return runner->ForEach([=](TweenState& tween) {
        if (tween.tag != tag) return false;
        tween.handle.Kill(complete);
        return true;
    });
}
std::vector<Tween*> Tweens::AllBelow(const Object* root) {
    std::vector<Tween*> all;
    runner->ForEach([&](TweenState& tween) {
        if (!tween.targetLife.IsAlive()) return false;
        // The target may be a component or an object; for a component its object decides whether
        // it lies below the root.
        const auto* component = dynamic_cast<const Component*>(tween.target);
        const Object* object = component ? component->object : dynamic_cast<const Object*>(tween.target);
        if (object && object->IsChildOf(root)) all.push_back(&tween.handle);
        return true;
    });
    return all;
}
