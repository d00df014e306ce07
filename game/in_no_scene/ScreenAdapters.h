#pragma once
#include "engine/scene/Component.h"

// In no scene: engine/ui/Canvas.h keeps screens clear of notches, and to a column on tablets.
// For a canvas that fills the display; all others keep to a safe column by themselves.

// Anchors rectangles to the part of the display that is clear of notches, and follows it.
class SafeAreaHandler : public Component {
public:
    void RefreshSafeArea();
    void ApplySafeAreaToChild(RectTransform* child) const;

    bool applyToChildren = true;                // all of them; else these:
    std::vector<Ref<RectTransform>> specificChildren;

protected:
    void OnStart() override { RefreshSafeArea(); }
    void OnFrame() override;

private:
    Vector4 lastSafeArea{0};
};

// Makes its object smaller on a tablet.
class UIScreenAdapter : public Component {
public:
    float tabletAspectThreshold = 0.6f;         // width by height
    float tabletScale = 0.68f, phoneScale = 1;

protected:
    void OnEnable() override { Adapt(); }
    void OnFrame() override;

private:
    float Aspect() const;
    void Adapt();
    float lastAspect = 0;
};
