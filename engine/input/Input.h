#pragma once
#include "engine/input/PointerEvent.h"

enum class KeyCode : uint16_t {
    None,
    Back,
    Return,
    Space,
    Tab,
    Left,
    Right,
    Up,
    Down,
    Shift,
    Control,
    Alt,
    Delete,
    A,
    B,
    C,
    D,
    E,
    F,
    G,
    H,
    I,
    J,
    K,
    L,
    M,
    N,
    O,
    P,
    Q,
    R,
    S,
    T,
    U,
    V,
    W,
    X,
    Y,
    Z,
    Digit0,
    Digit1,
    Digit2,
    Digit3,
    Digit4,
    Digit5,
    Digit6,
    Digit7,
    Digit8,
    Digit9,
    F1,
    F2,
    F3,
    F4,
    F5,
    F6,
    F7,
    F8,
    F9,
    F10,
    F11,
    F12,
    Count
};

// Fingers, mouse and keys of the present frame. The primary pointer is the first finger down, or the mouse.
// A press goes to the interface element on top, else to the nearest collider that the main camera sees, and
// from there up to the first parent that listens.
class Input {
public:
    static bool PointerWentDown();              // in this frame, also over the interface, not on a window above it
    static bool PointerWentDownAnywhere();
    static bool PointerWentUp();
    static const std::vector<Vector2>& Presses();  // where fingers came down in this frame, for what takes quick thumbs
    static bool IsPointerDown();
    static Vector2 PointerPosition();
    static int PointersDown();  // how many fingers
    static float WheelTurned();  // steps of the mouse's wheel in this frame; up is positive

    static bool KeyWentDown(KeyCode key);
    static bool IsKeyDown(KeyCode key);

    static Object* ElementAt(Vector2 position);  // the interface element on top, or none
    static std::vector<Object*> ElementsAt(Vector2 position);  // all of them, topmost first

    // One switch for everything that interface elements hear. Colliders and the questions above stay.
    static void SetInterfaceEnabled(bool enabled);
    static bool IsInterfaceEnabled();
};

// Where touches and keys come from: the window, a script or a test. They take effect in the next frame, in their
// order; a finger that comes down and goes up again within one frame counts as both. What comes after a click waits for
// the frame after it. Fingers count from 0 to 9.
class InputSource {
public:
    static void PointerDown(int id, Vector2 position);
    static void PointerMove(int id, Vector2 position);
    static void PointerUp(int id, Vector2 position);
    static void PointerCancel(int id, Vector2 position);  // the system took the finger away: up, but no click
    static void Wheel(float steps);
    static void Key(KeyCode key, bool down);
};

// A layer of things that can be touched; lower orders lie on top, the interface is 0. One static object in the .cpp
// that knows them.
struct TouchLayer {
    TouchLayer(int order, std::vector<Object*> (*find)(Vector2 position, bool onlyFirst))
        : order(order), find(find), next(first) {
        first = this;
    }
    int order;
    std::vector<Object*> (*find)(Vector2 position, bool onlyFirst);  // topmost first; nothing lets the next layer look
    TouchLayer* next;
    static TouchLayer* first;
};
