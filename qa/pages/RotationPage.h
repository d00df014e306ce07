#pragma once
#include "qa/pages/GamePage.h"

// What the testers' pages of race and journey share: the two clocks. One only previews the menu's buttons on another
// day; the other moves all live events, and with them what is saved.
class RotationPage : public GamePage {
protected:
    using GamePage::GamePage;

    void AddPreviewButtons();
    void AddLifecycleSection();

    static std::string DaysText(const std::vector<std::string>& days);  // "-" for none
};
