/*
 * Measures a frame of a crowded scene in which components, spline lookups and tweens all have work
 * to do. The scene brings the still objects and the belt; followers and balls are added in code
 * before the timing starts.
 */
#include "bench/Bench.h"
#include "engine/base/Content.h"
#include "engine/scene/Component.h"
#include "engine/scene/Run.h"
#include "engine/spline/Spline.h"
#include "engine/tween/Tween.h"

namespace {
// Runs round a belt by itself.
class BenchFollower : public Component {
public:
    Ref<Spline> belt;
    float place = 0;

protected:
    void OnFrame() override {
        place += 0.001f;
        // Keeps the place below 1: 0.9995 goes on to 1.0005 and becomes 0.0005. A lap takes about
        // 1000 frames.
        if (place >= 1) place -= 1;
        object->SetPose(belt->PositionAt(place), belt->RotationAt(place));
    }
};
}

// 100 still buckets of 12 objects each, 60 followers on a closed path, 300 endless tweens of a position.
BENCH(busy_scene, "ms") {
    Content::AddFolder("bench/content");
    Run run({.firstScene = "Busy", .isHeadless = true, .seed = 1});
    auto* belt = FindFirst<Spline>();
    for (int i = 0; i < 60; i++) {
        auto* follower = Object::Create("follower")->AddComponent<BenchFollower>();
        follower->belt = belt;
        follower->place = float(i) / 60;
    }
    for (int i = 0; i < 300; i++) {
        Object* ball = Object::Create("ball");
        // Integer division makes rows of 20, so ball 45 heads for x 5, z 2. Durations from 0.5 to
        // 1.995 seconds keep the tweens from all turning in the same frame.
        Tweens::Move(ball, {float(i % 20), 1, float(i / 20)}, 0.5f + float(i) * 0.005f).SetLoops(-1, Loop::Yoyo);
    }
    return Milliseconds([&] { run.Frame(1.0f / 60); }, 2001);
}
