// The two shows with a belt, each in a small scene of its own.
#include "engine/physics/Physics.h"
#include "engine/spline/Spline.h"
#include "game/in_no_scene/MainConveyorArms.h"
#include "game/in_no_scene/MainMenuAnimationBalls.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>
#include <glm/geometric.hpp>

namespace {

Object* At(Vector3 position, Object* parent = nullptr) {
    Object* thing = Object::Create("Thing", parent);
    thing->SetLocalPosition(position);
    return thing;
}

struct Ends {
    void Count() { times++; }
    int times = 0;
};

}

TEST_CASE("balls run along the menu's belt into the box, the surplus on top of it, and the show ends once") {
    TestGame game({.scene = ""});
    game.Frame();
    auto* belt = At(Vector3(0))->AddComponent<MainConveyorArms>();
    belt->conveyorSpline = belt->object->AddComponent<Spline>();
    belt->conveyorSpline->points = {{0, 0, 0}, {0, 0, 10}};
    belt->ballSpeed = 0.5f;
    belt->boxPhysics = At(Vector3(0));
    // One point in the box and two above it for four balls: the fourth goes back to the first of
    // the upper two, hence the heights 0, 1, 2, 1 below.
    belt->boxPoints = {At({5, 0, 0})};
    belt->boxPointsUp = {At({5, 1, 0}), At({5, 2, 0})};
    for (int i = 0; i < 4; i++) {
        Object* holder = At(Vector3(0));
        holder->AddComponent<MainBallsFollower>();
        // The body is the holder's. A ball that has left it has none, so Settle doesn't let it
        // fall and it is still at its point when checked.
        holder->AddComponent<Body>();
        Object* ball = At(Vector3(0), holder);
        ball->AddComponent<Collider>();
        ball->AddComponent<MainBall>();
        belt->ballsParent.push_back(holder);
    }
    // Both calls read ballsParent, so they come after the loop.
    belt->CreatePoints();
    belt->FullBallsToList();
    // At 0.9 of the belt, so that balls meet the trigger before their holders reach the end.
    Object* end = At({0, 0, 9});
    end->AddComponent<Collider>()->isTrigger = true;
    end->AddComponent<MainCollider>();
    Ends ends;
    belt->onCompleteBox.Add(&ends, &Ends::Count);

    belt->Animation();
    // Must do nothing, or the end could be counted twice.
    belt->Animation();
    // The last ball starts at 0.025 and needs 1.95 seconds; with the delay of 2, the end comes at
    // about 4.
    game.Wait(6);
    CHECK(ends.times == 1);
    const float heights[] = {0, 1, 2, 1};
    for (size_t i = 0; i < 4; i++)
        CHECK(glm::distance(belt->mainBalls.at(i)->Position(), Vector3(5, heights[i], 0)) < 0.01f);
}

TEST_CASE("a row of balls jumps into the box in batches, and can do so again") {
    TestGame game({.scene = ""});
    game.Frame();
    auto* show = At(Vector3(0))->AddComponent<MainMenuAnimationBalls>();
    show->ballContainer = At(Vector3(0));
    show->boxContainer = At(Vector3(0));
    show->places = {At({-9, 0, 0}), At(Vector3(0))};
    for (int i = 0; i < 10; i++) {
        show->balls.push_back(At({float(-i), 0, 0}, show->ballContainer));
        show->pointsBox.push_back(At({3, float(i), 0}));
    }
    // Lets OnStart note the places that Animation restores.
    game.Frame();
    for (int round = 0; round < 2; round++) {
        show->Animation();
        // Ball 9 is at -9 in a container that has just been put at -9.
        CHECK(show->balls[9]->Position().x == doctest::Approx(-18));
        // The ride takes 0.5 seconds, so the first batch has just set off while ball 4 is still
        // near -4. The call that follows must not throw them back.
        game.Wait(0.55f);
        show->Animation();
        CHECK(show->balls[0]->Position().x > 0);
        CHECK(show->balls[4]->Position().x < -3);
        REQUIRE(game.RunUntil([&] { return !show->IsPlaying(); }, 4));
        for (size_t i = 0; i < 10; i++)
            CHECK(glm::distance(show->balls[i]->Position(), show->pointsBox[i]->Position()) < 0.01f);
    }
}
