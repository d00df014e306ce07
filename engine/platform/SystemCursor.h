#pragma once

// The mouse's arrow over the game's window. Each run begins with it shown.
class SystemCursor {
public:
    static bool IsVisible();
    static void SetVisible(bool isVisible);
};
