/*
 * Checks splines in a headless run: a closed path of straight lines with round corners, and an
 * open curve. The cases compare positions, directions, lengths and the evenness of the pace, and
 * then change the object's pose or the points to see that cached places are renewed.
 */
#include "engine/scene/Run.h"
#include "engine/spline/Spline.h"
#include <doctest/doctest.h>
#include <glm/geometric.hpp>
#include <limits>

namespace {
// The Run base is constructed before the member, so the object is created inside a started run.
struct SplineRun : Run {
    SplineRun() : Run({.firstScene = "", .isHeadless = true}) {}
    Spline* spline = Object::Create("path")->AddComponent<Spline>();
};
}
static bool IsNear(Vector3 a, Vector3 b, float distance = 1e-3f) { return glm::distance(a, b) < distance; }

TEST_CASE("a belt of four corners is a stadium that followers run round evenly") {
    SplineRun run;
    Spline& belt = *run.spline;
    belt.points = {{-2, 0, -1}, {-2, 0, 1}, {2, 0, 1}, {2, 0, -1}};
    belt.isClosed = belt.isStraight = true;
    belt.cornerRadius = 1;
    // The radius is half of the short sides, which vanish into the corners. Each long side of 4
    // keeps 2, and four quarter circles of radius 1 add 2 * Pi.
    const float length = 4 + 2 * Pi;
    CHECK(belt.Length() == doctest::Approx(length).epsilon(1e-3));
    CHECK(IsNear(belt.PositionAt(0), {-2, 0, 0}));
    CHECK(IsNear(belt.PositionAt(0.5f), {2, 0, 0}));
    CHECK(IsNear(belt.PositionAt(1), belt.PositionAt(0)));
    CHECK(IsNear(belt.PositionAt(1.25f), belt.PositionAt(0.25f)));
    // An eighth of a turn round the corner centre at (-1, 0, 0).
    CHECK(IsNear(belt.PositionAt((Pi / 4) / length), {-1 - std::sqrt(0.5f), 0, std::sqrt(0.5f)}, 2e-3f));
    CHECK(IsNear(belt.RotationAt(0.25f) * Vector3(0, 0, 1), {1, 0, 0}));
    CHECK(IsNear(belt.RotationAt(0.25f) * Vector3(0, 1, 0), {0, 1, 0}));

    for (int i = 0; i < 60; i++)
        CHECK(glm::distance(belt.PositionAt(float(i) / 60), belt.PositionAt(float(i + 1) / 60)) ==
              doctest::Approx(length / 60).epsilon(0.01));

    belt.object->SetLocalScale(2);
    belt.object->SetLocalPosition({0, 5, 0});
    // No Rebuild() here: the changed pose alone has to renew the world places.
    CHECK(belt.Length() == doctest::Approx(2 * length).epsilon(1e-3));
    CHECK(IsNear(belt.PositionAt(0), {-4, 5, 0}));
}

TEST_CASE("a curve passes through its points at an even pace and stops at its ends") {
    SplineRun run;
    Spline& arm = *run.spline;
    arm.points = {{0, 0, 0}, {1, 0, 0.2f}, {1.2f, 0, 2}, {4, 0, 2}};
    CHECK(arm.PositionAt(-1) == arm.points.front());
    CHECK(IsNear(arm.PositionAt(7), arm.points.back()));
    CHECK(arm.PositionAt(std::numeric_limits<float>::quiet_NaN()) == arm.points.front());
    for (Vector3 point : arm.points) CHECK(IsNear(arm.PositionAt(arm.NearestTo(point)), point));
    for (int i = 0; i < 50; i++)
        CHECK(glm::distance(arm.PositionAt(float(i) / 50), arm.PositionAt(float(i + 1) / 50)) ==
              doctest::Approx(arm.Length() / 50).epsilon(0.03));

    arm.points = {{3, 0, 0}};
    // Without this the line built from the four earlier points would stay in use.
    arm.Rebuild();
    CHECK(arm.PositionAt(0.5f) == Vector3(3, 0, 0));
    CHECK(arm.Length() == 0);
}
