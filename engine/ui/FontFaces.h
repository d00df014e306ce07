// What text layout and drawing need of the font files. Nobody else includes it.
#pragma once
#include "engine/ui/Font.h"

// A letter as the text layout places it; lengths in parts of the font size.
struct ShapedGlyph {
    uint32_t glyph = 0;
    uint32_t letter = 0;                        // index of the first letter that it stands for
    float advance = 0, offsetX = 0, offsetY = 0;
};

// Picture of a glyph: one byte a pixel, with the place of its upper left corner from the pen's, y down.
struct GlyphPicture {
    int width = 0, height = 0, left = 0, top = 0;
    std::vector<uint8_t> coverage;
};

struct Font::Face {
    int index = 0;
    std::string file;

    bool Has(char32_t letter) const;
    std::vector<ShapedGlyph> Shape(std::u32string_view text) const;         // with kerning
    // In pixels. The outline runs around the letter, the drop repeats it downwards.
    GlyphPicture Paint(uint32_t glyph, float size, float shiftX, float outline, float drop) const;

    struct Open;
    mutable std::unique_ptr<Open> open;         // the file, read on first use
    Open& Read() const;
    ~Face();
};

const Font::Face& FaceByIndex(int index);
