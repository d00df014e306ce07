// Components that do anything in any of their calls. Nobody thinks of all that a callback may do to its caller.
#include "engine/async/AsyncLock.h"
#include "engine/async/Routine.h"
#include "engine/async/Task.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Exceptions.h"
#include "engine/base/LogWatch.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Display.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Recipe.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/tween/Animator.h"
#include "engine/tween/Tween.h"
#include "engine/ui/BackKey.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Layouts.h"
#include "engine/ui/Popup.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/ScrollView.h"
#include <cstdlib>
#include <doctest/doctest.h>

namespace {
// What there is in the present run; any of it may be gone.
struct Playground {
    // Refs, because acts destroy things at any time: Get then gives null, and PlayOn drops the
    // dead entries before each frame.
    std::vector<Ref<Object>> objects;
    std::vector<Ref<Tween>> tweens;
    std::vector<Routine> routines;
    std::vector<Task<int>> tasks;
    // Starts with one source and none is ever taken out, so AnyToken needn't ask whether the list
    // is empty.
    std::vector<CancellationSource> sources{CancellationSource()};
    std::vector<CancellationCallback> stays;
    Event<> noise;
    AsyncLock lock;
    int actsLeft = 0;                           // in this frame
    int depth = 0;                              // of calls within calls
    std::string trouble;
};
Playground* ground = nullptr;
// Meddlers made less Meddlers gone. It has to be back at 0 after each run, or one has leaked.
int living = 0;

// Gives 0 to below - 1, as it serves as an index. As a condition, Chance(5) holds four times in
// five and Chance(12) == 0 once in twelve.
int Chance(int below) { return Random::Range(0, below); }
float Moment() { return Random::Range(0.0f, 0.2f); }
template <class T> T& Any(std::vector<T>& list) { return list[size_t(Chance(int(list.size())))]; }
// Null both when the list is empty and when the picked object is gone, so callers have to take
// null.
Object* AnyObject() { return ground->objects.empty() ? nullptr : Any(ground->objects).Get(); }
CancellationToken AnyToken() { return Any(ground->sources).Token(); }

void Act();
void ActOrThrow() {
    Act();
    // The text matters: the test forgives logged lines that hold it. The throw can come even when
    // Act did nothing.
    if (Chance(12) == 0) throw InvalidOperationException("on purpose");
}
// Acts when Roam or Ask is left, be it by its end, by a throw or by its frame being destroyed
// during a wait. It calls Act and not ActOrThrow, as an exception leaving a destructor would end
// the program.
struct ActAtEnd {
    ~ActAtEnd() { Act(); }
};

// Knows in which order its calls may come.
class Meddler : public Component {
public:
    Meddler() { living++; }
    ~Meddler() override { living--; }

    Routine Roam() {
        const ActAtEnd cleanUp;
        while (Chance(5)) {
            const int wait = Chance(6);
            if (wait == 0) co_await NextFrame();
            else if (wait == 1) co_await EndOfFrame();
            else if (wait == 2) co_await NextFixedStep();
            else if (wait == 3) co_await Seconds(Moment());
            else if (wait == 4) co_await Until([] { return ActOrThrow(), Chance(3) == 0; });
            else if (!ground->routines.empty()) {
                // A copy, since the list may grow during the wait. Finished routines stay listed,
                // so the pick may be over already, or be this very routine.
                const Routine other = Any(ground->routines);
                co_await other;
            }
            if (wait < 4) CheckLife();          // the others may be over at once
            ActOrThrow();
        }
    }
    Task<int> Ask() {
        const ActAtEnd cleanUp;
        while (Chance(4)) {
            const int wait = Chance(6);
            if (wait == 0) co_await Yield();
            else if (wait == 1) co_await Seconds(Moment(), AnyToken());
            else if (wait == 2) {
                // Held over the wait for the next frame and over the act, so that other Ask calls
                // meet a taken lock.
                const AsyncLock::Turn turn = co_await ground->lock.Enter(AnyToken());
                co_await NextFrame(AnyToken());
                Act();
            } else if (!ground->tasks.empty()) {
                const Task<int> one = Any(ground->tasks);
                const auto all = WhenAll(ground->tasks);
                const auto first = WhenAny(ground->tasks);
                if (wait == 3) co_await one;
                else if (wait == 4) co_await all;
                else co_await first;
            }
            if (wait == 0) CheckLife();
            ActOrThrow();
        }
        co_return 1;
    }
    void Hear() { ActOrThrow(); }

protected:
    void OnWake() override { Go(Made, Off, "woken"); }
    void OnEnable() override { Go(Off, On, "enabled"); }
    void OnStart() override {
        // Go can't notice a second start, as starting leaves the stage at On.
        if (std::exchange(hasStarted, true)) ground->trouble = object->Path() + " was started twice";
        Go(On, On, "started");
    }
    void OnDisable() override { Go(On, Off, "disabled"); }
    void OnDestroy() override { Go(Off, Gone, "destroyed"); }
    void OnFixedStep() override { Step(); }
    void OnFrame() override { Step(); }
    void OnLateFrame() override { Step(); }
    void OnTriggerEnter(Collider*) override { Step(); }
    void OnPointerDown(const PointerEvent&) override { Step(); }
    void OnPointerUp(const PointerEvent&) override { Step(); }
    void OnPointerClick(const PointerEvent&) override { Step(); }
    void OnPointerEnter(const PointerEvent&) override { Step(); }
    void OnPointerExit(const PointerEvent&) override { Step(); }
    void OnDragBegin(const PointerEvent&) override { Step(); }
    void OnDrag(const PointerEvent&) override { Step(); }
    void OnDragEnd(const PointerEvent&) override { Step(); }
    void OnPause(bool) override { ActOrThrow(); }
    void OnQuit() override { ActOrThrow(); }

private:
    // The way through is Made, Off, then On and Off in turn, and Gone only from Off. So waking
    // comes first and once, and whatever is enabled must be disabled before it is destroyed.
    enum Stage : uint8_t { Made, Off, On, Gone };
    void Go(Stage from, Stage to, const char* what) {
        // The stage changes before the act, because the act may bring on the next call at once:
        // OnEnable may switch its own object off, and the OnDisable inside it must find On.
        if (std::exchange(stage, to) != from) ground->trouble = object->Path() + " was " + what + " out of turn";
        ActOrThrow();
    }
    void CheckLife() {
        if (stage == Gone) ground->trouble = "something gone works on after a wait";
    }
    void Step() {
        if (stage != On || !hasStarted) ground->trouble = object->Path() + " was called while it doesn't run";
        // These calls come often. Acting in one of four leaves some of the frame's acts for the
        // rest.
        if (Chance(4) == 0) ActOrThrow();
    }
    Stage stage = Made;
    bool hasStarted = false;
};

// ---- what there can be

void AddButton(Object* object) {
    object->AddComponent<RectTransform>();
    object->AddComponent<Button>()->onClick.Add(&ActOrThrow);
    object->AddComponent<BackKey>();
}
void AddList(Object* object) {
    object->AddComponent<RectTransform>()->SetSize({500, 500});
    Object::Create("Content", object)->AddComponent<RectTransform>()->SetSize({700, 4000});
    auto* view = object->AddComponent<ScrollView>();
    view->horizontal = Chance(2);
    view->onDragBegin.Add(&ActOrThrow);
    view->onDragEnd.Add(&ActOrThrow);
}
void AddPopup(Object* object) {
    object->AddComponent<RectTransform>();
    auto* popup = object->AddComponent<Popup>();
    popup->staysBright = AnyObject();
    popup->onGone.Add(&ActOrThrow);
}
void AddAnimator(Object* object) {
    // Child is the object that Make adds, with a Meddler on it. Switching it on and off thus sets
    // off acts while the Animator is busy with its tracks.
    const AnimatorTrack comes{"Child", "active", {{0, {0}}, {0.05f, {1}}}}, goes{"Child", "active", {{0.05f, {0}}}},
        grows{"", "scale", {{0.1f, {1, 1, 1}}}};
    object->AddComponent<Animator>()->states = {
        {.name = "Open", .when = "Open", .loops = true, .tracks = {comes, grows, goes}},
        {.name = "Closed", .when = "!Open", .next = "Open", .tracks = {goes, grows}}};
}
void AddBody(Object* object) {
    object->AddComponent<Collider>()->isTrigger = true;
    object->AddComponent<Body>();
}
template <class T> void Add(Object* object) { object->AddComponent<T>(); }

// Put together while it is off, and so all of it wakes at once.
void Make(Object* parent) {
    // Keeps the scene from growing without end. Dead entries count too, until PlayOn drops them.
    if (ground->objects.size() > 30) return;
    // Buttons and lists are listed twice to come twice as often. Add<Meddler> gives the object a
    // second Meddler, as one is added below anyway.
    static constexpr void (*kinds[])(Object*) = {&Add<Meddler>, &AddButton, &AddButton, &AddList, &AddList, &AddPopup,
        &AddAnimator, &AddBody, &Add<Canvas>, &Add<RowLayout>, &Add<GridLayout>, &Add<Particles>, &Add<AudioSource>};
    static constexpr const char* templates[] = {"UI/Button", "UI/Switch", "UI/ProgressBar"};
    // Parsed once and never freed, so it outlives each run.
    static const Recipe& soft = *new Recipe(
        {JsonValue::ParseContent(R"({ "RectTransform": {}, "Plate": {}, "CanvasGroup": {}, "SoftSwitch": {} })")});
    // Eight in ten are plain objects; 1 takes the recipe and 0 one of the templates.
    const int form = Chance(10);
    const Ref<Object> object = form > 1 ? Object::Create("Thing")
                               : form   ? soft.Create(nullptr).front()
                                        : LoadAsset<Template>(templates[Chance(3)])->Create();
    object->SetActive(false);
    if (!object) return;
    kinds[Chance(int(std::size(kinds)))](object);
    object->AddComponent<Meddler>();
    Object::Create("Child", object)->AddComponent<Meddler>();
    ground->objects.push_back(object);
    object->SetParent(parent, false);
    // Once it is in the list, an act can find the object and destroy it, so the Ref is asked
    // again.
    if (object) object->SetActive(true);
}

Tween& MakeTween(Object* target) {
    const Vector3 to(Random::Range(-200.0f, 200.0f), Random::Range(-200.0f, 200.0f), 0);
    const int kind = target ? Chance(5) : 5;
    Tween& tween = kind == 0   ? Tweens::LocalMove(target, to, Moment())
                   : kind == 1 ? Tweens::Scale(target, Random::Value(), Moment())
                   : kind == 2 ? Tweens::PunchScale(target, Vector3(0.3f), Moment())
                   : kind == 3 ? Tweens::AddMove(target, to, Moment())
                   : kind == 4 ? Tweens::Value(0, 1, Moment(), [](float) { ActOrThrow(); }).SetTarget(target)
                               : Tweens::DelayedCall(Moment(), &ActOrThrow);
    tween.OnStart(&ActOrThrow).OnStep(&ActOrThrow).OnComplete(&ActOrThrow).OnKill(&ActOrThrow);
    if (Chance(3) == 0) tween.SetLoops(Chance(4) - 1, Loop(Chance(3)));
    if (Chance(3) == 0) tween.SetDelay(Moment());
    if (Chance(6) == 0) tween.KeepWhenDone();
    if (Chance(6) == 0) tween.LinkTo(AnyObject());
    ground->tweens.push_back(&tween);
    return tween;
}
Sequence& MakeSequence(int depth = 0) {
    Sequence& sequence = Tweens::NewSequence();
    // Counts down to 0 inclusive: a Chance of 2 makes three parts, and there is always at least
    // one.
    for (int parts = Chance(5); parts >= 0; parts--) {
        // Parts are listed in ground->tweens as well, so an act may kill or restart one from under
        // its sequence. Nesting stops at three levels.
        Tween& part = depth < 2 && Chance(5) == 0 ? MakeSequence(depth + 1) : MakeTween(AnyObject());
        Chance(2) ? sequence.Append(part) : sequence.Join(part);
        sequence.AppendCallback(&ActOrThrow);
    }
    if (Chance(3) == 0) sequence.SetLoops(2, Loop(Chance(3)));
    ground->tweens.push_back(&sequence);
    return sequence;
}

// ---- what can be done

void ActOn(Tween& tween) {
    static constexpr void (*acts[])(Tween&) = {
        [](Tween& one) { one.Kill(Chance(2)); },
        [](Tween& one) { one.Complete(); },
        [](Tween& one) { one.Pause(); },
        [](Tween& one) { one.Resume(); },
        [](Tween& one) { one.Seek(Moment()); },
        [](Tween& one) { one.Restart(); },
        [](Tween&) { Tweens::KillAll(Chance(2)); },
    };
    acts[Chance(int(std::size(acts)))](tween);
}

void ActOn(Object* object) {
    // The new parent may turn out to be the object itself or one of its own descendants; FaultIn
    // looks at the tree after the frame. Switching is listed twice to come twice as often.
    static constexpr void (*acts[])(Object*) = {
        [](Object* one) { one->Destroy(); },
        [](Object* one) { one->DestroyNow(); },
        [](Object* one) { one->SetParent(AnyObject(), Chance(2)); },
        [](Object* one) { one->SetParent(nullptr); },
        [](Object* one) { one->SetActive(!one->IsActiveSelf()); },
        [](Object* one) { one->SetActive(!one->IsActiveSelf()); },
        [](Object* one) { one->SetSiblingIndex(Chance(5)); },
        [](Object* one) { one->Parent() ? one->SetAsLastSibling() : one->KeepAcrossScenes(); },
        [](Object* one) { Tweens::Kill(one, Chance(2)); },
        [](Object* one) { Tweens::Complete(one); },
    };
    acts[Chance(int(std::size(acts)))](object);
}

void ActOn(Meddler* meddler) {
    static constexpr void (*acts[])(Meddler*) = {
        [](Meddler* one) { one->Destroy(); },
        [](Meddler* one) { one->SetEnabled(!one->IsEnabled()); },
        [](Meddler* one) {
            if (one->object->IsActive()) ground->routines.push_back(one->Roam());
        },
        [](Meddler* one) { ground->tasks.push_back(one->Ask()); },
        [](Meddler* one) { one->StopAllRoutines(); },
        [](Meddler* one) { one->CallLater(Moment(), &ActOrThrow); },
        [](Meddler* one) { ground->noise.Add(one, &Meddler::Hear); },
        [](Meddler* one) { ground->noise.Remove(one, &Meddler::Hear); },
        [](Meddler* one) {
            if (auto* animator = one->Get<Animator>()) animator->Play(Chance(2) ? "Open" : "Closed");
            if (auto* popup = one->Get<Popup>()) popup->IsOpen() ? popup->Close() : popup->Open();
            if (auto* particles = one->Get<Particles>()) particles->Restart();
            if (auto* source = one->Get<AudioSource>()) source->Play();
        },
    };
    acts[Chance(int(std::size(acts)))](meddler);
}

void Act() {
    static constexpr void (*acts[])() = {
        [] { Make(AnyObject()); },
        [] { Make(AnyObject()); },
        [] { MakeTween(AnyObject()); },
        [] { MakeSequence(); },
        [] { ground->noise.Raise(); },
        [] { Any(ground->sources).Cancel(); },
        [] { ground->sources.push_back(CancellationSource()); },
        [] { ground->stays.push_back(AnyToken().OnCancel(&Act)); },
        [] { ground->stays.clear(); },
        [] {
            if (!ground->routines.empty()) Any(ground->routines).Stop();
        },
        [] {
            if (Chance(8) == 0) Scenes::Load("Playground");
        },
        [] { Time::SetScale(Chance(4) ? 1 : 0); },
    };
    // Three brakes: the frame's store of acts, six calls within each other, and one call in three
    // that does nothing. Without the first two, acts that set off acts might never end.
    if (ground->actsLeft <= 0 || ground->depth > 5 || Chance(3) == 0) return;
    ground->actsLeft--;
    ground->depth++;
    Object* object = AnyObject();
    Meddler* meddler = object ? object->Get<Meddler>() : nullptr;
    // 0 and 1 go to the object, 2 to its Meddler, 3 to a tween and the rest to the scene at large.
    // Where the object, Meddler or list of tweens is missing, the choice falls through to the
    // last. A picked tween that is gone uses up the act for nothing.
    const int on = Chance(6);
    if (on < 2 && object) ActOn(object);
    else if (on == 2 && meddler) ActOn(meddler);
    else if (on == 3 && !ground->tweens.empty()) {
        if (Tween* tween = Any(ground->tweens).Get()) ActOn(*tween);
    } else acts[Chance(int(std::size(acts)))]();
    ground->depth--;
}

void Touch() {
    const Vector2 place = Vector2(Random::Value(), Random::Value()) * Display::Size();
    const int finger = Chance(3), kind = Chance(8);
    // Downs come three times as often as ups, so fingers press again without having let go. An up
    // lands where the pointer is and not at place, which gives clicks a chance.
    if (kind < 3) InputSource::PointerDown(finger, place);
    else if (kind == 3) InputSource::PointerMove(finger, place);
    else if (kind == 4) InputSource::PointerUp(finger, Input::PointerPosition());
    else if (kind == 5) InputSource::PointerCancel(finger, place);
    else if (kind == 6) InputSource::Wheel(1);
    else InputSource::Key(KeyCode::Back, Chance(2));
}

std::string FaultIn(const std::vector<Object*>& objects, const Object* parent) {
    for (const Object* object : objects) {
        if (object->Parent() != parent) return object->Path() + " has another parent";
        // On means switched on itself with a parent that is on. Parents are checked before their
        // children, so this holds for the whole line upward.
        if (object->IsActive() != (object->IsActiveSelf() && (!parent || parent->IsActive())))
            return object->Path() + " is neither on nor off";
        if (std::string fault = FaultIn(object->Children(), object); !fault.empty()) return fault;
    }
    return "";
}

void PlayOn(uint64_t seed) {
    // Gone when this function returns, so the test counts the living after the run is torn down.
    // The seed lets a failing run be played again.
    Run run({.firstScene = "", .isHeadless = true, .seed = seed});
    Scenes::Define("Playground", [] {
        // Starts the list anew, as Act may load this scene again in mid-run. Objects kept across
        // scenes are then no longer picked.
        ground->objects = {Object::Create("Canvas")->AddComponent<Canvas>()->object};
        for (int things = 0; things < 10; things++) Make(AnyObject());
    });
    Scenes::Load("Playground");
    for (int frame = 0; frame < 100 && ground->trouble.empty(); frame++) {
        std::erase_if(ground->objects, [](const Ref<Object>& object) { return !object; });
        std::erase_if(ground->tweens, [](const Ref<Tween>& tween) { return !tween; });
        // Act does nothing while this is 0, so acts begin with the first frame.
        ground->actsLeft = 60;
        Touch();
        // The pause is over before the frame begins, so this tries the calls that come with it and
        // not a paused frame.
        run.Pause(Chance(30) == 0);
        run.Pause(false);
        // One frame in ten may last up to 0.3 seconds, longer than any Moment, so a tween or a
        // wait can run its whole length in one step.
        run.Frame(Chance(10) ? 0.016f : Random::Range(0.0f, 0.3f));
        if (ground->trouble.empty()) ground->trouble = FaultIn(Scenes::Active()->Roots(), nullptr);
    }
    // A run may end by Kill or just by going out of scope, and living must come to 0 either way.
    if (Chance(3) == 0) run.Kill();
}
}

TEST_CASE("whatever its callbacks do, a scene stays sound") {
    int first = 1, last = 100;                  // for more: ZUBRIK_MEDDLERS=1-5000
    if (const char* seeds = std::getenv("ZUBRIK_MEDDLERS")) std::sscanf(seeds, "%d-%d", &first, &last);
    for (int seed = first; seed <= last; seed++) {
        CAPTURE(seed);
        Playground playground;
        ground = &playground;
        const LogWatch log(LogLevel::Error);
        PlayOn(uint64_t(seed));
        // What ActOrThrow throws may well be logged. A line without its text is an error nobody
        // made on purpose, and it fails the seed.
        for (const std::string& line : Split(log.lines, "\n", true))
            if (!Contains(line, "on purpose")) playground.trouble += line;
        REQUIRE(playground.trouble == "");
        // The playground still stands here, so the Refs, routines and tasks in it mustn't keep a
        // Meddler alive.
        REQUIRE(living == 0);
    }
}
