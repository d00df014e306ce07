/*
 * Checks ray casts, exact overlap between turned boxes and balls, trigger entries and the flight
 * of bodies, each in a headless run made first in its test case. Rays and overlaps are asked about
 * directly after a change, while triggers and bodies need run.Frame to bring a fixed step, which
 * here comes every 0.02 seconds. Results are mostly gathered as strings of object names, so one
 * comparison covers both what was met and in which order.
 */
#include "engine/physics/Solid.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include <doctest/doctest.h>
#include <glm/geometric.hpp>

namespace {
struct PhysicsRun : Run {
    PhysicsRun() : Run({.firstScene = "", .isHeadless = true}) {}
};
}

static Collider* MakeBox(std::string name, Vector3 position, Vector3 size = Vector3(1)) {
    Object* box = Object::Create(std::move(name));
    box->SetPosition(position);
    auto* collider = box->AddComponent<Collider>();
    collider->size = size;
    return collider;
}
static std::string Names(const std::vector<RayHit>& hits) {
    std::string names;
    for (const RayHit& hit : hits) names += hit.collider->object->name;
    return names;
}

TEST_CASE("a ray meets what stands in its way now") {
    PhysicsRun run;
    Collider *a = MakeBox("a", {0, 0, 0}), *b = MakeBox("b", {0, 0, 3}), *c = MakeBox("c", {0, 0, 6});
    b->shape = Collider::Shape::Sphere;
    // The direction has length 5 on purpose: the hit is still expected at 2.5 units, which is 3 to
    // the ball's center less its radius of 0.5, so distance must not be counted in lengths of
    // direction.
    const Ray ray{{0, 0, 0}, {0, 0, 5}};        // it starts within a
    RayHit hit;
    CHECK(Physics::Raycast(ray, 50, &hit));
    CHECK(hit.collider == b);
    CHECK(hit.distance == doctest::Approx(2.5f));
    CHECK(hit.normal.z == doctest::Approx(-1));
    CHECK(Names(Physics::RaycastAll(ray, 50)) == "bc");
    // From z = -5 the near sides lie 4.5, 7.5 and 10.5 away, so a reach of 8 takes in a and b but
    // not c.
    CHECK(Names(Physics::RaycastAll({{0, 0, -5}, {0, 0, 1}}, 8)) == "ab");
    // A slanted ray: after 4 times its direction it has gone from (4, 20, 6) to (0, 0, 6), the
    // center of c.
    CHECK(Names(Physics::RaycastAll({{4, 20, 6}, {-1, -5, 0}}, 100)) == "c");

    b->object->SetPosition({100, 0, 3});        // no frame passes, and none needs to
    CHECK(Names(Physics::RaycastAll(ray, 50)) == "c");
    CHECK(Names(Physics::RaycastAll({{100, 9, 3}, {0, -1, 0}}, 50)) == "b");
    c->object->layer = Physics::IgnoreRaycastLayer;
    // The default mask has the bit of layer 2 set, and c is passed over all the same. Nothing else
    // is in the way, since the ray starts within a and b was moved off.
    CHECK_FALSE(Physics::Raycast(ray, 50));
    c->object->layer = 3;
    CHECK(Physics::Raycast(ray, 50, nullptr, 1u << 3));
    CHECK_FALSE(Physics::Raycast(ray, 50, nullptr, 1u << 4));
    c->SetEnabled(false);
    CHECK_FALSE(Physics::Raycast(ray, 50));
    c->SetEnabled(true);
    a->object->SetLocalEuler({0, 45, 0});
    // At x = 0.6 the ray would pass the unturned box, which ends at 0.5. Turned by 45 degrees its
    // corner reaches about 0.71.
    CHECK(Physics::Raycast({{0.6f, 0, -3}, {0, 0, 1}}, 4));     // a corner that sticks out now
    c->object->SetActive(false);
    CHECK_FALSE(Physics::Raycast(ray, 50));
}

TEST_CASE("turned boxes and balls meet exactly where they touch") {
    PhysicsRun run;
    const std::vector<Collider*> all{
        MakeBox("a", {0, 0, 0}), MakeBox("b", {1.5f, 0, 0}), MakeBox("c", {0, 0, 30}, {100, 1, 1})};
    all[1]->shape = Collider::Shape::Sphere;
    // Gives the names of those in all that a new probe meets. Probes of earlier calls stay in the
    // scene but don't count, because only the list is asked.
    const auto met = [&](Vector3 position, Vector3 size, float turn, Collider::Shape shape) {
        Collider* probe = MakeBox("probe", position, size);
        probe->object->SetLocalEuler({0, turn, 0});
        probe->shape = shape;
        std::string names;
        for (const Collider* each : all)
            if (Solid::Of(*probe).Meets(Solid::Of(*each))) names += each->object->name;
        return names;
    };
    constexpr auto box = Collider::Shape::Box, ball = Collider::Shape::Sphere;
    // The probe spans 0.45 to 1.05 in x, the box ends at 0.5 and the ball begins at 1.0.
    CHECK(met({0.75f, 0, 0}, Vector3(0.6f), 0, box) == "ab");
    // The ball's bounds overlap the probe, but the probe's nearest corner (1.1, 0.45) is about 0.6
    // from its center, more than the radius of 0.5.
    CHECK(met({0.75f, 0, 0.8f}, Vector3(0.7f), 0, box) == "a");
    // The bounds overlap here too. Only across the probe's long side is there a gap: the centers
    // are 1.41 apart that way, and the two reach 0.71 + 0.1.
    CHECK(met({-1, 0, 1}, {0.2f, 0.2f, 2}, 45, box) == "");
    // Here the probe points its end at the box's edge: 1.27 between the centers against a reach of
    // 0.71 + 0.7.
    CHECK(met({0.9f, 0, 0.9f}, {0.2f, 0.2f, 1.4f}, 45, box) == "a");
    // The ball is far from c's center but only 0.5 from its side, within the radius of 0.6.
    CHECK(met({40, 0, 31}, Vector3(1.2f), 0, ball) == "c");
    CHECK(met({2.4f, 0, 0}, Vector3(1), 0, ball) == "b");
}

// Shared by all Gate components; After empties it before each frame, so a check sees the entries
// of that frame alone.
static std::string entries;
namespace {
class Gate : public Component {
public:
    void OnTriggerEnter(Collider* other) override {
        // Written down before the removal, since other's object may not be touched after
        // DestroyNow.
        entries += object->name + "<" + other->object->name + " ";
        if (removes) other->object->DestroyNow();
    }
    bool removes = false;
};
}
static std::string After(Run& run, float seconds) {
    entries.clear();
    run.Frame(seconds);
    return entries;
}

TEST_CASE("a trigger tells of each entry once, in a fixed step") {
    PhysicsRun run;
    Collider *gate = MakeBox("gate", {0, 0, 0}), *ball = MakeBox("ball", {3, 0, 0}),
             *wall = MakeBox("wall", {0.5f, 0, 0});
    gate->isTrigger = true;
    gate->object->AddComponent<Gate>();
    ball->object->AddComponent<Gate>();
    ball->object->AddComponent<Body>();
    CHECK(After(run, 0.02f) == "");             // the wall doesn't move, the ball is elsewhere
    ball->object->SetPosition({0.9f, 0, 0});
    CHECK(After(run, 0.01f) == "");             // no fixed step
    // The second 0.01 completes the step of 0.02. Both objects carry a Gate, so each side writes
    // its own entry.
    CHECK(After(run, 0.01f) == "gate<ball ball<gate ");
    CHECK(After(run, 0.1f) == "");
    ball->object->SetPosition({3, 0, 0});
    CHECK(After(run, 0.02f) == "");
    ball->object->SetPosition({0.9f, 0, 0});
    CHECK(After(run, 0.02f) == "gate<ball ball<gate ");

    gate->SetEnabled(false);
    CHECK(After(run, 0.02f) == "");
    gate->SetEnabled(true);
    Time::SetScale(0);
    // Without time scale no fixed step comes, so the gate switched on above tells nothing until
    // the scale is back.
    CHECK(After(run, 0.1f) == "");
    Time::SetScale(1);
    CHECK(After(run, 0.02f) == "gate<ball ball<gate ");     // also what is inside already

    wall->object->SetParent(ball->object);      // moves with the ball from now on; the ball hears of it too
    CHECK(After(run, 0.02f) == "gate<wall ball<gate ");

    gate->Get<Gate>()->removes = true;
    gate->SetEnabled(false);
    gate->SetEnabled(true);
    // The ball is destroyed within the first call, so neither its own entry nor that of the wall
    // below it may follow.
    CHECK(After(run, 0.02f) == "gate<ball ");   // which takes the wall with it
}

TEST_CASE("a pushed body flies, turns and falls") {
    PhysicsRun run;
    Body* link = Object::Create("link")->AddComponent<Body>();
    link->mass = 0.5f;
    link->usesGravity = true;
    link->AddImpulse({1, 2, 0});
    link->AddTorqueImpulse({0, 15, 0});
    for (int i = 0; i < 10; i++) run.Frame(0.02f);
    CHECK(link->Position().x == doctest::Approx(0.4f));
    // Speed changes before place in each step, so gravity adds up as 1 + 2 + … + 10 = 55 times
    // 0.02 squared. Moving first would give 45.
    CHECK(link->Position().y == doctest::Approx(0.8f - 9.81f * 0.02f * 0.02f * 55));
    // About 7 radians a second for 0.2 seconds make 1.4 radians, or 80 degrees, with 2 percent of
    // tolerance.
    CHECK(link->object->LocalEuler().y == doctest::Approx(7 * 0.2f * 180 / Pi).epsilon(0.02));
}

TEST_CASE("falling balls come to rest in a box") {
    PhysicsRun run;
    MakeBox("floor", {0, -0.5f, 0}, {4, 1, 4});
    // The walls' inner sides stand at -0.5 and 0.5 in x and z, and the floor's top is at 0: a well
    // one unit wide.
    for (float side : {-1.0f, 1.0f}) {
        MakeBox("wall", {side, 0.5f, 0}, {1, 2, 4});
        MakeBox("wall", {0, 0.5f, side}, {4, 2, 1});
    }
    std::vector<Object*> balls;
    for (int i = 0; i < 6; i++) {
        // The small shifts in x and z keep the balls from falling exactly on top of one another.
        Collider* ball =
            MakeBox("ball", {0.1f * float(i % 3 - 1), 1 + 0.4f * float(i), 0.05f * float(i % 2)}, Vector3(0.3f));
        ball->shape = Collider::Shape::Sphere;
        ball->object->AddComponent<Body>()->usesGravity = true;
        balls.push_back(ball->object);
    }
    const auto places = [&] {
        std::vector<Vector3> all;
        for (const Object* ball : balls) all.push_back(ball->Position());
        return all;
    };
    for (int i = 0; i < 250; i++) run.Frame(0.02f);
    const auto before = places();
    for (int i = 0; i < 25; i++) run.Frame(0.02f);
    const auto after = places();
    for (size_t i = 0; i < balls.size(); i++) {
        CHECK(glm::distance(before[i], after[i]) < 0.02f);
        CHECK(after[i].y > 0.1f);
        // A straight column of six would put the top center at 0.15 + 5 * 0.3 = 1.65, so this also
        // demands that they spread.
        CHECK(after[i].y < 1.2f);
        CHECK(glm::abs(after[i].x) < 0.5f);
        // Balls that just touch are 0.3 apart; 0.05 of overlap is allowed.
        for (size_t j = 0; j < i; j++) CHECK(glm::distance(after[i], after[j]) > 0.25f);
    }
}
