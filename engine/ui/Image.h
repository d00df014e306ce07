#pragma once
#include "engine/ui/Graphic.h"
#include "engine/ui/Sprite.h"

// A picture in its object's rectangle.
class Image : public Graphic {
public:
    enum class Fill : uint8_t {
        Whole,
        Horizontal,                             // from the left
        Vertical,                               // from below
        Radial                                  // clockwise from the top
    };

    const Sprite* sprite = nullptr;             // of content/sprites; none: a plain rectangle
    bool keepsShape = true;                     // fits into the rectangle instead of stretching
    float inset = 0;                            // pixels kept free on all sides
    Fill fill = Fill::Whole;
    float fillAmount = 1;
    float grey = 0;                             // 1 takes all colour away
    bool onlyTint = false;                      // the sprite gives the shape, "color" the colour
    Vector4 part{0, 0, 1, 1};                   // of the sprite that is seen: left, top, right, bottom
    float shadow = 0;                           // a soft one under its outline: how far below

    Vector2 ContentSize(float width) const override;

protected:
    bool HidesAll() const override { return !sprite && inset <= 0; }
    void Draw(Pen& pen) override;
};
