#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"

// Something that is drawn on the display.
struct SeenElement {
    std::string path;
    std::string look;                           // its text, picture or style, and whether it can be pressed
    Vector2 place{0};                           // of its middle
};

// What a player can do and see, for scripts and tests. Names are those of objects, or the end of their path:
// "PlayButton", "Settings/Close"; where there is none, also of the text that is shown. They work without a display.
class UiTest {
public:
    static Object* Find(std::string_view name);             // the one that is seen, else any
    static bool IsVisible(std::string_view name);           // active, not clear, on the display and not covered
    static bool Press(std::string_view name);  // a finger comes down on it and goes up; false when it can't be reached
    static std::string TextOf(std::string_view name);  // its label's, or those below it, one after the other
    static bool PointOf(std::string_view name, Vector2& position);  // where a finger reaches it, 3D things too
    static bool PointOf(Object* object, Vector2& position);
    static void Tap(Vector2 position);
    static std::string WhatCovers(std::string_view name);  // why it can't be pressed, for messages

    static std::vector<SeenElement> AllSeen();  // of the interface, in the order in which it is drawn

    // A line for each text in view that doesn't fit its place, lacks a letter or has no entry in the chosen language.
    static std::vector<std::string> TextProblems();
    // One for each that something else cuts: it covers a part of the letters. What lies below a dim doesn't count.
    static std::vector<std::string> CutTexts();
};
