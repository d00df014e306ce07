#pragma once
#include "engine/fwd.h"
#include <cstdint>
#include <span>

struct PointerEvent;

enum class PointerMessage : uint8_t { Down, Up, Click, Enter, Exit, DragBegin, Drag, DragEnd };

// The engine's own way to objects and components; the game never includes this. It wakes, starts,
// steps and removes them, and other parts of the engine send their messages through it.
class SceneRuntime {
public:
    // To the enabled components of an active object, each started first. True when one of them
    // overrides the message: who sends may then stop looking among the parents.
    static bool Send(Object* to, PointerMessage message, const PointerEvent& event);
    static void SendTriggerEnter(Object* to, Collider* other);
    static void SendPause(bool paused);         // these three to all that run
    static void SendFocus(bool focused);
    static void SendQuit();

    // Objects. While a Building exists, new ones stay asleep: all of a template or scene wake together.
    struct Building {
        Building() { depth++; }
        ~Building() { depth--; }
        static int depth;
    };
    static Scene* Active();
    static Scene* Kept();                       // holds the objects that outlive scene loads
    static void ReplaceScene(std::string name); // ends the old one with all its objects; the new one is empty
    static void EndAll();                       // of both
    static void SwitchOn(std::span<Object* const> roots);   // all wakes, then all enables
    static void SwitchOff(std::span<Object* const> roots);
    static void UpdateActivity(Object* object);             // after its own switch or its parent changed

    // Components
    static void Join(Object* object, Component* component);
    static void Expect(Object* object, int components, int children);       // that will join it soon
    static void UpdateRunning(Component* component);        // enables or disables it where that is due
    static void StopWork(Component* component, bool routinesOnly);

    static void RunDelayedCalls();

    // Ends. DestroyLater waits for RemoveDestroyed, which also frees the memory of all that ended.
    static void DestroyLater(Object* object);
    static void DestroyLater(Component* component);
    static void End(std::span<Object* const> roots);  // all disables, then all destroys; then no Ref knows them
    static void RemoveDestroyed();
    static void Forget();  // frees everything and tells nobody

    // Frames
    static void RunStarts();
    static void FixedStep();
    static void Frame();
    static void LateFrame();

private:
    friend class Component;
    struct World;
    struct Told;
    enum Step : uint8_t { FixedSteps, Frames, LateFrames, StepCount };
    static World& TheWorld();
    static void MarkActive(Object* object, bool isActive);
    static void MarkEnding(Object* object);
    static void Deliver(Component* component, PointerMessage message, const PointerEvent& event);
    static void Wake(Component* component);
    static void Start(Component* component);
    static void TellDestroyed(Component* component);
    static void EndAlone(Component* component);
    static void EndLives(std::span<Object* const> roots);
    static void EndLife(Object* object);
    static void FreeEnded(size_t most = SIZE_MAX);          // objects
    static void JoinSteps(Component* component);
    template <class Call> static void RunStep(Step step, const char* name, Call call);
    template <class Call> static void SendToAll(const char* name, Call call);
    static bool isMessageUnheard;  // set by the empty versions in Component
};
