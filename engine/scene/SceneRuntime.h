#pragma once
#include "engine/fwd.h"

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
};
