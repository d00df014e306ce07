#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

struct AnimatorKey {
    float time = 0;                             // seconds
    std::vector<float> value;                   // [0, 1, 0]; one number for a number or a switch
    Ease ease = Ease::InOutSine;                // on the way to this key
};
struct AnimatorTrack {
    std::string object;                         // path of a child; none: the animator's own object
    // "position", "rotation", "scale", "active", or a field: "MeshRenderer.alpha", "MeshRenderer.weights".
    std::string value;
    std::vector<AnimatorKey> keys;  // by time
};
struct AnimatorCall {
    float time = 0;
    std::string method;  // of a component on the animator's object
};
struct AnimatorState {
    std::string name;
    std::string when;  // begins with this trigger or switch; "!Open": with the switch off
    std::string from;  // only out of this state
    std::string next;  // follows at the end
    float seconds = 0;  // at least as long as its last key or call
    bool loops = false;
    std::vector<AnimatorTrack> tracks;
    std::vector<AnimatorCall> calls;
};

// Plays the moves that a template or scene file holds for an object and its children. Each state is one
// of them; code names a state, or sets switches and triggers that lead from one to the next:
//
//     "Animator": { "states": [
//         { "name": "Closed", "when": "!Open", "tracks": [{ "object": "Zip", "value": "position", "keys": [{ "time": 0.2, "value": [0, 0, 0] }] }] },
//         { "name": "Opened", "when": "Open", "tracks": [{ "object": "Zip", "value": "position", "keys": [{ "time": 0.2, "value": [0, 0, 1] }] }] } ] }
//
// Without a key at 0 a track starts from the present value. The first state without "when" plays by itself.
class Animator : public Component {
public:
    std::vector<AnimatorState> states;
    float speed = 1;
    bool isUnscaled = false;

    // At once; from 1 on it shows the state's end. False: there is none, or the object is off.
    bool Play(std::string_view state, float from = 0);
    void SetTrigger(std::string_view name);  // stays set until a state begins with it
    void SetSwitch(std::string_view name, bool isOn);
    bool IsOn(std::string_view name) const;
    const std::string& State() const;  // empty before the first one
    bool IsPlaying() const { return isPlaying; }

protected:
    int ExecutionOrder() const override { return 1000; }  // after the frame of who steers it
    void OnEnable() override { hasNews = true; }
    void OnFrame() override;

private:
    struct Track {
        const AnimatorTrack* source = nullptr;
        Ref<Living> target;  // the object, or the component whose field it is
        const struct MemberInfo* field = nullptr;
        std::vector<float> start;
    };
    void FollowSwitches();
    bool Fits(const AnimatorState& state);
    void Begin(const AnimatorState& state, float share);
    void MoveOn(float seconds);
    void Show(float time);
    void Call(float after, float until);

    int present = -1;  // place of the state
    uint32_t begun = 0;  // counts all beginnings, so that a call that starts another state is noticed
    float time = 0, length = 0;
    bool isPlaying = false, hasNews = true;
    std::vector<Track> tracks;  // of the present state
    std::vector<std::string> switches, triggers;  // those that are on
};
