/*
 * Tests the interface as a player meets it, without a window: layout, touches, scrolling, popups,
 * texts and pictures. A case builds its elements under the canvas of an InterfaceRun, sends input
 * and lets frames pass before it looks at the outcome, since fingers and keys are heard in the
 * next frame. Pointers count y from the bottom of the display, but AreaOf measures from the top.
 * Buttons made by MakeButton share one press counter, which is reset whenever one is made, so a
 * case makes its buttons before it counts.
 */
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Particles.h"
#include "engine/render/Picture.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Recipe.h"
#include "engine/scene/Run.h"
#include "engine/tween/Tween.h"
#include "engine/ui/BackKey.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Layouts.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/Mask.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Popup.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/RestMoves.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "engine/ui/UiTest.h"

#include <algorithm>
#include <doctest/doctest.h>

namespace {
// A run with no first scene and one canvas. Paths such as "Canvas/Curtain" begin with the name
// given here.
struct InterfaceRun : Run {
    InterfaceRun() : Run({.firstScene = "", .isHeadless = true}) {
        canvas = Object::Create("Canvas")->AddComponent<Canvas>()->object;
    }
    // Time passes in small steps, as in play: 0.2 s are about ten frames, so tweens and fingers
    // get their frames in between.
    void Pass(float seconds) {
        for (float passed = 0; passed < seconds; passed += 0.02f) Frame(0.02f);
    }
    Object* canvas = nullptr;
};

constexpr float unset = RectTransform::Unset;
// Sides and sizes that aren't named stay unset, and an element without sides stands in the middle.
// Designated initialisers must keep this order.
struct Place {
    float left = unset, right = unset, top = unset, bottom = unset, width = unset, height = unset;
};

RectTransform* Element(const char* name, Object* parent, const Place& place) {
    auto* rect = Object::Create(name, parent)->AddComponent<RectTransform>();
    rect->left = place.left;
    rect->right = place.right;
    rect->top = place.top;
    rect->bottom = place.bottom;
    rect->width = place.width;
    rect->height = place.height;
    // Called once all six are filled in, so that it works with the complete set.
    rect->Place();
    return rect;
}

int presses = 0;
// A plain function, because the listeners here are function pointers; that is also why the lambdas
// below carry a plus and capture nothing.
void CountPress() { presses++; }
Button* MakeButton(const char* name, Object* parent, const Place& place) {
    Object* object = Element(name, parent, place)->object;
    object->AddComponent<Plate>()->SetStyle("button.go");
    auto* button = object->AddComponent<Button>();
    button->onClick.Add(&CountPress);
    // Forgets the presses of earlier cases, as the counter outlives them.
    presses = 0;
    return button;
}

std::string AreaOf(const RectTransform* rect) { // left, top, right, bottom, as one measures a picture
    Vector3 corners[4];
    rect->WorldCorners(corners);
    // Turns y around: a bar 200 high at the foot of 1920 reaches from 0 to 200 in the world and
    // reads 1720 to 1920 here.
    const float high = Display::Size().y;
    return Format("{0:F0} {1:F0} {2:F0} {3:F0}", corners[0].x, high - corners[2].y, corners[2].x, high - corners[0].y);
}

// Counts touches that reach an object of the scene, or one of its children.
struct Bell : Component {
    void OnPointerDown(const PointerEvent&) override { rings++; }
    int rings = 0;
};

// Sets a display for one block. The destructor puts the usual one back, also when a failed REQUIRE
// leaves the block early.
struct DisplayOf {
    DisplayOf(int width, int height, Display::Insets unsafe = {}) {
        Display::SetSize(width, height);
        Display::SetUnsafe(unsafe);
    }
    ~DisplayOf() {
        Display::SetSize(1080, 1920);
        Display::SetUnsafe({});
    }
};
}

TEST_CASE("elements keep their distances on every display, clear of notches") {
    InterfaceRun run;
    RectTransform* bar = Element("Bar", run.canvas, {.left = 0, .right = 0, .bottom = 0, .height = 200});
    bar->bleed = "bottom left right";
    RectTransform* top = Element("Top", run.canvas, {.right = 36, .top = 34, .width = 300, .height = 92});
    RectTransform* middle = Element("Middle", run.canvas, {.width = 500, .height = 100});
    run.Frame(0.02f);
    CHECK(AreaOf(bar) == "0 1720 1080 1920");
    // 1080 less 36 is 1044, less the width of 300 is 744; 34 and the height of 92 make 126.
    CHECK(AreaOf(top) == "744 34 1044 126");
    {
        DisplayOf tall(1080, 2340, {.top = 80, .bottom = 60});
        run.Frame(0.02f);
        // The notch of 80 pushes it down from 34 to 114.
        CHECK(AreaOf(top) == "744 114 1044 206");
        // The bar keeps its 200 above the unsafe 60, hence 2080, and bleeds through them to the
        // edge at 2340.
        CHECK(AreaOf(bar) == "0 2080 1080 2340");
        // Centred in what is clear, from 80 to 2280: the middle is 1180, with 50 to either side.
        CHECK(AreaOf(middle) == "290 1130 790 1230");
    }
    DisplayOf wide(1440, 1920);                 // the column stays in the middle, bars fill the display
    for (const bool wasGone : {false, true}) {
        if (wasGone) {                          // a window that is put away may have no size, and a thing may shrink
            Display::SetSize(0, 0);
            run.Frame(0.02f);
            Display::SetSize(1440, 1920);
            // A scale of 0 can't be divided by. The child that bleeds is laid out under it, and
            // must find its size again once the scale is back.
            middle->object->SetLocalScale(0);
            Element("Dim", middle->object, {.left = 0, .right = 0, .top = 0, .bottom = 0})->bleed = "all";
            run.Frame(0.02f);
            middle->object->SetLocalScale(1);
        }
        run.Frame(0.02f);
        // The column of 1080 stands 180 from the left of 1440, so 744 becomes 924.
        CHECK(AreaOf(top) == "924 34 1224 126");
        CHECK(AreaOf(bar) == "0 1720 1440 1920");
    }
    // Its parent is 500 x 100, yet it bleeds to all edges of the display.
    CHECK(AreaOf(RectTransform::Of(middle->object->Find("Dim"))) == "0 0 1440 1920");
}

TEST_CASE("a button hears a finger unless something keeps it away") {
    InterfaceRun run;
    Object* group = Element("Group", run.canvas, {.left = 0, .right = 0, .top = 0, .bottom = 0})->object;
    // With no sides given it stands in the middle, right under the taps at 540, 960.
    Button* button = MakeButton("Play", group, {.width = 400, .height = 150});
    run.Frame(0.02f);
    const auto hears = [&] {
        const int before = presses;
        UiTest::Tap({540, 960});
        run.Frame(0.02f);
        // Exactly one more: a tap that pressed twice would fail as well.
        return presses == before + 1;
    };
    CHECK(hears());
    // First the button's own switch is tried, then that of the group above it; either is enough to
    // silence it.
    button->interactable = false;
    CHECK_FALSE(hears());
    button->interactable = true;
    auto* rights = group->AddComponent<CanvasGroup>();
    rights->interactable = false;
    CHECK_FALSE(hears());
    CHECK(Input::ElementAt({540, 960}) == button->object);             // it still takes the touch
    rights->interactable = true;
    // Unlike interactable, this lets the finger through to whatever lies below, here nothing.
    rights->blocksTouches = false;
    CHECK(Input::ElementAt({540, 960}) == nullptr);
    rights->blocksTouches = true;
    Input::SetInterfaceEnabled(false);
    CHECK_FALSE(hears());
    Input::SetInterfaceEnabled(true);

    // Made after the group, so it is drawn over it; its plate takes the touch that was meant for
    // the button.
    Object* curtain = Element("Curtain", run.canvas, {.left = 0, .right = 0, .top = 0, .bottom = 0})->object;
    curtain->AddComponent<Plate>();
    run.Frame(0.02f);
    CHECK_FALSE(hears());
    // Press refuses a button that a finger couldn't reach, and WhatCovers tells the reason.
    CHECK_FALSE(UiTest::Press("Play"));
    CHECK(UiTest::WhatCovers("Play") == "Canvas/Curtain covers it");
    curtain->SetActive(false);
    CHECK(hears());
    CHECK(UiTest::Press("Group/Play"));
    run.Frame(0.02f);

    InputSource::PointerDown(0, {540, 960});    // a finger that slips off has changed its mind
    InputSource::PointerMove(0, {540, 300});
    InputSource::PointerUp(0, {540, 300});
    // Read after the finger has been sent but before the frame, which is when it is heard.
    const int before = presses;
    run.Frame(0.02f);
    CHECK(presses == before);
}

TEST_CASE("a button stays pressed while its own finger holds it, whatever another one does") {
    InterfaceRun run;
    const Plate* plate = MakeButton("Play", run.canvas, {.width = 400, .height = 150})->Get<Plate>();
    run.Frame(0.02f);
    // The button spans 340 to 740, so both fingers land on it, 100 to either side of its middle.
    InputSource::PointerDown(1, {440, 960});
    run.Pass(0.2f);
    // The rest proves nothing unless the plate is fully down, so the case stops here otherwise.
    REQUIRE(plate->press == 1);
    InputSource::PointerDown(2, {640, 960});
    run.Frame(0.02f);
    // The second finger slips off and is lifted outside; this must not release the plate that the
    // first still holds.
    InputSource::PointerMove(2, {640, 300});
    InputSource::PointerUp(2, {640, 300});
    run.Pass(0.2f);
    CHECK(plate->press == 1);
    // doctest runs the case anew for each of these blocks. The checks at the end hold for both.
    SUBCASE("it is lifted") {
        InputSource::PointerUp(1, {440, 960});
        run.Pass(0.2f);
        CHECK(presses == 1);
    }
    SUBCASE("the game is minimised meanwhile") {
        // The lifting of a finger may go unheard while the game is away, so the pause has to let
        // go of it without a press.
        run.Pause(true);
        run.Pause(false);
        run.Pass(0.2f);
        CHECK(presses == 0);
    }
    CHECK(plate->press == 0);
    CHECK(Input::PointersDown() == 0);
}

TEST_CASE("a screen that one finger opens is there before the next finger, also in the same frame") {
    InterfaceRun run;
    Button* opener = MakeButton("Open", run.canvas, {.left = 0, .top = 0, .width = 400, .height = 150});
    MakeButton("Behind", run.canvas, {.right = 0, .bottom = 0, .width = 400, .height = 150});
    // Static, because the listener below can't capture anything.
    static Ref<Object> screen;
    screen = Element("Screen", run.canvas, {.left = 0, .right = 0, .top = 0, .bottom = 0})->object;
    screen->AddComponent<Plate>();
    screen->SetActive(false);
    opener->onClick.Add(+[] { screen->SetActive(true); });
    run.Frame(0.02f);
    // The first lies on the opener in the upper left corner, the second on the button in the lower
    // right one.
    const Vector2 first{100, 1900}, second{1000, 20};
    InputSource::PointerDown(0, first);
    InputSource::PointerDown(1, second);
    run.Frame(0.02f);
    // Both are lifted within one frame as well, so the screen has to be in the way before the
    // second finger is dealt with.
    InputSource::PointerUp(0, first);
    InputSource::PointerUp(1, second);
    run.Pass(0.1f);
    CHECK(screen->IsActive());
    // The opener's own press; the button behind the screen adds none.
    CHECK(presses == 1);
}

TEST_CASE("later siblings lie on top, and a canvas of its own order above them all") {
    InterfaceRun run;
    const Place whole{.left = 0, .right = 0, .top = 0, .bottom = 0};
    Object* first = Element("First", run.canvas, whole)->object;
    Object* second = Element("Second", run.canvas, whole)->object;
    first->AddComponent<Plate>();
    second->AddComponent<Plate>();
    run.Frame(0.02f);
    CHECK(Input::ElementAt({540, 960}) == second);
    // The search reads the tree itself, so the new order counts without another frame.
    first->SetAsLastSibling();
    CHECK(Input::ElementAt({540, 960}) == first);
    // With a canvas of its own it leaves the walk of the first one and is found as a root above
    // it.
    second->AddComponent<Canvas>()->order = 1;
    CHECK(Input::ElementsAt({540, 960}) == std::vector<Object*>{second, first});
    Object* other = Object::Create("Other")->AddComponent<Canvas>()->object;
    // 5 beats the 1 of the nested canvas, although this one has another root.
    other->Get<Canvas>()->order = 5;
    Element("Third", other, whole)->object->AddComponent<Plate>();
    run.Frame(0.02f);
    CHECK(Input::ElementAt({540, 960})->name == "Third");
}

TEST_CASE("a finger on a list scrolls it and lets go of the button below") {
    InterfaceRun run;
    Object* view = Element("List", run.canvas, {.width = 800, .height = 600})->object;
    view->AddComponent<Plate>();
    view->AddComponent<Mask>();
    RectTransform* content = Element("Content", view, {.left = 0, .right = 0, .top = 0});
    auto* column = content->object->AddComponent<ColumnLayout>();
    column->gap = 20;
    for (int i = 0; i < 10; i++)
        MakeButton(("Row" + std::to_string(i)).c_str(), content->object, {.width = 700, .height = 180});
    auto* scroll = view->AddComponent<ScrollView>();
    run.Frame(0.02f);
    // Ten rows of 180 and nine gaps of 20. The view shows 600 of them, which leaves 1380 to
    // scroll.
    REQUIRE(content->Size().y == 1980);
    // 1 is the top of the list and 0 its end.
    CHECK(scroll->VerticalPosition() == 1);
    // Row5 begins 5 x 200 = 1000 below the top, beyond the 600 in view.
    CHECK_FALSE(UiTest::IsVisible("Row5"));

    // The view spans 660 to 1260. The finger lands on Row2, which reaches from 400 to 580 below
    // the top, so there is a button to let go of.
    InputSource::PointerDown(0, {540, 800});
    for (int i = 1; i <= 20; i++) {
        InputSource::PointerMove(0, {540, 800 + 20.0f * float(i)});
        run.Frame(0.02f);
    }
    CHECK(scroll->IsDragging());
    // The finger has gone up by 400, and the content went with it: 400 of the 1380.
    CHECK(scroll->VerticalPosition() == doctest::Approx(1 - 400.0 / 1380));
    InputSource::PointerUp(0, {540, 1200});
    run.Frame(0.02f);
    CHECK(presses == 0);
    const float letGo = scroll->VerticalPosition();
    run.Pass(5);
    CHECK(scroll->VerticalPosition() < letGo);  // it ran on
    // Exactly zero: the list comes to rest and doesn't creep on for good.
    CHECK(scroll->Velocity() == Vector2(0));

    // The last row can be shown only by scrolling to the very end.
    scroll->Show(RectTransform::Of(content->object->Child(9)), 0.3f);
    run.Pass(0.5f);
    CHECK(scroll->VerticalPosition() == doctest::Approx(0));
    CHECK(UiTest::Press("Row9"));
    run.Frame(0.02f);
    CHECK(presses == 1);
    scroll->SetVerticalPosition(1);
    // Back at the top the row lies outside the mask, so it can't be pressed.
    CHECK_FALSE(UiTest::Press("Row9"));

    for (Vector2 mouse : {Vector2(540, 960), Vector2(540, 1900)}) {  // over the list, and on the tab that opened it
        scroll->SetVerticalPosition(1);
        InputSource::PointerMove(0, mouse);
        // Two turns in neighbouring frames must add up, 200 for each, although the first may still
        // be moving.
        for (int turn = 0; turn < 2; turn++) {
            InputSource::Wheel(-1);
            run.Frame(0.02f);
        }
        run.Pass(0.3f);
        CHECK(scroll->VerticalPosition() == doctest::Approx(1 - 400.0 / 1380));
    }

    // The finger wanders by 8 and 14, about 16 pixels in all, which is still too little to be a
    // drag.
    InputSource::PointerDown(0, {540, 960});    // a hand that doesn't hold still presses all the same
    run.Frame(0.02f);
    InputSource::PointerMove(0, {548, 974});
    run.Frame(0.02f);
    InputSource::PointerUp(0, {548, 974});
    run.Frame(0.02f);
    CHECK(presses == 2);
}

TEST_CASE("pages that one finger swipes are let go with it, although another one drags the list on them") {
    InterfaceRun run;
    // Views of 1000 x 1000 in the upper left corner, so they span 920 to 1920 in height. The list
    // is put into the content of the pages, and a finger on it lies on both.
    const auto makeView = [](const char* name, Object* parent, const Place& content) {
        Object* view = Element(name, parent, {.left = 0, .top = 0, .width = 1000, .height = 1000})->object;
        view->AddComponent<Plate>();
        Element("Content", view, content);
        return view->AddComponent<ScrollView>();
    };
    ScrollView* pages = makeView("Pages", run.canvas, {.left = 0, .top = 0, .width = 2000, .height = 1000});
    // The two views scroll across each other: sideways moves belong to the pages, up and down to
    // the list.
    pages->horizontal = true;
    pages->vertical = false;
    const ScrollView* list =
        makeView("List", pages->object->Find("Content"), {.left = 0, .top = 0, .width = 1000, .height = 3000});
    run.Frame(0.02f);
    InputSource::PointerDown(1, {540, 1500});
    run.Frame(0.02f);
    // 100 to the left, so the pages take this finger.
    InputSource::PointerMove(1, {440, 1500});
    run.Frame(0.02f);
    CHECK(pages->IsDragging());
    InputSource::PointerDown(2, {540, 1300});
    // 100 upwards, which the list below would take.
    InputSource::PointerMove(2, {540, 1400});
    run.Frame(0.02f);
    InputSource::PointerUp(1, {440, 1500});
    InputSource::PointerUp(2, {540, 1400});
    run.Frame(0.02f);
    // The finger that held the pages was lifted, so the other one mustn't keep them dragging.
    CHECK_FALSE(pages->IsDragging());

    InputSource::PointerDown(1, {540, 1500});   // the other way round
    run.Frame(0.02f);
    // Now the first finger drags the list, and the second moves sideways like a swipe of the
    // pages.
    InputSource::PointerMove(1, {540, 1600});
    run.Frame(0.02f);
    CHECK(list->IsDragging());
    InputSource::PointerDown(2, {540, 1300});
    InputSource::PointerMove(2, {440, 1300});
    run.Frame(0.02f);
    InputSource::PointerUp(1, {540, 1600});
    InputSource::PointerUp(2, {440, 1300});
    run.Frame(0.02f);
    CHECK_FALSE(list->IsDragging());
}

TEST_CASE("rows share their space, and content gives elements their size") {
    InterfaceRun run;
    RectTransform* row = Element("Row", run.canvas, {.left = 36, .top = 0, .width = 1000, .height = 128});
    auto* layout = row->object->AddComponent<RowLayout>();
    layout->padding = {20, 0, 20, 0};
    layout->gap = 10;
    RectTransform* icon = Element("Icon", row->object, {.width = 100, .height = 100});
    RectTransform* name = Element("Name", row->object, {.width = 50, .height = 60});
    // Has no size of its own; its label gives it one.
    RectTransform* price = Element("Price", row->object, {});
    auto* label = price->object->AddComponent<Label>();
    label->SetText("300");
    // Takes what the others leave, and its own width of 50 no longer counts.
    name->share = 1;
    run.Frame(0.02f);
    // 36 and the padding of 20 make 56. In a height of 128 an icon of 100 keeps 14 free above and
    // below.
    CHECK(AreaOf(icon) == "56 14 156 114");
    const float wide = price->Size().x;
    CHECK(wide > 60);
    // Of 1000 go 40 for the padding, 100 for the icon and 20 for two gaps, then the price.
    CHECK(name->Size().x == 1000 - 40 - 100 - 20 - wide);
    label->SetText("1 300");
    run.Frame(0.02f);
    CHECK(price->Size().x > wide);
    // The price has grown with its text, and the name has given way by as much.
    CHECK(name->Size().x == 1000 - 40 - 100 - 20 - price->Size().x);
}

TEST_CASE("text that is too long shrinks to 70 %, then breaks into lines") {
    const auto set = [](std::string_view text, float width) {
        TextOrder order;
        order.text = text;
        order.look = Styles::Text("text.label");
        order.font = &Font::Standard();
        order.width = width;
        order.height = 120;
        return TextLayout::Set(order);
    };
    CHECK(set("Play", 500).scale == 1);
    // Set with far more room than it needs, this is the natural width that the next checks take
    // their share of.
    const float whole = set("Wiederherstellen", 2000).size.x;
    // 80 % is within the reach of shrinking, so no second line is needed.
    CHECK(set("Wiederherstellen", whole * 0.8f).lines == 1);
    // 60 % is too narrow even for the smallest letters, so it breaks at the soft hyphen, which is
    // invisible otherwise.
    CHECK(set("Wieder\u00ADherstellen", whole * 0.6f).lines == 2);
    CHECK(set("レベルとプレイ", 400).glyphs.size() == 7);
    constexpr const char* winLevels = "レベルをクリアして大賞をゲット！";
    const TextLayout phrases = set(winLevels, set(winLevels, 2000).size.x * 0.6f);
    // Counts the glyphs that stand at the height of the first one: 9 of 16, so the line ends after
    // a phrase.
    CHECK(std::ranges::count(phrases.glyphs, phrases.glyphs[0].y, &TextGlyph::y) == 9);  // not within a word
    // Tags are taken out, but a "<" that opens none stays in the text.
    CHECK(TextLayout::Plain("<sprite=0> <color=#FF0000>3</color> < 4") == " 3 < 4");
}

TEST_CASE("a text that is already shown follows each of its settings") {
    InterfaceRun run;
    auto* label = Element("Text", run.canvas, {})->object->AddComponent<Label>();
    label->SetText("one two three four");
    // Asked once with the usual limit, so there is a finished layout that could wrongly be used
    // again.
    const float whole = label->ContentSize(0).x, lines = label->ContentSize(whole * 0.6f).y;
    // Set directly and not through a method. Shrinking to 40 % is now allowed, so the text fits
    // into 60 % of its width without its extra lines and is less high.
    label->smallest = 0.4f;
    CHECK(label->ContentSize(whole * 0.6f).y < lines);
}

TEST_CASE("a text takes its number by the name of its variable") {
    InterfaceRun run;
    auto* label = Object::Create()->AddComponent<Label>();
    auto* text = label->object->AddComponent<LocalizedText>();
    text->fallback = "Beat {amount} levels";
    // The name in the braces finds the number, and the label is filled at once, without a frame.
    text->UpdateInteger("amount", 7);
    CHECK(label->text == "Beat 7 levels");
}

TEST_CASE("a popup comes and goes, and can't be pressed on its way out") {
    InterfaceRun run;
    Object* popup = LoadAsset<Template>("UI/Popup")->Create(run.canvas);
    popup->Find("Card/Close")->name = "Close";
    popup->SetActive(false);
    // Put before the popup among the siblings, so the popup lies over it.
    MakeButton("Below", run.canvas, {.top = 0, .width = 300, .height = 100})->object->SetAsFirstSibling();
    UiMoves::PopIn(popup);
    run.Pass(0.4f);
    CHECK(UiTest::IsVisible("Close"));
    CHECK_FALSE(UiTest::IsVisible("Below"));
    popup->Find("Card/Close")->Get<Button>()->onClick.Add(&CountPress);
    bool isGone = false;
    UiMoves::PopOut(popup, [&isGone] { isGone = true; });
    run.Frame(0.02f);
    // Whether the press is refused here or ignored later doesn't matter; the count at the end
    // decides.
    UiTest::Press("Close");
    run.Pass(0.3f);
    // What was handed to PopOut is called once the popup has left.
    CHECK(isGone);
    CHECK(presses == 0);
    CHECK(UiTest::IsVisible("Below"));
    // Three calls without a frame between them. If the middle one still finished, it would switch
    // the popup off in the end.
    UiMoves::PopIn(popup);                      // the last call wins
    UiMoves::PopOut(popup);
    UiMoves::PopIn(popup);
    run.Pass(1);
    CHECK(UiTest::IsVisible("Close"));

    Popup* first = popup->Get<Popup>();
    first->Close();
    run.Pass(0.5f);
    auto* second = LoadAsset<Template>("UI/Popup")->CreateAs<Popup>(run.canvas);
    second->object->SetActive(false);
    // Both popups keep the same element bright, so neither may darken it while the other still
    // needs it.
    first->staysBright = second->staysBright = FindObject("Below");
    first->Open();
    run.Pass(0.5f);
    CHECK(UiTest::IsVisible("Below"));          // the coin counter stays above the dim …
    second->Open();
    // Closing the first while the second is opening is the moment at which the two could quarrel
    // over it.
    first->Close();
    run.Pass(0.5f);
    CHECK(UiTest::IsVisible("Below"));          // … also while one popup follows the other
    second->object->SetActive(false);
    first->Open();
    // Looked at without a frame in between: the dim is whole at once instead of fading in anew.
    CHECK(first->object->Find("Dim")->Get<Graphic>()->Alpha() == 1);    // nor does the screen flash between them
}

TEST_CASE_FIXTURE(InterfaceRun, "a double tap on a button that goes presses nothing below it") {
    // Lies right under "Above", in the middle of the display, while "Beside" stands at the top,
    // clear of both.
    MakeButton("Below", canvas, {.width = 400, .height = 150});
    MakeButton("Beside", canvas, {.top = 0, .width = 400, .height = 150});
    Button* above = MakeButton("Above", canvas, {.width = 100, .height = 100});
    // Goes away in its own press, which uncovers the button under the finger.
    above->onClick.Add(+[] { FindObject("Above")->SetActive(false); });
    const auto hears = [&](const char* name) {
        const int before = presses;
        UiTest::Press(name);
        Frame(0.02f);
        return presses > before;
    };
    CHECK(hears("Above"));
    // Still within the guard: a second tap after 0.15 s was meant for the button that is gone.
    Pass(0.15f);
    CHECK_FALSE(hears("Below"));
    CHECK(hears("Beside"));                     // what was aimed at counts at once
    above->object->SetActive(true);
    CHECK(hears("Above"));
    // After 0.35 s the guard must be over, and a tap means what it meets.
    Pass(0.35f);
    CHECK(hears("Below"));
}

TEST_CASE_FIXTURE(InterfaceRun, "what is softly switched off is off at once, although it is seen to fade") {
    const Recipe recipe({JsonValue::ParseContent(R"({
        "name": "Cover", "active": false, "RectTransform": { "left": 0, "right": 0, "top": 0, "bottom": 0 },
        "Plate": {}, "CanvasGroup": { "alpha": 0.5 }, "SoftSwitch": {} })")});
    MakeButton("Below", canvas, {.width = 400, .height = 150});
    Object* cover = recipe.Create(canvas).front();
    // The tap meets the cover if it is in the way, else the button in the middle.
    const auto hearsBelow = [&] {
        const int before = presses;
        UiTest::Tap({540, 960});
        Frame(0.02f);
        return presses == before + 1;
    };
    // 0.3 s let the cover appear fully; 0.02 s switch it off while it is still fading in.
    for (const float seconds : {0.3f, 0.02f}) {             // the second time before it has come
        cover->SetActive(true);
        CHECK_FALSE(hearsBelow());
        Pass(seconds);
        cover->SetActive(false);
        // Besides the button and the cover there is a third child for a while, which shows the
        // fading. The cover itself is off already.
        CHECK(canvas->ChildCount() == 3);
        // Looking for the name must still lead to the real object and not to the one that fades.
        CHECK(canvas->Find("Cover") == cover);
        CHECK(hearsBelow());
        Pass(0.3f);
        CHECK(canvas->ChildCount() == 2);
        // The fades must leave the alpha of the recipe alone, or it would drift with each switch.
        CHECK(cover->Get<CanvasGroup>()->alpha == 0.5f);
    }
}

TEST_CASE_FIXTURE(InterfaceRun, "a likeness looks like its original") {
    // One tile with a sample of what a likeness has to copy: an arc, a cut grey sprite, wrapped
    // text, a mask with an icon larger than itself, and a tint in a child without a rectangle of
    // its own.
    const Recipe recipe({JsonValue::ParseContent(R"({
        "name": "Tile", "active": false, "RectTransform": { "width": 800, "height": 1200 }, "Plate": { "style": "card" },
        "children": [
            { "name": "Ring", "RectTransform": { "left": 50, "top": 50, "width": 300, "height": 300 },
              "Plate": { "style": "button.go", "arcWidth": 50, "arcTo": 0.6 } },
            { "name": "Half", "RectTransform": { "right": 50, "top": 50, "width": 300, "height": 200 },
              "Image": { "sprite": "coin", "keepsShape": false, "grey": 1, "part": [0, 0, 0.5, 1] } },
            { "name": "Text", "RectTransform": { "left": 50, "right": 50, "top": 400, "height": 300 },
              "Label": { "text": "one two three four five six", "align": "Left", "anchor": "Top", "inset": 60, "wraps": true } },
            { "name": "Window", "RectTransform": { "left": 50, "bottom": 50, "width": 300, "height": 300 }, "Mask": {},
              "children": [{ "name": "Icon", "RectTransform": { "width": 500, "height": 500 }, "Image": { "sprite": "heart" } }] },
            { "name": "Whole", "Image": { "color": [1, 0, 0, 0.3], "inset": 20 } }
        ] })")});
    // A quarter of the usual size in both directions, which keeps the pictures small.
    Display::SetSize(270, 480);
    Element("Ground", canvas, {.left = 0, .right = 0, .top = 0, .bottom = 0})->object->AddComponent<Plate>();
    Object* tile = recipe.Create(canvas).front();
    tile->SetActive(true);
    Frame(0.02f);
    const Pixels original = Photograph();
    Object* likeness = MakeLikeness(tile, canvas);
    // Off before the second photograph, so that the likeness alone is seen.
    tile->SetActive(false);
    Frame(0.02f);
    // Compared byte by byte: a single pixel that differs fails.
    CHECK(Photograph().rgba == original.rgba);
    // Until now it was drawn in its parent's rectangle. Its own has the same size, so the original
    // still looks the same, but the likeness must follow a component that came later.
    tile->Find("Whole")->AddComponent<RectTransform>()->SetSize({800, 1200});   // as a layout does
    UpdateLikeness(likeness, tile);
    Frame(0.02f);
    CHECK(Photograph().rgba == original.rgba);
}

TEST_CASE("the back key that meets a popup on its way out doesn't close it again when it next opens") {
    InterfaceRun run;
    Popup* popup = LoadAsset<Template>("UI/Popup")->CreateAs<Popup>(run.canvas);
    run.Pass(0.1f);
    // Without a back key in the template the presses below would prove nothing.
    REQUIRE(popup->object->GetInChildren<BackKey>());
    const auto pressBack = [&] {
        for (const bool isDown : {true, false}) InputSource::Key(KeyCode::Back, isDown);
        run.Frame(0.02f);
    };
    pressBack();
    // It counts as closed from the press on, although its object stays active until it has moved
    // out. The loop keeps pressing for as long as that lasts.
    CHECK_FALSE(popup->IsOpen());
    while (popup->object->IsActive()) pressBack();
    popup->Open();
    // A press that was kept from the way out would have closed it by now.
    run.Pass(0.4f);
    CHECK(popup->IsOpen());
}

TEST_CASE("the back key takes back what came last, and leaves what stands beside it") {
    InterfaceRun run;
    Button* banner = MakeButton("CloseBanner", run.canvas, {.left = 0, .top = 0, .width = 200, .height = 200});
    Button* menu = MakeButton("Menu", run.canvas, {.right = 0, .top = 0, .width = 200, .height = 200});
    // Switched on one after the other with a frame between them, so the banner is the newer one,
    // although it was made first.
    for (Button* button : {menu, banner}) {
        button->object->SetActive(false);
        button->object->AddComponent<BackKey>();
        button->object->SetActive(true);
        run.Frame(0.02f);
    }
    banner->onClick.Add(+[] { FindObject("CloseBanner")->SetActive(false); });
    // The first press goes to the banner, which closes; the second finds it gone and goes to the
    // menu.
    for (const int expected : {1, 2}) {
        for (const bool isDown : {true, false}) InputSource::Key(KeyCode::Back, isDown);
        run.Pass(0.1f);
        CHECK(presses == expected);
        CHECK_FALSE(banner->object->IsActive());
    }
}

TEST_CASE("confetti falls over a popup, under what comes after it, and within the masks around it") {
    InterfaceRun run;
    // A quarter of 1080 x 1920, so lengths of the interface are divided by 4 in the picture.
    Display::SetSize(270, 480);
    Object* ground = Element("Ground", run.canvas, {.left = 0, .right = 0, .top = 0, .bottom = 0})->object;
    ground->AddComponent<Plate>()->SetStyle("timer");
    auto* confetti = Element("Confetti", run.canvas, {})->object->AddComponent<Particles>();
    confetti->look.shape = ParticleShape::Square;
    // A single large piece that stands still: 600 across are 150 pixels around the middle of the
    // picture.
    confetti->look.burst = 1;
    confetti->look.life = {5, 5};
    confetti->look.size = {600, 600};
    confetti->look.speed = {0, 0};
    confetti->Restart();
    // Made after the confetti, so it lies over it. Its 900 cover the upper 225 rows.
    Object* card = Element("Card", run.canvas, {.left = 0, .right = 0, .top = 0, .height = 900})->object;
    card->AddComponent<Plate>()->SetStyle("timer");
    run.Pass(0.1f);
    const Pixels picture = Photograph();
    // Four bytes for a pixel, red first, with the rows counted from the top.
    const auto red = [&](int x, int y) { return int(picture.rgba[(size_t(y) * 270 + x) * 4]); };
    CHECK(red(135, 270) > 200);                 // white paper on ink
    // Row 200 is still on the card, which hides the piece there.
    CHECK(red(135, 200) < 80);
    // A corner that the piece doesn't reach shows the ground.
    CHECK(red(10, 470) < 80);

    // Keeps 540 free on the right, so the mask ends in the middle, at column 135.
    Object* window = Element("Window", run.canvas, {.left = 0, .right = 540, .top = 0, .bottom = 0})->object;
    window->AddComponent<Mask>();
    confetti->object->SetParent(window);
    const Pixels masked = Photograph();
    const auto maskedRed = [&](int x) { return int(masked.rgba[(size_t(270) * 270 + size_t(x)) * 4]); };
    // Columns 125 and 145 lie on the two sides of the mask's edge.
    CHECK(maskedRed(125) > 200);
    CHECK(maskedRed(145) < 80);
}

TEST_CASE("a bar that is put somewhere and fills up at once begins there") {
    InterfaceRun run;
    auto* bar = Element("Bar", run.canvas, {.width = 210, .height = 30})->object->AddComponent<ProgressBar>();
    const RectTransform* fill = Element("Fill", bar->object, {.left = 5, .width = 200});
    bar->Set(0.8f);
    run.Pass(0.1f);
    // 0.8 of the fill's own 200, not of the bar's 210.
    CHECK(fill->Size().x == doctest::Approx(160));
    bar->Set(0.2f);
    // Sent in the same frame as the jump to 0.2, so it has to start at 40. Starting from the 160
    // last shown would fail the check below 50.
    bar->Set(0.6f, 1);
    run.Pass(0.02f);
    CHECK(fill->Size().x < 50);
    run.Pass(1);
    CHECK(fill->Size().x == doctest::Approx(120));
}

TEST_CASE("amounts count up with their thousands apart") {
    InterfaceRun run;
    auto* label = Element("Coins", run.canvas, {})->object->AddComponent<Label>();
    UiMoves::Count(label, 900, 1250300, 0.5f);
    run.Pass(0.6f);
    // The thousands are parted by spaces that don't break, so an amount isn't torn over two lines.
    CHECK(label->text == "1\u00A0250\u00A0300");
    // The minus doesn't count as a digit; otherwise a gap would follow it here.
    CHECK(ThousandsApart(-999) == "-999");
    CHECK(ThousandsApart(-1000) == "-1\u00A0000");
}

TEST_CASE("a finger reaches the nearest thing of the scene, unless the interface lies over it") {
    InterfaceRun run;
    Object* eye = Object::Create("Eye");
    // The finger's ray starts from the camera that bears this tag.
    eye->tag = "MainCamera";
    eye->AddComponent<Camera>();
    Object* house = Object::Create("House");
    auto* bell = house->AddComponent<Bell>();
    Object* wall = Object::Create("Wall", house);           // touched, its parent hears it
    wall->SetPosition({0, 0, 10});
    wall->AddComponent<Collider>();
    // In line with the wall but 2 further away, so it would ring if the ray went on through the
    // wall.
    Object* behind = Object::Create("Behind");
    behind->SetPosition({0, 0, 12});
    behind->AddComponent<Collider>();
    auto* hiddenBell = behind->AddComponent<Bell>();
    run.Frame(0.02f);
    CHECK(UiTest::Press("Wall"));
    run.Frame(0.02f);
    CHECK(bell->rings == 1);
    CHECK(hiddenBell->rings == 0);
    // This tap misses the wall; the one after it meets the lid, which is made in between.
    UiTest::Tap({100, 100});
    Element("Lid", run.canvas, {.width = 300, .height = 300})->object->AddComponent<Plate>();
    UiTest::Tap({540, 960});
    run.Pass(0.04f);                            // each tap has a frame of its own
    CHECK(bell->rings == 1);
    CHECK(UiTest::WhatCovers("Wall") == "Canvas/Lid covers it");
}

TEST_CASE_FIXTURE(InterfaceRun, "texts that don't fit, lack a letter or aren't translated are named") {
    Texts::Select("de");
    // Waits for the language, so the checks don't run against texts that are still on their way.
    Texts::FinishLoading();
    Object* object = Element("Title", canvas, {.width = 300, .height = 80})->object;
    Label* label = object->AddComponent<Label>();
    // The label is shown for a moment before the problems are gathered, since whether a text fits
    // is known once it has been laid out.
    const auto problemsOf = [&](std::string text) {
        label->SetText(text);
        Pass(0.02f);
        return Join(UiTest::TextProblems(), "\n");
    };
    CHECK(problemsOf(Texts::Find("UIs", "Play", "Play")) == "");
    // Sixty wide letters in 300 x 80 have to shrink. The exact size isn't checked, as it depends
    // on the font.
    CHECK(problemsOf(std::string(60, 'W')).find("fits only at") != std::string::npos);
    CHECK(problemsOf("\u0E01") == "Canvas/Title \"\u0E01\": no font has the letter U+0E01");
    // The key is unknown, so the fallback "Hi" is shown and the missing entry is named with its
    // table.
    CHECK(problemsOf(Texts::Find("UIs", "Unheard", "Hi")) == "Canvas/Title \"Hi\": UIs/Unheard has no entry in \"de\"");
}

TEST_CASE_FIXTURE(InterfaceRun, "what drifts and hops at rest stays where its layout, or a move, has put it") {
    Object* cloud = Element("Cloud", canvas, {.left = -130, .bottom = 33.3f, .width = 620, .height = 347})->object;
    Pass(0.02f);
    // Taken after the layout and before the motion is added, so this is the true place of rest.
    const Vector3 home = cloud->LocalPosition();
    auto* motion = cloud->AddComponent<IdleMotion>();
    motion->drift = 20;
    motion->height = 10;
    motion->squash = 0.1f;
    motion->seconds = 0.7f;
    motion->hops = true;
    float furthest = 0;
    // 500 frames are 10 s, long enough to see the drift and many hops of 0.7 s.
    for (int frame = 0; frame < 500; frame++) {
        Frame(0.02f);
        furthest = std::max(furthest, glm::distance(cloud->LocalPosition(), home));
    }
    CHECK(furthest > 15);
    // A drift of 20 and a hop of 10 at right angles to it reach about 22.4 at most, the root of
    // 500. More would mean that the offsets pile up.
    CHECK(furthest < 23);
    // Moves the same object while it hops. The motion has to add itself to the tween's position
    // and not overwrite it.
    Tweens::LocalMoveY(cloud, home.y + 300, 0.5f);
    Pass(2);
    // Switching it off has to take back the offset and the squash of the moment.
    cloud->SetActive(false);
    CHECK(glm::distance(cloud->LocalPosition(), home + Vector3(0, 300, 0)) < 0.5f);
    CHECK(glm::distance(cloud->LocalScale(), Vector3(1)) < 0.001f);
}
