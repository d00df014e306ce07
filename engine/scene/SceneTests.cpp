/*
 * Plays small scenes frame by frame in headless runs and checks what comes of them, in many tests
 * by the exact order of callbacks. Witness appends each callback it hears to the shared string
 * trace, and Taken hands that text over and empties it, so a check covers just what happened since
 * the last Taken. A test starts an EmptyRun, creates objects, calls run.Frame with a chosen number
 * of seconds and compares. Frames of 0.001 seconds are far shorter than a fixed step of 0.02, so
 * the few that a test plays bring no "step" into the expected text.
 */
#include "engine/base/Log.h"
#include "engine/scene/Component.h"
#include "engine/scene/DontDestroyOnLoadScope.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include <doctest/doctest.h>

// Lives outside any run, so that what objects say while a run ends can still be read after it.
static std::string trace;

namespace {
// Writes down what happens to it: "ball.start".
class Witness : public Component {
public:
    // Without a parent the object is a root. Under an inactive parent the component stays silent
    // until the parent is switched on.
    static Witness* Make(std::string name, Object* parent = nullptr) {
        return Object::Create(std::move(name), parent)->AddComponent<Witness>();
    }
    void Note(const char* what) { trace += object->name + "." + what + " "; }
    void OnWake() override { Note("wake"); }
    void OnEnable() override { Note("enable"); }
    void OnStart() override { Note("start"); }
    void OnFixedStep() override { Note("step"); }
    void OnFrame() override { Note("frame"); }
    void OnLateFrame() override { Note("late"); }
    void OnDisable() override { Note("disable"); }
    void OnDestroy() override { Note("destroy"); }
    void OnQuit() override { Note("quit"); }
};
}

// The exchange empties the trace in the same move, so a call whose result is ignored serves to
// drop what was heard so far.
static std::string Taken() { return std::exchange(trace, ""); }

namespace {
struct EmptyRun : Run {
    // The trace is cleared here because the end of the run before, in another test, may have
    // written to it after that test's last check.
    EmptyRun() : Run({.firstScene = "", .isHeadless = true}) { trace.clear(); }
};
}

TEST_CASE("a component lives in a fixed order") {
    {
        EmptyRun run;
        Witness* ball = Witness::Make("ball");
        CHECK(Taken() == "ball.wake ball.enable ");
        // As long as one fixed step, so the countdown of 0.02 reaches zero and exactly one step
        // comes, before the frame callback.
        run.Frame(0.02f);
        CHECK(Taken() == "ball.start ball.step ball.frame ball.late ");
        ball->SetEnabled(false);
        // The component is off during this frame, so its step, frame and late frame are missing
        // below. Switching it on again brings a new enable, but no second wake or start.
        run.Frame(0.02f);
        ball->SetEnabled(true);
        CHECK(Taken() == "ball.disable ball.enable ");
        // Half a fixed step: the countdown goes from 0.02 to 0.01, and no step is due.
        run.Frame(0.01f);
        CHECK(Taken() == "ball.frame ball.late ");
        ball->object->Destroy();
        // Destroy only marks the object. The reference holds until the next frame ends, and the
        // component still hears that frame before its disable and destroy.
        Ref<Witness> kept = ball;
        CHECK(kept);
        run.Frame(0.001f);
        CHECK_FALSE(kept);
        CHECK(Taken() == "ball.frame ball.late ball.disable ball.destroy ");
        // Left alive on purpose: the closing brace ends the run, which tells quit, then disable,
        // then destroy.
        Witness::Make("last");
        Taken();
    }
    CHECK(Taken() == "last.quit last.disable last.destroy ");
}

TEST_CASE("all of a group wake before any is enabled, and what a start creates starts in the same frame") {
    EmptyRun run;
    Object* group = Object::Create("group");
    // Switched off first, so that the children are all in place before any wakes. In an active
    // group each would wake and be enabled as it is made.
    group->SetActive(false);
    Witness::Make("a", group);
    // Its own switch is off while its object is on, so it will wake with the group but hear no
    // enable, start or frame.
    Witness::Make("b", group)->SetEnabled(false);
    // Its start is not written down; it shows only through the child it makes. The child has no
    // parent, so switching the group off later leaves it alone.
    struct Parent : Witness {
        void OnStart() override { Make("child"); }
        void OnFrame() override {}
    };
    Object::Create("c", group)->AddComponent<Parent>();
    CHECK(Taken() == "");
    group->SetActive(true);
    CHECK(Taken() == "a.wake b.wake c.wake a.enable c.enable ");
    run.Frame(0.001f);
    // The child, created in the middle of the starts, wakes, is enabled and starts before the
    // first frame callback, and takes part in that frame.
    CHECK(Taken() == "a.start child.wake child.enable child.start a.frame child.frame a.late c.late child.late ");
    group->SetActive(false);
    // b was never enabled, so it hears no disable; but it did wake, so its destroy is told below.
    CHECK(Taken() == "a.disable c.disable ");
    group->DestroyNow();
    CHECK(Taken() == "a.destroy b.destroy c.destroy ");
}

TEST_CASE("execution order counts in every step") {
    EmptyRun run;
    // The object named "late" is created first, so creation order alone would put it in front; the
    // -1 has to win in wake, enable, start, frame and late frame alike.
    struct Early : Witness {
        int ExecutionOrder() const override { return -1; }
    };
    Object* group = Object::Create("group");
    group->SetActive(false);
    Witness::Make("late", group);
    Object::Create("early", group)->AddComponent<Early>();
    group->SetActive(true);
    run.Frame(0.001f);
    CHECK(
        Taken() ==
        "early.wake late.wake early.enable late.enable early.start late.start early.frame late.frame early.late late.late ");
}

namespace {
// A service of which only one copy may live.
class OnlyOne : public Witness {
public:
    static PerRun<Ref<OnlyOne>> instance;
    // The first copy registers itself and outlives scene loads. A later copy finds the reference
    // set, asks for its own end and returns before it can replace the first one.
    void OnWake() override {
        Note("wake");
        if (instance.Get()) return object->Destroy();
        instance = this;
        object->KeepAcrossScenes();
    }
    void OnFrame() override {}
    void OnLateFrame() override {}
};
}
PerRun<Ref<OnlyOne>> OnlyOne::instance;

TEST_CASE("a scene load ends the old scene, wakes the new one, tells it and starts it; a second copy never starts") {
    EmptyRun run;
    Scenes::Define("Menu", [] {
        Object::Create("service")->AddComponent<OnlyOne>();
        struct Button : Witness {
            void OnFrame() override {
                Note("frame");
                // Asks for the same scene in every frame it lives through, so each further frame
                // of the test replaces the scene once more.
                Scenes::Load("Menu");
            }
            void OnLateFrame() override {}
        };
        Object::Create("button")->AddComponent<Button>();
    });
    struct Listener {
        static void OnActive(Scene* scene) { trace += "active:" + scene->Name() + " "; }
        static void OnLoaded(Scene*) { trace += "loaded "; }
    };
    Scenes::activeSceneChanged->Add(&Listener::OnActive);
    Scenes::sceneLoaded->Add(&Listener::OnLoaded);
    Scenes::Load("Menu");
    // The load only happens within the next frame; this drops anything said before it.
    Taken();
    run.Frame(0.001f);
    // The load comes after the starts and frame callbacks of its frame, so the new objects wake
    // and are enabled now but start in the next one.
    CHECK(Taken() == "service.wake button.wake service.enable button.enable active:Menu loaded ");
    const Ref<Scene> first = Scenes::Active();
    run.Frame(0.001f);
    // The old button goes before anything new wakes, while the first service stays. The second
    // service is still enabled with the rest, since its Destroy waits, and goes after the loaded
    // event but before any start.
    CHECK(Taken() ==
          "service.start button.start button.frame button.disable button.destroy "
          "service.wake button.wake service.enable button.enable active:Menu loaded service.disable service.destroy ");
    CHECK_FALSE(first);
    run.Frame(0.001f);
    // This frame has loaded the menu a third time, and that copy of the service is gone as well.
    CHECK(FindAll<OnlyOne>().size() == 1);
}

TEST_CASE("a scope keeps the root of its object across scenes, or its object alone") {
    EmptyRun run;
    Scenes::Define("Next", [] {});
    const Ref<Object> root = Object::Create("Root"), parent = Object::Create("Parent"),
                      child = Object::Create("Child", parent);
    // The scope sits on a child, yet it is the root above it that has to survive.
    Object::Create("Service", root)->AddComponent<DontDestroyOnLoadScope>();
    // Inactive while the scope is added, so that useRoot is set before the component wakes. The
    // child then survives without its parent.
    child->SetActive(false);
    child->AddComponent<DontDestroyOnLoadScope>()->useRoot = false;
    child->SetActive(true);
    Scenes::Load("Next");
    run.Frame(0.1f);
    CHECK(root);
    CHECK(child);
    CHECK_FALSE(parent);
}

TEST_CASE("a wake may ask for another scene, and an enable may switch its own object off") {
    EmptyRun run;
    Scenes::Define("First", [] {
        struct Impatient : Witness {
            void OnWake() override {
                Note("wake");
                // Runs while the load of "First" is still under way. That load has already taken
                // its own name out of the request, so this one stays until the next frame.
                Scenes::Load("Second");
            }
            void OnFrame() override {}
            void OnLateFrame() override {}
        };
        struct Shy : Witness {
            void OnEnable() override {
                Note("enable");
                // Switches off from within its own enable, so the disable follows at once and no
                // start ever comes.
                object->SetActive(false);
            }
        };
        Object::Create("impatient")->AddComponent<Impatient>();
        Object::Create("shy")->AddComponent<Shy>();
    });
    Scenes::Define("Second", [] { Witness::Make("next"); });
    Scenes::Load("First");
    run.Frame(0.001f);
    CHECK(Taken() == "impatient.wake shy.wake impatient.enable shy.enable shy.disable ");
    run.Frame(0.001f);
    // Only the impatient one starts and is disabled; the shy one was off already, so just its
    // destroy is told.
    CHECK(Taken() == "impatient.start impatient.disable impatient.destroy shy.destroy next.wake next.enable ");
}

TEST_CASE("a component can go alone, and what nobody ever saw is never told") {
    EmptyRun run;
    Witness* lid = Witness::Make("box");
    // Both components share the object's name, so each line appears twice while both live.
    lid->object->AddComponent<Witness>();
    run.Frame(0.001f);
    Taken();
    const Ref<Object> box = lid->object;
    const Ref<Witness> kept = lid;
    // Removes one component and leaves the object with the other. It still hears one more frame,
    // like a whole object that is destroyed.
    lid->Destroy();
    CHECK(kept);
    run.Frame(0.001f);
    CHECK(Taken() == "box.frame box.frame box.late box.late box.disable box.destroy ");
    CHECK_FALSE(kept);
    CHECK(box->GetAll<Witness>().size() == 1);
    box->DestroyNow();
    CHECK(Taken() == "box.disable box.destroy ");

    Object* cupboard = Object::Create("cupboard");
    cupboard->SetActive(false);
    Witness::Make("hidden", cupboard);
    // Nothing in the cupboard ever woke, so it ends without a disable or destroy.
    cupboard->DestroyNow();
    CHECK(Taken() == "");
}

TEST_CASE("a destroyed object stays a child until it goes; destroyed at once its life ends now") {
    EmptyRun run;
    Object* shelf = Object::Create("shelf");
    Witness* box = Witness::Make("box", shelf);
    Witness* jar = Witness::Make("jar", shelf);
    Taken();
    // The box is only marked: it still counts as a child and goes at the end of the next frame,
    // while the jar below goes within the call.
    box->object->Destroy();
    CHECK(shelf->ChildCount() == 2);
    CHECK(box->object->IsBeingDestroyed());
    const Ref<Object> kept = jar->object;
    jar->object->DestroyNow();
    CHECK(Taken() == "jar.disable jar.destroy ");
    CHECK_FALSE(kept);
    // Using a reference whose object is gone throws instead of touching dead memory.
    CHECK_THROWS(kept->name.clear());
    CHECK(shelf->Find("jar") == nullptr);
    run.Frame(0.1f);
    CHECK(Taken() == "box.disable box.destroy ");
    CHECK(shelf->ChildCount() == 0);
}

TEST_CASE("whoever hears of its end may destroy what is above it, and leave something in a scene that goes") {
    EmptyRun run;
    struct Last : Witness {
        void OnDestroy() override {
            Note("destroy");
            // Destroys the parent while the child's own destruction is still running. The trace
            // must nevertheless hold one disable and one destroy of the box.
            if (Object* above = object->Parent()) above->DestroyNow();
            else Make("heir");
        }
    };
    Object* shelf = Object::Create("shelf");
    Object::Create("box", shelf)->AddComponent<Last>()->object->Destroy();
    const Ref<Object> kept = shelf;
    run.Frame(0.001f);
    CHECK_FALSE(kept);
    CHECK(Taken().ends_with("box.disable box.destroy "));

    Scenes::Define("Next", [] {});
    Object* service = Object::Create("service");
    service->AddComponent<Last>();
    service->KeepAcrossScenes();
    // The plus sign below turns this lambda, which captures nothing, into a plain function
    // pointer.
    const auto leave = [](Scene*) { trace += "loaded "; };
    Scenes::sceneLoaded->Add(+leave);
    struct Closer : Component {
        // Hears its disable while the old scene is being cleared, and so destroys a kept object in
        // the middle of the load.
        void OnDisable() override { FindObject("service")->Destroy(); }
    };
    Object::Create("closer")->AddComponent<Closer>();
    Taken();
    Scenes::Load("Next");
    run.Frame(0.001f);
    // The heir, born while the scene is being replaced, goes through its short life and is gone
    // before the new scene is announced.
    CHECK(Taken().ends_with("service.destroy heir.wake heir.enable heir.disable heir.destroy loaded "));
    // One more frame, without a check, has to pass with nothing left over from the heir or the
    // service.
    run.Frame(0.001f);
}

TEST_CASE("what throws is logged with its path, and the frame goes on") {
    EmptyRun run;
    struct Clumsy : Witness {
        // An empty reference throws when it is used.
        void OnFrame() override { Ref<Object>()->Destroy(); }
    };
    Object::Create("clumsy", Object::Create("room"))->AddComponent<Clumsy>();
    Witness::Make("calm");
    // Static, so that the handler can reach it without a capture; cleared because it outlives the
    // test.
    static std::string logged;
    logged.clear();
    const LogHandler before =
        SetLogHandler([](const LogEntry& entry) { logged += describeObject(entry.object) + ": " + entry.Text(); });
    run.Frame(0.001f);
    // Restored before the checks, so that what they log does not end up in the string.
    SetLogHandler(before);
    // The throw costs only that one callback: calm still has its frame, and clumsy still hears the
    // late frame.
    CHECK(Taken().ends_with("calm.frame clumsy.late calm.late "));
    CHECK(logged.starts_with("room/clumsy ("));
    CHECK(logged.find("MissingReference") != logged.npos);
}

TEST_CASE("poses follow the parents, and stay in the world when the parent changes") {
    EmptyRun run;
    Object* table = Object::Create("table");
    Object* cup = Object::Create("cup", table);
    cup->SetLocalPosition({1, 0, 0});
    table->SetPosition({0, 0, 5});
    table->SetLocalScale(2);
    table->SetLocalEuler({0, 90, 0});
    const auto near = [](Vector3 a, Vector3 b) { return glm::length(a - b) < 1e-5f; };
    // From the local (1, 0, 0), scale 2 makes (2, 0, 0), the turn of 90 degrees about y makes (0,
    // 0, -2), and the table at z 5 makes (0, 0, 3).
    CHECK(near(cup->Position(), {0, 0, 3}));
    CHECK(near(cup->Scale(), Vector3(2)));
    CHECK(near(cup->PointToLocal(cup->PointToWorld({3, 4, 5})), {3, 4, 5}));
    // The number stays the same between two reads and changes when a parent moves, though the
    // cup's own local pose is untouched.
    const uint32_t version = cup->PoseVersion();
    CHECK(cup->PoseVersion() == version);
    table->SetPosition({0, 1, 5});
    CHECK(cup->PoseVersion() != version);
    // Keeps the world pose, so the scale of 2 and the turn pass from the table to the cup's own
    // values.
    cup->SetParent(nullptr);
    CHECK(near(cup->Position(), {0, 1, 3}));
    CHECK(near(cup->Scale(), Vector3(2)));
    CHECK(near(cup->LocalEuler(), {0, 90, 0}));
    cup->SetParent(table);
    CHECK(near(cup->LocalPosition(), {1, 0, 0}));
    // With false the local values stay instead, so the local (1, 0, 0) becomes the place in the
    // world.
    cup->SetParent(nullptr, false);
    CHECK(near(cup->Position(), {1, 0, 0}));
}

TEST_CASE("objects are found by name, path, tag and type") {
    EmptyRun run;
    Object* canvas = Object::Create("Canvas");
    Object* hidden = Object::Create("Panel", canvas);
    hidden->SetActive(false);
    Witness* shown = Witness::Make("Button", Object::Create("Panel", canvas));
    Witness::Make("Button", hidden);
    shown->object->tag = "Player";
    CHECK(FindObject("Button") == shown->object);
    CHECK(FindObject("/Canvas/Panel") == nullptr);          // the first of that name, which is hidden
    // A leading slash starts at the roots, and Button is not one.
    CHECK(FindObject("/Button") == nullptr);
    CHECK(FindObjectWithTag("Player") == shown->object);
    CHECK(FindAll<Witness>().size() == 1);
    CHECK(FindAll<Witness>(true).size() == 2);
    CHECK(FindFirst<Witness>() == shown);
    CHECK(canvas->GetInChildren<Witness>() == shown);
    CHECK(canvas->Find("Panel/Button") != nullptr);
    // Child 1 is the visible panel; moving it to the front pushes the hidden one to index 1.
    canvas->Child(1)->SetAsFirstSibling();
    CHECK(canvas->Child(1) == hidden);
}

TEST_CASE("game time stands at scale 0, and a long stall is one short step") {
    EmptyRun run;
    struct Caller : Component {
        int calls = 0;
        void OnStart() override {
            CallLater(0.5f, [this] { calls++; });
            // Cancelled at once. If it still ran, calls would be 10 after the long frame, which
            // passes 0.1 seconds.
            CancelCall(CallLater(0.1f, [this] { calls += 10; }));
        }
    };
    Caller* caller = Object::Create()->AddComponent<Caller>();
    Time::SetScale(0);
    // One second of real time in which the scaled clock gets nothing.
    for (int i = 0; i < 60; i++) run.Frame(1.0f / 60);
    CHECK(Time::Now() == 0);
    CHECK(Time::UnscaledNow() == doctest::Approx(1));
    Time::SetScale(1);
    // Counts as a third of a second of game time but as 10 seconds of real time, which gives 1 +
    // 10 = 11. The call at 0.5 is not due yet.
    run.Frame(10);
    CHECK(Time::Delta() < 0.34f);
    CHECK(Time::RealSinceStart() == doctest::Approx(11));
    CHECK(caller->calls == 0);
    // Game time is now about 0.533, past the 0.5 of the call.
    run.Frame(0.2f);
    CHECK(caller->calls == 1);
    run.Pause(true);
    // Real time goes on to 11 + 0.2 + 30 = 41.2, but the paused frame is not counted: 60 + 2 = 62.
    run.Frame(30);
    CHECK(Time::RealSinceStart() == doctest::Approx(41.2));
    CHECK(Time::FrameCount() == 62);
}

TEST_CASE("a frame knows how long ago the last fixed step was, so that pictures can glide between steps") {
    struct Glider : Component {
        float steps = 0, shown = 0;
        void OnFixedStep() override { steps += Time::FixedStep; }
        // After one frame of 1/60 there were no steps and 0.0167 has passed; after two there was
        // one step of 0.02 plus 0.0133, which makes 0.0333. The sum grows evenly although the
        // steps come unevenly.
        void OnFrame() override { shown = steps + Time::SinceFixedStep(); }
    };
    EmptyRun run;
    auto* glider = Object::Create()->AddComponent<Glider>();
    run.Frame(1.0f / 60);
    for (int frame = 0; frame < 20; frame++) {
        const float before = glider->shown;
        run.Frame(1.0f / 60);
        CHECK(glider->shown - before == doctest::Approx(1.0f / 60));
    }
}
