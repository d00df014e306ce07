/*
 * Collects plates, arcs, pictures and letters as quads of one vertex format and draws them in as
 * few batches as it can. Place sets the frame and opacity for what follows; the drawing methods
 * turn their lengths into display positions and append four vertices to the state. State::Flush
 * sends these off when something that holds for a whole batch changes: the picture, the masks, the
 * render target, or a sheet that is full. Letters and small icons are painted once per size into
 * sheets that the pens share through Shelf. Begin must come before any drawing, since masks and
 * large pictures are measured against the display size, and masks and pictures must be closed in
 * the reverse order of their opening.
 */
#include "engine/ui/Pen.h"

#include "engine/platform/Display.h"
#include "engine/render/Gpu.h"
#include "engine/ui/FontFaces.h"
#include "engine/ui/PenShader.h"
#include "engine/ui/Sheet.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/TextLayout.h"

#include <algorithm>
#include <cmath>

namespace {
// Stored as a float in b.w of all four corners of a quad. Flush reads it back to sort quads into
// shapes and pictures.
enum Kind { KindPlate, KindLetter, KindIcon, KindPicture, KindArc };

// The position is in display pixels with y upwards. The place is measured from the middle of a
// plate, gleam or arc, but is a texture coordinate for pictures and letters. What a, b, c and d
// mean depends on the kind in b.w, except that d.w is the opacity. A plate fills eight colours, a
// gleam or arc two, the others one.
struct Vertex {
    Vector2 position{0}, place{0};
    Vector4 a{0}, b{0}, c{0}, d{0};
    uint8_t colors[8][4] = {};
};
// Vertices go to the graphics card as they lie in memory, so names aside, order and sizes here
// must match Vertex: 20 floats and then 32 bytes of colours.
const VertexLayout layout({{"position", 2}, {"place", 2}, {"a", 4}, {"b", 4}, {"c", 4}, {"d", 4},
    {"color0", 4, VertexField::Byte}, {"color1", 4, VertexField::Byte}, {"color2", 4, VertexField::Byte},
    {"color3", 4, VertexField::Byte}, {"color4", 4, VertexField::Byte}, {"color5", 4, VertexField::Byte},
    {"color6", 4, VertexField::Byte}, {"color7", 4, VertexField::Byte}});

// Rounds to the nearest step, so 0.5 becomes 128. Parts below 0 or above 1 are cut off.
void Put(uint8_t (&to)[4], Color color) {
    const float parts[] = {color.r, color.g, color.b, color.a};
    for (int i = 0; i < 4; i++) to[i] = uint8_t(Clamp01(parts[i]) * 255 + 0.5f);
}
Color operator*(Color a, Color b) { return {a.r * b.r, a.g * b.g, a.b * b.b, a.a * b.a}; }

// A letter or icon that is already in its sheet.
struct Painted {
    // Its width stays 0 for a glyph that has nothing to paint.
    SheetCell cell;
    int left = 0, top = 0;
};

// Sheets with what they hold, found by key. A full one starts afresh, first in a larger size.
struct Collection {
    Collection(int size, int planes) : planes(planes), sheet(std::make_unique<Sheet>(size, planes)) {}

    // Tries until there is room. A sheet of 1024 is replaced by one of 2048; one of 2048 is
    // emptied and used again. Either way what was painted is forgotten, so cells and references
    // from earlier calls are no longer valid, and callers must enter their own result after this
    // returns.
    template <class Flush> SheetCell Take(int width, int height, Flush flush) {
        for (;;) {
            if (const auto cell = sheet->Take(width, height)) return *cell;
            flush();                            // what was collected still looks at the old places
            const int size = std::min(sheet->Size() * 2, 2048);
            if (size > sheet->Size()) sheet = std::make_unique<Sheet>(size, planes);
            else sheet->Clear();
            // The keys would otherwise lead to cells in a sheet that has been replaced or emptied.
            painted.clear();
        }
    }

    int planes;
    std::unique_ptr<Sheet> sheet;
    std::unordered_map<uint64_t, Painted> painted;
};

struct MaskShape {
    Vector4 values[3];                          // as the shader takes them
    Vector4 bounds;                             // left, bottom, right, top on the display
};

// What all pens of the process share.
struct Shelf {
    Collection letters{1024, 4};
    Collection icons{Display::Size().x > 900 ? 2048 : 1024, 1};  // as large as the menu needs: growing paints all anew
    std::vector<std::pair<const Sprite*, Pixels>> files;  // read lately, the last one newest
    std::vector<RenderTexture> pictures;  // for what fades as one, by depth

    // Made at first use and deliberately left alive: a plain static object would be destroyed at
    // exit, while others may still draw or release what they hold.
    static Shelf& Get() {
        static Shelf& shelf = *new Shelf;
        return shelf;
    }
    const Pixels& File(const Sprite& sprite);

    // Each is painted when it is first needed in that size. All lengths are in pixels; no icon: its file can't be read.
    template <class Flush>
    const Painted& Letter(const TextGlyph& letter, float size, float shift, float outline, float drop, Flush flush);
    template <class Flush> const Painted* Icon(const Sprite& sprite, int width, int height, Flush flush);
};
}

// What is waiting to be drawn, and what holds for the whole of it: one picture and one stack of
// masks, the outermost first. The depth counts the pictures begun and not yet ended.
struct Pen::State {
    Vector2 display{0};
    std::vector<Vertex> vertices;
    Texture picture;
    std::vector<MaskShape> masks;
    int depth = 0;

    void Flush(bool isPlain = false);
    void Draw(PenKinds kinds, size_t first, size_t end) const;
    void FlushPicture();
    PixelArea MaskedArea() const;
    // A batch can show one picture besides the two sheets, so another one sends off what was
    // collected. While there is none yet, the waiting quads need none and can stay in the same
    // batch.
    void Use(const Texture& texture) {
        if (picture == texture) return;
        if (picture) Flush();
        picture = texture;
    }
};

// Keeps the pixels of 24 files, so that an icon wanted in several sizes is read once. When these
// are full, the one read first goes. The reference holds until the next call that reads a file, as
// the vector may move or drop its entries.
const Pixels& Shelf::File(const Sprite& sprite) {
    constexpr size_t most = 24;
    for (size_t i = files.size(); i-- > 0;)
        if (files[i].first == &sprite) return files[i].second;
    if (files.size() >= most) files.erase(files.begin());
    files.emplace_back(&sprite, sprite.Read());
    return files.back().second;
}

template <class Flush>
const Painted& Shelf::Letter(const TextGlyph& letter, float size, float shift, float outline, float drop, Flush flush) {
    // Packs into 64 bits: face from bit 60, glyph from 44, size in quarter pixels from 32, shift
    // in quarters from 30, outline in eighths from 15 and drop in quarters from 0. The size has 12
    // bits, which its limit of 800 in Text respects: 800 * 4 = 3200, below 4096. The shift has
    // two, enough for 0 to 0.75.
    const uint64_t key = uint64_t(letter.face) << 60 | uint64_t(letter.glyph) << 44 | uint64_t(size * 4) << 32 |
                         uint64_t(shift * 4) << 30 | uint64_t(std::lround(outline * 8)) << 15 |
                         uint64_t(std::lround(drop * 4));
    if (const auto found = letters.painted.find(key); found != letters.painted.end()) return found->second;
    const GlyphPicture picture = FaceByIndex(letter.face).Paint(letter.glyph, size, shift, outline, drop);
    Painted painted{{}, picture.left, picture.top};
    // Blank glyphs are entered too, without a cell, so they are not painted again each time.
    if (picture.width > 0) {
        painted.cell = letters.Take(picture.width, picture.height, flush);
        letters.sheet->Write(painted.cell, picture.coverage.data());
    }
    // Entered only now, because Take may have cleared the map.
    return letters.painted.emplace(key, painted).first->second;
}

// Width and height are those of the whole sprite in pixels and are part of the key, so the same
// sprite in two sizes takes two cells. The pointer holds until the sheet is started afresh.
template <class Flush> const Painted* Shelf::Icon(const Sprite& sprite, int width, int height, Flush flush) {
    const uint64_t key = uint64_t(sprite.Id()) << 32 | uint64_t(width) << 16 | uint64_t(height);
    if (const auto found = icons.painted.find(key); found != icons.painted.end()) return &found->second;
    const Pixels& file = File(sprite);
    if (file.rgba.empty()) return nullptr;
    const Pixels small = Shrink(file, width, height);
    const SheetCell cell = icons.Take(small.width, small.height, flush);
    icons.sheet->Write(cell, small.rgba.data());
    return &icons.painted.emplace(key, Painted{cell}).first->second;
}

Pen::Pen() : state(std::make_unique<State>()) {}
Pen::~Pen() = default;

void Pen::Begin(Vector2 displaySize) { state->display = displaySize; }

void Pen::Finish() { state->Flush(); }

// Forgets the last picture as well, so the next one is taken up without a flush.
void Pen::End() {
    state->Flush();
    state->picture = Texture();
}

void Pen::Place(const Frame& newFrame, Vector2 newSize, float newAlpha) {
    frame = newFrame;
    size = newSize;
    alpha = newAlpha;
}

// Round corners aside.
PixelArea Pen::State::MaskedArea() const {
    // Starts with the whole display and cuts it down by the bounds of each mask. Masks that don't
    // meet leave a width or height of 0.
    Vector4 clip{0, 0, display.x, display.y};
    for (const MaskShape& mask : masks)
        clip = {std::max(clip.x, mask.bounds.x), std::max(clip.y, mask.bounds.y), std::min(clip.z, mask.bounds.z),
            std::min(clip.w, mask.bounds.w)};
    // Turns y round, as masks count from the bottom and the area from the top, and rounds
    // outwards. On a display 1000 high, a mask from 200 to 600.5 gives a top of floor(399.5) = 399
    // and a height of 800 - 399 = 401.
    const int left = int(std::floor(clip.x)), top = int(std::floor(display.y - clip.w));
    return {
        left, top, std::max(0, int(std::ceil(clip.z)) - left), std::max(0, int(std::ceil(display.y - clip.y)) - top)};
}

PixelArea Pen::MaskedArea() const { return state->MaskedArea(); }

// Draws the last picture by itself when it is large, with a shader that can do nothing else.
void Pen::State::FlushPicture() {
    // Expects that the last four vertices are a picture quad, with its corners in order around it:
    // the first to the second gives one side, the first to the fourth the other.
    const Vertex* const corners = &vertices.back() - 3;
    const Vector2 right = corners[1].position - corners[0].position, down = corners[3].position - corners[0].position;
    // The cross product is the area of the quad even when it is turned. On 1000 by 2000 pixels it
    // must exceed 250000.
    const bool isLarge = std::abs(right.x * down.y - right.y * down.x) > display.x * display.y / 8;
    // Stays in the batch if the plain shader could not show it: with masks, greyed, only tinted or
    // partly filled. (0, 0, 0, 1) in c means none of the last three.
    if (!isLarge || !masks.empty() || corners->c != Vector4(0, 0, 0, 1)) return;
    // Set aside first, so that what was collected before is drawn before and stays beneath it.
    const std::vector<Vertex> last(vertices.end() - 4, vertices.end());
    vertices.resize(vertices.size() - 4);
    Flush();
    vertices = last;
    Flush(true);
}

// Draws what was collected in the order it was added and leaves the list empty. On a slow device
// it is split into runs of shapes and of pictures, each with a shader for just these; otherwise
// one call draws it all.
void Pen::State::Flush(bool isPlain) {
    if (vertices.empty()) return;
    if (isPlain) {
        PlainPictureShader().Set("display", display);
        PlainPictureShader().Set("picture", picture);
        Gpu::Get().DrawQuads(PlainPictureShader(), layout, vertices.data(), int(vertices.size() / 4));
        return vertices.clear();
    }
    const auto kindsOf = [](const Vertex& vertex) {
        const int kind = int(vertex.b.w);
        return kind == KindPlate || kind == KindArc ? PenKinds::Shapes : PenKinds::Pictures;
    };
    Gpu& gpu = Gpu::Get();
    const bool isSlow = gpu.IsSlow();
    const int callsBefore = gpu.drawCalls;
    for (size_t first = 0, end = 0; first < vertices.size(); first = end) {
        const PenKinds kinds = isSlow ? kindsOf(vertices[first]) : PenKinds::All;
        // Starts an empty run that the loop extends by whole quads while their kind fits.
        // Otherwise the run is the entire list and the loop has nothing to do.
        end = isSlow ? first : vertices.size();
        while (end < vertices.size() && kindsOf(vertices[end]) == kinds) end += 4;
        Draw(kinds, first, end);
    }
    // Counts the whole flush as one call, however many runs it was split into.
    gpu.drawCalls = callsBefore + 1;  // what a graphics card needs
    vertices.clear();
}

void Pen::State::Draw(PenKinds kinds, size_t first, size_t end) const {
    Shader& shader = PenShader(kinds);
    Shelf& shelf = Shelf::Get();
    shader.Set("display", display);
    shader.Set("letters", shelf.letters.sheet->Ready());
    shader.Set("icons", shelf.icons.sheet->Ready());
    shader.Set("picture", picture);
    // The shader gets the shapes of at most three masks. Outer ones beyond these still cut with
    // their bounds, through the clip area below.
    const int count = std::min(int(masks.size()), 3);
    shader.Set("masks", count);
    DrawState how;
    static const char* const names[] = {
        "mask[0]", "mask[1]", "mask[2]", "mask[3]", "mask[4]", "mask[5]", "mask[6]", "mask[7]", "mask[8]"};
    // Mask i takes the names from i * 3 on, so the second innermost one fills mask[3] to mask[5].
    for (int i = 0; i < count; i++) {  // the innermost ones
        const MaskShape& mask = masks[masks.size() - 1 - size_t(i)];
        for (int k = 0; k < 3; k++) shader.Set(names[i * 3 + k], mask.values[k]);
    }
    how.clips = !masks.empty();
    how.clip = MaskedArea();
    Gpu::Get().DrawQuads(shader, layout, vertices.data() + first, int((end - first) / 4), how);
}

// Frame lengths become display pixels here: right and down are the steps on the display for one
// unit of the frame.
static Vector2 ToDisplay(const Pen::Frame& frame, Vector2 point) {
    return frame.origin + frame.right * point.x + frame.down * point.y;
}

// Adds a quad whose corners differ only in their positions and places.
static void Emit(std::vector<Vertex>& vertices, const Vertex& common, const Vector2 (&positions)[4], Vector4 places) {
    // Places are left, top, right, bottom, and the corners go round from the top left; positions
    // must come in the same order.
    const Vector2 corners[] = {{places.x, places.y}, {places.z, places.y}, {places.z, places.w}, {places.x, places.w}};
    for (int i = 0; i < 4; i++) {
        vertices.push_back(common);
        vertices.back().position = positions[i];
        vertices.back().place = corners[i];
    }
}

// ---- plates

// Measured from buttons of all sizes: heights with their radius and lip.
void CompleteButton(PlateLook& look, Vector2 size) {
    static const float steps[][3] = {{58, 29, 6}, {78, 32, 9}, {92, 34, 11}, {112, 40, 12}, {124, 44, 12},
        {150, 52, 16}, {170, 58, 18}, {196, 64, 20}};
    // Stops at 6, so that at + 1 is still a row of the table.
    int at = 0;
    while (at < 6 && size.y > steps[at + 1][0]) at++;
    // Between two rows the values are blended: a height of 102 lies halfway between 92 and 112,
    // which gives a radius of 37 and a lip of 11.5, rounded to 12. Heights beyond the table take
    // its first or last row.
    const float t = Clamp01((size.y - steps[at][0]) / (steps[at + 1][0] - steps[at][0]));
    if (look.radius == FromStyle) look.radius = Lerp(steps[at][1], steps[at + 1][1], t);
    if (look.lipHeight == FromStyle) look.lipHeight = std::round(Lerp(steps[at][2], steps[at + 1][2], t));
    if (look.gleam.x == FromStyle) look.gleam = size.y < 120 ? Vector4(18, 13, 28, 9) : Vector4(26, 17, 52, 13);
    if (look.bottomRadius == FromStyle) look.bottomRadius = look.radius;
}

// The light that a plate reflects: a small white pill, somewhere on it and turned a little.
static void EmitGleam(
    std::vector<Vertex>& vertices, const Pen::Frame& frame, Vector4 area, const PlateLook& look, float alpha) {
    Vector4 gleam = look.gleam;
    // A width of 0.25 on a plate 200 wide becomes 50.
    if (gleam.z <= 1) gleam *= Vector4(area.z, area.w, area.z, area.w);  // given in shares of the plate
    Vertex light;
    // Radii of half the height make the ends round.
    light.a = {gleam.z / 2, gleam.w / 2, gleam.w / 2, gleam.w / 2};
    light.b = {0, 0, 0, KindPlate};
    light.d.w = alpha;
    Put(light.colors[0], Color(1, 1, 1, look.gleamAlpha));
    Put(light.colors[1], Color(1, 1, 1, look.gleamAlpha));
    const Vector2 middle{area.x + gleam.x + gleam.z / 2, area.y + gleam.y + gleam.w / 2};
    const float turn = look.gleamTurn * Pi / 180;
    const Vector2 right{std::cos(turn), std::sin(turn)}, below{-right.y, right.x};
    const Vector2 far{gleam.z / 2 + 2, gleam.w / 2 + 2};
    const auto corner = [&](float x, float y) {
        return ToDisplay(frame, middle + right * (x * far.x) + below * (y * far.y));
    };
    // The corners are turned but the places are not, so for the shader the pill lies straight.
    // Both reach 2 units beyond it.
    Emit(vertices, light, {corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)}, {-far.x, -far.y, far.x, far.y});
}

// Nothing but a face that changes its colour downwards.
static bool IsPlain(const PlateLook& look) {
    const auto isMissing = [](float length, Color color) { return length <= 0 || color.a <= 0; };
    return look.radius == 0 && (look.bottomRadius == 0 || look.bottomRadius == FromStyle) && look.angle == 180 &&
           look.ball <= 0 && look.top.a == look.bottom.a && look.gleamAlpha <= 0 && look.shadow.a <= 0 &&
           isMissing(look.lipHeight, look.lip) && isMissing(look.ringWidth, look.ring) &&
           isMissing(look.stripHeight, look.strip) && isMissing(look.footHeight, look.foot) &&
           isMissing(look.lineWidth, look.line);
}

// All that the shader must know about a plate.
static Vertex PackPlate(const PlateLook& look, Vector2 half, Color tint, float alpha) {
    const Vector2 whole = half * 2.0f;
    // Radii can't exceed half the shorter side: a plate 40 high with a radius of 29 gets 20.
    const float largest = std::min(half.x, half.y);
    Vertex common;
    common.a = {half.x, half.y, std::min(look.radius, largest), std::min(look.bottomRadius, largest)};
    // A ball gets a light to the upper left of its middle and a reach above 0 in b.z; a straight
    // gradient leaves b.z at 0.
    if (look.ball > 0) {
        const Vector2 light{-0.32f * half.x, -0.44f * half.y};
        common.b = {light.x, light.y, glm::length(half - light) * 0.72f, KindPlate};
    } else {
        const float turn = look.angle * Pi / 180;
        const Vector2 direction{std::sin(turn), -std::cos(turn)};
        // Scaled so that the place times this vector runs from -0.5 to 0.5 across the plate. With
        // an angle of 180 and a height of 100 it is (0, 0.01), and y goes from -50 to 50.
        const Vector2 across = direction / (std::abs(whole.x * direction.x) + std::abs(whole.y * direction.y));
        common.b = {across.x, across.y, 0, KindPlate};
    }
    // A part with a transparent colour counts as having no length, so Plate needs no room for it
    // either.
    const auto seen = [](float length, Color color) { return color.a > 0 ? length : 0; };
    common.c = {seen(look.lipHeight, look.lip), seen(std::max(look.ringWidth, 0.0f), look.ring),
        seen(look.stripHeight, look.strip), seen(look.footHeight, look.foot)};
    common.d = {
        seen(look.lineWidth, look.line), look.shadowDrop, seen(look.shadowBlur, look.shadow) / 2, alpha * tint.a};
    // The opacity of the tint is already in d.w; in the colours it would count twice.
    const Color dye = tint.WithAlpha(1);
    const Color colors[] = {look.top, look.bottom, look.lip, look.ring, look.strip, look.foot, look.line, look.shadow};
    for (int i = 0; i < 8; i++) Put(common.colors[i], colors[i] * dye);
    return common;
}

void Pen::Plate(Vector4 area, const PlateLook& given, Color tint, float press) {
    PlateLook look = given;
    const Vector2 whole{area.z, area.w};
    if (whole.x <= 0 || whole.y <= 0) return;
    const float extent = glm::length(frame.right) * glm::length(frame.down) * whole.x * whole.y;
    // Asked before CompleteButton fills in the look. A plate over more than nine tenths of the
    // display then becomes a white picture with coloured corners, which FlushPicture can draw with
    // the plain shader.
    if (IsPlain(look) && state->masks.empty() && extent > state->display.x * state->display.y * .9f) {
        const Color top = look.top * tint, bottom = look.bottom * tint;
        const PenCorner corners[] = {{{area.x, area.y}, {0, 0}, top}, {{area.x + area.z, area.y}, {1, 0}, top},
            {{area.x + area.z, area.y + area.w}, {1, 1}, bottom}, {{area.x, area.y + area.w}, {0, 1}, bottom}};
        return Shape(corners);
    }
    CompleteButton(look, whole);
    // The face sinks by as much as the lip shrinks, so the lower edge stays in place. A lip of 12
    // pressed by half gives a depth of 4: the face moves down 4 and 8 of the lip remain.
    const float depth = std::max(0.0f, look.lipHeight - 4) * press;  // 4 of the lip stay
    area.y += depth;
    look.lipHeight -= depth;
    look.top = Lerp(look.top, look.bottom, press);

    const Vector2 half = whole * 0.5f;
    // The ring's own lip lies below all.
    if (look.ringWidth > 0 && look.ring.a > 0 && look.ringLip.a > 0 && look.ringLipHeight > 0) {
        // Emitted before the plate, since later quads cover earlier ones. It is as large as the
        // plate with its ring, with radii widened likewise, and is moved down by the height of the
        // lip.
        const float w = look.ringWidth;
        PlateLook lip = Styles::Plate("plain");
        lip.top = lip.bottom = look.ringLip;
        lip.radius = look.radius + w;
        lip.bottomRadius = look.bottomRadius + w;
        Plate({area.x - w, area.y - w + look.ringLipHeight, area.z + 2 * w, area.w + 2 * w}, lip, tint);
    }

    const Vertex common = PackPlate(look, half, tint, alpha);
    // Read back from the packed values, where parts that can't be seen are already 0.
    const float lip = common.c.x, ring = common.c.y, sigma = common.d.z;
    const float blur = sigma * 2.8f, edge = ring + 1.5f / std::max(frame.scale, 0.1f);
    // The quad must hold the ring, the lip and the shadow, which lies lower by lip and drop. With
    // a lip of 12, no ring, a drop of 6 and a blur of 20, sigma is 10 and the shadow spreads 28:
    // 28 to the sides, 10 above and 46 below. The edge adds 1.5 pixels, converted to units.
    const float side = std::max(edge, blur), up = std::max(edge, blur - lip - look.shadowDrop),
                down = std::max(edge + lip, sigma > 0 ? blur + lip + look.shadowDrop : 0);
    const Vector2 center{area.x + half.x, area.y + half.y};
    const Vector4 reach{-half.x - side, -half.y - up, half.x + side, half.y + down};
    Emit(state->vertices, common,
        {ToDisplay(frame, center + Vector2(reach.x, reach.y)), ToDisplay(frame, center + Vector2(reach.z, reach.y)),
            ToDisplay(frame, center + Vector2(reach.z, reach.w)), ToDisplay(frame, center + Vector2(reach.x, reach.w))},
        reach);

    if (look.gleamAlpha > 0 && look.gleam.z > 0) EmitGleam(state->vertices, frame, area, look, alpha * tint.a);
}

// From and to are shares of a full turn. The arc is passed on as the direction of its middle and
// half its opening: 0 to 0.25 gives a quarter of Pi for both. A full turn or more is limited to an
// opening of Pi.
void Pen::Arc(Vector2 center, float radius, float width, float from, float to, const PlateLook& look, Color tint) {
    if (to <= from || width <= 0) return;
    const float middle = (from + to) * Pi, opening = std::min((to - from) * Pi, Pi);
    Vertex common;
    common.a = {radius, width / 2, opening, 0};
    common.b.w = KindArc;
    common.c = {std::sin(middle), std::cos(middle), 0, 0};
    common.d.w = alpha * tint.a;
    Put(common.colors[0], look.top * tint.WithAlpha(1));
    Put(common.colors[1], look.bottom * tint.WithAlpha(1));
    const float far = radius + width / 2 + 2;
    Emit(state->vertices, common,
        {ToDisplay(frame, center + Vector2(-far, -far)), ToDisplay(frame, center + Vector2(far, -far)),
            ToDisplay(frame, center + Vector2(far, far)), ToDisplay(frame, center + Vector2(-far, far))},
        {-far, -far, far, far});
}

// ---- pictures

void Pen::Picture(const Sprite& sprite, Vector4 area, const PictureLook& look) {
    if (area.z <= 0 || area.w <= 0 || look.to <= look.from) return;
    Vertex common;
    Vector4 places = look.part;
    const Vector2 part{look.part.z - look.part.x, look.part.w - look.part.y};
    // The size of the whole sprite, even if a part is shown, so that its parts share one icon:
    // half a sprite on 50 units at scale 2 asks for 200 pixels. It follows frame.scale and not the
    // length of frame.right, so stretching the frame alone paints no new icon.
    const int width = int(std::lround(area.z / part.x * frame.scale)),
              height = int(std::lround(area.w / part.y * frame.scale));
    constexpr int largest = 700;  // pixels; larger ones stay alone
    if (sprite.picture || std::max(width, height) > largest) {
        state->Use(sprite.Whole());
        common.b.w = KindPicture;
    } else {
        const Painted* icon = Shelf::Get().Icon(sprite, width, height, [&] { state->Flush(); });
        if (!icon) return;
        const SheetCell& cell = icon->cell;
        // Asked after Icon, which may have put a larger sheet in place.
        const float unit = 1.0f / float(Shelf::Get().icons.sheet->Size());
        const Vector2 corner{float(cell.x), float(cell.y)}, extent{float(cell.width), float(cell.height)};
        // Moves the shares of the sprite into its cell. For a cell at x 100 with a width of 50,
        // shares of 0.5 to 1 become 125 to 150, divided by the sheet size.
        places = {(corner.x + places.x * extent.x) * unit, (corner.y + places.y * extent.y) * unit,
            (corner.x + places.z * extent.x) * unit, (corner.y + places.w * extent.y) * unit};
        common.b.w = KindIcon;
    }
    // Middle and half extent of what is shown, in the same coordinates as the places.
    common.a = {
        (places.x + places.z) / 2, (places.y + places.w) / 2, (places.z - places.x) / 2, (places.w - places.y) / 2};
    common.c = {look.grey, look.onlyTint ? 1 : 0, look.from, look.to};
    common.d.w = alpha;
    Put(common.colors[0], look.tint);
    Emit(state->vertices, common,
        {ToDisplay(frame, {area.x, area.y}), ToDisplay(frame, {area.x + area.z, area.y}),
            ToDisplay(frame, {area.x + area.z, area.y + area.w}), ToDisplay(frame, {area.x, area.y + area.w})},
        places);
    if (int(common.b.w) == KindPicture) state->FlushPicture();
}

// Unlike with Emit, each corner has its own colour. Corners must go round the quad, as
// FlushPicture measures its sides from them. Without a sprite a white picture is used, so the
// colours come out unchanged.
void Pen::Shape(const PenCorner corners[4], const Sprite* sprite) {
    static const Sprite& white = *new Sprite(WhitePicture());
    state->Use((sprite ? *sprite : white).Whole());
    for (int i = 0; i < 4; i++) {
        Vertex vertex;
        vertex.position = ToDisplay(frame, corners[i].position);
        vertex.place = corners[i].place;
        vertex.b.w = KindPicture;
        vertex.c = {0, 0, 0, 1};
        vertex.d.w = alpha;
        Put(vertex.colors[0], corners[i].color);
        state->vertices.push_back(vertex);
    }
    state->FlushPicture();
}

// ---- text

namespace {
struct LetterScale {
    float zoom;
    bool isStill;
};
}

// What grows or turns is painted in few sizes, what rests in the exact one and on whole pixels.
static LetterScale LetterScaleIn(const Pen::Frame& frame) {
    const float stretch = glm::length(frame.right) / std::max(frame.scale, 1e-6f);
    // Rounds the stretch to quarter steps of a doubling, so a growing text needs four sizes per
    // doubling. A stretch of 1.1 is painted at about 1.19 and drawn smaller; one of 1.05 is
    // painted at 1.
    const float step = std::exp2(std::round(std::log2(std::max(stretch, 0.05f)) * 4) / 4), zoom = frame.scale * step;
    // At rest means that the stretch hits such a step nearly exactly, with no turn, no mirroring
    // to the left and the same scale in height.
    const bool isStill = std::abs(stretch / step - 1) < 0.002f && std::abs(frame.right.y) < 1e-4f &&
                         frame.right.x > 0 && std::abs(glm::length(frame.down) / zoom - 1) < 0.002f;
    return {zoom, isStill};
}

void Pen::Text(const TextLayout& text, const TextLook& look, Color tint, Vector2 offset) {
    Shelf& shelf = Shelf::Get();
    const auto [zoom, isStill] = LetterScaleIn(frame);
    const auto put = [&](const TextGlyph& letter, float outline, float drop, Color color) {
        // Quarter pixels limit how many sizes are painted, and together with the upper limit make
        // the size fit into the key of Letter.
        const float size = std::min(std::round(letter.size * zoom * 4) / 4, 800.0f);
        if (size < 1) return;
        Vector2 pen = ToDisplay(frame, offset + Vector2(letter.x, letter.y));
        float shift = 0;
        if (isStill) {
            // The fraction of x is painted into the letter, while the quad starts on a whole
            // pixel: 10.3 becomes 10 with a shift of 0.25, and 10.9 becomes 11 with none.
            const float quarter = std::round(pen.x * 4) / 4;
            pen = {std::floor(quarter), std::round(pen.y)};
            shift = quarter - pen.x;
        }
        const Painted& painted =
            shelf.Letter(letter, size, shift, outline * zoom, drop * zoom, [&] { state->Flush(); });
        const SheetCell& cell = painted.cell;
        if (cell.width == 0) return;
        Vertex common;
        // Each sheet cell lies in one of four planes; a 1 in that component of a picks it.
        common.a[cell.plane] = 1;
        common.b.w = KindLetter;
        common.d.w = alpha;
        Put(common.colors[0], color);
        // At rest one painted pixel is exactly one on the display, where y goes upwards. Otherwise
        // dividing by the zoom undoes the size in which the letter was painted.
        const Vector2 right = isStill ? Vector2(1, 0) : frame.right / zoom,
                      down = isStill ? Vector2(0, -1) : frame.down / zoom;
        const float left = float(painted.left), top = float(painted.top), wide = float(cell.width),
                    high = float(cell.height);
        const auto corner = [&](float x, float y) { return pen + right * x + down * y; };
        const float unit = 1.0f / float(shelf.letters.sheet->Size());
        Emit(state->vertices, common,
            {corner(left, top), corner(left + wide, top), corner(left + wide, top + high), corner(left, top + high)},
            Vector4(float(cell.x), float(cell.y), float(cell.x) + wide, float(cell.y) + high) * unit);
    };

    // Outlines of the whole text come first, so that none covers the face of the letter next to
    // it.
    if (look.outline.a > 0 && (look.outlineWidth > 0 || look.drop > 0))
        for (const TextGlyph& letter : text.glyphs)
            if (!letter.sprite)
                put(letter, look.outlineWidth * text.scale, look.drop * text.scale, look.outline * tint);
    for (const TextGlyph& letter : text.glyphs) {
        if (!letter.sprite) {
            // A negative alpha marks a letter without a colour of its own.
            put(letter, 0, 0, (letter.color.a < 0 ? look.color : letter.color) * tint);
            continue;
        }
        // Sprites in a text are as high as the letter size and keep their shape. They take just
        // the opacity of the tint, not its colour.
        const float width = letter.sprite->height
                                ? letter.size * float(letter.sprite->width) / float(letter.sprite->height)
                                : letter.size;
        PictureLook picture;
        picture.tint = Color(1, 1, 1, tint.a);
        Picture(*letter.sprite, {offset.x + letter.x, offset.y + letter.y - letter.size, width, letter.size}, picture);
    }
}

// ---- masks, and what fades as one

void Pen::PushMask(const Frame& maskFrame, Vector4 area, float radius, float bottomRadius) {
    // What was collected before must not be cut by the new mask, as Draw applies the masks to a
    // whole batch.
    state->Flush();
    const Vector2 half{area.z / 2, area.w / 2}, center = ToDisplay(maskFrame, {area.x + half.x, area.y + half.y});
    const float wide = std::max(glm::length(maskFrame.right), 1e-6f),
                high = std::max(glm::length(maskFrame.down), 1e-6f);
    // Divided by the squared length, so that a product with a distance in pixels gives units of
    // the mask: for a right of (2, 0) this is (0.5, 0), and 10 pixels become 5 units.
    const Vector2 right = maskFrame.right / (wide * wide), down = maskFrame.down / (high * high);
    MaskShape mask;
    const float largest = std::min(half.x, half.y);
    mask.values[0] = {center.x, center.y, std::min(bottomRadius, largest), 0};
    mask.values[1] = {right.x, right.y, down.x, down.y};
    mask.values[2] = {half.x, half.y, std::min(radius, largest), 1 / wide};
    // Half the extent of the upright box around the mask, even when it is turned. One more pixel
    // on each side leaves its edge to the shader.
    const Vector2 reach = glm::abs(maskFrame.right) * half.x + glm::abs(maskFrame.down) * half.y;
    mask.bounds = {center.x - reach.x - 1, center.y - reach.y - 1, center.x + reach.x + 1, center.y + reach.y + 1};
    state->masks.push_back(mask);
}

void Pen::PopMask() {
    // The waiting quads still belong under this mask, so they go before it is removed.
    state->Flush();
    state->masks.pop_back();
}

void Pen::BeginPicture() {
    // What was collected belongs to the target in use until now.
    state->Flush();
    std::vector<RenderTexture>& pictures = Shelf::Get().pictures;
    const int width = int(state->display.x), height = int(state->display.y);
    // An inner picture takes the next texture, so it doesn't overwrite the outer one that is still
    // being filled.
    const size_t depth = size_t(state->depth++);
    if (pictures.size() <= depth) pictures.resize(depth + 1);
    if (pictures[depth].Width() != width || pictures[depth].Height() != height)
        pictures[depth] = RenderTexture(width, height, {.plain = true});
    Gpu::Get().Begin(pictures[depth]);
    Gpu::Get().Clear({0, 0, 0, 0});
}

// Puts the finished picture over the whole display with one opacity, so parts that overlap in it
// don't show through each other.
void Pen::EndPicture(float fade) {
    state->Flush();
    Gpu::Get().End();
    state->Use(Shelf::Get().pictures[size_t(--state->depth)]);
    Vertex common;
    common.b.w = KindPicture;
    common.c = {0, 0, 0, 1};
    common.d.w = fade;
    Put(common.colors[0], Color());
    Emit(state->vertices, common, {{0, state->display.y}, state->display, {state->display.x, 0}, {0, 0}}, {0, 0, 1, 1});
    state->FlushPicture();
    // Drawn at once, because the next picture of this depth reuses the texture, and Use would see
    // the same one and not flush.
    state->Flush();
}
