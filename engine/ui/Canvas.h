#pragma once
#include "engine/scene/Component.h"

class RectTransform;

// The root of an interface: lays its children out in a column of 1080 pixels in the middle of the display, as high as
// the display allows and clear of notches, and draws them over the 3D scene. Canvases of a higher order lie on top.
// A canvas within another one only takes its part out of the order, to lie above or below everything else.
class Canvas : public Component {
public:
    int order = 0;
    bool ownsOrder = true;                      // of a canvas within another: false draws it in its place
    bool fillsDisplay = false;                  // the whole display instead of the safe column

    static constexpr float Width = 1080, Height = 1920;     // the screen that all sizes are given for
    static float Scale();                       // display pixels per pixel of the interface
    static Canvas* Of(const Object* object);    // the nearest above, or on the object itself
    bool IsRoot() const;

    static const std::vector<Canvas*>& All();   // that are active
    static std::vector<Canvas*> InOrder();      // those that draw by themselves, the lowest first

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;
    int ExecutionOrder() const override { return -2000; }

private:
    friend struct Layouter;
    static const Canvas* RootOn(const Object* object);
    void FitDisplay(RectTransform& rect) const;
};
