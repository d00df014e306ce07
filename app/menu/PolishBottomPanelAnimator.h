#pragma once
#include "engine/scene/Component.h"

class ScrollSnapRect;

// The tabs of the menu's second look: the current page's icon rises, its caption comes up from below the display and a
// plate grows behind both. It finds the three tabs below its child "HorizontalLayoutGroup" by their names.
class PolishBottomPanelAnimator : public Component {
public:
    Ref<ScrollSnapRect> scrollSnapRect;         // else the scene's
    bool disableScrollSnapInternalNavAnimation = true;
    float selectedIconY = 110, unselectedIconY = 0;
    float selectedTextY = -10, unselectedTextY = -200;
    float selectedScaleFrom = 0.9f, selectedScaleDuration = 0.18f;

protected:
    void OnWake() override;
    void OnEnable() override { Apply(CurrentPage(), false); }
    void OnFrame() override;

private:
    struct Tab {
        Ref<Object> icon, text, selected;
    };
    int CurrentPage() const;
    void Apply(int page, bool isAnimated);
    void Move(Object* part, float y, bool isAnimated) const;
    void Mark(Object* marker, bool isSelected, bool isAnimated) const;

    Tab tabs[3];                                // shop, home, settings
    int lastPage = -1;
};
