/*
 * Queues touches, wheel steps and keys and, once a frame, turns them into the state that Input
 * reports and into pointer messages for scene objects. InputSource only appends to the queue. The
 * frame step first clears what lasts one frame, then handles messages in order until one clicks
 * something or would hide a press that nobody has had time to see; the rest waits for the next
 * frame. For each finger, PressDown, Move and LiftUp remember who took the press and who is
 * dragged, so that later messages reach the same objects.
 */
#include "engine/input/Input.h"

#include "engine/base/PerRun.h"
#include "engine/platform/Display.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Object.h"
#include "engine/scene/Run.h"
#include "engine/scene/SceneRuntime.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <optional>

constinit TouchLayer* TouchLayer::first = nullptr;

namespace {
// The order of the kinds matters, as they are compared by size: up to Cancel they belong to a
// finger, Up and Cancel both lift it, and from KeyDown on the id is a key code.
struct Message {
    enum Kind : uint8_t { Down, Move, Up, Cancel, Wheel, KeyDown, KeyUp } kind;
    int id = 0;
    Vector2 position{0};                        // of a wheel: its steps
};

// Messages climb to the first object that listens, so holder and dragged may be two different
// ancestors of pressed: a button, say, and the list around it.
struct Finger {
    int id = 0;
    bool isDown = false, isDragging = false;
    Vector2 position{0}, pressPosition{0};
    Ref<Object> pressed;                        // what lay under it when it came down
    Ref<Object> holder;                         // who took that
    Ref<Object> dragged, entered;

    PointerEvent Event(Vector2 delta, Object* target) const { return {id, position, delta, pressPosition, target}; }
};

struct InputState {
    std::vector<Message> waiting;
    Finger fingers[10];
    // The finger that came down while no other was; position and wentUp follow it alone.
    int primary = 0;
    Vector2 position{0};
    bool wentDown = false, wentUp = false, isOnWindow = false;
    std::vector<Vector2> presses;               // but those on a window above the interface
    float wheelTurned = 0;
    bool keys[size_t(KeyCode::Count)] = {}, newKeys[size_t(KeyCode::Count)] = {};
    bool isInterfaceEnabled = true;
};
}
static constinit PerRun<InputState> state;

// Sorted once, on first use, with the lowest order in front: windows below 0, then the interface
// at 0, then whatever lies behind it.
static const std::vector<const TouchLayer*>& Layers() {
    static const std::vector<const TouchLayer*> layers = [] {
        std::vector<const TouchLayer*> all;
        for (const TouchLayer* layer = TouchLayer::first; layer; layer = layer->next) all.push_back(layer);
        std::sort(all.begin(), all.end(), [](const TouchLayer* a, const TouchLayer* b) { return a->order < b->order; });
        return all;
    }();
    return layers;
}

// Asks the interface layer alone, so neither a window above it nor a disabled interface changes
// the answer.
static std::vector<Object*> InterfaceUnder(Vector2 position, bool onlyFirst) {
    for (const TouchLayer* layer : Layers())
        if (layer->order == 0) return layer->find(position, onlyFirst);
    return {};
}

// A testers' window lies above the interface.
static bool IsOnWindow(Vector2 position) {
    return std::any_of(Layers().begin(), Layers().end(),
        [&](const TouchLayer* layer) { return layer->order < 0 && !layer->find(position, true).empty(); });
}

// A disabled interface still covers what lies behind it: where it has an element the answer is
// none, not the next layer's find.
static Object* Under(Vector2 position) {
    for (const TouchLayer* layer : Layers())
        if (const std::vector<Object*> found = layer->find(position, true); !found.empty())
            return layer->order == 0 && !state->isInterfaceEnabled ? nullptr : found.front();
    return nullptr;
}

// To the first one on the way up that listens; none when nobody does.
static Object* SendUp(Object* from, PointerMessage message, const PointerEvent& event) {
    for (Ref<Object> at = from; at; at = at ? at->Parent() : nullptr)  // a start that the touch brings may end it
        if (SceneRuntime::Send(at, message, event)) return at;
    return nullptr;
}
static void SendTo(Object* to, PointerMessage message, const PointerEvent& event) {
    if (to) SceneRuntime::Send(to, message, event);
}

// Nothing is sent while the pointer moves among the children of the entered object. Otherwise the
// old one gets its Exit before the new one gets Enter.
static void EnterAndExit(Finger& finger, Object* under, const PointerEvent& event) {
    if (finger.entered && under && under->IsChildOf(finger.entered)) return;
    SendTo(finger.entered, PointerMessage::Exit, event);
    finger.entered = under ? SendUp(under, PointerMessage::Enter, event) : nullptr;
}

// Relies on Handle having called Move, which has already put finger.position at the place of the
// press.
static void PressDown(Finger& finger) {
    finger.isDown = true;
    finger.isDragging = false;
    finger.pressPosition = finger.position;
    finger.pressed = Under(finger.position);
    finger.holder = finger.dragged = nullptr;
    const PointerEvent event = finger.Event(Vector2(0), finger.pressed);
    EnterAndExit(finger, finger.pressed, event);
    if (finger.pressed) finger.holder = SendUp(finger.pressed, PointerMessage::Down, event);
}

static void Move(Finger& finger, Vector2 position) {
    const Vector2 delta = position - finger.position;
    // A finger that keeps still gets no Enter or Exit, even when the screen changes beneath it,
    // until it moves again.
    if (delta == Vector2(0)) return;
    finger.position = position;
    Object* under = Under(position);
    const PointerEvent event = finger.Event(delta, under);
    EnterAndExit(finger, under, event);
    // Who presses a button seldom holds quite still, and a mouse in a small window even less.
    const float threshold = std::max(10.0f, 20 * std::min(Display::Size().x / 1080, Display::Size().y / 1920));
    // On a display of 1080 by 1920 the threshold is 20, on 2160 by 3840 it is 40, and from 540 by
    // 960 downwards it stays 10. The distance is taken from the press, not from the last step, so
    // a slow drag adds up too.
    if (finger.isDown && !finger.isDragging && glm::length(position - finger.pressPosition) > threshold) {
        finger.isDragging = true;
        if (finger.pressed) finger.dragged = SendUp(finger.pressed, PointerMessage::DragBegin, event);
        if (finger.dragged && finger.dragged != finger.holder) {  // a list moves: its button is let go
            SendTo(finger.holder, PointerMessage::Up, event);
            // Without pressed, LiftUp sends no Click, so scrolling a list by one of its buttons
            // doesn't set the button off. When the holder itself is dragged, or nobody is, pressed
            // stays and a click remains possible.
            finger.holder = finger.pressed = nullptr;
        }
    }
    // The move that begins a drag also sends its first Drag. Its delta is the last step only; the
    // way since the press follows from pressPosition.
    if (finger.isDragging) SendTo(finger.dragged, PointerMessage::Drag, event);
}

// True: something was clicked.
static bool LiftUp(Finger& finger, bool clicks) {
    Object* under = Under(finger.position);
    const PointerEvent event = finger.Event(Vector2(0), under);
    finger.isDown = false;
    SendTo(finger.holder, PointerMessage::Up, event);
    // A finger may slide within the object that took the press and still click: down on a button's
    // label and up on its icon counts. If nobody took it, the finger must lift over the pressed
    // object.
    const Object* area = finger.holder ? finger.holder : finger.pressed;
    const bool isClick = clicks && finger.pressed && area && under && under->IsChildOf(area) &&
                         SendUp(finger.pressed, PointerMessage::Click, event);
    if (finger.isDragging) SendTo(finger.dragged, PointerMessage::DragEnd, event);
    if (finger.id != 0) EnterAndExit(finger, nullptr, event);  // the mouse stays where it is
    return isClick;
}

// True: something was clicked.
static bool Handle(const Message& message) {
    InputState& now = state;
    if (message.kind == Message::Wheel) {
        now.wheelTurned += message.position.y;
        return false;
    }
    if (message.kind >= Message::KeyDown) {
        const bool isDown = message.kind == Message::KeyDown;
        // A repeated KeyDown of a key that is already held doesn't count as new.
        if (isDown && !now.keys[message.id]) now.newKeys[message.id] = true;
        now.keys[message.id] = isDown;
        return false;
    }
    Finger& finger = now.fingers[message.id];
    finger.id = message.id;
    // A second Down without an Up between presses nothing, and an Up after a Cancel lifts nothing.
    const bool comesDown = message.kind == Message::Down && !finger.isDown,
               goesUp = message.kind >= Message::Up && finger.isDown;
    // Must come before PressDown, which marks this finger as down; until then a count of 0 means
    // that it is the first.
    if (comesDown && Input::PointersDown() == 0) {
        now.primary = message.id;
        now.wentDown = true;
        now.isOnWindow = IsOnWindow(message.position);
    }
    if (comesDown && !IsOnWindow(message.position)) now.presses.push_back(message.position);
    if (message.id == now.primary) {
        now.position = message.position;
        now.wentUp |= goesUp;
    }
    // Comes first because PressDown and LiftUp both look under finger.position. The last step of a
    // drag is thus sent as Drag before its DragEnd.
    Move(finger, message.position);
    if (comesDown) PressDown(finger);
    // A Cancel lifts the finger as an Up does, but never clicks.
    return goesUp && LiftUp(finger, message.kind == Message::Up);
}

// Whoever asks where the pointer came down does so later in the frame: until then it stays there. Several taps, or a
// tap and a move, come between two frames where these are slow.
static bool WouldHidePress(const Message& message) {
    if (!state->wentDown || message.kind > Message::Cancel) return false;
    if (message.kind == Message::Down) return Input::PointersDown() == 0;
    return message.id == state->primary && message.position != state->position;
}

static FrameStep handleInput(FramePhase::Input, 0, "touches and keys", [] {
    InputState& now = state;
    // Cleared before the loop: a wentDown left from the last frame would hold messages back again.
    // This way the first message in the queue always gets handled.
    now.wentDown = now.wentUp = false;
    now.presses.clear();
    now.wheelTurned = 0;
    std::fill(std::begin(now.newKeys), std::end(now.newKeys), false);
    // Taken out whole, as listeners may cause new messages while these are handled. Those gather
    // in the emptied queue, and the leftovers go back in front of them.
    const std::vector<Message> messages = std::exchange(now.waiting, {});
    auto next = messages.begin();
    // A message that would hide a press is not yet stepped over and stays for the next frame; one
    // that clicked is, and isn't handled twice.
    while (next != messages.end() && !WouldHidePress(*next) && !Handle(*next++)) {
    }
    // A click may open or close a screen, which the next touch must find in its place.
    now.waiting.insert(now.waiting.begin(), next, messages.end());
});

// Who lifts a finger while the game is minimised may do so unseen; so may one whose touch still waits for its frame.
static void LetAllGo() {
    std::optional<Vector2> places[10];          // of those that would stay down
    // Begins with the fingers that are down now and plays the queue through without handling it.
    // With finger 1 down and "Up 1, Down 2" waiting, only finger 2 gets a Cancel.
    for (const Finger& finger : state->fingers)
        if (finger.isDown) places[finger.id] = finger.position;
    for (const Message& message : state->waiting) {
        if (message.kind > Message::Cancel) continue;
        std::optional<Vector2>& place = places[message.id];
        if (message.kind >= Message::Up) place.reset();
        else if (place || message.kind == Message::Down) place = message.position;
    }
    // These line up behind the waiting messages, so each finger first goes through what it did,
    // then ends at its last known place.
    for (int id = 0; id < 10; id++)
        if (places[id]) InputSource::PointerCancel(id, *places[id]);
}
static StartupHook letGoAtPause(StartupPhase::Earliest, 0, "fingers", [] {
    Run::pauseChanged->Add(+[](bool isPaused) {
        if (isPaused) LetAllGo();
    });
});

bool Input::PointerWentDown() { return state->wentDown && !state->isOnWindow; }
bool Input::PointerWentDownAnywhere() { return state->wentDown; }
const std::vector<Vector2>& Input::Presses() { return state->presses; }
bool Input::PointerWentUp() { return state->wentUp; }
// About the primary finger only: when it lifts while a second one stays, this is false though
// PointersDown gives 1.
bool Input::IsPointerDown() { return state->fingers[state->primary].isDown; }
Vector2 Input::PointerPosition() { return state->position; }
int Input::PointersDown() {
    return int(std::count_if(
        std::begin(state->fingers), std::end(state->fingers), [](const Finger& finger) { return finger.isDown; }));
}
float Input::WheelTurned() { return state->wheelTurned; }
bool Input::KeyWentDown(KeyCode key) { return state->newKeys[size_t(key)]; }
bool Input::IsKeyDown(KeyCode key) { return state->keys[size_t(key)]; }
std::vector<Object*> Input::ElementsAt(Vector2 position) { return InterfaceUnder(position, false); }
Object* Input::ElementAt(Vector2 position) {
    const std::vector<Object*> found = InterfaceUnder(position, true);
    return found.empty() ? nullptr : found.front();
}
// Only Under heeds this; ElementAt and ElementsAt go on finding elements. A button held at that
// moment still gets its Up, but no Click, as Under no longer finds it.
void Input::SetInterfaceEnabled(bool enabled) { state->isInterfaceEnabled = enabled; }
bool Input::IsInterfaceEnabled() { return state->isInterfaceEnabled; }

// Other ids are dropped, since Handle uses them as an index into the ten fingers.
static void Wait(Message::Kind kind, int id, Vector2 position) {
    if (id >= 0 && id < 10) state->waiting.push_back({kind, id, position});
}
void InputSource::PointerDown(int id, Vector2 position) { Wait(Message::Down, id, position); }
void InputSource::PointerMove(int id, Vector2 position) { Wait(Message::Move, id, position); }
void InputSource::PointerUp(int id, Vector2 position) { Wait(Message::Up, id, position); }
void InputSource::PointerCancel(int id, Vector2 position) { Wait(Message::Cancel, id, position); }
void InputSource::Wheel(float steps) { Wait(Message::Wheel, 0, {0, steps}); }
// Goes past Wait, whose limit of ten is meant for fingers; Handle uses the code as an index into
// keys.
void InputSource::Key(KeyCode key, bool down) {
    state->waiting.push_back({down ? Message::KeyDown : Message::KeyUp, int(key)});
}
