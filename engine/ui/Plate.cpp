/*
 * Draws a plate or, with an arc width above 0, a ring through the Pen, after its look has been
 * completed from a named style.
 */
#include "engine/ui/Plate.h"

#include "engine/base/TypeTable.h"
#include "engine/ui/Pen.h"

TYPE_TABLE(Graphic, Component, FIELD(color), FIELD(takesTouches));
TYPE_TABLE(Plate, Graphic, FIELD(style), FIELD(look), FIELD(press), FIELD(arcWidth), FIELD(arcFrom), FIELD(arcTo));

Vector2 Graphic::ContentSize(float) const { return Vector2(0); }

void Plate::OnWake() { Styles::Fill(look, Styles::Plate(style)); }

void Plate::SetStyle(std::string_view name) {
    style = name;
    look = Styles::Plate(name);
}

void Plate::Draw(Pen& pen) {
    const Vector2 size = pen.Size();
    // The radius runs to the middle of the ring, so its outer edge meets the shorter side: 100
    // pixels and a width of 10 give 45, and 45 + 5 = 50.
    if (arcWidth > 0)
        pen.Arc(size * 0.5f, (std::min(size.x, size.y) - arcWidth) / 2, arcWidth, arcFrom, arcTo, look, color);
    else pen.Plate({0, 0, size}, look, color, press);
}

bool Plate::HidesAll() const {
    return arcWidth <= 0 && press <= 0 && look.top.a >= 1 && look.bottom.a >= 1 && look.radius == 0 &&
           (look.bottomRadius == 0 || look.bottomRadius == FromStyle);
}

float Plate::PressDepth() const {
    PlateLook complete = look;
    const RectTransform* rect = Rect();
    CompleteButton(complete, rect ? rect->Size() : Vector2(0));
    // Four pixels of the lip stay in view: a lip of 12 at a press of 0.5 moves the face by 4, one
    // of 4 or less not at all.
    return std::max(0.0f, complete.lipHeight - 4) * press;
}
