/*
 * Measures what conveyor followers cost by loading the belt, point and ball templates into a
 * headless run without a first scene, then stepping it.
 */
#include "bench/Bench.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/spline/Spline.h"
#include "game/conveyor/CustomSplineFollower.h"

// A frame of a belt alone: 60 points, each with its row of balls.
BENCH(belt_frame, "ms") {
    Run run({.firstScene = "", .isHeadless = true, .seed = 1});
    Object* belt = LoadAsset<Template>("Conveyors/Oval")->Create();
    for (int i = 0; i < 60; i++) {
        Object* point = LoadAsset<Template>("Prefabs/ConveyorFollower")->Create(belt->Find("Points"));
        LoadAsset<Template>("Prefabs/Ball")->Create(point->Child(0));
        auto* follower = point->Get<CustomSplineFollower>();
        follower->followSpeed = 1;
        follower->SetSpline(belt->Get<Spline>());
        // Spreads the points evenly from 0 to 59/60; a point at 1 would be a 61st step.
        follower->SetPosition(float(i) / 60);
    }
    // A round is 60 frames, or one second of game time; the median round divided by 60 gives the
    // time for one frame.
    return Milliseconds([&] { for (int i = 0; i < 60; i++) run.Frame(1.0f / 60); }) / 60;
}
