#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"

// The developers' window: its contents are said anew in each frame, and only while it is open.
//     if (DebugWindow::Begin("Economy")) { if (DebugWindow::Button("+100 coins")) …; DebugWindow::End(); }
// Call it from OnFrame. Builds for players have none: there Begin always says false.
class DebugWindow {
public:
    static bool IsOpen();
    static void SetOpen(bool open);

    static bool Begin(std::string_view title);  // false: closed or folded, then no End
    static void End();
    // What stands between these two scrolls with a finger; each name keeps its own place.
    static void BeginList(std::string_view name);
    static void EndList();

    // These four wrap their texts, and show <color=red>…</color> and <color=#00BFFF>…</color>.
    static void Text(std::string_view text);
    static bool Row(std::string_view label);    // a button of the whole width
    static bool MenuRow(std::string_view label, const Sprite* icon, Color tint);
    // True: its button, or Enter.
    static bool Entry(std::string_view label, std::string_view placeholder, std::string& value);

    static bool Button(std::string_view label);
    static bool Toggle(std::string_view label, bool& value);
    static void SameLine();
    static void Separator();
};
