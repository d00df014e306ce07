/*
 * Finds, shapes and paints letters with FreeType and HarfBuzz. A Font is two ordered lists of
 * faces; FaceFor names the first face that has a letter, and that face's Shape and Paint then turn
 * letters into glyphs and glyphs into pictures. The shelf owns the faces and fonts and is never
 * destroyed, so the pointers handed out stay good. A file is opened by the first question to its
 * face, through Read; if that fails, Has, Shape and Paint answer with nothing. A face has one
 * buffer, stroker and current size, so calls on it mustn't overlap.
 */
#include "engine/ui/Font.h"

#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/ui/FontFaces.h"

#include <algorithm>
#include <cmath>

#include <ft2build.h>                           // names the headers of the next block

#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_STROKER_H
#include <hb-ft.h>

static FT_Library Library() {
    static FT_Library library = [] {
        FT_Library made = nullptr;
        FT_Init_FreeType(&made);
        return made;
    }();
    return library;
}

struct Font::Face::Open {
    FT_Face face = nullptr;                     // none when the file can't be read
    hb_font_t* shaper = nullptr;
    hb_buffer_t* buffer = nullptr;
    FT_Stroker stroker = nullptr;
    // The size that the face was last set to; 0 makes the first Paint set it.
    float size = 0;
};

// All font files and the fonts that start with them. They stay open until the process ends.
struct FontShelf {
    std::vector<std::unique_ptr<Font::Face>> faces;
    std::vector<std::unique_ptr<Font>> fonts;

    static FontShelf& Get() {
        // On the heap and never deleted, so other statics may still ask for fonts while the
        // process ends.
        static FontShelf& shelf = *new FontShelf;
        return shelf;
    }

    const Font::Face* Face(const std::string& file) {
        for (const auto& face : faces)
            if (face->file == file) return face.get();
        faces.push_back(std::make_unique<Font::Face>());
        // The list has already grown, so the first face gets 0. FaceByIndex relies on this being
        // its place in the list.
        faces.back()->index = int(faces.size()) - 1;
        faces.back()->file = file;
        return faces.back().get();
    }

    const Font& Find(std::string_view name) {
        for (const auto& font : fonts)
            if (font->name == name) return *font;
        auto font = std::make_unique<Font>();
        font->name = name;
        font->bold = {Face("Baloo2-800.ttf")};
        font->regular = {Face("Baloo2-700.ttf")};
        std::vector<const char*> others = {"Jua-400.ttf", "MPlusRounded1c-800.ttf", "DejaVuSans-Bold.ttf"};
        // The name changes nothing but this order. Korean and Japanese faces may share letters,
        // and the earlier one wins.
        if (name == "MPlusRounded1c") std::swap(others[0], others[1]);
        for (const char* file : others) {
            font->bold.push_back(Face(file));
            font->regular.push_back(Face(file));
        }
        fonts.push_back(std::move(font));
        return *fonts.back();
    }
};

const Font& Font::Standard() {
    static const Font& standard = FontShelf::Get().Find("Baloo2");
    return standard;
}

static AssetLoader fontLoader(typeid(Font), [](std::string_view path) -> const void* {
    const bool isKnown = path == "Baloo2" || path == "Jua" || path == "MPlusRounded1c";
    return isKnown ? &FontShelf::Get().Find(path) : nullptr;
});

const Font::Face* Font::FaceFor(char32_t letter, float weight) const {
    // 700 takes the regular list, 800 the bold one. They differ in their first face alone.
    const std::vector<const Face*>& faces = weight < 750 ? regular : bold;
    for (const Face* face : faces)
        if (face->Has(letter)) return face;
    return nullptr;
}

const Font::Face& FaceByIndex(int index) { return *FontShelf::Get().faces[size_t(index)]; }

// It stands here because unique_ptr can't delete an Open that is still incomplete, as it is in the
// header.
Font::Face::~Face() = default;

Font::Face::Open& Font::Face::Read() const {
    if (open) return *open;
    // Set before the file is tried, so a failure is logged once and not tried again for each
    // letter.
    open = std::make_unique<Open>();
    const std::string path = Content::FullPath("fonts/" + file);
    if (FT_New_Face(Library(), path.c_str(), 0, &open->face) != 0) {
        LogError("Font {0} can't be read", path);
        open->face = nullptr;
        return *open;
    }
    // The shaper takes its own reference to the tables, so ours can be given back at once.
    hb_face_t* tables = hb_ft_face_create_referenced(open->face);
    open->shaper = hb_font_create(tables);
    hb_face_destroy(tables);
    // Lengths come out in the font's own units. Shape divides by the same number: 500 of 1000
    // units become 0.5 of the font size.
    hb_font_set_scale(open->shaper, int(open->face->units_per_EM), int(open->face->units_per_EM));
    open->buffer = hb_buffer_create();
    FT_Stroker_New(Library(), &open->stroker);
    return *open;
}

bool Font::Face::Has(char32_t letter) const {
    const Open& file = Read();
    return file.face && FT_Get_Char_Index(file.face, letter) != 0;
}

std::vector<ShapedGlyph> Font::Face::Shape(std::u32string_view text) const {
    std::vector<ShapedGlyph> glyphs;
    const Open& file = Read();
    if (!file.face) return glyphs;
    // Also forgets the script and direction of the last text; the guess below fills in only what
    // is unset.
    hb_buffer_clear_contents(file.buffer);
    hb_buffer_add_utf32(
        file.buffer, reinterpret_cast<const uint32_t*>(text.data()), int(text.size()), 0, int(text.size()));
    hb_buffer_guess_segment_properties(file.buffer);
    hb_shape(file.shaper, file.buffer, nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(file.buffer, &count);
    const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(file.buffer, &count);
    const float unit = 1.0f / float(file.face->units_per_EM);
    // After shaping, "codepoint" holds the glyph's number, not a letter. If letters 3 and 4 melt
    // into one glyph, its cluster is 3.
    for (unsigned i = 0; i < count; i++)
        glyphs.push_back({infos[i].codepoint, infos[i].cluster, float(places[i].x_advance) * unit,
            float(places[i].x_offset) * unit, float(places[i].y_offset) * unit});
    return glyphs;
}

// Repeats a picture downwards, as a thick letter looks from above.
static void Drop(GlyphPicture& picture, float drop) {
    // A drop of 2.25 gives whole 3 and rest 0.25: full copies at 0, 1 and 2 pixels down, and a
    // quarter of the strength at 3. A drop of 2 gives rest 1, so its last copy is full as well.
    const int whole = int(std::ceil(drop));
    const float rest = drop - float(whole - 1);
    GlyphPicture thick = picture;
    thick.height += whole;
    thick.coverage.assign(size_t(thick.width * thick.height), 0);
    for (int y = 0; y < picture.height; y++)
        for (int x = 0; x < picture.width; x++) {
            const uint8_t value = picture.coverage[size_t(y * picture.width + x)];
            if (!value) continue;
            for (int down = 0; down <= whole; down++) {
                uint8_t& there = thick.coverage[size_t((y + down) * picture.width + x)];
                // The stronger value wins; adding them would overflow the byte where copies
                // overlap.
                there = std::max(there, down == whole ? uint8_t(float(value) * rest) : value);
            }
        }
    picture = std::move(thick);
}

GlyphPicture Font::Face::Paint(uint32_t glyph, float size, float shiftX, float outline, float drop) const {
    GlyphPicture picture;
    Open& file = Read();
    if (!file.face) return picture;
    // FreeType counts in 64ths, and at 72 dots per inch a point is a pixel: size 24.5 becomes
    // 1568.
    if (file.size != size) FT_Set_Char_Size(file.face, 0, FT_F26Dot6(std::lround(size * 64)), 72, 72);
    file.size = size;
    if (FT_Load_Glyph(file.face, glyph, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) != 0) return picture;
    // Moved before it is painted, so a glyph can stand between two pixels: 0.25 becomes 16 of 64.
    FT_Outline_Translate(&file.face->glyph->outline, std::lround(shiftX * 64), 0);
    FT_Glyph shape = nullptr;
    if (FT_Get_Glyph(file.face->glyph, &shape) != 0) return picture;
    if (outline > 0) {
        FT_Stroker_Set(file.stroker, std::lround(outline * 64), FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND, 0);
        // Takes the outer border alone: a filled letter that has grown on its outside, not a ring.
        // It replaces the shape and frees the old one.
        FT_Glyph_StrokeBorder(&shape, file.stroker, 0, 1);
    }
    // On success the shape becomes the bitmap and the outline is freed; on failure it stays what
    // it was. Either way one FT_Done_Glyph below is right.
    if (FT_Glyph_To_Bitmap(&shape, FT_RENDER_MODE_NORMAL, nullptr, 1) == 0) {
        const FT_BitmapGlyph painted = reinterpret_cast<FT_BitmapGlyph>(shape);
        picture.width = int(painted->bitmap.width);
        picture.height = int(painted->bitmap.rows);
        picture.left = painted->left;
        picture.top = -painted->top;
        picture.coverage.resize(size_t(picture.width * picture.height));
        // Copied row by row, since a row in FreeType's bitmap may be longer than the picture is
        // wide.
        for (int y = 0; y < picture.height; y++)
            std::copy_n(painted->bitmap.buffer + y * painted->bitmap.pitch, picture.width,
                picture.coverage.begin() + y * picture.width);
    }
    FT_Done_Glyph(shape);
    if (drop > 0 && picture.width > 0) Drop(picture, drop);
    return picture;
}
