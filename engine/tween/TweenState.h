#pragma once
#include "engine/scene/Object.h"
#include "engine/spline/PathLine.h"
#include "engine/tween/Tween.h"
#include <memory>

// What of its target a tween moves, and on which way.
enum class Moved : uint8_t {
    Nothing,
    Position,
    LocalPosition,
    Scale,
    Euler,
    LocalEuler,
    Rotation,
    LocalRotation,
    Other
};
enum class Way : uint8_t { Straight, Added, Swings, Path, Hops };

// Which callbacks a seek fires: all; only those of the tweens, as when a sequence is completed; none, as
// when a sequence goes back to its beginning.
enum class Heard : uint8_t { All, Tweens, Nothing };

// The inside of a tween. The first 64 bytes are all that a plain move over time needs in a frame;
// everything else goes through MoveTo.
struct TweenState {
    double loopStart = 0;                       // the clock's time at which the present loop began
    Object* object = nullptr;                   // none where something else is moved
    LifeHandle life;                            // the object's
    float pace = 0;                             // 1 / seconds of a loop
    Moved moved = Moved::Nothing;
    Ease ease = Ease::OutQuad;
    bool isPlain = false;                       // between two ends, with nobody to tell
    bool isReversed : 1 = false, isUnscaled : 1 = false;
    Vector4 from{0}, change{0};                 // rotations hold x, y, z, w

    Way way = Way::Straight;
    Loop loopKind = Loop::Restart;
    uint8_t axes = 7;                           // one bit each
    bool isRelative = false, hasGivenStart = false, hasBegun = false, hasToldStart = false, isPaused = false,
         isDone = false;
    bool isEnded = false, isKept = false, isOrphan = false, isSequence = false;
    float seconds = 0, delay = 0;
    int loops = 1, loop = 0;                    // −1: endless
    double start = 0;                           // the clock's time after the delay, less pauses
    double pausedAt = 0, elapsed = 0;
    Vector4 given{0}, to{0}, added{0};          // as asked for; where it leads; what Way::Added has given so far

    Living* target = nullptr;
    LifeHandle targetLife, link;
    std::string tag;
    Callback<void()> onStart, onStep, onUpdate, onComplete, onKill;
    Callback<Vector4()> get;                    // of Moved::Other
    Callback<void(Vector4)> set;
    std::unique_ptr<Curve> curve;               // in place of the ease
    std::unique_ptr<PathLine> path;
    // One swing of a punch or shake: how far it goes, and the share of the time at which it ends.
    struct Swing {
        Vector3 offset{0};
        float end = 0;
    };
    std::vector<Swing> swings;
    float power = 0;
    int hops = 1;

    struct Item {                               // of a sequence
        float at = 0, end = 0;                  // seconds; the last end is exactly the sequence's length
        TweenState* tween = nullptr;            // owned; none for a callback
        Callback<void()> call;
    };
    std::vector<Item> line;                     // by time
    double lineAt = -1;                         // how far the line has run
    float lastAt = 0;                           // where the tween appended last begins
    int lineLoop = 0;
    TweenState* parent = nullptr;

    Sequence handle;                            // what the game sees

    TweenState() { handle.state = this; }
    ~TweenState();
    static TweenState& Make(Moved moved, Way way, Object* object, Vector4 given, float seconds);
    static TweenState& Of(const Tween& tween) { return *tween.state; }
    double Clock() const;
    double Total() const { return double(seconds) * std::max(loops, 1); }
    bool IsOrphaned() const;

    void StepPlain(float t);
    void Step(double now);
    void MoveTo(double to, Heard heard);        // seconds since the first loop began; INFINITY: to the end
    void Begin();                               // reads where it starts from
    void Apply(float t);
    void RunLine(double within, Heard heard);
    void RunLineTo(double to, Heard heard);
    void PutOnLine(float at, TweenState& tween);
    void Complete();
    void End();                                 // whatever ends it: tells OnKill
    Vector4 Read() const;
    void Write(Vector4 value);
    template <class Call> bool Guard(Call call);
    bool Tell(const Callback<void()>& call, const char* what);      // false when the tween has ended meanwhile
};
