#pragma once
#include <string>

// What the keyboard writes, in the user's own layout, as UTF-8. Like keys it takes effect in the next frame.
class TypedText {
public:
    static const std::string& OfFrame();
    static void Add(std::string_view text);     // by the window or a script
};
