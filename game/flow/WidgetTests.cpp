/*
 * Runs small widget and lifetime components in a headless engine and checks what they leave
 * behind. Each test builds its own Stage first, then its objects, and steps time by hand with
 * Frames, so nothing depends on the real clock. Some results are there at once, while others are
 * read after frames have passed.
 */
#include "engine/platform/Display.h"
#include "engine/scene/Assets.h"
#include "engine/scene/DontDestroyOnLoadScope.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/SpriteRenderer.h"
#include "engine/ui/Texts.h"
#include "game/flow/Cutouts.h"
#include "game/flow/DelayManager.h"
#include "game/flow/ScreenAdapters.h"
#include "game/flow/Widgets.h"
#include <doctest/doctest.h>

namespace {
struct Stage : Run {
    Stage() : Run({.firstScene = "", .isHeadless = true}) {}
    // A frame lasts 0.1 s, so Frames(3) plays 0.3 s; a count of zero or less plays nothing.
    void Frames(int count) {
        while (count-- > 0) Frame(0.1f);
    }
};
}

TEST_CASE("a scope keeps the root of its object across scenes, or its object alone") {
    Stage stage;
    Scenes::Define("Next", [] {});
    const Ref<Object> root = Object::Create("Root"), parent = Object::Create("Parent"),
                      child = Object::Create("Child", parent);
    Object::Create("Service", root)->AddComponent<DontDestroyOnLoadScope>();
    // The child sleeps while the scope is added, so that useRoot is already false when the scope
    // wakes. Added to an active object, the scope could act on its default before the next
    // statement changes it.
    child->SetActive(false);
    child->AddComponent<DontDestroyOnLoadScope>()->useRoot = false;
    child->SetActive(true);
    Scenes::Load("Next");
    stage.Frames(1);
    CHECK(root);
    CHECK(child);
    // The parent shows the difference: the scope on the child saved only the child, while the one
    // on Service saved the Root above it.
    CHECK_FALSE(parent);
}

TEST_CASE("of two delays of a kind the later one counts, and a callback may ask for the next") {
    Stage stage;
    auto* delays = Object::Create()->AddComponent<DelayManager>();
    std::string heard;
    delays->Delay(0.1f, [&] { heard += "replaced"; });
    delays->Delay(0.45f, [&] { heard += "c"; });
    // The whole numbers can't be seconds: a and b must both be heard before c at 0.45 s, and 1 + 2
    // would outlast the ten frames of 0.1 s. They are a kind of their own, so they don't replace
    // the c that waits.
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
    const Vector3 scale = text->LocalScale();
    CHECK(scale.x > 1);
    text->SetActive(true);
    stage.Frames(3);
    // The scale stays where the blinking stopped, above 1; it neither goes on nor returns to its
    // first size.
    CHECK(text->LocalScale() == scale);
}

TEST_CASE("adapters follow a notch and a tablet") {
    Stage stage;
    Object* screen = Object::Create();
    screen->AddComponent<Canvas>()->fillsDisplay = true;
    screen->AddComponent<SafeAreaHandler>();
    auto* card = Object::Create("Card", screen)->AddComponent<RectTransform>();
    card->object->AddComponent<UIScreenAdapter>();
    stage.Frames(1);
    CHECK(card->object->LocalScale().x == 1);
    Display::SetSize(1500, 2000);
    Display::SetUnsafe({.top = 500});
    stage.Frames(1);
    // The notch takes 500 of 2000 in height, which leaves 1 - 0.25 = 0.75 as the upper anchor. The
    // handler sits on the screen, but it is the card below that moves.
    CHECK(card->anchorMax == Vector2(1, 0.75f));
    CHECK(card->object->LocalScale().x == 0.68f);
}

TEST_CASE("a text takes its number by the name of its variable") {
    Stage stage;
    auto* label = Object::Create()->AddComponent<Label>();
    auto* text = label->object->AddComponent<LocalizedText>();
    text->fallback = "Beat {amount} levels";
    text->UpdateInteger("amount", 7);
    CHECK(label->text == "Beat 7 levels");
}

TEST_CASE("a picture that is cut out or dissolved tells its cell, and the part of its sprite that is seen") {
    Stage stage;
    auto* renderer = Object::Create()->AddComponent<SpriteRenderer>();
    renderer->object->AddComponent<SpriteCutoutCellProperty>()->cellID = 7;
    stage.Frames(1);
    CHECK(renderer->properties["_CellID"] == 7);

    auto* image = Object::Create()->AddComponent<Image>();
    image->sprite = LoadAsset<Sprite>("coin");
    image->part = {0.5f, 0, 1, 0.5f};
    image->fill = Image::Fill::Horizontal;
    image->fillAmount = 0.5f;
    // The part spans x from 0.5 to 1, and half of it is filled: 0.5 + 0.5 * 0.5 = 0.75 is the new
    // right edge. The y range 0 to 0.5 stays.
    CHECK(image->object->AddComponent<ImageSimpleDissolveProperty>()->SecondChannel() == Vector4(0.5f, 0, 0.75f, 0.5f));
}
