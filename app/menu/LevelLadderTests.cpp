/*
 * Projects the foot of the front tub, the same point that LevelLadder aims by, and compares it
 * with where Play stands on three displays, the last with the page swiped aside.
 */
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"
#include "tests/play/TestGame.h"

#include <doctest/doctest.h>

TEST_CASE("the tub of the next level stands right above Play, on every display and on the way to another page") {
    TestGame game;
    game.Do("until scene MainMenu within 2");
    game.Frame();
    const auto check = [&](int width, int height, const Display::Insets& unsafe, float swiped) {
        Display::SetSize(width, height);
        Display::SetUnsafe(unsafe);
        game.Wait(0.05f);
        Object* pages = FindObject("/Canvas/Pages/MainMenu");
        pages->SetLocalPosition(pages->LocalPosition() + Vector3(-swiped, 0, 0));
        game.Frame();
        const RectTransform* play = RectTransform::Of(FindObject("PlayButton"));
        const Vector3 foot = Camera::Main()->WorldToScreen({0, 0.04f, -0.6f});
        CHECK(foot.x == doctest::Approx(play->OnDisplay().x));
        // 12 above the upper edge of Play: half its height from its middle, then the gap, both in
        // interface pixels.
        CHECK(foot.y == doctest::Approx(play->OnDisplay().y + (play->Size().y / 2 + 12) * Canvas::Scale()));
        CHECK(play->OnDisplay().x == doctest::Approx(float(width) / 2 - swiped * Canvas::Scale()));
        // Back home, for the next check moves the page from where it finds it.
        pages->SetLocalPosition(pages->LocalPosition() + Vector3(swiped, 0, 0));
    };
    check(1080, 1920, {}, 0);
    check(1080, 2340, {.top = 84, .bottom = 44}, 0);
    check(1536, 2048, {}, 300);
}
