#pragma once
#include "engine/base/Format.h"
#include "sdk/debugger/CustomDebugger.h"

// Base of the game's own pages in the debugger: each is always offered, and reads the game anew when it is shown.
class GamePage : public CustomDebugger, public Living {
public:
    bool ReSetupScreenOnShown() const final { return true; }
    std::string GetTitle() const final { return title; }
    int GetOrderIndex() const final { return orderIndex; }
    void SetupScreen(Screen& newScreen) final;

protected:
    GamePage(std::string title, int orderIndex, std::string iconKey)
        : title(std::move(title)), iconKey(std::move(iconKey)), orderIndex(orderIndex) {}
    virtual void Build() = 0;

    // A line that is read anew at each refresh.
    template <class Read> void Value(const std::string& label, Read read) {
        screen->Label(label, Screen::Producer([read] { return Format("{0}", read()); }));
    }
    void Action(const std::string& label, Callback<void()> act);  // afterwards the page is refreshed
    // An input that acts on whole numbers, after which the page is refreshed, and ignores anything else.
    void NumberInput(const std::string& label, const std::string& placeholder, Callback<void(int)> act);
    // Moves the clock of all live events by up to 30 days, and only while the hub's debugger switch is on.
    void MinutesInput(Callback<void(int)> skip);
    void DescribeClock();                       // how far it is moved, and what that means
    void FollowClock();                         // from then on the page is refreshed whenever that clock is set
    virtual void RefreshWidgets() { screen->RefreshWidgets(); }

    Screen* screen = nullptr;                   // the page's own, from its first build on

private:
    const std::string title, iconKey;
    const int orderIndex;
};

// What several pages say.
int MainLevelCount();                           // of the list in use
std::string UtcText(int64_t unixSeconds);       // "2026-01-19 08:00:00 UTC", or "-" for no time
std::string SortableText(const DateTime& utc);  // "2026-01-19 08:00:00Z"
