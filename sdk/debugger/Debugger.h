#pragma once
#include "sdk/debugger/CustomDebugger.h"

// The in-game debugger: a menu of pages that testers open on a device and scripts press by label.
// Pages are made when it first opens and stay for the run.
class Debugger {
public:
    static void Open();                         // does nothing in a build without a DebuggerHost
    static void Close();
    static bool IsOpen();

    static std::vector<std::string> Titles();   // of the pages offered now, in the menu's order
    static bool Show(std::string_view title);   // false when no such page is offered
    static const Screen* Preview(std::string_view title);       // for its icon; builds a page that wasn't yet
    static Screen* Shown();                     // the screen of the page that is shown, or none in the menu
    static std::string_view ShownTitle();
    static void Back();                         // to the menu

    static void DisplayPopup(const std::string& title, const std::string& message);        // with one button, "Ok"
    static void DisplayPopup(const std::string& message) { DisplayPopup("", message); }
    struct Popup {
        std::string title, message;
    };
    static const Popup* ShownPopup();           // the one on top, or none
    static void ClosePopup();

    // For scripts: "Page/Label" opens the page first. They say false when there is no such widget.
    static bool Press(std::string_view path);
    static bool Type(std::string_view path, const std::string& text);
    static bool TextOf(std::string_view path, std::string& text);
};

// One static object, in what shows the debugger. The pages give coins and wins, so nothing else may open it.
struct DebuggerHost {
    DebuggerHost() { exists = true; }
    static constinit bool exists;
};
