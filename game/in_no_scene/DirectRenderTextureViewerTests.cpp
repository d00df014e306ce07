/*
 * Drives the viewer without a camera picture, so it works on its own test pattern: first the
 * colour match in both modes, then removal and clearing.
 */
#include "engine/ui/Image.h"
#include "game/in_no_scene/DirectRenderTextureViewer.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

TEST_CASE("a picture's key colour is matched round the circle of hues, and each showing replaces the last") {
    TestGame game({.scene = ""});
    auto* image = Object::Create("View")->AddComponent<Image>();
    auto* viewer = image->object->AddComponent<DirectRenderTextureViewer>();
    REQUIRE(image->sprite);  // no camera has a picture: the test pattern
    CHECK(viewer->IsKeyColor(Color(1, 0, 0.92f, 0.1f)));
    // Hues 0.02 and 0.85 are 0.17 apart across red, within 0.3; by channels, blue is 0.92 off.
    CHECK(viewer->IsKeyColor(Color(1, 0.12f, 0)));
    CHECK_FALSE(viewer->IsKeyColor(Color(0, 1, 0)));
    viewer->useHSVComparison = false;
    CHECK_FALSE(viewer->IsKeyColor(Color(1, 0.12f, 0)));

    const Texture pattern = image->sprite->picture;
    viewer->RemoveMagentaColor();
    CHECK(image->sprite->picture != pattern);
    viewer->ClearTexture();
    CHECK(!image->sprite);
}
