#pragma once
#include "engine/base/Math.h"

// The surface that the game is shown on, in pixels; it has a size also when nothing is drawn. Positions
// on it count from its lower left corner, y up, for pointers, cameras and interface alike.
class Display {
public:
    static Vector2 Size();                      // 1080 x 1920 until somebody says otherwise
    static void SetSize(int width, int height); // by the window, a photograph or a test

    // What notches and rounded corners take away at each edge, in pixels.
    struct Insets {
        float left = 0, top = 0, right = 0, bottom = 0;
    };
    static Insets Unsafe();
    static void SetUnsafe(const Insets& insets);
};
