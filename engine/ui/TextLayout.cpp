/*
 * Turns text with tags into placed glyphs. TextLayout::Set runs the stages in order: MarkReader
 * makes marks of letters and tags, Cut groups them into pieces that Shape measures, Fit picks a
 * scale and breaks the pieces into lines, and a last loop converts to pixels. Pieces and lines are
 * measured in parts of the text's size, so that Fit can try scales without shaping again. Breaking
 * relies on Cut giving at least one piece. Plain stands apart and only strips the marks.
 */
#include "engine/ui/TextLayout.h"

#include "engine/scene/Assets.h"
#include "engine/ui/FontFaces.h"
#include "engine/ui/Sprite.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <span>

namespace {
constexpr char32_t SoftHyphen = 0xAD;
constexpr float CapitalMiddle = 0.31f;          // of the baseline below a line's middle, in parts of the size
constexpr float DigitCell = 0.61f;
constexpr float SpriteSize = 1.16f;             // of pictures within text

// One letter, picture or gap, with what the marks around it say.
struct Mark {
    char32_t letter = 0;                        // 0: a picture or a gap
    const Sprite* sprite = nullptr;
    float spriteSize = 0;                       // its height in parts of the text's size
    float gap = 0;                              // in pixels
    float size = 1;                             // in parts of the text's
    Color color = ColorFromStyle;
};

// What stays together on a line, measured in parts of the text's size.
struct Piece {
    std::vector<TextGlyph> glyphs;              // x from the piece's left
    float width = 0;
    float space = 0;                            // after it, unless the line ends there
    std::vector<TextGlyph> hyphen;              // when the line breaks after it
    float hyphenWidth = 0;
    bool endsLine = false;
    char32_t missingLetter = 0;
};

// Pieces from the first to before the last.
struct Line {
    size_t first, last;
    float width;
};
}

// Decodes one UTF-8 letter and moves at behind it: C3 A9 gives 3 << 6 | 0x29 = 0xE9. Where a
// continuing byte is due but another stands, the result is 0xFFFD and that byte stays unread, so
// that it can begin the next letter. Past the end the bytes count as 0, which ends a cut letter
// the same way.
static char32_t NextLetter(std::string_view text, size_t& at) {
    const auto byte = [&](size_t index) { return index < text.size() ? uint8_t(text[index]) : 0; };
    const uint8_t lead = byte(at++);
    const int more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : lead >= 0xC0 ? 1 : 0;
    char32_t letter = more ? lead & (0x3F >> more) : lead;
    for (int i = 0; i < more; i++) {
        if ((byte(at) & 0xC0) != 0x80) return 0xFFFD;
        letter = letter << 6 | (byte(at++) & 0x3F);
    }
    return letter;
}

// from_chars leaves value untouched when no number stands there, and stops at the first character
// that doesn't belong: "48px" gives 48.
static float ReadNumber(std::string_view text, float otherwise) {
    float value = otherwise;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

namespace {
// Reads a text letter by letter and follows the tags in it.
class MarkReader {
public:
    explicit MarkReader(const TextOrder& order) : order(order) {}
    std::vector<Mark> ReadAll() {
        const std::string_view text = order.text;
        for (size_t at = 0; at < text.size();) {
            // A < that no > follows, or whose tag FollowTag refuses, is read as an ordinary
            // letter.
            const size_t end = text[at] == '<' ? text.find('>', at) : text.npos;
            if (end != text.npos && FollowTag(text.substr(at + 1, end - at - 1))) {
                at = end + 1;
                continue;
            }
            const char32_t letter = NextLetter(text, at);
            if (letter != '\r') marks.push_back({.letter = letter, .size = sizes.back(), .color = colors.back()});
        }
        return std::move(marks);
    }

private:
    // False: an unknown one, which shows as it is written.
    bool FollowTag(std::string_view tag) {
        const size_t equals = tag.find('=');
        const std::string_view name = tag.substr(0, equals);
        std::string_view value = equals == tag.npos ? std::string_view() : tag.substr(equals + 1);
        if (value.size() > 1 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
        // The first entry is the text's own and stays, so a stray closing tag can't empty the
        // stack that back() reads.
        const auto close = [](auto& opened) {
            if (opened.size() > 1) opened.pop_back();
        };
        // Sizes are given in pixels and kept relative to the look: size=30 in a text of 20 gives
        // 1.5, also inside another size. Tags for bold are swallowed without effect.
        if (name == "sprite") AddSprite(value);
        else if (name == "color") colors.push_back(Styles::Colour(value));
        else if (name == "/color") close(colors);
        else if (name == "size") sizes.push_back(ReadNumber(value, order.look.size) / order.look.size);
        else if (name == "/size") close(sizes);
        else if (name == "space") marks.push_back({.gap = ReadNumber(value, 0)});
        else if (name == "br") marks.push_back({.letter = '\n'});
        else return name == "b" || name == "/b";
        return true;
    }
    // "coin", "coin 48" with a height in pixels, or the number of one that the label brings along.
    void AddSprite(std::string_view value) {
        const size_t gap = value.find(' ');
        const float height = gap == value.npos ? 0 : ReadNumber(value.substr(gap + 1), 0);
        const std::string_view name = value.substr(0, gap);
        // Both numbers mean the one picture of the order, or the coin if it has none.
        const bool isNumber = name == "0" || name == "1";
        const Sprite* sprite = isNumber && order.sprites ? order.sprites : LoadAsset<Sprite>(isNumber ? "coin" : name);
        // A height of 48 in a text of 24 makes 2, whatever size tag is open; without a height the
        // picture follows that tag.
        marks.push_back({.sprite = sprite,
            .spriteSize = height > 0 ? height / order.look.size : SpriteSize * sizes.back(),
            .size = sizes.back()});
    }

    const TextOrder& order;
    std::vector<Mark> marks;
    std::vector<Color> colors{ColorFromStyle};
    std::vector<float> sizes{1};
};
}

// Hangul, from 0xAC00 on, stays out, so that Korean breaks at its spaces.
static bool IsWide(char32_t letter) {
    return (letter >= 0x3000 && letter < 0xAC00) || (letter >= 0xFF00 && letter < 0xFFF0);
}
// These stay with the letter before them. Only BeginsPhrase asks, so after a space one can still
// begin a piece.
static bool NeverBegins(char32_t letter) {
    return std::u32string_view(U"、。，．！？）」』】・ーゃゅょっぁぃぅぇぉャュョッァィゥェォ!?,.):;%…").find(letter) !=
           std::u32string_view::npos;
}
static bool NeverEnds(char32_t letter) {
    return std::u32string_view(U"（「『【(").find(letter) != std::u32string_view::npos;
}
static bool IsDigit(char32_t letter) { return letter >= '0' && letter <= '9'; }

// Japanese has no spaces. A phrase ends in hiragana or a sign, and the next one begins with another script.
static bool IsHiragana(char32_t letter) { return letter >= 0x3041 && letter < 0x3097; }
// 0x30FB, the middle dot, lies among the katakana but counts as a sign, so that a phrase may end
// after it.
static bool IsKanjiOrKatakana(char32_t letter) { return letter >= 0x30A1 && letter < 0xAC00 && letter != 0x30FB; }
// 私は学校へ行く is cut after は and へ, each a hiragana before a kanji. Nothing is cut after 学 or 校, since
// kanji don't end a phrase, and two hiragana stay together. After a sign such as 。 a phrase begins
// with whatever follows, except a space or what NeverBegins lists.
static bool BeginsPhrase(char32_t before, char32_t letter) {
    if (!IsWide(before) || IsKanjiOrKatakana(before) || NeverEnds(before) || NeverBegins(letter) || letter == ' ')
        return false;
    return !IsHiragana(before) || !IsHiragana(letter);
}

static void Add(std::vector<TextGlyph>& glyphs, float& width, const Font::Face& face, const ShapedGlyph& shaped,
    const Mark& mark, bool evenDigits) {
    // A digit is centred in its cell: one that is 0.41 wide moves right by (0.61 - 0.41) / 2 =
    // 0.1. A number thus keeps its width when its digits change.
    const bool inCell = evenDigits && IsDigit(mark.letter);
    const float advance = inCell ? DigitCell : shaped.advance;
    TextGlyph glyph;
    glyph.face = face.index;
    glyph.glyph = shaped.glyph;
    glyph.x = width + (shaped.offsetX + (advance - shaped.advance) / 2) * mark.size;
    // Offsets from shaping point up, while y runs down here.
    glyph.y = -shaped.offsetY * mark.size;
    glyph.size = mark.size;
    glyph.color = mark.color;
    glyphs.push_back(glyph);
    width += advance * mark.size;
}

// Letters of one font file and size are shaped together, so that they are kerned.
static void Shape(const TextOrder& order, std::span<const Mark> marks, Piece& piece) {
    for (size_t first = 0; first < marks.size();) {
        const Mark& mark = marks[first];
        if (!mark.letter) {
            if (mark.sprite) {
                const float height = mark.spriteSize;
                // A picture whose height is 0 counts as square, which also avoids the division.
                const float wide =
                    mark.sprite->height ? height * float(mark.sprite->width) / float(mark.sprite->height) : height;
                TextGlyph glyph;
                glyph.sprite = mark.sprite;
                glyph.x = piece.width;
                glyph.size = height;
                // Its lower edge, so that it is centred on the capitals.
                glyph.y = (height / 2 - CapitalMiddle * mark.size);
                piece.glyphs.push_back(glyph);
                piece.width += wide;
            }
            // From pixels to parts of the size, so the gap shrinks along with the text.
            piece.width += mark.gap / order.look.size;
            first++;
            continue;
        }
        const Font::Face* face = order.font->FaceFor(mark.letter, order.look.weight);
        if (!face) {
            // The text goes on without it; of several missing letters the last is remembered.
            piece.missingLetter = mark.letter;
            first++;
            continue;
        }
        // A change of colour doesn't end the run, because each glyph finds its own mark again
        // through shaped.letter. Size and face do end it.
        size_t last = first + 1;
        while (last < marks.size() && marks[last].letter && marks[last].size == mark.size &&
               order.font->FaceFor(marks[last].letter, order.look.weight) == face)
            last++;
        std::u32string letters;
        for (size_t i = first; i < last; i++) letters.push_back(marks[i].letter);
        for (const ShapedGlyph& shaped : face->Shape(letters))
            Add(piece.glyphs, piece.width, *face, shaped, marks[first + shaped.letter], order.evenDigits);
        first = last;
    }
}

static std::vector<Piece> Cut(const TextOrder& order, const std::vector<Mark>& marks) {
    std::vector<Piece> pieces;
    // Empty text still makes one empty piece, so that Break may look at pieces.back() and the
    // layout has a line.
    for (size_t at = 0; at < marks.size() || pieces.empty();) {
        size_t end = at;
        while (end < marks.size() && marks[end].letter != ' ' && marks[end].letter != '\n' &&
               marks[end].letter != SoftHyphen) {
            end++;
            if (end == marks.size()) break;
            const char32_t before = marks[end - 1].letter, after = marks[end].letter;
            // Pictures and gaps have letter 0 and are no limit between phrases, so they cling to
            // the letters beside them.
            if (before && after && BeginsPhrase(before, after)) break;
            // "well-known" may break after its hyphen, while "-5" holds together.
            if (before == '-' && !IsDigit(after)) break;
        }
        Piece piece;
        Shape(order, std::span(marks).subspan(at, end - at), piece);
        at = end;
        if (at < marks.size() && marks[at].letter == SoftHyphen) {
            // The copy keeps the size and colour of the mark. It is measured apart from the piece,
            // since it shows only if the line breaks here.
            Mark hyphen = marks[at++];
            hyphen.letter = '-';
            Piece alone;
            Shape(order, {&hyphen, 1}, alone);
            piece.hyphen = alone.glyphs;
            piece.hyphenWidth = alone.width;
        }
        // Spaces stay out of the piece's width, so at the end of a line they neither count nor
        // push the piece onto the next one.
        while (at < marks.size() && marks[at].letter == ' ') {
            Piece space;
            Shape(order, {&marks[at++], 1}, space);
            piece.space += space.width;
        }
        if (at < marks.size() && marks[at].letter == '\n') {
            piece.endsLine = true;
            at++;
        }
        pieces.push_back(std::move(piece));
        if (marks.empty()) break;
    }
    return pieces;
}

// Fills lines up to that width. A piece that is wider stands alone.
static std::vector<Line> Break(const std::vector<Piece>& pieces, float width) {
    std::vector<Line> lines;
    Line line{0, 0, 0};
    float gap = 0;
    for (size_t i = 0; i < pieces.size(); i++) {
        const Piece& piece = pieces[i];
        // Room for the hyphen is asked for in advance, as the line may end after this piece. The
        // first condition gives even a piece that is too wide its line. In a width of 8, pieces of
        // 4, 3 and 3 with spaces of 0.3 make lines of 7.3 and 3, because 10.6 would be too much.
        if (i > line.first && line.width + gap + piece.width + piece.hyphenWidth > width + 0.001f) {
            // Now it is certain that the hyphen shows. Set draws it in the same case, so width and
            // glyphs agree.
            line.width += pieces[i - 1].hyphenWidth;
            lines.push_back(line);
            line = {i, i, 0};
            gap = 0;
        }
        line.width += gap + piece.width;
        line.last = i + 1;
        gap = piece.space;
        if (piece.endsLine) {
            lines.push_back(line);
            line = {i + 1, i + 1, 0};
            gap = 0;
        }
    }
    // A line break at the very end leaves an empty line that counts: "a" and a break make two
    // lines.
    if (line.last > line.first || lines.empty() || pieces.back().endsLine) lines.push_back(line);
    return lines;
}

static float Widest(const std::vector<Line>& lines) {
    float widest = 0;
    for (const Line& line : lines) widest = std::max(widest, line.width);
    return widest;
}

// The narrowest way to fill as many lines, so that the last one isn't a single word.
static std::vector<Line> Balance(const std::vector<Piece>& pieces, std::vector<Line> lines, float width) {
    // Halves the range twelve times. Four pieces of 3 without spaces in a width of 10 break into 9
    // and 3; the search comes down to about 6 and gives 6 and 6.
    float low = 0, high = width;
    const size_t count = lines.size();
    for (int step = 0; step < 12; step++) {
        const float middle = (low + high) / 2;
        std::vector<Line> tried = Break(pieces, middle);
        // The count alone isn't enough: a piece wider than the try gets a line all the same, so
        // the widest line is checked too.
        if (tried.size() <= count && Widest(tried) <= middle + 0.001f) {
            high = middle;
            lines = std::move(tried);
        } else low = middle;
    }
    return lines;
}

// Chooses size and lines: first smaller, then more lines; running text the other way round.
static std::vector<Line> Fit(const TextOrder& order, const std::vector<Piece>& pieces, float lineHeight, float& scale) {
    const float endless = 1e9f;
    const float width = order.width > 0 ? order.width / order.look.size : endless;
    const float height = order.height > 0 ? order.height / order.look.size : endless;
    // Has to match total in Set: the first line takes 1, each further one lineHeight.
    const auto heightOf = [&](size_t lines) { return 1 + lineHeight * float(lines - 1); };
    std::vector<Line> lines = Break(pieces, endless);
    if (!order.wraps) {
        // Here the lines are only those that the text itself breaks. One that is 12.5 wide in a
        // place of 10 needs 1.25, which makes the scale 0.8. The height is asked only from two
        // lines on.
        const float needed = std::max(Widest(lines) / width, lines.size() > 1 ? heightOf(lines.size()) / height : 0.0f);
        scale = std::min(1.0f, 1 / std::max(needed, 0.001f));
        if (scale >= order.smallest) return lines;
    }
    // Breaks in the text itself are allowed even beyond maxLines; 0 sets no limit.
    const size_t most = order.wraps || !order.maxLines ? size_t(-1) : std::max(size_t(order.maxLines), lines.size());
    // Takes the largest scale that fits, in steps of 0.02. Wrapping text has no limit of lines
    // here, so it gains lines before it shrinks. The first scale below smallest is taken in any
    // case, which ends the search.
    for (scale = 1;; scale -= 0.02f) {
        // The pieces keep their measures and the room grows instead: at 0.8 a width of 10 holds
        // 12.5.
        lines = Break(pieces, width / scale);
        const bool isLast = scale < order.smallest;
        if (!isLast && (lines.size() > most || Widest(lines) * scale > width + 0.001f ||
                           heightOf(lines.size()) * scale > height + 0.1f))
            continue;
        if (isLast) {  // it never gets cut: whatever it takes
            const float tooWide = Widest(lines) * scale / width, tooHigh = heightOf(lines.size()) * scale / height;
            if (tooWide > 1 || tooHigh > 1) scale /= std::max(tooWide, tooHigh);
        }
        return lines.size() > 1 && lines.size() <= 6 ? Balance(pieces, lines, width / scale) : lines;
    }
}

TextLayout TextLayout::Set(const TextOrder& given) {
    // A copy, so that the standard font can be filled in. It has to outlive the MarkReader, which
    // keeps a reference to it.
    TextOrder order = given;
    if (!order.font) order.font = &Font::Standard();
    TextLayout layout;
    const std::vector<Piece> pieces = Cut(order, MarkReader(order).ReadAll());
    const float lineHeight = order.look.lineHeight;
    const std::vector<Line> lines = Fit(order, pieces, lineHeight, layout.scale);
    const float size = order.look.size * layout.scale;
    const float step = lineHeight * size, total = size + step * float(lines.size() - 1);
    // A side left at 0 takes the text's own extent, so the widest line then starts at 0 however it
    // is aligned.
    const float width = order.width > 0 ? order.width : Widest(lines) * size,
                height = order.height > 0 ? order.height : total;
    float y = order.anchor == TextAnchor::Top      ? 0
              : order.anchor == TextAnchor::Middle ? (height - total) / 2
                                                   : height - total;
    for (const Line& line : lines) {
        // At size 20 the baseline lies 10 + 6.2 = 16.2 below the top of the line.
        const float baseline = y + size * (0.5f + CapitalMiddle);
        float x = order.align == TextAlign::Left     ? 0
                  : order.align == TextAlign::Center ? (width - line.width * size) / 2
                                                     : width - line.width * size;
        const auto put = [&](const std::vector<TextGlyph>& glyphs) {
            for (TextGlyph glyph : glyphs) {
                glyph.x = x + glyph.x * size;
                glyph.y = baseline + glyph.y * size;
                glyph.size *= size;
                layout.glyphs.push_back(glyph);
            }
        };
        for (size_t i = line.first; i < line.last; i++) {
            put(pieces[i].glyphs);
            if (pieces[i].missingLetter) layout.missingLetter = pieces[i].missingLetter;
            x += pieces[i].width * size;
            // Only a line that was broken for its width ends in a hyphen, not one that the text
            // ends itself, nor the last piece of all.
            if (i + 1 == line.last && !pieces[i].endsLine && i + 1 < pieces.size()) put(pieces[i].hyphen);
            x += pieces[i].space * size;
        }
        y += step;
    }
    layout.size = {Widest(lines) * size, total};
    layout.lines = int(lines.size());
    return layout;
}

std::string TextLayout::Plain(std::string_view text) {
    std::string plain;
    for (size_t at = 0; at < text.size();) {
        const size_t end = text[at] == '<' ? text.find('>', at) : std::string_view::npos;
        // Looser than FollowTag: whatever begins with / or a small letter and is closed by > goes,
        // known or not, while the < in "a < b" stays.
        const bool isMark = end != std::string_view::npos && end > at + 1 &&
                            (text[at + 1] == '/' || (text[at + 1] >= 'a' && text[at + 1] <= 'z'));
        // So that "one<br>two" doesn't run together as one word.
        if (isMark && text.substr(at, end - at) == "<br") plain += ' ';
        // The soft hyphen is two bytes long in UTF-8. Other letters are copied byte by byte and
        // come out whole.
        if (isMark) at = end + 1;
        else if (text.substr(at, 2) == "\u00AD") at += 2;
        else plain += text[at++];
    }
    return plain;
}
