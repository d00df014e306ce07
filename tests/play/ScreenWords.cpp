// What a player does with fingers and keys, and sees on the screen.
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/input/TypedText.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/ui/Button.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiTest.h"
#include "tests/play/PlayWords.h"

// A player waits this long for what is still on its way.
static constexpr float patience = 3;

// Of something in the scene: its middle.
static bool PointInScene(const std::string& name, Vector2& point) {
    const Object* thing = FindObject(name);
    const Camera* camera = Camera::Main();
    if (!thing || !camera || RectTransform::Of(thing)) return false;
    const auto* collider = thing->GetInChildren<Collider>();
    point = Vector2(camera->WorldToScreen(collider ? collider->WorldBounds().Center() : thing->Position()));
    return true;
}

static bool IsSettling(const std::string& name) {
    const Object* thing = UiTest::Find(name);
    const Button* button = thing ? thing->GetInParents<Button>() : nullptr;
    return button && button->IsSettling();
}

static Vector2 WaitForPoint(TestGame& game, const std::string& name) {
    Vector2 point{0};
    const auto isThere = [&] {
        return (UiTest::PointOf(name, point) && !IsSettling(name)) || PointInScene(name, point);
    };
    if (!game.RunUntil(isThere, patience)) throw PlayFailure(UiTest::WhatCovers(name));
    return point;
}

PLAY_WORD(press, "\"NAME\" # a finger presses what is named so, or shows that text") {
    UiTest::Tap(WaitForPoint(game, words.Text()));
    game.Frame();
}

// Where something is, by its name or in pixels from the lower left corner.
static Vector2 TakePoint(TestGame& game, PlayWords& words) {
    if (!words.NextIsNumber()) return WaitForPoint(game, words.Text());
    const float x = words.Number();
    return {x, words.Number()};
}

PLAY_WORD(drag, "\"NAME\"|X Y to \"NAME\"|X Y [SECONDS] # a finger comes down, moves and goes up") {
    const Vector2 from = TakePoint(game, words);
    words.Accept("to");
    const Vector2 to = TakePoint(game, words);
    const int steps = std::max(1, int((words.IsAtEnd() ? 0.3f : words.Seconds()) * 60));
    InputSource::PointerDown(0, from);
    for (int step = 1; step <= steps; step++) {
        game.Frame();
        InputSource::PointerMove(0, from + (to - from) * (float(step) / float(steps)));
    }
    game.Frame();
    InputSource::PointerUp(0, to);
    game.Frame();
}

PLAY_WORD(key, "NAME # presses a key: F1, Escape, A") {
    std::string name = words.Text();
    if (EqualsIgnoringCase(name, "Escape")) name = "Back";
    if (EqualsIgnoringCase(name, "Enter")) name = "Return";
    KeyCode key = KeyCode::None;
    if (!ParseEnum(name, key, true) || key == KeyCode::None) throw WrongWords("there is no key \"" + name + "\"");
    InputSource::Key(key, true);
    game.Frame();
    InputSource::Key(key, false);
    game.Frame();
}

PLAY_WORD(type, "\"TEXT\" # types into the field that was pressed") {
    TypedText::Add(words.Text());
    game.Frame();
}

PLAY_CONDITION(visible, "\"NAME\" # whether it is seen and nothing covers it") {
    return PlayValue::YesUnless(UiTest::WhatCovers(words.Text()));
}
PLAY_CONDITION(text, "\"NAME\" # what stands on it") { return UiTest::TextOf(words.Text()); }

// "fine", or what is wrong with the texts in view: one doesn't fit, lacks a letter or isn't translated.
PLAY_CONDITION(texts, "# \"fine\", or which text is cut or not translated") {
    const std::vector<std::string> problems = UiTest::TextProblems();
    return problems.empty() ? "fine" : Join(problems, "\n");
}
