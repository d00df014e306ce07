#pragma once
#include "engine/ui/Graphic.h"
#include "engine/ui/TextLayout.h"

std::string ThousandsApart(int64_t number);     // "1 250", as the game writes all amounts

// Text in its object's rectangle. Too long, it shrinks to 70 %, then breaks into lines, at soft hyphens as well. It
// may contain <sprite=coin>, <sprite=coin 56> (so high), <color=#35B63C>…</color>, <size=80>…</size>, <space=36> and
// <br>.
class Label : public Graphic {
public:
    std::string text;
    std::string style = "text.label";  // see content/settings/UI/Styles.json; "look" wins
    TextLook look;  // colours of "text.button" come from the plate below
    TextAlign align = TextAlign::Center;
    TextAnchor anchor = TextAnchor::Middle;
    float inset = 0;  // pixels kept free at both sides
    bool wraps = false;  // breaks lines before it shrinks, as running text does
    int maxLines = 2;  // of text that doesn't wrap; 0: any number
    float smallest = 0.7f;  // of the size, before a line breaks and again after it
    bool evenDigits = false;  // for timers and counters: digits stand in cells of equal width
    const Font* font = nullptr;  // none: the game's own, which knows all six languages
    const Sprite* sprites = nullptr;  // what <sprite=0> shows

    void SetText(std::string_view newText) { text = newText; }
    void SetStyle(std::string_view name);
    void SetSize(float size) { look.size = size; }
    std::string ShownText() const;  // without marks
    const TextLayout& LayoutIn(Vector2 size) const;  // as it is drawn in a rectangle of that size
    Vector2 ContentSize(float width) const override;

protected:
    void OnWake() override;
    void Draw(Pen& pen) override;

private:
    TextLook FullLook() const;
    const TextLayout& Layout(Vector2 size) const;  // kept until something changes
    struct Kept {
        std::string text;
        TextOrder order;  // of this text
        TextLayout layout;
    };
    mutable Kept placed, measured;
};
