#include "engine/render/Gpu.h"

#include <doctest/doctest.h>

static Shader& PlainShader() {
    static Shader shader(R"(
in vec2 position; in vec4 color; out vec4 tint;
void main() { tint = color; gl_Position = vec4(position, 0., 1.); })", R"(
uniform sampler2D picture; in vec4 tint; out vec4 color;
void main() { color = tint * texture(picture, vec2(.5, .1)); })");
    return shader;
}

struct PlainVertex {
    float x, y;
    std::uint8_t color[4];
};
static const VertexLayout plainLayout({{"position", 2}, {"color", 4, VertexField::Byte}});

static void DrawBox(float left, float top, float right, float bottom, std::uint8_t red, std::uint8_t green, DrawState state = {}) {
    const PlainVertex quad[] = {{left, top, {red, green, 0, 255}}, {right, top, {red, green, 0, 255}},
        {right, bottom, {red, green, 0, 255}}, {left, bottom, {red, green, 0, 255}}};
    Gpu::Get().DrawQuads(PlainShader(), plainLayout, quad, 1, state);
}

static int Red(const Pixels& pixels, int x, int y) { return pixels.rgba[std::size_t(y * pixels.width + x) * 4]; }
static int Green(const Pixels& pixels, int x, int y) { return pixels.rgba[std::size_t(y * pixels.width + x) * 4 + 1]; }

TEST_CASE("a photograph without a display shows what was drawn, the right way up") {
    Gpu& gpu = Gpu::Get();
    RenderTexture photo(40, 20);
    REQUIRE(gpu.Begin(photo));
    gpu.Clear({0, 0, 0, 1});
    PlainShader().Set("picture", Texture());
    DrawBox(-1, 1, 0, 0, 255, 0);                                   // top left quarter
    DrawBox(-1, 1, 1, -1, 0, 255, {.clips = true, .clip = {30, 0, 10, 5}});
    gpu.End();
    CHECK_FALSE(gpu.IsDrawing());
    const Pixels pixels = photo.Read();
    REQUIRE(pixels.width == 40);
    CHECK(Red(pixels, 5, 2) == 255);
    CHECK(Red(pixels, 5, 15) == 0);
    CHECK(Red(pixels, 25, 2) == 0);
    CHECK(Green(pixels, 35, 2) == 255);
    CHECK(Green(pixels, 35, 12) == 0);

    // What was drawn can be drawn with, and its top is still its top.
    RenderTexture copy(4, 4);
    REQUIRE(gpu.Begin(copy));
    gpu.Clear({0, 0, 0, 1});
    Pixels half{1, 2, {255, 0, 0, 255, 0, 255, 0, 255}};
    Texture picture(half, {.sharp = true});
    PlainShader().Set("picture", picture);
    DrawBox(-1, 1, 1, -1, 255, 255);
    gpu.End();
    CHECK(Red(copy.Read(), 1, 1) == 255);
    CHECK(Green(copy.Read(), 1, 1) == 0);
}

TEST_CASE("nested masks show only what lies inside all of them") {
    Gpu& gpu = Gpu::Get();
    RenderTexture photo(40, 40);
    REQUIRE(gpu.Begin(photo));
    gpu.Clear({0, 0, 0, 1});
    PlainShader().Set("picture", Texture());
    DrawBox(-1, 1, 0, -1, 255, 255, {.mask = 0, .drawsMask = true});            // left half
    DrawBox(-1, 1, 1, 0, 255, 255, {.mask = 1, .drawsMask = true});             // of it the top
    DrawBox(-1, 1, 1, -1, 255, 0, {.mask = 2});
    DrawBox(-1, 1, 1, 0, 255, 255, {.mask = 1, .erasesMask = true});
    DrawBox(-1, 1, 1, -1, 0, 255, {.blend = Blend::Add, .mask = 1});
    gpu.End();
    const Pixels pixels = photo.Read();
    CHECK(Red(pixels, 10, 10) == 255);
    CHECK(Green(pixels, 10, 10) == 255);
    CHECK(Red(pixels, 10, 30) == 0);
    CHECK(Green(pixels, 10, 30) == 255);
    CHECK(Red(pixels, 30, 10) == 0);
    CHECK(Green(pixels, 30, 10) == 0);
}
