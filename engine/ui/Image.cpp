/*
 * Draws a sprite, or a plain rectangle without one, into the frame on which the pen was placed.
 * The area is found in steps: inset, kept shape, then fill. A straight fill cuts the area and the
 * sprite's part by the same share, so the picture is uncovered and not squeezed.
 */
#include "engine/ui/Image.h"

#include "engine/base/TypeTable.h"
#include "engine/ui/Pen.h"

TYPE_TABLE(Image, Graphic, FIELD(sprite), FIELD(keepsShape), FIELD(inset), FIELD(fill), FIELD(fillAmount), FIELD(grey),
    FIELD(onlyTint), FIELD(part), FIELD(shadow));

Vector2 Image::ContentSize(float width) const {
    if (!sprite) return Vector2(0);
    const Vector2 size{float(sprite->width), float(sprite->height)};
    // A sprite of 200 x 50 asked for a width of 100 answers 100 x 25.
    return width > 0 && size.x > 0 ? size * (width / size.x) : size;
}

void Image::Draw(Pen& pen) {
    const Vector2 size = glm::max(pen.Size() - 2 * inset, Vector2(0));
    Vector4 area{0, 0, size};
    if (!sprite) {
        const Vector2 from(inset), to = from + size;
        const PenCorner corners[] = {{from, {0, 0}, color}, {{to.x, from.y}, {1, 0}, color}, {to, {1, 1}, color},
            {{from.x, to.y}, {0, 1}, color}};
        return pen.Shape(corners);
    }
    PictureLook look;
    look.tint = color;
    look.part = part;
    look.grey = grey;
    look.onlyTint = onlyTint;
    if (keepsShape && sprite->height > 0) {
        // The left half of a 200 x 100 sprite has shape 1, so in 300 x 200 it takes 200 x 200, 50
        // from the left.
        const float shape = float(sprite->width) * (part.z - part.x) / (float(sprite->height) * (part.w - part.y));
        const Vector2 fitting =
            size.x / size.y > shape ? Vector2(size.y * shape, size.y) : Vector2(size.x, size.x / shape);
        area = {(size - fitting) * 0.5f, fitting};
    }
    area += Vector4(inset, inset, 0, 0);
    const float amount = Clamp01(fillAmount);
    if (fill == Fill::Horizontal) {
        look.part.z = Lerp(part.x, part.z, amount);
        area.z *= amount;
    } else if (fill == Fill::Vertical) {
        // With a quarter of a whole sprite, its part begins at 0.75 and the area three quarters
        // down.
        look.part.y = Lerp(part.w, part.y, amount);
        area.y += area.w * (1 - amount);
        area.w *= amount;
    } else if (fill == Fill::Radial) look.to = amount;
    if (shadow > 0) {
        // Copied after the fill, so the shadow is cut like the picture.
        PictureLook below = look;
        below.tint = Styles::Colour("shade").WithAlpha(0.25f * color.a);
        below.onlyTint = true;
        pen.Picture(*sprite, area + Vector4(0, shadow, 0, 0), below);
    }
    pen.Picture(*sprite, area, look);
}
