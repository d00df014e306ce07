/*
 * Pushes made-up SDL events into the real queue and checks what Input and the run answer. An event
 * passes two stages: HandleWindowEvents takes it off the queue, and only the next Frame shows
 * touches, keys and the wheel to Input, whereas pausing and quitting show at once. The table of
 * finger numbers outlives a Run, so a finger left down by one test would still hold its number in
 * the next.
 */
#include "engine/input/Input.h"
#include "engine/input/WindowEvents.h"
#include "engine/scene/Run.h"
#include <SDL2/SDL.h>
#include <doctest/doctest.h>

static void Touch(Run& run, Uint32 type, SDL_FingerID finger) {
    SDL_Event event{};
    event.tfinger.type = type;
    event.tfinger.fingerId = finger;
    event.tfinger.x = event.tfinger.y = 0.5f;
    SDL_PushEvent(&event);
    HandleWindowEvents(run);
    run.Frame(1.0f / 60);
}

TEST_CASE("a touch screen answers however the system numbers its touches") {
    Run run({.firstScene = "", .isHeadless = true});
    // The first call starts SDL's events, so it comes before anything is pushed.
    HandleWindowEvents(run);
    for (SDL_FingerID finger : {0, 1, 12, 13, 4'000'000}) {
        CAPTURE(finger);
        Touch(run, SDL_FINGERDOWN, finger);
        CHECK(Input::PointerWentDown());
        // The first finger holds number 1, so this one gets 2, whatever the system calls them.
        Touch(run, SDL_FINGERDOWN, finger + 100);
        CHECK(Input::PointersDown() == 2);
        Touch(run, SDL_FINGERUP, finger);
        CHECK(Input::PointerWentUp());
        Touch(run, SDL_FINGERUP, finger + 100);
        CHECK(Input::PointersDown() == 0);
    }
}

TEST_CASE("fingers that are lifted unseen, while the game is minimised, keep no later one away") {
    Run run({.firstScene = "", .isHeadless = true});
    HandleWindowEvents(run);
    // Twelve fingers are more than the nine numbers to give away: if minimising didn't free them,
    // the tenth would get -1.
    for (SDL_FingerID finger = 1; finger <= 12; finger++) {
        CAPTURE(finger);
        SDL_Event news{};
        news.type = SDL_FINGERDOWN;
        news.tfinger.fingerId = finger;
        SDL_PushEvent(&news);
        news = {};
        news.type = SDL_WINDOWEVENT;
        for (const Uint8 change : {SDL_WINDOWEVENT_MINIMIZED, SDL_WINDOWEVENT_RESTORED}) {
            news.window.event = change;
            SDL_PushEvent(&news);
        }
        HandleWindowEvents(run);
        run.Frame(1.0f / 60);
        // All three events fell within one frame, so the press still counts though no finger is
        // left.
        CHECK(Input::PointerWentDown());
        CHECK(Input::PointersDown() == 0);
    }
}

TEST_CASE("a minimised game goes on as soon as its player is back, however the system tells of it") {
    Run run({.firstScene = "", .isHeadless = true});
    SDL_Event news{};
    news.type = SDL_WINDOWEVENT;
    for (const Uint8 change : {SDL_WINDOWEVENT_RESTORED, SDL_WINDOWEVENT_MAXIMIZED, SDL_WINDOWEVENT_FOCUS_GAINED}) {
        news.window.event = SDL_WINDOWEVENT_MINIMIZED;
        SDL_PushEvent(&news);
        HandleWindowEvents(run);
        CHECK(run.IsPaused());
        news.window.event = change;
        SDL_PushEvent(&news);
        // The event is queued already, so the wait of a paused run ends at once and not after 200
        // ms.
        HandleWindowEvents(run);
        CHECK_FALSE(run.IsPaused());
    }
}

TEST_CASE("shortcuts work on keyboards of other countries") {
    Run run({.firstScene = "", .isHeadless = true});
    HandleWindowEvents(run);
    // SDLK_a counts as A even on the place of Q. 0x444 lies above 127 and so goes by its place.
    // The place of 0 is 9 after that of 1, and (9 + 1) % 10 = 0. A comma is below 128 and stays
    // None even on a letter's place.
    const struct {
        SDL_Scancode place;
        SDL_Keycode letter;
        KeyCode key;
    } cases[] = {{SDL_SCANCODE_Q, SDLK_a, KeyCode::A}, {SDL_SCANCODE_A, 0x444, KeyCode::A},
        {SDL_SCANCODE_1, SDLK_AMPERSAND, KeyCode::Digit1}, {SDL_SCANCODE_0, 0xe0, KeyCode::Digit0},
        {SDL_SCANCODE_W, SDLK_COMMA, KeyCode::None}};
    for (const auto& [place, letter, key] : cases) {
        CAPTURE(place);
        SDL_Event event{};
        for (const Uint32 type : {SDL_KEYDOWN, SDL_KEYUP}) {
            event.type = type;
            event.key.keysym = {.scancode = place, .sym = letter, .mod = 0, .unused = 0};
            SDL_PushEvent(&event);
        }
        HandleWindowEvents(run);
        run.Frame(1.0f / 60);
        CHECK(Input::KeyWentDown(key));
    }
}

TEST_CASE("a mouse's wheel turns upwards whichever way the system counts") {
    Run run({.firstScene = "", .isHeadless = true});
    HandleWindowEvents(run);
    for (const bool isFlipped : {false, true}) {
        SDL_Event event{};
        event.type = SDL_MOUSEWHEEL;
        event.wheel.direction = isFlipped ? SDL_MOUSEWHEEL_FLIPPED : SDL_MOUSEWHEEL_NORMAL;
        // A flipped -1.5 is negated to 1.5.
        event.wheel.preciseY = isFlipped ? -1.5f : 1.5f;
        SDL_PushEvent(&event);
        HandleWindowEvents(run);
        run.Frame(1.0f / 60);
        CHECK(Input::WheelTurned() == 1.5f);
        // A turn counts for one frame, without any event to end it.
        run.Frame(1.0f / 60);
        CHECK(Input::WheelTurned() == 0);
    }
}

TEST_CASE("a game whose window is closed is left before it ends: a level given up so costs what leaving it costs") {
    Run run({.firstScene = "", .isHeadless = true});
    HandleWindowEvents(run);
    SDL_Event event{};
    event.type = SDL_QUIT;
    SDL_PushEvent(&event);
    HandleWindowEvents(run);
    CHECK(run.IsPaused());
    CHECK(run.WantsToQuit());
}
