#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"

// What components hear of a finger or the mouse: see the OnPointer… and OnDrag… calls of Component.
struct PointerEvent {
    int id = 0;                                 // of the finger; the mouse is 0
    Vector2 position{0};                        // pixels from the lower left corner of the display
    Vector2 delta{0};                           // since the last event of this finger
    Vector2 pressPosition{0};                   // where it came down
    Object* target = nullptr;                   // what lies under it
};
