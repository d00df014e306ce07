#pragma once
#include "engine/ui/RectTransform.h"

class Pen;

// Base of what is seen in an object's rectangle. Objects draw in the order of the tree: parents first, then children.
class Graphic : public Component {
public:
    Color color;                                // multiplies the picture; its alpha fades it
    bool takesTouches = false;                  // whether a touch stops here
    float Alpha() const { return color.a; }
    void SetAlpha(float alpha) { color.a = alpha; }
    RectTransform* Rect() const { return RectTransform::Of(object); }

    virtual Vector2 ContentSize(float width) const;         // its natural size, at most that wide; 0: no opinion

protected:
    friend struct InterfaceDrawing;
    virtual bool HidesAll() const { return false; }         // whatever lies below its whole rectangle
    virtual void Draw(Pen& pen) = 0;
};
