/*
 * Chooses a state by switches and triggers and plays its keyed tracks and timed method calls. A
 * frame with news looks for a fitting state and begins it; a frame without news moves the present
 * state's time on, shows the tracks there and makes the calls that were passed. Values and methods
 * are reached by name through the type tables. Writing a value or calling a method can begin
 * another state in the middle of this work, so each step remembers the count in "begun" and stops
 * when it has changed.
 */
#include "engine/tween/Animator.h"

#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include <algorithm>
#include <cmath>

RECORD_TABLE(AnimatorKey, FIELD(time), FIELD(value), FIELD(ease));
RECORD_TABLE(AnimatorTrack, FIELD(object), FIELD(value), FIELD(keys));
RECORD_TABLE(AnimatorCall, FIELD(time), FIELD(method));
RECORD_TABLE(AnimatorState, FIELD(name), FIELD(when), FIELD(from), FIELD(next), FIELD(seconds), FIELD(loops),
    FIELD(tracks), FIELD(calls));
TYPE_TABLE(Animator, Component, FIELD(states), FIELD(speed), FIELD(isUnscaled));

// ---- switches and triggers

static bool Holds(const std::vector<std::string>& names, std::string_view name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

void Animator::SetTrigger(std::string_view name) {
    // Setting a trigger twice before it is used still counts once.
    if (!Holds(triggers, name)) triggers.emplace_back(name);
    hasNews = true;
}
void Animator::SetSwitch(std::string_view name, bool isOn) {
    // A switch that already stands this way is no news, so no search for a state follows.
    if (IsOn(name) == isOn) return;
    if (isOn) switches.emplace_back(name);
    else std::erase(switches, name);
    hasNews = true;
}
bool Animator::IsOn(std::string_view name) const { return Holds(switches, name); }

const std::string& Animator::State() const {
    // Static, so that the returned reference stays valid when no state has begun.
    static const std::string none;
    return present < 0 ? none : states[size_t(present)].name;
}

// Tells whether a state may begin now. It isn't a plain question: a trigger that fits is used up
// here, so it must be asked in order and only until the first yes, as find_if does.
bool Animator::Fits(const AnimatorState& state) {
    // Checked before the trigger, which therefore stays set while the animator is in another
    // state.
    if (!state.from.empty() && state.from != State()) return false;
    if (state.when.empty()) return present < 0;
    if (std::erase(triggers, state.when)) return true;
    // A switch stays on, so without this the present state would begin again at each piece of
    // news. A trigger, handled above, may restart the present state.
    const bool isPresent = present >= 0 && &state == &states[size_t(present)];
    return !isPresent && (state.when[0] == '!' ? !IsOn(std::string_view(state.when).substr(1)) : IsOn(state.when));
}

void Animator::FollowSwitches() {
    // Cleared before the search, so that a method called by the new state can set a switch and
    // have it followed in the next frame.
    hasNews = false;
    const auto next =
        std::find_if(states.begin(), states.end(), [&](const AnimatorState& state) { return Fits(state); });
    if (next != states.end()) Begin(*next, 0);
}

// ---- playing

bool Animator::Play(std::string_view state, float from) {
    const auto found =
        std::find_if(states.begin(), states.end(), [&](const AnimatorState& one) { return one.name == state; });
    if (found == states.end() || !IsActiveAndEnabled()) return false;
    Begin(*found, from);
    return true;
}

static const MemberInfo* FieldOf(const Component* component, std::string_view typeName, std::string_view field) {
    // The component's dynamic type is looked up, so a track may name a base type and reach the
    // field in a derived component.
    const TypeInfo *wanted = FindType(typeName), *type = FindType(typeid(*component));
    return wanted && type && type->IsA(*wanted) ? wanted->Find(field) : nullptr;
}

// Gives the present value as a list of numbers: one for a switch or a number, two to four for
// vectors and colors, as many as there are for a list. An empty result means that the field can't
// be moved, and Begin() refuses the track.
static std::vector<float> Read(const Living* target, const MemberInfo* field, std::string_view value) {
    if (!field) {
        const auto& object = static_cast<const Object&>(*target);
        if (value == "active") return {float(object.IsActiveSelf())};
        const Vector3 present = value == "position"   ? object.LocalPosition()
                                : value == "rotation" ? object.LocalEuler()
                                                      : object.LocalScale();
        return {present.x, present.y, present.z};
    }
    // The offset counts from the Component pointer, here and in Write(), hence the cast before the
    // bytes are counted.
    const void* place = reinterpret_cast<const char*>(static_cast<const Component*>(target)) + field->offset;
    switch (field->type->kind) {
        case ValueKind::Bool: return {float(*static_cast<const bool*>(place))};
        case ValueKind::Float:
        case ValueKind::Vector2:
        case ValueKind::Vector3:
        case ValueKind::Vector4:
        case ValueKind::Color: {
            const auto* numbers = static_cast<const float*>(place);
            const int count = field->type->kind == ValueKind::Float     ? 1
                              : field->type->kind == ValueKind::Vector2 ? 2
                              : field->type->kind == ValueKind::Vector3 ? 3
                                                                        : 4;
            return {numbers, numbers + count};
        }
        case ValueKind::List:
            if (field->type->element->kind == ValueKind::Float) return *static_cast<const std::vector<float>*>(place);
            return {};
        default: return {};
    }
}

// The counterpart of Read(). It indexes without checks and relies on Begin(), which admits only
// tracks whose keys have as many numbers as Read() gave.
static void Write(Living* target, const MemberInfo* field, std::string_view value, const std::vector<float>& numbers) {
    if (!field) {
        auto& object = static_cast<Object&>(*target);
        if (value == "active") return object.SetActive(numbers[0] > 0.5f);
        const Vector3 parts(numbers[0], numbers[1], numbers[2]);
        if (value == "position") object.SetLocalPosition(parts);
        else if (value == "rotation") object.SetLocalEuler(parts);
        else object.SetLocalScale(parts);
        return;
    }
    void* place = reinterpret_cast<char*>(static_cast<Component*>(target)) + field->offset;
    if (field->type->kind == ValueKind::Bool) *static_cast<bool*>(place) = numbers[0] > 0.5f;
    else if (field->type->kind == ValueKind::List) *static_cast<std::vector<float>*>(place) = numbers;
    else std::copy(numbers.begin(), numbers.end(), static_cast<float*>(place));
}

// Finds what a track moves; otherwise returns the reason.
static const char* FindTarget(Object* thing, std::string_view value, Ref<Living>& target, const MemberInfo*& field) {
    if (!thing) return "there is no such object";
    // "MeshRenderer.alpha" is split into the type and the field; a name without a dot means a
    // value of the object itself and leaves the field null, which Read() and Write() go by.
    const size_t dot = value.find('.');
    if (dot == value.npos) {
        target = thing;
        const bool isKnown = value == "position" || value == "rotation" || value == "scale" || value == "active";
        return isKnown ? nullptr : "is none of its values";
    }
    // The first component with such a field is taken.
    for (Component* component : thing->Components()) {
        field = FieldOf(component, value.substr(0, dot), value.substr(dot + 1));
        if (!field) continue;
        target = component;
        break;
    }
    return field && field->type ? nullptr : "there is no such field";
}

// Makes a state the present one at a share of its length. It resolves the tracks anew, so objects
// and components are looked up as they are at this moment; a track with trouble is logged and left
// out while the others play.
void Animator::Begin(const AnimatorState& state, float share) {
    // The place is worked out from the address, so the state has to be an element of "states", not
    // a copy.
    present = int(&state - states.data());
    const uint32_t mine = ++begun;
    length = state.seconds;
    tracks.clear();
    for (const AnimatorTrack& source : state.tracks) {
        Track track{&source};
        Object* thing = source.object.empty() ? object : object->Find(source.object);
        const char* trouble = FindTarget(thing, source.value, track.target, track.field);
        if (!trouble) {
            // The starts of all tracks are read before Show() writes the first value, so no track
            // starts from what another has just written.
            track.start = Read(track.target, track.field, source.value);
            const bool fits = !track.start.empty() &&
                              std::all_of(source.keys.begin(), source.keys.end(),
                                  [&](const AnimatorKey& key) { return key.value.size() == track.start.size(); });
            if (!fits) trouble = "its keys have another number of parts";
        }
        if (trouble) {
            LogLine(LogLevel::Error, this, "[Animator] {0}: {1} {2}: {3}", state.name, source.object, source.value,
                trouble);
            continue;
        }
        // A state of 0.1 seconds with a key at 0.2 lasts 0.2. Only tracks that were accepted
        // count.
        for (const AnimatorKey& key : source.keys) length = std::max(length, key.time);
        tracks.push_back(std::move(track));
    }
    for (const AnimatorCall& call : state.calls) length = std::max(length, call.time);
    time = Clamp01(share) * length;
    // Begun at its end, a state is shown but doesn't play, so its "next" isn't followed either.
    isPlaying = share < 1;
    Show(time);
    // Calls at time 0 are made here, since MoveOn() only makes later ones. The window starts below
    // 0 to include 0 itself. Begun part of the way in, a state skips what lies before.
    if (share <= 0 && begun == mine) Call(-1, 1e-5f);
}

void Animator::Show(float now) {
    const uint32_t mine = begun;
    std::vector<float> value;
    for (size_t i = 0; i < tracks.size() && begun == mine; i++) {       // what it switches may begin another state
        const Track& track = tracks[i];
        if (!track.target || track.source->keys.empty()) continue;
        // Until the first key is reached, the track goes from the value read at the beginning, as
        // if that were a key at 0.
        const std::vector<float>* before = &track.start;
        float begin = 0;
        const AnimatorKey* next = nullptr;
        for (const AnimatorKey& key : track.source->keys) {
            // A key exactly at "now" counts as reached, so the next one lies strictly later and
            // the division below has a span above 0.
            if (key.time > now) {
                next = &key;
                break;
            }
            before = &key.value;
            begin = key.time;
        }
        value = *before;
        // Switches aren't blended; they keep their value until the next key is reached.
        const bool isSwitch =
            track.field ? track.field->type->kind == ValueKind::Bool : track.source->value == "active";
        if (next && !isSwitch) {
            // With a single key at 0.2 and now = 0.1 the share is 0.5 before easing.
            const float share = Evaluate(next->ease, (now - begin) / (next->time - begin));
            for (size_t i = 0; i < value.size(); i++) value[i] += (next->value[i] - value[i]) * share;
        }
        // This may run Begin(), which refills "tracks"; the reference to the track mustn't be used
        // after it.
        Write(track.target, track.field, track.source->value, value);
    }
}

// Makes the calls later than "after" and no later than "until". Windows that adjoin therefore make
// each call once.
void Animator::Call(float after, float until) {
    const uint32_t mine = begun;
    const auto& calls = states[size_t(present)].calls;
    for (size_t i = 0; i < calls.size() && begun == mine; i++) {
        if (calls[i].time <= after || calls[i].time > until) continue;
        bool isKnown = false;
        // A copy, because a called method may add or remove components. If it begins another
        // state, the remaining components still get this call, but later calls of the old state
        // are dropped.
        for (Component* component : std::vector<Component*>(object->Components())) {
            const TypeInfo* type = FindType(typeid(*component));
            const MemberInfo* method = type ? type->Find(calls[i].method) : nullptr;
            if (!method || !method->call) continue;
            isKnown = true;
            try {
                method->call(type->fromLiving(component));
            } catch (...) {
                LogCaughtException(this, calls[i].method);
            }
        }
        if (!isKnown) LogLine(LogLevel::Error, this, "[Animator] There is no method {0}", calls[i].method);
    }
}

// Moves the present state on by some seconds, through its end if need be: into the next round of a
// loop, or on to the state in "next".
void Animator::MoveOn(float seconds) {
    const AnimatorState& state = states[size_t(present)];
    const uint32_t mine = begun;
    const float before = time;
    constexpr float rounding = 1e-5f;           // of many short frames
    // Within the rounding of the end it counts as reached; ten frames of 0.02 might otherwise stop
    // just short of 0.2 and need another frame.
    time = before + seconds > length - rounding ? length : before + seconds;
    Show(time);
    // Both ends are shifted by the same rounding, so a call at 0.1 is made in the frame that adds
    // up to nearly 0.1, and not again in the following one.
    if (begun == mine) Call(before + rounding, time + rounding);
    if (begun != mine || time < length) return;
    // A loop without length can't go round; it ends like other states.
    if (state.loops && length > 0) {
        time = 0;
        // With a length of 0.1, a step of 0.05 from 0.08 leaves 0.03 for the new round. Whole
        // rounds missed in a long frame are dropped together with their calls.
        const float left = std::fmod(before + seconds - length, length);
        Call(-1, 1e-5f);
        if (begun == mine) MoveOn(left);
        return;
    }
    isPlaying = false;
    if (!state.next.empty()) Play(std::string(state.next));
}

void Animator::OnFrame() {
    // The frame that looks for a state doesn't also advance time, so a state begun in it is seen
    // at its start for one frame.
    if (hasNews) FollowSwitches();
    else if (isPlaying) MoveOn((isUnscaled ? Time::UnscaledDelta() : Time::Delta()) * speed);
}
