/*
 * Drives an animator frame by frame in a headless run and checks which state it is in, the values
 * it has written and the order of its method calls. The component below supplies a field to move
 * and methods that write to a shared trace, which the fixture clears for each case. Frames last
 * 0.02 seconds, so expected values follow from counting frames.
 */
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Run.h"
#include "engine/tween/Animator.h"
#include <doctest/doctest.h>

static std::string trace;
namespace {
class ClipBox : public Component {
public:
    void OnBallStartJump() { trace += "jump "; }
    void OnLastBallJumped() {
        trace += "last ";
        // With "restarts" set, a state is begun from inside a call of the state that is just
        // ending.
        if (Animator* animator = Get<Animator>(); restarts) animator->Play("Jump");
    }
    float alpha = 1;
    bool restarts = false;
};
}
TYPE_TABLE(ClipBox, Component, FIELD(alpha), METHOD(OnBallStartJump), METHOD(OnLastBallJumped));

namespace {
struct AnimatorRun : Run {
    AnimatorRun() : Run({.firstScene = "", .isHeadless = true}) {
        trace.clear();
        // Made before the first frame, in which the animator begins its first state and looks the
        // child up by name.
        Object::Create("Zip", object);
        FromJsonOverwrite(R"({ "states": [
            { "name": "ToggleClose", "when": "!Open", "tracks": [{ "object": "Zip", "value": "position", "keys": [{ "time": 0.2, "value": [0, 0, 0], "ease": "Linear" }] }] },
            { "name": "ToggleOpen", "when": "Open", "tracks": [{ "object": "Zip", "value": "position", "keys": [{ "time": 0.2, "value": [0, 0, 1], "ease": "Linear" }] },
                                                              { "value": "ClipBox.alpha", "keys": [{ "time": 0, "value": [0] }, { "time": 0.1, "value": [1] }] }] },
            { "name": "Jump", "when": "IsAnim", "next": "ToggleClose", "calls": [{ "time": 0, "method": "OnBallStartJump" }, { "time": 0.1, "method": "OnBallStartJump" }, { "time": 0.2, "method": "OnLastBallJumped" }] },
            { "name": "Spin", "loops": true, "tracks": [{ "value": "rotation", "keys": [{ "time": 0, "value": [0, 0, 0] }, { "time": 0.1, "value": [0, 180, 0], "ease": "Linear" }] }] }
        ] })",
            *animator);
        // "Open" is off, so this frame begins ToggleClose, the first state that fits.
        Frame(0.02f);
    }
    void Pass(float seconds) {
        // The half rounds to the nearest count: 0.14 / 0.02 may come out just below 7 and would be
        // cut to 6.
        for (int i = 0; i < int(seconds / 0.02f + 0.5f); i++) Frame(0.02f);
    }
    float Zip() { return object->Find("Zip")->LocalPosition().z; }
    // Has to stay above the two members below, which are initialised after it and use it.
    Object* object = Object::Create("Bucket");
    ClipBox* box = object->AddComponent<ClipBox>();
    Animator* animator = object->AddComponent<Animator>();
};
}

TEST_CASE("an animator follows its switches") {
    AnimatorRun run;
    CHECK(run.animator->State() == "ToggleClose");
    run.animator->SetSwitch("Open", true);
    run.Pass(0.02f);
    CHECK(run.animator->State() == "ToggleOpen");
    // The new state is shown in the frame that begins it, so the key at 0 has already replaced the
    // 1.
    CHECK(run.box->alpha == 0);
    run.Pass(0.1f);
    // Five frames make 0.1 of the 0.2 seconds, on a linear way from 0 to 1.
    CHECK(run.Zip() == doctest::Approx(0.5f));
    CHECK(run.animator->IsPlaying());
    run.Pass(0.12f);
    CHECK(run.Zip() == 1);
    CHECK(run.box->alpha == 1);
    CHECK_FALSE(run.animator->IsPlaying());

    run.animator->SetSwitch("Open", false);
    CHECK(run.animator->Play("ToggleClose", 1));            // its end, at once
    CHECK(run.Zip() == 0);
    // The switch was also news, but ToggleClose is already present and mustn't begin again.
    run.Pass(0.1f);
    CHECK(run.Zip() == 0);
}

TEST_CASE("an animator calls methods at their times") {
    AnimatorRun run;
    run.animator->speed = 2;
    run.animator->SetTrigger("IsAnim");
    run.Pass(0.02f);
    CHECK(trace == "jump ");
    // Four frames at double speed reach 0.16: past the call at 0.1, short of the one at 0.2.
    run.Pass(0.08f);
    CHECK(trace == "jump jump ");
    run.Pass(0.04f);
    CHECK(trace == "jump jump last ");
    CHECK(run.animator->State() == "ToggleClose");
    run.Pass(1);
    CHECK(trace == "jump jump last ");          // the trigger was used up

    run.box->restarts = true;
    CHECK(run.animator->Play("Jump"));
    run.Pass(0.1f);
    // The last method restarts Jump at 0.2, which calls the first one at once. The old state's
    // "next" must not take over after that.
    CHECK(trace == "jump jump last jump jump last jump ");
    CHECK(run.animator->State() == "Jump");

    CHECK_FALSE(run.animator->Play("Fly"));
    run.animator->speed = 1;
    CHECK(run.animator->Play("Spin"));
    run.Pass(0.14f);
    // 0.14 seconds is 0.04 into the second round of 0.1, and 0.4 of 180 degrees is 72.
    CHECK(run.object->LocalEuler().y == doctest::Approx(72));
    run.object->SetActive(false);
    CHECK_FALSE(run.animator->Play("Jump"));
}
