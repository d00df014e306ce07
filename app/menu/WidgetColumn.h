#pragma once
#include "engine/scene/Component.h"

// One side of the main menu, where the buttons of events and offers stand below one another. It starts lower while a
// banner lies across the top, and shrinks when more buttons are on than the display has room for. What is still
// locked stands below the others, the next to open first.
class WidgetColumn : public Component {
public:
    Ref<Object> banners;                        // counts while one of its children is on
    float top = 196, topBelowBanner = 340;
    float bottom = 340;                         // kept free for the tabs and what hangs over them

    void SortSoon() { isSorted = false; }       // a button has been locked or opened

protected:
    void OnLateFrame() override;

private:
    void Sort();

    std::vector<Ref<Object>> order;             // as the scene has them
    bool isSorted = false;
};
