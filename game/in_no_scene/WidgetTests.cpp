/*
 * Checks small components one by one, in worlds that hold only what the test creates. A case
 * builds its objects, lets frames pass so that the components start and run, and reads what they
 * left in public state. Most times below are counted in frames of fixed length, so they don't
 * depend on the machine.
 */
#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Image.h"
#include "engine/ui/Plate.h"
#include "engine/ui/SpriteRenderer.h"
#include "game/in_no_scene/ColorFilter.h"
#include "game/in_no_scene/Cutouts.h"
#include "game/in_no_scene/DelayManager.h"
#include "game/in_no_scene/InputManager.h"
#include "game/in_no_scene/PlayButtonAnchor.h"
#include "game/in_no_scene/ScreenAdapters.h"
#include "game/in_no_scene/Widgets.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace {
// An empty, headless run in steps of 0.1 seconds: Frames(10) is one second.
struct Stage : Run {
    Stage() : Run({.firstScene = "", .isHeadless = true}) {}
    void Frames(int count) {
        while (count-- > 0) Frame(0.1f);
    }
};
}

TEST_CASE("of two delays of a kind the later one counts, and a callback may ask for the next") {
    Stage stage;
    auto* delays = Object::Create()->AddComponent<DelayManager>();
    std::string heard;
    delays->Delay(0.1f, [&] { heard += "replaced"; });
    delays->Delay(0.45f, [&] { heard += "c"; });
    // A whole number chooses another kind of delay than the fractions above, so it doesn't replace
    // "c". It can't mean seconds either: "a" and "b" are both heard before 0.45 seconds are over.
    delays->Delay(1, [&] {
        heard += "a";
        delays->Delay(2, [&] { heard += "b"; });
    });
    stage.Frames(10);
    CHECK(heard == "abc");
}

TEST_CASE("a blinking text that was switched off never blinks again") {
    Stage stage;
    Object* text = Object::Create();
    text->AddComponent<BlinkText>();
    stage.Frames(3);
    text->SetActive(false);
    // Taken after switching off, while the text is still enlarged. A blink that went on, or a
    // scale that was set back, would both break the comparison at the end.
    const Vector3 scale = text->LocalScale();
    CHECK(scale.x > 1);
    text->SetActive(true);
    stage.Frames(3);
    CHECK(text->LocalScale() == scale);
}

TEST_CASE("adapters follow a notch and a tablet") {
    Stage stage;
    Object* screen = Object::Create();
    // SafeAreaHandler is meant for such a canvas; others keep clear of notches by themselves.
    screen->AddComponent<Canvas>()->fillsDisplay = true;
    screen->AddComponent<SafeAreaHandler>();
    auto* card = Object::Create("Card", screen)->AddComponent<RectTransform>();
    card->object->AddComponent<UIScreenAdapter>();
    stage.Frames(1);
    CHECK(card->object->LocalScale().x == 1);
    // Changed while both adapters are running, so it is their OnFrame that has to notice. 1500 by
    // 2000 is 0.75, above the threshold of 0.6, and 500 of 2000 at the top leaves anchors up to
    // 0.75.
    Display::SetSize(1500, 2000);
    Display::SetUnsafe({.top = 500});
    stage.Frames(1);
    CHECK(card->anchorMax == Vector2(1, 0.75f));
    CHECK(card->object->LocalScale().x == 0.68f);
}

TEST_CASE("a picture that is cut out or dissolved tells its cell, and the part of its sprite that is seen") {
    Stage stage;
    auto* renderer = Object::Create()->AddComponent<SpriteRenderer>();
    renderer->object->AddComponent<SpriteCutoutCellProperty>()->cellID = 7;
    stage.Frames(1);
    CHECK(renderer->properties["_CellID"] == 7);

    auto* image = Object::Create()->AddComponent<Image>();
    image->sprite = LoadAsset<Sprite>("coin");
    // Left, bottom, right, top. Half of a horizontal fill ends midway between 0.5 and 1, so the
    // right edge that is told is 0.75.
    image->part = {0.5f, 0, 1, 0.5f};
    image->fill = Image::Fill::Horizontal;
    image->fillAmount = 0.5f;
    CHECK(image->object->AddComponent<ImageSimpleDissolveProperty>()->SecondChannel() == Vector4(0.5f, 0, 0.75f, 0.5f));
}

TEST_CASE("a gleam waits, runs over its button, and comes again") {
    Stage stage;
    Object* button = Object::Create();
    auto* gleam = button->AddComponent<AnimationShineButton>();
    gleam->start = Object::Create("Start", button);
    gleam->end = Object::Create("End", button);
    gleam->end->SetLocalPosition({10, 0, 0});
    gleam->shine = Object::Create("Shine", button);
    // A round is 3 seconds: after 2 the gleam is still near its start, half a second later around
    // the middle of its 10 units, and 5 more frames lead to the next round's wait.
    for (int round = 0; round < 2; round++) {
        stage.Frames(20);
        CHECK(gleam->shine->LocalPosition().x < 2);
        stage.Frames(5);
        CHECK(gleam->shine->LocalPosition().x > 3);
        CHECK(gleam->shine->LocalPosition().x < 7);
        stage.Frames(5);
    }
}

TEST_CASE("clouds float above their place, the sky stays, and stopped ones are back at once") {
    Stage stage;
    Object *sky = Object::Create(), *backdrop = Object::Create("CloudySky", sky),
           *cloud = Object::Create("Cloud 1", Object::Create("Group", sky));
    auto* clouds = sky->AddComponent<UICloudFloatAnimator>();
    stage.Frames(40);
    CHECK(cloud->LocalPosition().y > 5);
    CHECK(backdrop->LocalPosition().y == 0);
    // No frame follows, so Stop itself has to put the cloud back.
    clouds->Stop();
    CHECK(cloud->LocalPosition().y == 0);
}

TEST_CASE("a filter tints a picture and leaves it as clear as it was") {
    Stage stage;
    auto* picture = Object::Create()->AddComponent<Image>();
    picture->color = {0.5f, 1, 0.5f, 0.4f};
    auto* filter = picture->object->AddComponent<ColorFilter>();
    filter->targetRawImage = picture;
    filter->filterColor = {1, 0.5f, 0, 1};
    stage.Frames(1);
    // Multiplied by channel: 0.5 by 1, 1 by 0.5, 0.5 by 0. The alpha of 0.4 is kept.
    CHECK(picture->color == Color{0.5f, 0.5f, 0, 0.4f});
}

TEST_CASE("a held finger steers by what it moved in a frame, and lets go") {
    Stage stage;
    Object* canvas = Object::Create("Canvas");
    canvas->AddComponent<Canvas>();
    Object* pad = Object::Create("Pad", canvas);
    auto* rect = pad->AddComponent<RectTransform>();
    // Stretches the pad over its canvas, so that the middle of the display lies on it.
    rect->left = rect->right = rect->top = rect->bottom = 0;
    pad->AddComponent<Plate>();
    auto* steering = pad->AddComponent<InputManager>();
    stage.Frames(2);
    const Vector2 middle = Display::Size() / 2.0f;
    InputSource::PointerDown(0, middle);
    // The press needs a frame of its own, so that the move is measured from the middle.
    stage.Frames(1);
    // At 100 pixels for all the way, 50 gives 0.5, and -200 is cut to -1.
    InputSource::PointerMove(0, middle + Vector2(50, -200));
    stage.Frames(1);
    CHECK(steering->input == Vector2(0.5f, -1));
    InputSource::PointerUp(0, middle);
    stage.Frames(1);
    CHECK(steering->input == Vector2(0));
}

TEST_CASE("an anchored Play button stands the higher, the wider the camera looks") {
    TestGame game({.scene = ""});
    game.Frame();
    // 40 and 80 degrees lie outside the range of 55 to 65 and get its end heights; 60 is halfway,
    // so 525.
    const std::pair<float, float> heights[] = {{40, 450}, {60, 525}, {80, 600}};
    for (const auto& [degrees, height] : heights) {
        auto* camera = Object::Create("Camera")->AddComponent<Camera>();
        camera->fieldOfView = degrees;
        auto* button = Object::Create("Play")->AddComponent<RectTransform>();
        // Set before the first frame, as the anchor would otherwise take the scene's main camera.
        button->object->AddComponent<PlayButtonAnchor>()->mainCamera = camera;
        game.Frame();
        // The anchor places itself at the end of a frame, once it has started; the second frame
        // makes sure that this is over.
        game.Frame();
        CHECK(button->AnchoredPosition().y == doctest::Approx(height));
    }
}
