/*
 * Lays out a text for a rectangle and draws it with the label's own look, completed from its style
 * and the plate it stands on. Measuring and drawing share Layout, which works again only when its
 * order changes; open colours are settled in Draw.
 */
#include "engine/ui/Label.h"

#include "engine/base/TypeTable.h"
#include "engine/ui/Pen.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Sprite.h"

#include <cmath>

TYPE_TABLE(Label, Graphic, FIELD(text), FIELD(style), FIELD(look), FIELD(align), FIELD(anchor), FIELD(inset),
    FIELD(wraps), FIELD(maxLines), FIELD(smallest), FIELD(evenDigits), FIELD(font), FIELD(sprites));

std::string ThousandsApart(int64_t number) {
    std::string text = std::to_string(number);
    // Goes from the right, so that the places still to come don't shift. A minus is no digit: -125
    // stays whole, -1250 is split after the 1.
    for (size_t at = text.size(); at > size_t(number < 0) + 3;) text.insert(at -= 3, "\u00A0");
    return text;
}

void Label::OnWake() { Styles::Fill(look, Styles::Text(style)); }

void Label::SetStyle(std::string_view name) {
    style = name;
    // Replaces the whole look, so a size set before is lost.
    look = Styles::Text(name);
}

// What stays open follows from the size and from the plate that the text stands on.
TextLook Label::FullLook() const {
    TextLook full = look;
    if (full.color.a < 0 || full.outline.a < 0) {
        const Plate* plate = object->GetInParents<Plate>(true);
        const Color none(1, 1, 1, 0);
        if (full.color.a < 0) full.color = plate && plate->look.text.a >= 0 ? plate->look.text : Styles::Colour("ink");
        if (full.outline.a < 0) full.outline = plate && plate->look.textOutline.a >= 0 ? plate->look.textOutline : none;
    }
    if (full.outlineWidth == FromStyle) full.outlineWidth = std::max(3.0f, full.size * 0.075f);
    if (full.drop == FromStyle) full.drop = std::round(full.size * 0.07f);
    return full;
}

const TextLayout& Label::Layout(Vector2 size) const {
    const TextOrder order{
        text, look, font, sprites, size.x, size.y, align, anchor, wraps, maxLines, smallest, evenDigits};
    // Measuring asks with height 0 and has its own place, so that it doesn't push out the layout
    // kept for drawing.
    Kept& kept = size.y > 0 ? placed : measured;
    if (kept.order == order) return kept.layout;
    kept.text = text;
    kept.order = order;
    // Tied to the kept copy, so that a later change of the label's text shows in the comparison.
    kept.order.text = kept.text;
    kept.layout = TextLayout::Set(order);
    return kept.layout;
}

Vector2 Label::ContentSize(float width) const {
    if (text.empty()) return Vector2(0);
    // With inset 10, a width of 200 leaves 180 for the text.
    return glm::ceil(Layout({width > 0 ? std::max(width - 2 * inset, 1.0f) : 0, 0}).size) + Vector2(2 * inset, 0);
}
std::string Label::ShownText() const { return TextLayout::Plain(text); }

const TextLayout& Label::LayoutIn(Vector2 size) const { return Layout({std::max(size.x - 2 * inset, 1.0f), size.y}); }

void Label::Draw(Pen& pen) {
    if (!text.empty()) pen.Text(LayoutIn(pen.Size()), FullLook(), color, {inset, 0});
}
