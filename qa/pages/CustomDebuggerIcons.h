#pragma once
#include <string>

class Screen;
class Sprite;

// Gives each page of the game its icon and tint in the debugger's menu.
class CustomDebuggerIcons {
public:
    static void Apply(Screen& screen, const std::string& iconKey);      // the first step of a page's SetupScreen
    static const Sprite* Load(const std::string& iconKey);              // or none
};
