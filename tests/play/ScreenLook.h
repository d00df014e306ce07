#pragma once
#include "engine/ui/UiTest.h"
#include <map>

class TestGame;

// What a screen shows to the player, to compare it with what it shows later.
class ScreenLook {
public:
    // At rest. What changes within these seconds while nobody does anything isn't compared later.
    static ScreenLook After(TestGame& game, float seconds);
    ScreenLook();                               // this moment
    bool IsChanging() const { return isChanging; }          // something has come or gone within those seconds

    // A line for each element that looks otherwise there. Time goes on meanwhile: timers may.
    std::string DifferenceFrom(const ScreenLook& other, std::string_view within = "") const;
    // The innermost card or page that both show, by its path.
    std::string CardSharedWith(const ScreenLook& other) const;
    bool HasChangedSince(const ScreenLook& other) const;

    // Whether a press on it should change something: it can be seen, has no tick, and isn't the page that is open.
    bool Promises(std::string_view button) const;

private:
    struct Element {
        std::string look;
        Vector2 place{0};
        bool isRestless = false, moves = false;
    };
    std::map<std::string, Element> elements;    // by path; the second of a name is "…#2"
    bool isChanging = false;
};
