#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/scene/Run.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Plate.h"
#include "engine/ui/UiTest.h"
#include "sdk/debugger/Debugger.h"

#include <doctest/doctest.h>

static int presses = 0;

TEST_CASE("four fingers open the debugger, and what lies under it feels nothing") {
    Run run({.firstScene = "", .isHeadless = true});
    Object* canvas = Object::Create("Canvas")->AddComponent<Canvas>()->object;
    Object* below = Object::Create("Below", canvas);
    below->AddComponent<RectTransform>()->SetSize({1080, 1920});
    below->AddComponent<Plate>();
    below->AddComponent<Button>()->onClick.Add(+[] { presses++; });
    const auto tap = [&](Vector2 position) {
        UiTest::Tap(position);
        run.Frame(0.02f);
        const bool isFelt = Input::PointerWentDown();       // the board asks that
        for (int i = 0; i < 2; i++) run.Frame(0.02f);
        return isFelt;
    };
    run.Frame(0.02f);
    CHECK(tap({540, 1700}));
    CHECK(presses == 1);

    for (int finger = 0; finger < 4; finger++) InputSource::PointerDown(finger, {200.0f + 200 * float(finger), 400});
    run.Frame(0.02f);
    CHECK(Debugger::IsOpen());
    for (int finger = 0; finger < 4; finger++) InputSource::PointerCancel(finger, {200.0f + 200 * float(finger), 400});
    for (int i = 0; i < 3; i++) run.Frame(0.02f);
    presses = 0;
    for (float y = 1800; y > 1000 && !Debugger::Shown(); y -= 20)     // down the menu until a page is there
        CHECK_FALSE(tap({40, y}));
    CHECK(Debugger::Shown());
    CHECK(presses == 0);
    const auto escape = [&] {
        for (const bool isDown : {true, false}) {
            InputSource::Key(KeyCode::Back, isDown);
            run.Frame(0.02f);
        }
    };
    escape();
    CHECK(Debugger::IsOpen());
    CHECK_FALSE(Debugger::Shown());
    escape();
    CHECK_FALSE(Debugger::IsOpen());
    for (int i = 0; i < 3; i++) run.Frame(0.02f);
    tap({540, 1700});
    CHECK(presses == 1);
}
