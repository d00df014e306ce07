/*
 * Takes objects and components through their lives: wake, enable, start, steps, messages, disable,
 * destroy, and at last the freeing of memory. All of it works on the one World of the run, whose
 * lists hold who waits for a start, who takes part in which step, and who is doomed or ended.
 * Calls into components go through Guard and mostly over a Told, a copy of the receivers, so that
 * a component may create, switch or destroy others while it is being told. Ending and freeing are
 * kept apart: End and EndAlone only move things to the ended lists, and FreeEnded deletes them
 * later, once no list points to them.
 */
#include "engine/scene/SceneRuntime.h"

#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/ComponentWork.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include <algorithm>

// All that lives in one run of the game.
struct SceneRuntime::World {
    // The components that take part in one kind of step, by execution order. One that no longer wants
    // to or may is dropped when it is met; one that joins meanwhile runs from the next time on.
    struct StepList {
        std::vector<Component*> members, joining;
    };

    Scene kept;
    std::unique_ptr<Scene> active = std::make_unique<Scene>();
    StepList steps[StepCount];
    std::vector<Component*> waitingForStart;
    std::vector<Object*> doomedObjects;
    std::vector<Component*> doomedComponents;
    std::vector<Object*> endedObjects;          // their memory stays until nothing can be using it
    std::vector<Component*> endedComponents;
    std::vector<Component*> told;               // a stack, see Told

    struct DelayedCall {
        double due = 0;                         // game time
        uint32_t id = 0;
        Ref<Component> owner;
        Callback<void()> call;
    };
    std::vector<DelayedCall> delayedCalls;      // the soonest first
    uint32_t lastDelayedCall = 0;

    ~World() { Forget(); }

    // Stable, and touches only what lies from the given index on. Components with an order are
    // taken out, sorted, and put back around those of order 0: orders 0, 5, -3, 0 give others =
    // -3, 5, the list shrinks to 0, 0, and the result is -3, 0, 0, 5.
    static void SortByOrder(std::vector<Component*>& list, size_t from = 0) {
        auto isEarlier = [](const Component* a, const Component* b) { return a->order < b->order; };
        const auto first = list.begin() + ptrdiff_t(from);
        if (std::is_sorted(first, list.end(), isEarlier)) return;
        const auto hasOrder = [](const Component* a) { return a->order != 0; };
        std::vector<Component*> others;         // nearly all have order 0 and only move up
        std::copy_if(first, list.end(), std::back_inserter(others), hasOrder);
        std::stable_sort(others.begin(), others.end(), isEarlier);
        list.erase(std::remove_if(first, list.end(), hasOrder), list.end());
        const auto late = std::find_if(others.begin(), others.end(), [](const Component* a) { return a->order > 0; });
        list.insert(list.end(), late, others.end());
        list.insert(list.begin() + ptrdiff_t(from), others.begin(), late);
    }
};

SceneRuntime::World& SceneRuntime::TheWorld() {
    static PerRun<World> world;
    return world;
}

// For log lines: "Canvas/Hud/Coins (CoinCounter)".
static std::string DescribeLiving(const Living* living) {
    if (auto* object = dynamic_cast<const Object*>(living)) return object->Path();
    const std::string type = ReadableName(typeid(*living));
    auto* component = dynamic_cast<const Component*>(living);
    return component ? component->object->Path() + " (" + type + ")" : type;
}
// The bool is there only for the assignment, which as an initializer runs at program start without
// anybody calling it.
static const bool describesObjects = (describeObject = &DescribeLiving);

// A count and not a flag, so that Buildings can nest: objects stay asleep until the outermost one
// is gone.
int SceneRuntime::Building::depth = 0;

// Components about to be told something, in order of the tree and, where one states an execution
// order, of that. Their place is a stack, since calls within calls tell others.
struct SceneRuntime::Told {
    // Holds indexes, not iterators, because a call within a call may grow the stack and move its
    // memory. What nested ones add lies beyond this one's end and is cut off again when they go,
    // so they must go in reverse order, as locals do. Add and Sort belong before Each, as Sort
    // reaches to the top of the stack.
    std::vector<Component*>& stack = TheWorld().told;
    const size_t begin = stack.size();
    size_t end = begin;

    ~Told() { stack.resize(begin); }
    void Add(const std::vector<Component*>& components) {
        stack.insert(stack.end(), components.begin(), components.end());
        end = stack.size();
    }
    void AddBelow(const Object* object, bool activeOnly) {
        if (activeOnly && !object->isActive) return;
        Add(object->components);
        for (const Object* child : object->children) AddBelow(child, activeOnly);
    }
    void Sort() { World::SortByOrder(stack, begin); }
    template <class Call> void Each(Call call) const {
        for (size_t i = begin; i < end; i++) call(stack[i]);
    }
};

// A call into a component. What leaves it is logged, and the frame goes on.
template <class Call> static void Guard(const Component* component, const char* name, Call call) {
    try {
        call();
    } catch (...) {
        LogCaughtException(component, name);
    }
}

// ---- waking, enabling, starting

void SceneRuntime::Wake(Component* component) {
    // Set before the call, so that a switch made within OnWake doesn't wake it a second time.
    component->hasWoken = true;
    Guard(component, "OnWake", [&] { component->OnWake(); });
}

void SceneRuntime::UpdateRunning(Component* component) {
    // The one place that decides whether a component runs. It acts only on a change, so it can be
    // called whenever one of the four conditions may have changed. The new state is stored before
    // OnEnable or OnDisable is called; a nested call then finds nothing left to do.
    const bool runs =
        component->hasWoken && component->isEnabled && component->object->isActive && !component->isEnding;
    if (runs == component->isRunning) return;
    component->isRunning = runs;
    if (!runs) return Guard(component, "OnDisable", [&] { component->OnDisable(); });
    // RunStep drops those that stopped running, so one that has started before must join again.
    // One that hasn't started joins in Start.
    if (component->hasStarted) JoinSteps(component);
    else if (!component->isWaitingForStart) {
        // Without this mark, one that is disabled and enabled again before its start would stand
        // in the list twice.
        component->isWaitingForStart = true;
        TheWorld().waitingForStart.push_back(component);
    }
    Guard(component, "OnEnable", [&] { component->OnEnable(); });
}

void SceneRuntime::Start(Component* component) {
    // Send and SendTriggerEnter also start a component, ahead of its turn in RunStarts; hasStarted
    // keeps that turn from starting it again.
    if (component->hasStarted || !component->isRunning || component->isBeingDestroyed ||
        component->object->IsBeingDestroyed())
        return;
    component->hasStarted = true;
    JoinSteps(component);
    Guard(component, "OnStart", [&] { component->OnStart(); });
}

// What a start creates starts in the next round of the same call.
void SceneRuntime::RunStarts() {
    std::vector<Component*>& waiting = TheWorld().waitingForStart;
    std::vector<Component*> round;
    while (!waiting.empty()) {
        round.clear();
        // Leaves the waiting list empty for those that this round's starts will add, and the loop
        // below walks a list that nobody else changes.
        round.swap(waiting);
        World::SortByOrder(round);
        for (Component* component : round) {
            // Cleared even if Start then refuses, for instance because the component was disabled
            // meanwhile; its next enabling can queue it again.
            component->isWaitingForStart = false;
            Start(component);
        }
    }
}

// Stops at a child whose own switch is off, so everything below that child keeps its state. With a
// root on and its child switched off, a grandchild stays inactive although its own switch is on.
void SceneRuntime::MarkActive(Object* object, bool isActive) {
    object->isActive = isActive;
    for (Object* child : object->children)
        if (child->isActiveSelf && child->isActive != isActive && !(isActive && child->isEnding))
            MarkActive(child, isActive);
}

void SceneRuntime::SwitchOn(std::span<Object* const> roots) {
    // Three passes over all roots: mark and collect, wake, enable. Any OnWake thus finds the whole
    // group already marked active, and no OnEnable of the group comes before the last OnWake.
    Told told;
    for (Object* root : roots) {
        if (root->isActive || !root->isActiveSelf || (root->parent && !root->parent->isActive)) continue;
        MarkActive(root, true);
        told.AddBelow(root, true);
    }
    told.Sort();
    told.Each([](Component* component) {
        // Asked again at its turn, since an earlier OnWake may have switched the object off, ended
        // it or woken this component.
        if (!component->hasWoken && component->object->isActive && !component->isEnding) Wake(component);
    });
    told.Each(&UpdateRunning);
}

void SceneRuntime::SwitchOff(std::span<Object* const> roots) {
    Told told;
    for (Object* root : roots) {
        // Has to come before MarkActive, as the walk skips inactive objects and would find nothing
        // afterwards.
        told.AddBelow(root, true);
        MarkActive(root, false);
    }
    told.Sort();
    told.Each([](Component* component) {
        UpdateRunning(component);
        // An OnDisable may have switched the object on again; its routines then go on.
        if (!component->object->isActive) StopWork(component, true);
    });
}

void SceneRuntime::UpdateActivity(Object* object) {
    const bool isActive = object->isActiveSelf && !object->isEnding && (!object->parent || object->parent->isActive);
    // While something is being built nothing is switched, so whoever builds has to call SwitchOn
    // for the roots afterwards.
    if (isActive == object->isActive || Building::depth) return;
    isActive ? SwitchOn({&object, 1}) : SwitchOff({&object, 1});
}

void SceneRuntime::Expect(Object* object, int components, int children) {
    object->components.reserve(size_t(components));
    object->children.reserve(size_t(children));
}

void SceneRuntime::Join(Object* object, Component* component) {
    component->object = object;
    // Asked once and stored; the sorting of starts, steps and messages reads the stored value.
    component->order = component->ExecutionOrder();
    object->components.push_back(component);
    // On an inactive object nothing is told yet; SwitchOn wakes the component later.
    if (!object->isActive) return;
    Wake(component);
    UpdateRunning(component);
}

// ---- messages

bool SceneRuntime::isMessageUnheard = false;
void SceneRuntime::Deliver(Component* component, PointerMessage message, const PointerEvent& event) {
    switch (message) {
        case PointerMessage::Down: return component->OnPointerDown(event);
        case PointerMessage::Up: return component->OnPointerUp(event);
        case PointerMessage::Click: return component->OnPointerClick(event);
        case PointerMessage::Enter: return component->OnPointerEnter(event);
        case PointerMessage::Exit: return component->OnPointerExit(event);
        case PointerMessage::DragBegin: return component->OnDragBegin(event);
        case PointerMessage::Drag: return component->OnDrag(event);
        case PointerMessage::DragEnd: return component->OnDragEnd(event);
    }
}

bool SceneRuntime::Send(Object* to, PointerMessage message, const PointerEvent& event) {
    bool wasHeard = false;
    Told told;
    told.Add(to->components);
    told.Each([&](Component* component) {
        Start(component);
        if (!component->isRunning || !component->hasStarted) return;
        // Cleared before each call and set by the empty versions in Component, so it stays false
        // only if the message was overridden. With one component that lacks OnPointerClick and one
        // that has it, the answer is true. An override that throws counts as having heard.
        isMessageUnheard = false;
        Guard(component, "pointer event", [&] { Deliver(component, message, event); });
        wasHeard |= !isMessageUnheard;
    });
    isMessageUnheard = false;                   // of a message within which this one was sent
    return wasHeard;
}

void SceneRuntime::SendTriggerEnter(Object* to, Collider* other) {
    Told told;
    told.Add(to->components);
    told.Each([&](Component* component) {
        Start(component);
        if (component->isRunning && component->hasStarted)
            Guard(component, "OnTriggerEnter", [&] { component->OnTriggerEnter(other); });
    });
}

template <class Call> void SceneRuntime::SendToAll(const char* name, Call call) {
    Told told;
    // Objects that outlive scenes come first among equal orders, since the sort is stable.
    for (const Scene* scene : {Kept(), Active()})
        for (const Object* root : scene->roots) told.AddBelow(root, true);
    told.Sort();
    told.Each([&](Component* component) {
        // Unlike Send this starts nobody, so a component that is enabled but still waits for its
        // start is told too.
        if (component->isRunning) Guard(component, name, [&] { call(component); });
    });
}
void SceneRuntime::SendPause(bool paused) {
    SendToAll("OnPause", [=](Component* component) { component->OnPause(paused); });
}
void SceneRuntime::SendFocus(bool focused) {
    SendToAll("OnFocus", [=](Component* component) { component->OnFocus(focused); });
}
void SceneRuntime::SendQuit() {
    SendToAll("OnQuit", [](Component* component) { component->OnQuit(); });
}

// ---- steps

void SceneRuntime::JoinSteps(Component* component) {
    for (int step = 0; step < StepCount; step++) {
        // Bit 1 stands for FixedSteps, 2 for Frames, 4 for LateFrames: wantedSteps of 5 joins the
        // first and the last. The same bit in joinedSteps keeps a component from being listed
        // twice.
        const uint8_t bit = uint8_t(1 << step);
        if (!(component->wantedSteps & bit) || component->joinedSteps & bit) continue;
        component->joinedSteps |= bit;
        TheWorld().steps[step].joining.push_back(component);
    }
}

template <class Call> void SceneRuntime::RunStep(Step step, const char* name, Call call) {
    auto& [members, joining] = TheWorld().steps[step];
    // Newcomers are taken in only here, before the loop; during it JoinSteps adds to joining
    // alone, so members isn't moved under the loop.
    if (!joining.empty()) {
        members.insert(members.end(), joining.begin(), joining.end());
        joining.clear();
        World::SortByOrder(members);
    }
    const uint8_t bit = uint8_t(1 << step);
    size_t staying = 0;
    for (Component* component : members) {
        if (component->isRunning) Guard(component, name, [&] { call(component); });
        // Closes the gaps while walking. If B of A, B, C is disabled in its call, A goes to place
        // 0, C to place 1, and the list is cut to 2. B loses its bit, so that it can join again.
        if (component->isRunning && component->wantedSteps & bit) members[staying++] = component;
        else component->joinedSteps &= uint8_t(~bit);
    }
    members.resize(staying);
}
void SceneRuntime::FixedStep() {
    RunStep(FixedSteps, "OnFixedStep", [](Component* component) { component->OnFixedStep(); });
}
void SceneRuntime::Frame() {
    RunStep(Frames, "OnFrame", [](Component* component) { component->OnFrame(); });
}
void SceneRuntime::LateFrame() {
    RunStep(LateFrames, "OnLateFrame", [](Component* component) { component->OnLateFrame(); });
}

// ---- delayed calls

uint32_t Component::CallLater(float seconds, Callback<void()> call) {
    SceneRuntime::World& world = SceneRuntime::TheWorld();
    const double due = Time::Now() + double(seconds);
    // Strictly later, so calls due at the same time keep the order in which they were made: with
    // 1, 2, 3 waiting, a new 2 goes in just before the 3.
    const auto isLater = [&](const SceneRuntime::World::DelayedCall& other) { return other.due > due; };
    const auto place = std::find_if(world.delayedCalls.begin(), world.delayedCalls.end(), isLater);
    world.delayedCalls.insert(place, {due, ++world.lastDelayedCall, this, std::move(call)});
    return world.lastDelayedCall;
}

void Component::CancelCall(uint32_t callLater) {
    // A number whose call has already run, or is running now, matches nothing, as calls leave the
    // list before they run.
    std::erase_if(SceneRuntime::TheWorld().delayedCalls, [&](const auto& waiting) { return waiting.id == callLater; });
}

void SceneRuntime::RunDelayedCalls() {
    World& world = TheWorld();
    const uint32_t newest = world.lastDelayedCall;          // what these calls add waits for the next frame
    // Numbers rise with each CallLater. If newest is 7 and a call asks for another after 0
    // seconds, that one gets 8 and is passed over in this frame.
    const auto isDue = [&](const World::DelayedCall& waiting) {
        return waiting.due <= Time::Now() && waiting.id <= newest;
    };
    while (true) {
        // Searched from the beginning each time, because the call just made may have added or
        // cancelled others and no iterator outlives that.
        const auto next = std::find_if(world.delayedCalls.begin(), world.delayedCalls.end(), isDue);
        if (next == world.delayedCalls.end()) return;
        const World::DelayedCall due = std::move(*next);
        world.delayedCalls.erase(next);
        // The call is dropped when its owner's life has ended. An owner that is merely disabled
        // still gets it.
        if (due.owner) Guard(due.owner, "delayed call", [&] { due.call(); });
    }
}

// ---- routines and tasks

void SceneRuntime::StopWork(Component* component, bool routinesOnly) {
    const auto next = [&]() -> ComponentWork* {             // asked anew each time: an end may end or start others
        ComponentWork* work = component->firstWork;
        if (!work || !routinesOnly) return work;
        // The list is a ring, so the walk is over when it is back at firstWork.
        do {
            if (work->ends == ComponentWork::Ends::WithActivity) return work;
            work = work->next;
        } while (work != component->firstWork);
        return nullptr;
    };
    while (ComponentWork* work = next()) {
        // Taken out before its end is run; otherwise next would come upon the same work again.
        work->Leave();
        Guard(component, "end of a routine", [&] { work->End(); });
    }
}

// ---- ends

void SceneRuntime::DestroyLater(Object* object) {
    if (object->isBeingDestroyed || object->isEnding) return;
    object->isBeingDestroyed = true;
    TheWorld().doomedObjects.push_back(object);
}

void SceneRuntime::DestroyLater(Component* component) {
    if (component->isBeingDestroyed || component->isEnding) return;
    component->isBeingDestroyed = true;
    TheWorld().doomedComponents.push_back(component);
}

void SceneRuntime::MarkEnding(Object* object) {
    object->isEnding = true;
    for (Object* child : object->children) MarkEnding(child);
}

void SceneRuntime::TellDestroyed(Component* component) {
    if (component->isEnding) return;
    // Set first, since it makes UpdateRunning see a component that may no longer run: OnDisable
    // comes before OnDestroy. One that never woke gets neither.
    component->isEnding = true;
    UpdateRunning(component);
    if (component->hasWoken) Guard(component, "OnDestroy", [&] { component->OnDestroy(); });
}

void SceneRuntime::EndLife(Object* object) {
    if (!object->Life().IsAlive()) return;      // what it was told has destroyed an object above it
    for (Component* component : object->components) {
        component->isEnding = true;
        component->Living::EndLife();
    }
    for (Object* child : object->children) EndLife(child);
    object->Living::EndLife();
    // Added after its children, so that within a tree FreeEnded deletes children before their
    // parent.
    TheWorld().endedObjects.push_back(object);
}

void SceneRuntime::End(std::span<Object* const> roots) {
    std::vector<Object*> ending;
    for (Object* root : roots) {
        // Skips a root given twice or one lying below an earlier root, and makes a nested End of
        // the same objects do nothing.
        if (root->isEnding) continue;
        MarkEnding(root);
        ending.push_back(root);
    }
    SwitchOff(ending);
    {
        Told told;
        // Collected anew, because an OnDisable may have added components, and this time with the
        // inactive ones, which have to be destroyed too.
        for (const Object* root : ending) told.AddBelow(root, false);
        told.Sort();
        told.Each(&TellDestroyed);
        told.Each([](Component* component) { StopWork(component, false); });
    }
    EndLives(ending);
}

// The clean-up of one's work may have started another's, which was stopped before.
void SceneRuntime::EndLives(std::span<Object* const> roots) {
    const std::vector<Object*>& ended = TheWorld().endedObjects;
    const size_t first = ended.size();
    for (Object* root : roots) {
        // Has to come before parent is cleared, as Siblings is asked for the list that still holds
        // the root.
        std::erase(root->Siblings(), root);
        root->parent = nullptr;
        EndLife(root);
    }
    // Goes by index and reads the size each time, since stopping work may end further objects and
    // lengthen the list.
    for (size_t i = first; i < ended.size(); i++)
        for (size_t k = 0; k < ended[i]->components.size(); k++) StopWork(ended[i]->components[k], false);
}

void SceneRuntime::EndAlone(Component* component) {
    if (component->isEnding) return;
    TellDestroyed(component);
    StopWork(component, false);
    // Off its object's list, it is deleted through endedComponents alone and not once more with
    // the object.
    std::erase(component->object->components, component);
    component->Living::EndLife();
    StopWork(component, false);
    TheWorld().endedComponents.push_back(component);
}

void SceneRuntime::RemoveDestroyed() {
    World& world = TheWorld();
    // Each round takes the lists away whole, so that OnDestroy can doom others, and these go in
    // the next round. Nothing is freed until both are empty: a doomed component may belong to an
    // object ended just before, and its isEnding still has to be read.
    while (!world.doomedObjects.empty() || !world.doomedComponents.empty()) {
        for (Component* component : std::exchange(world.doomedComponents, {})) EndAlone(component);
        End(std::exchange(world.doomedObjects, {}));
    }
    FreeEnded(150);                             // those of a whole scene go over some frames
}

void SceneRuntime::FreeEnded(size_t most) {
    World& world = TheWorld();
    if (world.endedObjects.empty() && world.endedComponents.empty()) return;
    // The lists below hold plain pointers, so the ended ones are cleared out of all of them before
    // the first delete. Delayed calls need no such care, as they hold a Ref.
    const auto hasEnded = [](const Component* component) { return component->isEnding; };
    for (World::StepList& list : world.steps) {
        std::erase_if(list.members, hasEnded);
        std::erase_if(list.joining, hasEnded);
    }
    std::erase_if(world.waitingForStart, hasEnded);
    for (Component* component : std::exchange(world.endedComponents, {})) delete component;
    std::vector<Object*> ended = std::exchange(world.endedObjects, {});
    // The limit counts objects, not components: 400 ended objects are gone after three calls with
    // 150, by 150, 150 and 100. Components that ended alone are all deleted at once.
    const size_t count = std::min(most, ended.size());
    for (size_t i = 0; i < count; i++) {
        for (Component* component : ended[i]->components) delete component;
        delete ended[i];
    }
    ended.erase(ended.begin(), ended.begin() + ptrdiff_t(count));
    world.endedObjects.insert(world.endedObjects.begin(), ended.begin(), ended.end());  // an end may end others
}

Scene* SceneRuntime::Active() { return TheWorld().active.get(); }
Scene* SceneRuntime::Kept() { return &TheWorld().kept; }

// What the end of a scene creates ends with it; from some point on it doesn't even wake.
static void EndAllOf(const std::vector<Object*>& sceneRoots) {
    for (int round = 0; !sceneRoots.empty(); round++) {
        // A copy, because End takes the roots out of the very list that is walked. Each round
        // handles what the one before has left or created.
        const std::vector<Object*> roots = sceneRoots;
        if (round < 10) SceneRuntime::End(roots);
        else {
            SceneRuntime::Building asleep;
            SceneRuntime::End(roots);
        }
    }
}

void SceneRuntime::ReplaceScene(std::string name) {
    World& world = TheWorld();
    do {
        // The scene is replaced only when it has no roots left, so no object is dropped with it
        // untold.
        EndAllOf(world.active->roots);
        RemoveDestroyed();                      // the end of what outlives scenes may create others
    } while (!world.active->roots.empty());
    world.active = std::make_unique<Scene>();
    world.active->name = std::move(name);
}

void SceneRuntime::EndAll() {
    EndAllOf(Active()->roots);
    EndAllOf(Kept()->roots);
    RemoveDestroyed();
    // RemoveDestroyed stops at its limit; this frees the rest.
    FreeEnded();
}

void SceneRuntime::Forget() {
    // Only the work of components is still ended here, which may run code of theirs; no OnDisable
    // or OnDestroy is called. What that code creates stays asleep.
    Building asleep;
    for (Scene* scene : {Active(), Kept()})
        for (Object* root : std::vector(scene->roots)) {
            Told told;
            told.AddBelow(root, false);
            told.Each([](Component* component) { StopWork(component, false); });
            EndLives({&root, 1});
        }
    FreeEnded();
}
