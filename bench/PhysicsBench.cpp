/*
 * Times two kinds of physics work on the same crowded board: a frame in which every belt point has
 * moved, and a batch of rays among standing colliders. Building the board stays outside the
 * measured part.
 */
#include "bench/Bench.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Run.h"
#include "engine/spline/Spline.h"

namespace {
// A full board: 87 points run round the belt through three triggers, each with a ball, past 240
// colliders that stand; a moved bucket asks for its neighbours.
struct FullBoard : Run {
    FullBoard() : Run({.firstScene = "", .isHeadless = true}) {
        belt->points = {{-2.55f, 0, -0.86f}, {-2.55f, 0, 0.86f}, {2.55f, 0, 0.86f}, {2.55f, 0, -0.86f}};
        belt->isClosed = belt->isStraight = true;
        // Half of the 1.72 between the long sides, the largest radius that fits there.
        belt->cornerRadius = 0.86f;
        // Ten columns and 24 rows: i = 37 gives column 7 and row 3, so x = 2.2 and z = -6.3.
        for (int i = 0; i < 240; i++) Stand({1.1f * float(i % 10 - 5), 0, -3 - 1.1f * float(i / 10)}, 1);
        for (int i = 0; i < 3; i++) Stand({float(i), 0, 0.86f}, 0.5f)->isTrigger = true;
        for (int i = 0; i < 87; i++) {
            Collider* point = Stand({0, 0, 0}, 0.14f);
            point->object->AddComponent<Body>();
            Object::Create("ball", point->object)->AddComponent<Collider>()->size = Vector3(0.15f);
            points.push_back(point->object);
        }
    }
    static Collider* Stand(Vector3 position, float size) {
        Object* object = Object::Create();
        object->SetPosition(position);
        auto* collider = object->AddComponent<Collider>();
        collider->size = Vector3(size);
        return collider;
    }
    void Step() {
        // The points lie 1/87, about 0.0115, apart, so a step moves them by less than a tenth of a
        // gap. The parameter isn't wrapped here: point 86 starts near 0.9885 and passes 1 at the
        // twelfth step.
        start += 0.001f;
        for (size_t i = 0; i < points.size(); i++) {
            const float t = start + float(i) / 87;
            points[i]->SetPose(belt->PositionAt(t), belt->RotationAt(t));
        }
        Frame(0.02f);
    }
    // Member initializers run after the Run base is built and before the constructor's body, which
    // already shapes the belt.
    Spline* belt = Object::Create("belt")->AddComponent<Spline>();
    std::vector<Object*> points;
    float start = 0;
};
}

BENCH(board_physics, "ms") {
    FullBoard board;
    return Milliseconds([&] { board.Step(); }, 1001);
}

BENCH(board_rays, "ms") {                       // four for each of 40 buckets
    FullBoard board;
    // Until a first step, all 87 points still stand at the origin.
    board.Step();
    return Milliseconds([&] {
        for (int i = 0; i < 160; i++) {
            const Vector3 ways[] = {{0, 0, 1}, {0, 0, -1}, {-1, 0, 0}, {1, 0, 0}};
            RayHit hit;
            // Each start is the centre of a standing collider in rows 1 to 5. For i = 37 that is x
            // = -3.3, z = -5.2, looking along -z; 1.5 reaches past the 1.1 to the next centre.
            Physics::Raycast({{1.1f * float(i / 4 % 8 - 4), 0, -4.1f - 1.1f * float(i / 32)}, ways[i % 4]}, 1.5f, &hit);
        }
    });
}
