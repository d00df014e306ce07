#include "engine/ui/Image.h"

#include "engine/base/TypeTable.h"
#include "engine/ui/Pen.h"

TYPE_TABLE(Image, Graphic, FIELD(sprite), FIELD(keepsShape), FIELD(inset), FIELD(border), FIELD(fill),
    FIELD(fillAmount), FIELD(grey), FIELD(onlyTint), FIELD(part), FIELD(shadow));

Vector2 Image::ContentSize(float width) const {
    if (!sprite) return Vector2(0);
    const Vector2 size{float(sprite->width), float(sprite->height)};
    return width > 0 && size.x > 0 ? size * (width / size.x) : size;
}

// The corners of the picture keep their size, its middle stretches.
static void DrawSliced(Pen& pen, const Sprite& sprite, Vector2 size, const Vector4& border, const PictureLook& look) {
    const Vector2 whole{float(sprite.width), float(sprite.height)};
    const float x[] = {0, border.x, size.x - border.z, size.x}, y[] = {0, border.y, size.y - border.w, size.y};
    const float u[] = {0, border.x / whole.x, 1 - border.z / whole.x, 1},
                v[] = {0, border.y / whole.y, 1 - border.w / whole.y, 1};
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++) {
            if (x[column + 1] <= x[column] || y[row + 1] <= y[row]) continue;
            const Vector2 places[] = {
                {u[column], v[row]}, {u[column + 1], v[row]}, {u[column + 1], v[row + 1]}, {u[column], v[row + 1]}};
            const Vector2 positions[] = {
                {x[column], y[row]}, {x[column + 1], y[row]}, {x[column + 1], y[row + 1]}, {x[column], y[row + 1]}};
            PenCorner corners[4];
            for (int i = 0; i < 4; i++) corners[i] = {positions[i], places[i], look.tint};
            pen.Shape(corners, &sprite);
        }
}

void Image::Draw(Pen& pen) {
    const Vector2 size = glm::max(pen.Size() - 2 * inset, Vector2(0));
    Vector4 area{0, 0, size};
    if (!sprite) {
        const PenCorner corners[] = {
            {{0, 0}, {0, 0}, color}, {{size.x, 0}, {1, 0}, color}, {size, {1, 1}, color}, {{0, size.y}, {0, 1}, color}};
        return pen.Shape(corners);
    }
    PictureLook look;
    look.tint = color;
    look.part = part;
    look.grey = grey;
    look.onlyTint = onlyTint;
    if (border != Vector4(0)) return DrawSliced(pen, *sprite, size, border, look);
    if (keepsShape && sprite->height > 0) {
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
        look.part.y = Lerp(part.w, part.y, amount);
        area.y += area.w * (1 - amount);
        area.w *= amount;
    } else if (fill == Fill::Radial) look.to = amount;
    if (shadow > 0) {
        PictureLook below = look;
        below.tint = Styles::Colour("shade").WithAlpha(0.25f * color.a);
        below.onlyTint = true;
        pen.Picture(*sprite, area + Vector4(0, shadow, 0, 0), below);
    }
    pen.Picture(*sprite, area, look);
}
