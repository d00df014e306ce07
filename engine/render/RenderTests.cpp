/*
 * Draws small pictures without a window, reads single pixels back and compares them with what must
 * be there. The first tests draw boxes through the Gpu directly; the scene tests make a headless
 * run and objects, and go through Photograph() and run.Frame(). Where the camera looks straight
 * down on a picture of 100 by 100, one unit is about eight pixels, and the pixel numbers in the
 * checks follow from that. Other tests draw nothing and look at triangles, bounds, names or the
 * particles still alive.
 */
#include "engine/base/LogWatch.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Gpu.h"
#include "engine/render/Ground.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/render/Picture.h"
#include "engine/scene/Run.h"

#include <doctest/doctest.h>
#include <set>

// The picture is sampled at one fixed point, a tenth of the way from its first row, so a whole box
// gets one even colour: its own times that sample.
static Shader& PlainShader() {
    static Shader shader(R"(
in vec2 position; in vec4 color; out vec4 tint;
void main() { tint = color; gl_Position = vec4(position, 0., 1.); })",
        R"(
uniform sampler2D picture; in vec4 tint; out vec4 color;
void main() { color = tint * texture(picture, vec2(.5, .1)); })");
    return shader;
}

namespace {
// Goes to the Gpu as raw memory: the fields must keep the order and sizes that plainLayout names,
// two floats and then four bytes.
struct PlainVertex {
    float x, y;
    std::uint8_t color[4];
};
}
static const VertexLayout plainLayout({{"position", 2}, {"color", 4, VertexField::Byte}});

// Corners are in clip space, from -1 to 1 with y upwards, and go round the box in order. Blue is 0
// and alpha full, so red and green alone tell the boxes apart.
static void DrawBox(
    float left, float top, float right, float bottom, std::uint8_t red, std::uint8_t green, DrawState state = {}) {
    const PlainVertex quad[] = {{left, top, {red, green, 0, 255}}, {right, top, {red, green, 0, 255}},
        {right, bottom, {red, green, 0, 255}}, {left, bottom, {red, green, 0, 255}}};
    Gpu::Get().DrawQuads(PlainShader(), plainLayout, quad, 1, state);
}

// Rows count from the top, four bytes to a pixel. Nothing checks the range, so x and y must lie
// inside the picture.
static int Red(const Pixels& pixels, int x, int y) { return pixels.rgba[std::size_t(y * pixels.width + x) * 4]; }
static int Green(const Pixels& pixels, int x, int y) { return pixels.rgba[std::size_t(y * pixels.width + x) * 4 + 1]; }

TEST_CASE("a photograph without a display shows what was drawn, the right way up") {
    Gpu& gpu = Gpu::Get();
    RenderTexture photo(40, 20);
    REQUIRE(gpu.Begin(photo));
    gpu.Clear({0, 0, 0, 1});
    // With an empty Texture the boxes must come out in their own full colours, as the checks for
    // 255 demand.
    PlainShader().Set("picture", Texture());
    DrawBox(-1, 1, 0, 0, 255, 0);                                   // top left quarter
    // The box covers everything, but the clip leaves 10 by 5 pixels at the top right. It counts
    // from the top: (35, 2) is green and (35, 12) is not.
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
    // One pixel wide and two high, red above green. The shader's sample at .1 lies in the upper
    // row, so a picture turned over on its way would give green.
    Pixels half{1, 2, {255, 0, 0, 255, 0, 255, 0, 255}};
    Texture picture(half, {.sharp = true});
    PlainShader().Set("picture", picture);
    // Red and green are both full here, so the box lets through whichever of the two rows is
    // sampled.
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
    // A mask is drawn where the level given already holds, and raises it: the left half becomes 1,
    // then its top becomes 2. The masks leave no colour themselves, or (10, 30) would have red.
    DrawBox(-1, 1, 0, -1, 255, 255, {.mask = 0, .drawsMask = true});            // left half
    DrawBox(-1, 1, 1, 0, 255, 255, {.mask = 1, .drawsMask = true});             // of it the top
    DrawBox(-1, 1, 1, -1, 255, 0, {.mask = 2});
    // Takes the inner mask back with the same box and level that drew it, so that level 1 is the
    // whole left half again.
    DrawBox(-1, 1, 1, 0, 255, 255, {.mask = 1, .erasesMask = true});
    // Added, not painted over: the top left keeps its red and gets green as well, while the bottom
    // left is green alone.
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

// ---- scenes

namespace {
// Each scene test makes one before its first object. Time moves on only when the test calls Frame.
struct BareRun : Run {
    BareRun() : Run({.firstScene = "", .isHeadless = true}) {}
};
}

// The size is half the height shown: 12.4 units in all, so 100 pixels give 8.06 to a unit. Seen
// from above, x = -3 lies at pixel 50 - 24 = 26 and x = 3 at 74. Tests that count pixels turn the
// camera straight down first.
static Camera* MakeCamera(bool isOrthographic) {
    Object* eye = Object::Create("Camera");
    eye->tag = "MainCamera";
    eye->SetLocalPosition({1, 20, -15});
    eye->SetLocalEuler({50, 10, 0});
    Camera* camera = eye->AddComponent<Camera>();
    camera->isOrthographic = isOrthographic;
    camera->orthographicSize = 6.2f;
    return camera;
}

TEST_CASE("what a camera shows at a place is found again there") {
    BareRun run;
    Display::SetSize(540, 960);
    for (const bool isOrthographic : {true, false}) {
        const Camera* camera = MakeCamera(isOrthographic);
        CHECK(Camera::Main() != nullptr);
        const Vector3 point(1.5f, 0.3f, 2);
        const Vector3 place = camera->WorldToScreen(point);
        CHECK(glm::distance(camera->ScreenToWorld(place), point) < 1e-3f);
        // Clip space runs from -1 to 1, so half the display, 270 by 480, turns it into pixels.
        // Both y axes point up; nothing is turned over here.
        const Vector4 clip = camera->WorldToClip() * Vector4(point, 1);             // and where it is drawn
        CHECK(place.x == doctest::Approx((clip.x / clip.w + 1) * 270).epsilon(.001));
        CHECK(place.y == doctest::Approx((clip.y / clip.w + 1) * 480).epsilon(.001));
        const Ray ray = camera->ScreenToRay(Vector2(place));
        // The point of the ray nearest to the one looked for. This holds only for a direction of
        // length 1, so the check covers that too.
        const Vector3 met = ray.origin + ray.direction * glm::dot(point - ray.origin, ray.direction);
        CHECK(glm::distance(met, point) < 1e-3f);
        const Vector3 above = camera->WorldToScreen(point + Vector3(0, 1, 0)),
                      beside = camera->WorldToScreen(point + Vector3(1, 0, 0));
        CHECK(above.y > place.y);
        CHECK(beside.x > place.x);
        // Otherwise the next round would have two cameras with the same tag.
        camera->object->DestroyNow();
    }
}

TEST_CASE("a photograph of a scene shows its things in front of the ground, in their own colours") {
    BareRun run;
    Display::SetSize(100, 100);
    MakeCamera(true)->object->SetPose({0, 20, 0}, Euler(90, 0, 0));
    Object::Create("Ground")->AddComponent<Ground>();
    MeshRenderer* left = Object::Create("left")->AddComponent<MeshRenderer>();
    // Four units wide: the left box covers x from -5 to -1, about pixels 10 to 42, and the right
    // one 58 to 90. Pixel 50 between them shows bare ground.
    left->mesh = Mesh::Find("rounded box 4 1 4");
    left->object->SetLocalPosition({-3, 0, 0});
    MeshRenderer* right = Object::Create("right")->AddComponent<MeshRenderer>();
    right->mesh = left->mesh;
    right->object->SetLocalPosition({3, 0, 0});
    right->OwnMaterial().SetColor(Color(1, 0, 0));
    CHECK(left->SharedMaterial()->color == Color());                    // the other one keeps the shared look
    Pixels photo = Photograph();
    REQUIRE(photo.width == 100);
    CHECK(Green(photo, 26, 50) > 200);
    CHECK(Red(photo, 74, 50) > 200);
    CHECK(Green(photo, 74, 50) < 60);
    const int ground = Green(photo, 50, 50);
    CHECK(ground > 150);

    right->object->SetActive(false);
    photo = Photograph();
    CHECK(Green(photo, 74, 50) > 150);
    // The bounds are still right for a thing that is switched off: its middle at 3 and half its
    // width, 2.
    CHECK(std::abs(right->WorldBounds().max.x - 5) < .01f);

    // Through a hole one sees what the camera shows where there is nothing.
    Camera::Main()->background = Color(0, 0, 1);
    right->object->SetActive(true);
    right->isHole = true;
    photo = Photograph();
    // The ground has green and the blue background has none, so 0 means that the hole cuts through
    // the ground as well as the box.
    CHECK(Green(photo, 74, 50) == 0);
    CHECK(Green(photo, 26, 50) > 200);
}

TEST_CASE("things that stand still, and are drawn once where drawing is slow, look as if drawn anew") {
    BareRun run;
    Display::SetSize(100, 100);
    MakeCamera(true)->object->SetPose({0, 20, 0}, Euler(90, 0, 0));
    Object::Create("Ground")->AddComponent<Ground>();
    const auto put = [](const char* shape, Vector3 place) {
        MeshRenderer* renderer = Object::Create(shape)->AddComponent<MeshRenderer>();
        renderer->mesh = Mesh::Find(shape);
        renderer->object->SetLocalPosition(place);
        return renderer;
    };
    MeshRenderer* still = put("rounded box 4 1 4", {-3, 0, 0});
    MeshRenderer* moving = put("ball 1", {0, 0, 0});
    moving->OwnMaterial().SetColor(Color(1, 0, 0));
    const Pixels first = Photograph();
    for (int i = 0; i < 20; i++) {
        // Goes through x from -3 to 3 and begins again, so the ball passes the box and leaves it
        // several times while the box itself stays put.
        moving->object->SetLocalPosition({float(i % 7) - 3, 0, 0});  // also over the still one, and under its top
        Photograph();
    }
    moving->object->SetLocalPosition({0, 0, 0});
    // Byte for byte: a trace of the ball at an earlier place, or a box that was kept wrongly,
    // would show.
    CHECK(Photograph().rgba == first.rgba);
    still->SetEnabled(false);
    CHECK(Green(Photograph(), 26, 50) < Green(first, 26, 50));  // gone at once
    still->SetEnabled(true);
    CHECK(Photograph().rgba == first.rgba);
}

TEST_CASE("a closed shape, whose far side isn't drawn, has no holes where a part of it is mirrored") {
    BareRun run;
    Display::SetSize(100, 100);
    MakeCamera(true)->object->SetPose({0, 20, 0}, Euler(90, 0, 0));
    // Blue has no green, so a missing side of the white box is seen at once in the green of the
    // middle pixel.
    Camera::Main()->background = Color(0, 0, 1);
    MeshRenderer* box = Object::Create("box")->AddComponent<MeshRenderer>();
    MeshBuilder shape;
    // A scale of -1 in x turns the triangles' winding round. Unless the builder turns it back, the
    // near side counts as the far one and is left out.
    shape.Add(shapes::Box(4, 1, 4, .1f, .05f), shapes::At(0, 0, 0, 0, 0, 0, Vector3(-1, 1, 1)));
    shape.isClosed = true;
    box->SetMesh(shape);
    CHECK(Green(Photograph(), 50, 50) > 200);
}

TEST_CASE("the shadows on the ground follow the things that stand there now") {
    BareRun run;
    Display::SetSize(100, 100);
    MakeCamera(true)->object->SetPose({0, 20, 0}, Euler(90, 0, 0));
    Object::Create("Ground")->AddComponent<Ground>();
    // The wall reaches half a unit to the left of x, so this looks .02 beyond its edge. For x = -2
    // that is pixel 50 - 2.52 * 8, cut to 29.
    const auto shadowAt = [](float x) {  // left of a wall there, where its shadow is as dark as any
        const Pixels photo = Photograph();
        return Red(photo, int(50 + (x - .52f) * 8), 50);
    };
    MeshRenderer* wall = Object::Create("wall")->AddComponent<MeshRenderer>();
    wall->shadowsGround = true;
    const auto build = [&](float x) {
        MeshBuilder shape;
        shape.Add(shapes::Box(1, 1, 4, .1f, .05f), x, 0, 0);
        wall->SetMesh(shape);
    };
    // The wall has no mesh yet and so casts nothing; this is the ground's own brightness, against
    // which the others are measured.
    const int bare = shadowAt(-2);
    build(-2);
    CHECK(shadowAt(-2) < bare - 20);
    // The object stays where it is and only its mesh is another, so a shadow map that watched
    // poses alone would keep the old shadow.
    build(2);  // as when the next level begins
    CHECK(std::abs(shadowAt(-2) - bare) < 5);
}

TEST_CASE("a shape with bays is closed wherever its outline says") {
    using namespace shapes;
    const Contour arrow = RoundContour({{0, -.5f, .07f}, {.42f, -.05f, .08f}, {.19f, -.05f, .03f}, {.19f, .42f, .08f},
        {-.19f, .42f, .08f}, {-.19f, -.05f, .03f}, {-.42f, -.05f, .08f}});
    for (const float inset : {0.0f, .05f, -.06f}) {  // .05 is more than its sharpest corner has
        const MeshBuilder lid = Sweep(arrow, {{inset, 0}, {inset, 1}}, {.cap = true});
        float area = 0, across = 0;
        for (size_t k = 0; k < lid.triangles.size(); k += 3) {
            const Vector3 a = lid.vertices[lid.triangles[k]].position, b = lid.vertices[lid.triangles[k + 1]].position,
                          c = lid.vertices[lid.triangles[k + 2]].position;
            // Seen from above, the upright walls count nothing. A piece folded over adds to the
            // area but takes away from the signed sum, so the two are equal only without folds.
            area += std::abs(glm::cross(b - a, c - a).y) / 2;
            across += glm::cross(b - a, c - a).y / 2;
        }
        CHECK(area == doctest::Approx(std::abs(across)).epsilon(.03));  // no piece lies on another
        // The head is a triangle, .42 * .45, and the shaft a rectangle, .38 * .47: .368 together.
        // The rounded outline is about 2.7 long, so an inset of .05 takes away .135.
        CHECK(area == doctest::Approx(.42f * .45f + .38f * .47f - inset * 2.7f).epsilon(.08));
    }
}

// Files ask for shapes by name, and would get whichever was linked last.
TEST_CASE("no two shapes have one name") {
    std::set<std::string_view> names;
    for (const NamedMesh* mesh = NamedMesh::first; mesh; mesh = mesh->next) {
        CAPTURE(mesh->name);
        // insert gives false for a name that is there already, and CAPTURE tells which one it was.
        CHECK(names.insert(mesh->name).second);
    }
}

TEST_CASE("a shape that is given in words is built once, and words that make no sense give none") {
    const Mesh* table =
        Mesh::Find("rounded box 2 .1 1 at 0 .9 0 + cylinder .1 .9 at .8 0 .4 color ff0000 + ball .2 at 0 1.2 0");
    REQUIRE(table);
    // The ball is the highest part, 1.2 + .2. The box is the widest, 2 / 2 = 1, while the cylinder
    // ends at .8 + .1. The red of the cylinder makes the second material.
    CHECK(table->GetShape().bounds.max.y == doctest::Approx(1.4));
    CHECK(table->GetShape().bounds.max.x == doctest::Approx(1));
    CHECK(table->GetShape().materials.size() == 2);
    CHECK(Mesh::Find("rounded box 2 .1 1 at 0 .9 0 + cylinder .1 .9 at .8 0 .4 color ff0000 + ball .2 at 0 1.2 0") ==
          table);
    const LogWatch log;
    // Among them are parts without all their numbers, a plus with nothing after it, a place with
    // two numbers, two parts without a plus, and colours that aren't six hex digits.
    for (const char* wrong : {"", "rounded", "box 1 2", "ball .2 +", "ball .2 at 1 2", "teapot", "ball .2 ball .3",
             "ball .2 color", "ball .2 color red", "ball .2 color ff"})
        CHECK_MESSAGE(Mesh::Find(wrong) == nullptr, wrong);
}

TEST_CASE("particles end when their time is over, wherever they play") {
    BareRun run;
    ParticleLook confetti{.burst = 10, .life = {0.5f, 1}};
    ParticleLook smoke{.rate = 20, .duration = 2, .life = {0.5f, 0.5f}};
    Object* effect = Object::Create("effect");
    for (const ParticleLook* look : {&confetti, &smoke}) {
        Particles* particles = Object::Create("part", effect)->AddComponent<Particles>();
        particles->look = *look;
        particles->Play();
    }
    // Confetti comes all at once and lives 1 second at most; smoke comes for 2 seconds and its
    // last puff lives .5 more. The effect lasts as long as the longer of them.
    CHECK(Particles::LongestLifeOf(effect) == 2.5f);
    const auto alive = [&] {
        int count = 0;
        for (const Particles* particles : effect->GetAllInChildren<Particles>()) count += particles->IsAlive();
        return count;
    };
    run.Frame(0.1f);
    CHECK(alive() == 2);
    // 1.3 seconds have passed after these, so the confetti is gone; after the next thirteen it is
    // 2.6, and the smoke's 2.5 are over too.
    for (int k = 0; k < 12; ++k) run.Frame(0.1f);
    CHECK(alive() == 1);
    for (int k = 0; k < 13; ++k) run.Frame(0.1f);
    CHECK(alive() == 0);
    Particles::RestartAll(effect);
    CHECK(alive() == 2);
    // With clear they go at once. A mere stop would let those already there live on, and the count
    // would stay above 0.
    Particles::StopAll(effect, true);
    CHECK(alive() == 0);
}

TEST_CASE("smoke stays where it rose when its source has rested, moved on and plays again") {
    BareRun run;
    Display::SetSize(100, 100);
    MakeCamera(true)->object->SetPose({0, 20, 0}, Euler(90, 0, 0));
    Particles* smoke = Object::Create("smoke")->AddComponent<Particles>();
    // They don't move and live 9 seconds, far longer than the test takes, so any change at the old
    // place would come from moving the source.
    smoke->look = {.shape = ParticleShape::Square, .rate = 20, .life = {9, 9}, .size = {2, 2}, .speed = {0, 0}};
    smoke->look.colors = {Color(1, 0, 0)};
    smoke->object->SetPosition({-3, 0, 0});
    smoke->Play();
    for (int k = 0; k < 20; k++) run.Frame(0.1f);
    const int risen = Red(Photograph(), 26, 50);
    smoke->object->SetPosition({3, 0, 0});
    smoke->Play();
    run.Frame(0.1f);
    const Pixels photo = Photograph();
    CHECK(risen > 200);
    // The old smoke keeps the place its source had when it rose, even though the new round starts
    // six units away.
    CHECK(Red(photo, 26, 50) == risen);
    CHECK(Red(photo, 74, 50) > 200);
}
