#pragma once
#include "engine/scene/Component.h"

// One side of the main menu, where the buttons of events and offers stand below one another. It starts lower while a
// banner lies across the top, and shrinks when more buttons are on than the display has room for.
class WidgetColumn : public Component {
public:
    Ref<Object> banners;                        // counts while one of its children is on
    float top = 196, topBelowBanner = 340;
    float bottom = 340;                         // kept free for the tabs and what hangs over them

protected:
    void OnLateFrame() override;
};
