#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Picture.h"
#include "engine/render/Texture.h"
#include "engine/scene/Run.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/SpriteRenderer.h"
#include "engine/ui/WorldText.h"

#include <doctest/doctest.h>

namespace {
struct LabelRun : Run {
    LabelRun() : Run({.firstScene = "", .isHeadless = true}) {
        Display::SetSize(100, 100);
        Object* eye = Object::Create("Camera");
        eye->SetPose({0, 0, -10}, Quaternion(1, 0, 0, 0));
        camera = eye->AddComponent<Camera>();
        camera->isOrthographic = true;
        camera->background = Color(0, 0, 0);
    }
    Camera* camera;
};
struct Coverage {
    int count = 0;
    float x = 0, y = 0;                         // the middle of all that is lit, in pixels from the upper left
};
}

static Coverage Lit(const Pixels& photo) {
    Coverage lit;
    for (int y = 0; y < photo.height; ++y)
        for (int x = 0; x < photo.width; ++x)
            if (photo.rgba[size_t(y * photo.width + x) * 4 + 1] > 128)
                lit.x += float(x), lit.y += float(y), ++lit.count;
    lit.x /= float(std::max(1, lit.count));
    lit.y /= float(std::max(1, lit.count));
    return lit;
}

TEST_CASE("a text in the scene stands at its object, as large as it says") {
    LabelRun run;
    auto* text = Object::Create("Count")->AddComponent<WorldText>();
    text->object->SetLocalPosition({2, 1, 0});
    text->size = 2;
    text->SetText("8");
    const Coverage once = Lit(Photograph());
    CHECK(once.count > 60);
    CHECK(once.x == doctest::Approx(70).epsilon(.03));
    CHECK(once.y == doctest::Approx(40).epsilon(.05));
    text->object->SetLocalScale(2);
    CHECK(float(Lit(Photograph()).count) == doctest::Approx(once.count * 4).epsilon(.15));
    text->SetText("");
    CHECK(Lit(Photograph()).count == 0);
}

TEST_CASE("a sprite in the scene is as wide as asked for, and only on cameras that show its layer") {
    LabelRun run;
    const Sprite white(Texture(Pixels{1, 1, {255, 255, 255, 255}}));
    auto* sprite = Object::Create("Sign")->AddComponent<SpriteRenderer>();
    sprite->sprite = &white;
    sprite->size = {4, 2};
    CHECK(Lit(Photograph()).count == doctest::Approx(40 * 20).epsilon(.05));
    sprite->object->layer = 3;
    run.camera->layers = 1;
    CHECK(Lit(Photograph()).count == 0);
}
