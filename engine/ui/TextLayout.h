#pragma once
#include "engine/ui/Font.h"
#include "engine/ui/Styles.h"

enum class TextAlign : uint8_t { Left, Center, Right };
enum class TextAnchor : uint8_t { Top, Middle, Bottom };

// How text is to be set; see Label for what the values mean.
struct TextOrder {
    std::string_view text;
    TextLook look;                              // complete
    const Font* font = nullptr;
    const Sprite* sprites = nullptr;
    float width = 0, height = 0;                // of the place; 0: as much as it needs
    TextAlign align = TextAlign::Center;
    TextAnchor anchor = TextAnchor::Middle;
    bool wraps = false;
    int maxLines = 2;
    float smallest = 0.7f;
    bool evenDigits = false;

    bool operator==(const TextOrder&) const = default;
};

struct TextGlyph {
    int face = 0;                               // see FaceByIndex
    uint32_t glyph = 0;
    const Sprite* sprite = nullptr;             // instead of a glyph
    float x = 0, y = 0;  // of the pen on the baseline, from the place's upper left corner, y down
    float size = 0;
    Color color = ColorFromStyle;  // of <color=…>, else the text's own
};

// Text with every glyph in its place. Also without a display, so that layouts are the same everywhere.
struct TextLayout {
    std::vector<TextGlyph> glyphs;
    Vector2 size{0};  // of what is written
    int lines = 0;
    float scale = 1;  // how far it had to shrink
    char32_t missingLetter = 0;  // one that no font has, and that is left out

    static TextLayout Set(const TextOrder& order);
    static std::string Plain(std::string_view text);  // without marks
};
