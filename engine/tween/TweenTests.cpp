/*
 * Plays tweens in a headless game, frame by frame, and checks where an object stands and which
 * callbacks were heard. Nearly all cases build a TweenRun, start tweens, let time pass with Pass
 * and then compare. Callbacks append words to one shared string, which Taken hands over and
 * empties, so that each check sees just what was heard since the last one, in order. A finished
 * tween is deleted, so a case that touches one later holds it in a Ref or keeps it with
 * KeepWhenDone.
 */
#include "engine/async/Routine.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/scene/Component.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include <doctest/doctest.h>
#include <glm/geometric.hpp>

static std::string trace;
// Leaves the trace empty, so a second call straight after gives "". An unread note turns up in the
// next check.
static std::string Taken() { return std::exchange(trace, ""); }
// Holds the pointer, not a copy of the text, so pass literals. Each note ends with a space, which
// is why the expected strings do too.
static Callback<void()> Note(const char* what) {
    return [what] {
        trace += what;
        trace += ' ';
    };
}

namespace {
class Waiter : public Component {
public:
    float number = 0;
    // The reference may dangle once the wait is over, so nothing after co_await may touch the
    // tween.
    Routine Wait() {
        Tween& move = Tweens::Move(object, {1, 0, 0}, 0.1f);
        co_await Finished(move);
        trace += "went on";
    }
};
}

namespace {
struct TweenRun : Run {
    // The trace is static and outlives a test case; without clearing it, notes left by one case
    // would show up in the next.
    TweenRun() : Run({.firstScene = "", .isHeadless = true, .seed = 3}) { trace.clear(); }
    void Pass(float seconds) {                  // in frames of 0.02 s
        // Rounds to whole frames: a quotient that comes out just below 5 would otherwise be cut to
        // 4 frames.
        for (int i = 0; i < int(seconds / 0.02f + 0.5f); i++) Frame(0.02f);
    }
    float X() const { return ball->LocalPosition().x; }
    // Made after the base class is constructed, so the game already runs when the object is
    // created.
    Object* ball = Object::Create("ball");
};
}

TEST_CASE("a tween reads where it starts when it moves, and ends exactly there") {
    TweenRun run;
    Ref<Tween> move = &Tweens::LocalMoveX(run.ball, 0.3f, 0.2f)
                           .SetDelay(0.1f)
                           .SetEase(Ease::Linear)
                           .OnStart(Note("start"))
                           .OnComplete(Note("complete"))
                           .OnKill(Note("kill"));
    // Set after the tween was made but within its delay, so the move has to start from 0.1 and not
    // from where the ball was at first.
    run.ball->SetLocalPosition({0.1f, 5, 0});
    run.Pass(0.08f);
    CHECK(Taken() == "");
    run.Pass(0.12f);
    CHECK(Taken() == "start ");
    // 0.2 s have passed, 0.1 of them delay, so the move is half done: 0.1 + 0.2 × 0.5 = 0.2.
    CHECK(run.X() == doctest::Approx(0.2f).epsilon(1e-3));
    CHECK(Tweens::IsTweening(run.ball));
    run.Pass(0.1f);
    CHECK(Taken() == "complete kill ");
    // Compared without tolerance: the end value is reached exactly, and y keeps its 5 because only
    // x is moved.
    CHECK(run.ball->LocalPosition() == Vector3(0.3f, 5, 0));
    CHECK_FALSE(move);
    CHECK_FALSE(Tweens::IsTweening(run.ball));

    Tweens::LocalMove(run.ball, {1, 0, 0}, 1).SetRelative();
    Tweens::Scale(run.ball, 2, 1).From();
    CHECK(run.ball->LocalScale() == Vector3(2));            // at once
    run.Pass(1);
    CHECK(run.ball->LocalPosition() == Vector3(1.3f, 5, 0));
    CHECK(run.ball->LocalScale() == Vector3(1));
}

TEST_CASE("eases and curves begin at 0 and end at 1") {
    // Stops before Flash, which ends at 0 and not at 1, as the last row of the table below shows.
    for (int ease = 0; ease < int(Ease::Flash); ease++) {
        CAPTURE(ease);
        CHECK(Evaluate(Ease(ease), 0) == 0);
        CHECK(Evaluate(Ease(ease), 1) == 1);
        // The two halves of an in-out ease meet at 0.5; a gap between them would show as a leap
        // across these 0.002.
        const float before = Evaluate(Ease(ease), 0.499f), after = Evaluate(Ease(ease), 0.501f);
        CHECK(std::abs(after - before) < 0.02f);
    }
    struct {
        Ease ease;
        float at, value;
    } table[] = {{Ease::InSine, 0.5f, 0.2929f}, {Ease::OutQuad, 0.5f, 0.75f}, {Ease::InOutCubic, 0.25f, 0.0625f},
        {Ease::OutBack, 0.5f, 1.0877f}, {Ease::OutBounce, 0.5f, 0.7656f}, {Ease::InBounce, 0.5f, 0.2344f},
        {Ease::InOutBack, 0.25f, -0.0998f}, {Ease::Flash, 0.75f, 0.5f}, {Ease::Flash, 1, 0}};
    for (const auto& [ease, at, value] : table) CHECK(Evaluate(ease, at) == doctest::Approx(value).epsilon(1e-3));
    // Flat at both keys, so a quarter of the way gives 3 × 0.0625 − 2 × 0.015625 = 0.15625 of the
    // rise of 2, which is 0.3125. Outside the keys the nearest end value holds.
    const Curve curve{{{0, 0, 0, 0}, {1, 2, 0, 0}}};
    CHECK(curve.Evaluate(-1) == 0);
    CHECK(curve.Evaluate(0.5f) == 1);
    CHECK(curve.Evaluate(0.25f) == 0.3125f);
    CHECK(curve.Evaluate(3) == 2);
}

TEST_CASE("a sequence is one time line") {
    TweenRun run;
    // The line is 0.3 s long: the first move until 0.1, "between" at 0.1, a gap until 0.2, then
    // the second move with the scale beside it until 0.25. "begin" is added last but stands at 0.
    // Built anew for each use, as a sequence is gone once it ends.
    const auto make = [&]() -> Sequence& {
        return Tweens::NewSequence()
            .Append(Tweens::LocalMoveX(run.ball, 1, 0.1f).SetEase(Ease::Linear).OnComplete(Note("there")))
            .AppendCallback(Note("between"))
            .AppendInterval(0.1f)
            .Append(Tweens::LocalMoveX(run.ball, 3, 0.1f).SetEase(Ease::Linear))
            .Join(Tweens::Scale(run.ball, 2, 0.05f))
            .InsertCallback(0, Note("begin"));
    };
    make().OnComplete(Note("complete")).OnKill(Note("kill"));
    run.Pass(0.02f);
    CHECK(Taken() == "begin ");
    run.Pass(0.14f);
    CHECK(Taken() == "there between ");
    CHECK(run.X() == 1);
    run.Pass(0.1f);
    // At 0.26 s the second move has done 0.6 of its way from 1 to 3: 1 + 2 × 0.6 = 2.2.
    CHECK(run.X() == doctest::Approx(2.2f).epsilon(1e-2));  // from where the first one ended
    CHECK(run.ball->LocalScale() == Vector3(2));
    run.Pass(0.06f);
    CHECK(run.X() == 3);
    CHECK(Taken() == "complete kill ");

    run.ball->SetLocalPosition({0, 0, 0});
    make().OnComplete(Note("complete")).Complete();         // its tweens complete, its callbacks are skipped
    CHECK(run.X() == 3);
    CHECK(Taken() == "there complete ");
    Sequence& killed = make();
    killed.OnComplete(Note("complete")).OnKill(Note("kill"));
    run.Pass(0.04f);
    killed.Kill();
    // Killed within the first move, so neither that move nor the sequence tells of completion.
    CHECK(Taken() == "begin kill ");
    const float stopped = run.X();
    run.Pass(0.5f);
    CHECK(run.X() == stopped);
}

TEST_CASE("tweens and sequences loop") {
    TweenRun run;
    run.ball->SetLocalPosition({0, 0, 0});
    Tween& hop =
        Tweens::LocalMoveX(run.ball, 1, 0.1f).SetEase(Ease::Linear).SetLoops(-1, Loop::Yoyo).OnStep(Note("step"));
    run.Pass(0.16f);
    // 0.06 s into the way back: 1 − 0.6 = 0.4.
    CHECK(run.X() == doctest::Approx(0.4f).epsilon(1e-2));
    CHECK(Taken() == "step ");
    hop.Complete();                             // the end of its present cycle
    // The present loop leads back, so its end is the start value.
    CHECK(run.X() == 0);

    // Each loop begins where the last one ended: 0 to 1, 1 to 2, 2 to 3.
    Tweens::LocalMoveX(run.ball, 1, 0.1f).SetRelative().SetLoops(3, Loop::Incremental);
    run.Pass(0.32f);
    CHECK(run.X() == 3);

    // One loop takes 0.2 s, so the middle is taken 0.08 s into the second. Restart has put y back
    // to 0 by then and is moving x again. Yoyo stands at 0.12 on the line, where y is on its way
    // back and x still has its full 1.
    const auto sequence = [&](Loop loop) {
        run.ball->SetLocalPosition({0, 0, 0});
        Tweens::NewSequence()
            .AppendCallback(Note("a"))
            .Append(Tweens::LocalMoveX(run.ball, 1, 0.1f).SetEase(Ease::Linear))
            .Append(Tweens::LocalMoveY(run.ball, 1, 0.1f))
            .AppendCallback(Note("b"))
            .SetLoops(2, loop);
        run.Pass(0.28f);
        const Vector3 middle = run.ball->LocalPosition();
        run.Pass(0.2f);
        return middle;
    };
    // Drops what the tweens above have noted, so that the checks below see the sequences alone.
    Taken();
    CHECK(sequence(Loop::Restart).y == 0);
    CHECK(run.ball->LocalPosition() == Vector3(1, 1, 0));
    CHECK(Taken() == "a b a b ");
    CHECK(sequence(Loop::Yoyo).x == 1);
    CHECK(run.ball->LocalPosition() == Vector3(0, 0, 0));
    CHECK(Taken() == "a b a ");                 // where it turns back, once
}

TEST_CASE("sequences stand within sequences") {
    TweenRun run;
    // One loop is 0.2 s, the delay of its move included, so both loops fill 0.1 to 0.5 on the
    // outer line. The joined move in y begins at 0.1 as well, and "end" stands at 0.5.
    Sequence& inner = Tweens::NewSequence();
    inner.AppendCallback(Note("a"))
        .Append(Tweens::LocalMoveX(run.ball, 1, 0.1f).SetRelative().SetDelay(0.1f))
        .AppendCallback(Note("b"))
        .SetLoops(2, Loop::Incremental);
    Tweens::NewSequence()
        .AppendInterval(0.1f)
        .Append(inner)
        .Join(Tweens::LocalMoveY(run.ball, 1, 0.2f))
        .AppendCallback(Note("end"))
        .OnComplete(Note("complete"));
    run.Pass(0.1f);
    CHECK(Taken() == "a ");
    run.Pass(0.2f);
    CHECK(run.X() == 1);
    CHECK(run.ball->LocalPosition().y == 1);
    run.Pass(0.18f);
    // Both notes belong to 0.3 s, where the first inner loop ends and the second begins.
    CHECK(Taken() == "b a ");
    run.Pass(0.04f);
    CHECK(run.X() == 2);
    CHECK(Taken() == "b end complete ");

    Tween& self = Tweens::LocalMoveX(run.ball, 9, 1).OnComplete(Note("complete")).OnKill(Note("kill"));
    // Completes the tween from inside its own step; completion and end must still be told once
    // each.
    self.OnUpdate([&] { self.Complete(); });
    run.Pass(0.02f);
    CHECK(run.X() == 9);
    CHECK(Taken() == "complete kill ");
}

TEST_CASE("a tween ends with its target or owner") {
    TweenRun run;
    Object* owner = Object::Create("owner");
    Tweens::Move(run.ball, {1, 0, 0}, 1).OnComplete(Note("complete")).OnKill(Note("ball"));
    Tweens::Value(0, 1, 1, [](float) {}).LinkTo(owner).OnComplete(Note("complete")).OnKill(Note("value"));
    Tweens::NewSequence().AppendInterval(1).SetTarget(owner).OnKill(Note("sequence"));
    // Loses its only tween with the ball, but the line runs on to its callback at 0.1 s.
    Tweens::NewSequence().Append(Tweens::Move(run.ball, {1, 0, 0}, 0.1f)).AppendCallback(Note("goes on"));
    run.Pass(0.02f);
    run.ball->Destroy();
    run.Pass(0.04f);
    CHECK(Taken() == "ball ");
    owner->DestroyNow();
    run.Pass(0.02f);
    CHECK(Taken() == "value sequence ");
    run.Pass(0.1f);
    CHECK(Taken() == "goes on ");
    // With no object there is still a tween to chain settings on; it ends in the next frame and
    // tells OnKill alone.
    Tweens::Move(nullptr, {1, 0, 0}, 1).OnComplete(Note("complete")).OnKill(Note("nothing to move"));
    Waiter* none = nullptr;
    // Both callbacks would read through a null pointer, so the tween has to end before either is
    // called.
    Tweens::To([none] { return none->number; }, [none](float number) { none->number = number; }, 1, 1)
        .SetTarget(none)
        .OnKill(Note("nobody"));
    run.Pass(0.02f);
    CHECK(Taken() == "nothing to move nobody ");

    Object* late = Object::Create("late");
    Tween& move = Tweens::Move(late, {1, 0, 0}, 1).OnComplete(Note("complete")).OnKill(Note("late"));
    late->Destroy();
    run.Pass(0.02f);                            // gone after the tweens of this frame
    // No frame has stepped the tween since its object went, so the reference still holds.
    // Completing it now may only end it: OnComplete stays silent.
    move.Complete();
    CHECK(Taken() == "late ");
}

TEST_CASE("callbacks may kill, start others, destroy the target or fail") {
    TweenRun run;
    Object* other = Object::Create("other");
    int lines = 0;
    // The handler refers to a local variable, so the former one has to be back in place before
    // this case returns.
    const LogHandler before =
        SetLogHandler([&](const LogEntry& entry) { lines += entry.level == LogLevel::Exception; });
    Tweens::LocalMoveX(run.ball, 1, 0.1f).OnComplete([&] {
        // The tween that is completing no longer counts, so the Kill by target below can't hit it
        // a second time.
        CHECK_FALSE(Tweens::IsTweening(run.ball));
        Tweens::Kill(other);
        Tweens::Kill(run.ball);
        // Whatever holds the tweens has to bear growing while a frame is going through them.
        for (int i = 0; i < 100; i++) Tweens::LocalMoveX(run.ball, 2, 0.1f);
    });
    Tweens::Move(other, {5, 0, 0}, 1).OnKill(Note("kill"));
    run.Pass(0.3f);
    CHECK(Taken() == "kill ");
    CHECK(run.X() == 2);
    Tweens::LocalMoveX(run.ball, 3, 0.1f)
        .OnUpdate([&] { run.ball->DestroyNow(); })
        .OnComplete(Note("complete"))
        .OnKill(Note("kill"));
    Tweens::To([]() -> float { throw IOException("no value"); }, [](float) {}, 1, 1).OnKill(Note("failed"));
    Tweens::DelayedCall(0, [] { throw IOException("no call"); }).OnKill(Note("called"));
    run.Pass(0.1f);
    SetLogHandler(before);
    CHECK(Taken() == "failed called kill ");
    // One line each for the getter and the delayed call that threw; both tweens still told OnKill.
    CHECK(lines == 2);
}

TEST_CASE("punches and shakes end exactly where they began") {
    TweenRun run;
    // Fractions that a float can't hold exactly: adding an offset and taking it off again could
    // miss them by a rounding error, and the checks at the end allow none.
    const Vector3 place(0.1f, 0.7f, -3);
    const Quaternion turn = Euler(10, 20, 30);
    run.ball->SetLocalPosition(place);
    run.ball->SetLocalRotation(turn);
    Tweens::PunchPosition(run.ball, {0, 1, 0}, 0.3f, 10, 0.5f);
    Tweens::PunchScale(run.ball, {0, -0.2f, 0}, 0.2f, 1, 0);
    Tweens::ShakeRotation(run.ball, 0.3f, {0, 0, 100}, 90, 10);
    float least = 1, widest = 0;
    // 14 frames are 0.28 s, so the punch of the position is still going on.
    for (int i = 0; i < 14; i++) {
        run.Frame(0.02f);
        least = std::min(least, run.ball->LocalScale().y);
        widest = std::max(widest, std::abs(run.ball->LocalPosition().y - place.y));
    }
    CHECK(least == doctest::Approx(0.8f).epsilon(0.02));
    // The punch reaches for 1, but frames look only every 0.02 s and may miss the peak.
    CHECK(widest > 0.7f);
    run.Pass(0.1f);
    CHECK(run.ball->LocalPosition() == place);
    CHECK(run.ball->LocalScale() == Vector3(1));
    CHECK(run.ball->LocalRotation() == turn);
}

TEST_CASE("jumps, paths and full turns keep to their way, and added moves leave the others theirs") {
    TweenRun run;
    Tweens::Jump(run.ball, {4, 1, 0}, 2, 1, 0.4f).SetEase(Ease::Linear);
    run.Pass(0.2f);
    CHECK(run.ball->Position().x == doctest::Approx(2).epsilon(1e-3));
    // The hop's full height of 2 at half time, on top of 0.75 of the rise to 1. The rise follows
    // out-quad, even though x runs linear.
    CHECK(run.ball->Position().y == doctest::Approx(2.75f).epsilon(1e-3));
    run.Pass(0.2f);
    CHECK(run.ball->Position() == Vector3(4, 1, 0));

    Tweens::Path(run.ball, {{4, 3, 0}, {8, 3, 0}}, 1).SetEase(Ease::Linear);
    float nearest = 9;
    for (int i = 0; i < 51; i++) {
        run.Frame(0.02f);
        // The way is at least 6 long and takes 50 frames, about 0.12 a frame, so a frame seldom
        // falls right on the point.
        nearest = std::min(nearest, glm::distance(run.ball->Position(), {4, 3, 0}));
    }
    CHECK(nearest < 0.1f);
    CHECK(run.ball->Position() == Vector3(8, 3, 0));

    Tweens::LocalRotatePastFull(run.ball, {0, -360, 0}, 1).SetRelative().SetEase(Ease::Linear);
    run.Pass(0.28f);
    // −100.8 degrees, which reads back as 259.2.
    CHECK(run.ball->LocalEuler().y == doctest::Approx(360 - 0.28f * 360).epsilon(1e-3));
    run.Pass(1);
    Tweens::Rotate(run.ball, {0, 350, 0}, 1).SetEase(Ease::Linear);
    run.Pass(0.5f);
    // The shorter way to 350 is 10 degrees backwards, and half of it leads to 355. The long way
    // would be at 175.
    CHECK(run.ball->LocalEuler().y == doctest::Approx(355).epsilon(1e-3));

    Tweens::Move(run.ball, {0, 0, 0}, 0.2f);
    Tweens::AddMove(run.ball, {0, 1, 0}, 0.1f).SetLoops(2, Loop::Yoyo);
    Tweens::AddMove(run.ball, {0, 0, 1}, 0.4f);
    run.Pass(0.5f);
    // Move writes its own values until 0.2 s while the added move in z lasts until 0.4, so at
    // least its later part has to remain.
    CHECK(run.ball->Position().z > 0);
}

TEST_CASE("tweens can be paused, sought and started again") {
    TweenRun run;
    Ref<Tween> hop =
        &Tweens::LocalMoveX(run.ball, 1, 1).SetEase(Ease::Linear).KeepWhenDone().OnComplete(Note("complete"));
    run.Pass(0.2f);
    hop->Pause();
    run.Pass(1);
    CHECK(run.X() == doctest::Approx(0.2f).epsilon(1e-3));
    CHECK_FALSE(hop->IsPlaying());
    hop->Resume();
    run.Pass(0.1f);
    CHECK(run.X() == doctest::Approx(0.3f).epsilon(1e-3));
    hop->Seek(0.9f);
    CHECK(run.X() == doctest::Approx(0.9f));
    run.Pass(0.3f);
    CHECK(Taken() == "complete ");
    CHECK(hop);                                 // kept
    // A kept tween that is done still exists but doesn't count as tweening.
    CHECK_FALSE(Tweens::IsTweening(run.ball));
    hop->Restart();
    CHECK(run.X() == 0);
    run.Pass(0.5f);
    CHECK(run.X() == doctest::Approx(0.5f).epsilon(1e-3));
    CHECK(Tweens::AllBelow(run.ball).size() == 1);
    CHECK(Tweens::Kill(run.ball) == 1);
    Ref<Tween> swing = &Tweens::LocalMove(run.ball, {2, 0, 0}, 0.1f).SetLoops(-1, Loop::Yoyo);
    swing->OnStep([&] { swing->Pause(); });     // at the end of its way there
    run.Pass(0.2f);
    // Unpaused, it would be back at its start by now; the pause from within OnStep holds it at the
    // far end.
    CHECK(run.X() == doctest::Approx(2).epsilon(1e-3));
    swing->Kill();
    // Takes no time at all, yet completes once in each round: two frames pass, and the second one
    // adds no further note.
    Ref<Tween> once = &Tweens::LocalMoveX(run.ball, 1, 0).KeepWhenDone().OnComplete(Note("at once"));
    for (int i = 0; i < 2; i++) {
        run.Pass(0.04f);
        CHECK(Taken() == "at once ");
        once->Restart();
    }
    once->Kill();
    Tweens::Scale(run.ball, 2, 1).SetTag("slots");
    CHECK(Tweens::KillTagged("slots", true) == 1);
    CHECK(run.ball->LocalScale().x == 2);

    Time::SetScale(0);
    Tweens::DelayedCall(0.1f, Note("scaled"));
    Tweens::DelayedCall(0.1f, Note("unscaled")).SetUnscaled();
    run.Pass(0.2f);
    CHECK(Taken() == "unscaled ");
    Time::SetScale(1);
    // No scaled time went by while the scale was 0, so the call still had its whole 0.1 s to wait.
    run.Pass(0.12f);
    CHECK(Taken() == "scaled ");
}

TEST_CASE("a routine waits for a tween, whatever ends it") {
    TweenRun run;
    run.ball->AddComponent<Waiter>()->Wait();
    run.Pass(0.04f);
    // Killed before its 0.1 s are over, so the tween never completes; the wait has to end all the
    // same.
    Tweens::Kill(run.ball);
    run.Pass(0.02f);
    CHECK(Taken() == "went on");
}
