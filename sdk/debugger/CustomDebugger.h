#pragma once
#include "sdk/debugger/Screen.h"

// A page of the in-game debugger. Its .cpp registers it, then the debugger makes one of it per run:
//     static DebuggerPage<CoreStreakDebugger> page;
class CustomDebugger {
public:
    virtual ~CustomDebugger() = default;
    virtual bool ReSetupScreenOnShown() const { return false; }         // true: built anew each time it is shown
    virtual std::string GetTitle() const = 0;
    virtual int GetOrderIndex() const = 0;      // lower ones come first in the menu
    virtual void SetupScreen(Screen& screen) = 0;
    virtual bool CanDisplay() const { return true; }
};

struct DebuggerPageBase {
    explicit DebuggerPageBase(std::unique_ptr<CustomDebugger> (*create)()) : create(create), next(first) {
        first = this;
    }
    std::unique_ptr<CustomDebugger> (*create)();
    DebuggerPageBase* next;
    static constinit DebuggerPageBase* first;
};
template <class T> struct DebuggerPage : DebuggerPageBase {
    DebuggerPage() : DebuggerPageBase([]() -> std::unique_ptr<CustomDebugger> { return std::make_unique<T>(); }) {}
};
