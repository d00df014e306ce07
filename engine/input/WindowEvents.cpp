#include "engine/input/WindowEvents.h"

#include "engine/input/Input.h"
#include "engine/input/TypedText.h"
#include "engine/platform/Display.h"
#include "engine/scene/Run.h"
#include <SDL2/SDL.h>
#include <algorithm>

// By what stands on the key; by its place where that is of another alphabet, or a digit only with Shift.
static KeyCode KeyOf(const SDL_Keysym& pressed) {
    const SDL_Keycode key = pressed.sym;
    const auto within = [&](SDL_Keycode first, SDL_Keycode last) { return key >= first && key <= last; };
    if (within(SDLK_a, SDLK_z)) return KeyCode(int(KeyCode::A) + key - SDLK_a);
    if (within(SDLK_0, SDLK_9)) return KeyCode(int(KeyCode::Digit0) + key - SDLK_0);
    if (within(SDLK_F1, SDLK_F12)) return KeyCode(int(KeyCode::F1) + key - SDLK_F1);
    switch (key) {
        case SDLK_AC_BACK:
        case SDLK_ESCAPE: return KeyCode::Back;
        case SDLK_RETURN:
        case SDLK_KP_ENTER: return KeyCode::Return;
        case SDLK_SPACE: return KeyCode::Space;
        case SDLK_TAB: return KeyCode::Tab;
        case SDLK_LEFT: return KeyCode::Left;
        case SDLK_RIGHT: return KeyCode::Right;
        case SDLK_UP: return KeyCode::Up;
        case SDLK_DOWN: return KeyCode::Down;
        case SDLK_LSHIFT:
        case SDLK_RSHIFT: return KeyCode::Shift;
        case SDLK_LCTRL:
        case SDLK_RCTRL: return KeyCode::Control;
        case SDLK_LALT:
        case SDLK_RALT: return KeyCode::Alt;
        case SDLK_DELETE:
        case SDLK_BACKSPACE: return KeyCode::Delete;
        default: break;
    }
    const SDL_Scancode place = pressed.scancode;
    if (key > 127 && place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z)
        return KeyCode(int(KeyCode::A) + place - SDL_SCANCODE_A);
    if (place >= SDL_SCANCODE_1 && place <= SDL_SCANCODE_0)
        return KeyCode(int(KeyCode::Digit0) + (place - SDL_SCANCODE_1 + 1) % 10);
    return KeyCode::None;
}

// From a window's share, y down, to the display's pixels, y up.
static Vector2 OnDisplay(float x, float y) { return Vector2(x, 1 - y) * Display::Size(); }
static Vector2 OfMouse(Uint32 window, int x, int y) {
    int width = 1, height = 1;
    if (SDL_Window* known = SDL_GetWindowFromID(window)) SDL_GetWindowSize(known, &width, &height);
    return OnDisplay((float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height));
}

namespace {
struct Finger {
    SDL_FingerID id = 0;
    bool isDown = false;
};
}
static Finger fingers[10];

// The system numbers touches as it likes, often ever higher; here each finger has the lowest free number from 1, for 0
// is the mouse. None (-1) for one that didn't come down.
static int NumberOf(const SDL_TouchFingerEvent& touch) {
    const auto find = [&](auto fits) { return std::find_if(std::begin(fingers) + 1, std::end(fingers), fits); };
    Finger* finger = find([&](const Finger& each) { return each.isDown && each.id == touch.fingerId; });
    if (finger == std::end(fingers) && touch.type == SDL_FINGERDOWN)
        finger = find([](const Finger& each) { return !each.isDown; });
    if (finger == std::end(fingers)) return -1;
    *finger = {touch.fingerId, touch.type != SDL_FINGERUP};
    return int(finger - fingers);
}

// Nobody may hear of fingers that are lifted meanwhile: they leave their numbers to others.
static void PutAway(Run& run) {
    run.Pause(true);
    std::fill(std::begin(fingers), std::end(fingers), Finger());
}

static void Handle(const SDL_Event& event, Run& run) {
    switch (event.type) {
        case SDL_QUIT:                          // whoever closes the game leaves it first, as on a phone
            PutAway(run);
            return Run::RequestQuit();
        case SDL_APP_WILLENTERBACKGROUND: return PutAway(run);
        case SDL_APP_DIDENTERFOREGROUND: return run.Pause(false);
        case SDL_WINDOWEVENT:
            switch (event.window.event) {
                case SDL_WINDOWEVENT_MINIMIZED: return PutAway(run);
                case SDL_WINDOWEVENT_RESTORED:
                case SDL_WINDOWEVENT_MAXIMIZED: return run.Pause(false);
                case SDL_WINDOWEVENT_FOCUS_GAINED:
                    run.Pause(false);           // whatever the system has told of its return, or not
                    return run.Focus(true);
                case SDL_WINDOWEVENT_FOCUS_LOST: return run.Focus(false);
            }
            return;
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            if (!event.key.repeat) InputSource::Key(KeyOf(event.key.keysym), event.type == SDL_KEYDOWN);
            return;
        case SDL_TEXTINPUT: return TypedText::Add(event.text.text);
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP: {
            if (event.button.button != SDL_BUTTON_LEFT || event.button.which == SDL_TOUCH_MOUSEID) return;
            const Vector2 position = OfMouse(event.button.windowID, event.button.x, event.button.y);
            return event.type == SDL_MOUSEBUTTONDOWN ? InputSource::PointerDown(0, position)
                                                     : InputSource::PointerUp(0, position);
        }
        case SDL_MOUSEMOTION:
            if (event.motion.which != SDL_TOUCH_MOUSEID)
                InputSource::PointerMove(0, OfMouse(event.motion.windowID, event.motion.x, event.motion.y));
            return;
        case SDL_MOUSEWHEEL: {
            const bool isFlipped = event.wheel.direction == SDL_MOUSEWHEEL_FLIPPED;
            return InputSource::Wheel(isFlipped ? -event.wheel.preciseY : event.wheel.preciseY);
        }
        case SDL_FINGERDOWN:
            return InputSource::PointerDown(NumberOf(event.tfinger), OnDisplay(event.tfinger.x, event.tfinger.y));
        case SDL_FINGERMOTION:
            return InputSource::PointerMove(NumberOf(event.tfinger), OnDisplay(event.tfinger.x, event.tfinger.y));
        case SDL_FINGERUP:
            return InputSource::PointerUp(NumberOf(event.tfinger), OnDisplay(event.tfinger.x, event.tfinger.y));
    }
}

void HandleWindowEvents(Run& run) {
    // Without a window, too: a signal to end is a wish to quit.
    static const int isReady = SDL_InitSubSystem(SDL_INIT_EVENTS);
    if (isReady != 0) return;
    SDL_Event event;
    if (run.IsPaused() && SDL_WaitEventTimeout(&event, 200)) Handle(event, run);
    while (SDL_PollEvent(&event)) Handle(event, run);
}
