#pragma once
#include "engine/base/Format.h"
#include "qa/pages/GamePage.h"

// What the testers' pages of race and journey share: the two clocks. One only previews the menu's buttons on another
// day; the other moves all live events, and with them what is saved.
class RotationPage : public GamePage {
protected:
    using GamePage::GamePage;

    // A line that is read anew at each refresh.
    template <class Read> void Value(const std::string& label, Read read) {
        screen->Label(label, Screen::Producer([read] { return Format("{0}", read()); }));
    }
    void Action(const std::string& label, Callback<void()> act);  // afterwards the page is refreshed
    void AddPreviewButtons();
    void AddLifecycleSection();

    static std::string DaysText(const std::vector<std::string>& days);  // "-" for none
    static std::string SortableText(int64_t unixSeconds);
};
