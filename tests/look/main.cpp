// Photographs of the board's shapes, to compare with how they are meant to look.
// Use: zubrik_look board|close|colors FILE.png
#include "engine/render/Mesh.h"
#include "engine/render/Painter.h"
#include "game/shapes/BoardShapes.h"

#include <chrono>
#include <cstdio>
#include <cstring>
#include <glm/gtc/matrix_transform.hpp>
#include <map>

using namespace shapes;

namespace {
struct Name { const char* name; int color, shade, light; };
}
static const Name names[] = {
    {"Red", 0xfa2e45, 0xb60a40, 0xff9d98}, {"Blue", 0x1a78ff, 0x0a3fc8, 0x86beff}, {"Green", 0x2db85f, 0x06825a, 0x96eb9e},
    {"Yellow", 0xffe008, 0xf5a200, 0xfff8a8}, {"Orange", 0xfb6f05, 0xc93a06, 0xffb87a}, {"Purple", 0x8010e6, 0x4c08aa, 0xc893ff},
    {"Grey", 0x626778, 0x3e4460, 0xa9b0c2}, {"Lime", 0xc2fc7c, 0x74cc3c, 0xf0ffc8}, {"Lightblue", 0x36b9f6, 0x127fd6, 0xaee8ff},
    {"Pink", 0xff84ae, 0xe04486, 0xffc9dc}, {"Brown", 0x703807, 0x461e0c, 0xb5804e}, {"SeaGreen", 0x1cb0a0, 0x08747f, 0x8eeadc},
    {"Lilac", 0xdcc9ff, 0xa88ce8, 0xf6eeff}, {"Amber", 0xeea500, 0xb06200, 0xffdb85}, {"Apricot", 0xffd0b2, 0xee9a78, 0xffefe4},
    {"Cherry", 0x95021f, 0x5c042c, 0xd9637c}, {"GreenDark", 0x005e41, 0x003a34, 0x4fae88}, {"GreenOlive", 0x6b6800, 0x444500, 0xb3b050},
    {"Navy", 0x121c7c, 0x090d50, 0x6470cc}, {"Plum", 0x6b004d, 0x3f0036, 0xb5609e}, {"White", 0xf8f9fd, 0xbac8e3, 0xffffff}};

static const Material* Dyed(const std::string& name, float gloss = 1) {
    static std::map<std::pair<std::string, float>, Material> known;
    auto [place, isNew] = known.try_emplace({name, gloss});
    if (isNew)
        for (const Name& n : names)
            if (name == n.name) place->second = Material(n.color, n.shade, gloss, n.light);
    return &place->second;
}

static Painter painter;

static void Put(const char* mesh, const Material* material, const Matrix& place) {
    painter.Draw(*Mesh::Find(mesh), place, {.materials = &material, .materialCount = 1});
}

// Like the source of the pictures, with z toward the player.
static void Balls(const std::string& color, const std::vector<Vector3>& places) {
    for (const Vector3& p : places) Put("ball", Dyed(color, 1.15f), At(p.x, p.y, -p.z));
}

static void Bucket(const std::string& color, float x, float y, float z, bool open, int fill = 0) {
    const float sink = open ? 0 : .3f;
    Put("tub", Dyed(color), At(x, y - sink, -z));
    if (!open) Put("lid", Dyed(color), At(x, y + .674f - sink, -z));
    std::vector<Vector3> balls;
    for (int i = std::max(0, fill - 50); i < fill; ++i)
        balls.push_back({x + float(i % 5 - 2) * .14f, y + .155f + float(i / 25) * .14f, z - float(i / 5 % 5 - 2) * .14f});
    Balls(color, balls);
}

static void Shadow(float x, float z, float half, float radius, float height, float y = .004f) {
    painter.DrawShadow({.position = {x, y, -z}, .half = {half, half}, .radius = radius, .height = height});
}

static Matrix Camera(int width, int height, float size, float x, float z) {
    const float aspect = float(width) / float(height), pitch = 50 * Pi / 180;
    const Vector3 eye = Vector3(x, 0, -z) + Vector3(0, std::sin(pitch), -std::cos(pitch)) * 25.0f;
    // The game's z points away: looking along it needs a view that keeps right on the right.
    const Vector3 right(1, 0, 0), forward(0, -std::sin(pitch), std::cos(pitch)), up(0, std::cos(pitch), std::sin(pitch));
    Matrix view(1);
    for (int k = 0; k < 3; ++k) {
        view[k][0] = right[k];
        view[k][1] = up[k];
        view[k][2] = -forward[k];
    }
    view[3] = Vector4(-glm::dot(right, eye), -glm::dot(up, eye), glm::dot(forward, eye), 1);
    return glm::ortho(-size * aspect, size * aspect, -size, size, .1f, 80.0f) * view;
}

static const char* const map[] = {"Bo -- Oo bo Pu", "Ye Pi ## ic ky", "Gr Bl lk ## Pu", "tn Or Li cg Re", "Pi Re Gr Ye Or", "## Pu Lb Pi Bl"};
static std::string Cell(int row, int column) {
    return row < 0 || row > 5 || column < 0 || column > 4 ? "" : std::string(map[row]).substr(size_t(column) * 3, 2);
}
static bool IsWall(const void*, int row, int column) {
    return row >= 0 && (column < 0 || column >= 5 || row >= 6 || Cell(row, column) == "##");
}

static void Board() {
    static const std::map<std::string, std::string> colors{{"Bo", "Blue"}, {"Bl", "Blue"}, {"Oo", "Orange"}, {"Or", "Orange"}, {"Li", "Lime"},
        {"Lb", "Lightblue"}, {"Pu", "Purple"}, {"Ye", "Yellow"}, {"Pi", "Pink"}, {"Re", "Red"}, {"Gr", "Green"}};
    const float firstZ = -2.25f, beltZ = -6.34f, slotZ = -3.9f;
    static const Mesh walls(Walls(0, 9, -2, 6, IsWall, nullptr));
    static const Contour path = Stadium(2.55f, .86f);
    static const Mesh rails(BeltRails(path)), surface(BeltSurface(path));
    const auto still = [&] {
        painter.Draw(walls, At(-2 * CellSize, 0, -firstZ));
        painter.Draw(rails, At(0, 0, -beltZ));
    };
    GroundLook ground{.grid = {-2.5f * CellSize, -firstZ - 5.5f * CellSize, 2.5f * CellSize, -firstZ + .5f * CellSize}};
    static Texture shadows;
    if (!shadows) {
        painter.Begin(Matrix(1));
        still();
        shadows = painter.PaintShadowMap(ground.mapArea);
    }
    ground.shadowMap = shadows;
    painter.DrawGround(ground);
    still();
    painter.Draw(surface, At(0, 0, -beltZ));

    const auto onBelt = [beltZ](float s, float out) {                        // starts at the front, running left
        const float straight = 2 * (2.55f - .86f), bend = Pi * .86f;
        s = std::fmod(s, 2 * straight + 2 * bend);
        const auto end = [&](float side, float a) {
            return Vector3(side * (straight / 2 + std::sin(a) * (.86f + out)), BeltSurfaceHeight + BallRadius, beltZ - side * std::cos(a) * (.86f + out));
        };
        if (s < straight) return Vector3(straight / 2 - s, BeltSurfaceHeight + BallRadius, beltZ + .86f + out);
        s -= straight;
        if (s < bend) return end(-1, s / .86f);
        s -= bend;
        if (s < straight) return Vector3(-straight / 2 + s, BeltSurfaceHeight + BallRadius, beltZ - .86f - out);
        return end(1, (s - straight) / .86f);
    };
    float s = 0;
    for (const auto& [color, rows] : std::vector<std::pair<std::string, int>>{{"Green", 4}, {"Red", 8}, {"", 6}, {"Yellow", 9}, {"Blue", 8}, {"Pink", 9},
             {"Green", 9}, {"Orange", 8}, {"Purple", 9}, {"Lightblue", 9}, {"Lime", 8}})
        for (int row = 0; row < rows; ++row, s += .14f)
            if (!color.empty())
                for (int k = -2; k <= 2; ++k) Balls(color, {onBelt(s, float(k) * .147f)});

    for (int row = 0; row < 6; ++row)
        for (int column = 0; column < 5; ++column) {
            const auto color = colors.find(Cell(row, column));
            if (color == colors.end()) continue;
            const float x = float(column - 2) * CellSize, z = firstZ + float(row) * CellSize;
            const bool open = row == 0 || (row == 1 && column == 1);
            Bucket(color->second, x, 0, z, open);
            Shadow(x, z, .46f, .2f, open ? .6f : .4f);
        }
    for (int k = 0; k < 4; ++k) {
        const float x = float(k) - 1.5f;
        painter.Draw(*Mesh::Find("slot"), At(x, 0, -slotZ));
        painter.Draw(*Mesh::Find("slot floor"), At(x, 0, -slotZ));
        Shadow(x, slotZ, .49f, .2f, .07f);
        if (k > 1) continue;
        Bucket(k ? "Yellow" : "Red", x, .03f, slotZ, true, k ? 23 : 64);
        Shadow(x, slotZ, .44f, .2f, .6f, .07f);
    }
    for (const float t : {.16f, .48f, .80f})
        for (int k = 0; k < 5; ++k) {
            const Vector3 from = onBelt(12 * .14f, float(2 - k) * .147f), to(-1.5f + float(k - 2) * .14f, .62f, slotZ);
            const Vector3 middle = (from + to) / 2.0f + Vector3(0, 1.5f, 0);
            Balls("Red", {Lerp(Lerp(from, middle, t), Lerp(middle, to, t), t)});
        }
}

static void Colors() {
    static const char* const order[] = {"Red", "Cherry", "Plum", "Pink", "Lilac", "Purple", "Navy", "Blue", "Lightblue", "SeaGreen", "GreenDark", "Green",
        "Lime", "Yellow", "GreenOlive", "Amber", "Orange", "Apricot", "Brown", "Grey", "White"};
    painter.DrawGround({});
    (void)order;
}

int main(int count, char** words) {
    if (count < 3) return std::fputs("Use: zubrik_look board|close|colors FILE.png\n", stderr), 1;
    const std::string what = words[1];
    const int width = what == "close" ? 720 : 540, height = what == "close" ? 720 : 960;
    RenderTexture photo(width, height);
    const auto draw = [&] {
        painter.Begin(what == "close" ? Camera(width, height, 2.1f, -.95f, -3.5f) : Camera(width, height, 6.2f, 0, -2.09f));
        what == "colors" ? Colors() : Board();
    };
    draw();                                     // paints the shadow map
    draw();
    if (!Gpu::Get().Begin(photo)) return 1;
    Gpu::Get().Clear({.725f, .78f, .878f, 1});
    const int before = Gpu::Get().drawCalls;
    painter.End();
    std::printf("%d drawing calls, %d triangles\n", Gpu::Get().drawCalls - before, painter.triangles);
    Gpu::Get().End();
    SavePicture(words[2], photo.Read());
}
