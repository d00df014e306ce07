/*
 * Moves bodies, keeps falling balls out of solids, reports what enters triggers and answers rays.
 * Colliders join the shared grid while they are enabled. Bodies move in the fixed step; the
 * triggers step brings the grid up to date, finds each collider's body, pushes balls apart and
 * compares the touching pairs with those of the step before, so that only new pairs are told. Rays
 * refresh the grid themselves and can be asked between steps.
 */
#include "engine/physics/Physics.h"

#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/ColliderGrid.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/SceneRuntime.h"
#include "engine/scene/Time.h"
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(Collider, Component, FIELD(shape), FIELD(center), FIELD(size), FIELD(isTrigger));
TYPE_TABLE(Body, Component, FIELD(mass), FIELD(damping), FIELD(angularDamping), FIELD(usesGravity), FIELD(velocity),
    FIELD(angularVelocity));

void Collider::OnEnable() { TheColliders().Add(this); }
void Collider::OnDisable() { TheColliders().Remove(this); }
Bounds Collider::WorldBounds() const { return Solid::Of(*this).Around(); }

// ---- bodies

void Body::OnEnable() { TheColliders().ForgetBodies(); }
// Entries remember their body; a switch here can change which one is nearest, so the next step
// looks again.
void Body::OnDisable() { TheColliders().ForgetBodies(); }
void Body::AddImpulse(Vector3 impulse) { velocity += impulse / std::max(mass, 1e-3f); }
void Body::AddTorqueImpulse(Vector3 impulse) {
    constexpr float fastest = 7;                // a quicker spin would only flicker
    angularVelocity += impulse / std::max(mass, 1e-3f);
    // Shortens the spin but keeps its axis: a speed of 14 is multiplied by 7 / 14 and becomes 7.
    if (const float speed = glm::length(angularVelocity); speed > fastest) angularVelocity *= fastest / speed;
}

void Body::OnFixedStep() {
    constexpr float seconds = Time::FixedStep;
    if (usesGravity) velocity.y -= 9.81f * seconds;
    if (velocity != Vector3(0)) {
        // Without the floor of 0, damping * seconds above 1 would turn the motion round.
        velocity *= std::max(0.0f, 1 - damping * seconds);
        object->SetPosition(object->Position() + velocity * seconds);
    }
    if (angularVelocity != Vector3(0)) {
        angularVelocity *= std::max(0.0f, 1 - angularDamping * seconds);
        if (const float speed = glm::length(angularVelocity); speed > 1e-4f)
            object->SetRotation(glm::angleAxis(speed * seconds, angularVelocity / speed) * object->Rotation());
    }
}

// Falling balls come to rest on what stands below them, and on each other.
static void KeepApart(ColliderGrid& colliders) {
    for (const ColliderGrid::Entry& ball : colliders.Entries()) {
        Body* body = ball.body;
        if (!body || !body->usesGravity || !ball.solid.isBall || ball.isTrigger) continue;
        Vector3 push{0};
        colliders.VisitNear(ball.bounds, [&](const ColliderGrid::Entry& other) {
            if (other.isTrigger || other.body == body) return;
            const Vector3 out = other.solid.PushOut(ball.solid);
            if (out == Vector3(0)) return;
            const Vector3 normal = glm::normalize(out);
            push += out * (other.body && other.body->usesGravity ? 0.5f : 1.0f);  // two falling ones share the way
            // Takes away only motion into the surface, and a fifth more as bounce: at -2 along the
            // normal, 2.4 is added and 0.4 outwards is left, before the next line takes 3 % of the
            // whole velocity.
            body->velocity -= normal * std::min(glm::dot(body->velocity, normal), 0.0f) * 1.2f;
            body->velocity *= 0.97f;
        });
        // The ball is moved once, by the sum. The grid isn't refreshed after it, so the trigger
        // test of this step still uses the place before the push.
        if (push != Vector3(0)) body->object->SetPosition(body->object->Position() + push);
    }
}

// ---- triggers

namespace {
// A trigger and what is in it, by their places in the grid. The orders tell whether it is still them.
struct Touch {
    uint32_t trigger = 0, other = 0;  // orders
    int triggerPlace = 0, otherPlace = 0;
    // Pairs compare by order alone, since a place may have gone to another collider.
    bool operator<(const Touch& than) const {
        return trigger != than.trigger ? trigger < than.trigger : other < than.other;
    }
};
struct Touches {
    std::vector<Touch> now, before, entered;
};
}
static PerRun<Touches> touches;

static void TellEntered(const Touch& touch) {
    const auto colliderAt = [](int place, uint32_t order) -> Collider* {
        const ColliderGrid::Entry& entry = TheColliders().Entries()[size_t(place)];
        return entry.collider && entry.order == order ? entry.collider : nullptr;  // none once it was switched off
    };
    const auto tell = [&](bool triggerSide, bool bodyInstead) {
        // Looked up before each call, as the listener told before may have switched one off.
        Collider *trigger = colliderAt(touch.triggerPlace, touch.trigger),
                 *other = colliderAt(touch.otherPlace, touch.other);
        if (!trigger || !other) return;
        Collider* told = triggerSide ? trigger : other;
        if (!bodyInstead) return SceneRuntime::SendTriggerEnter(told->object, triggerSide ? other : trigger);
        const Body* body = told->object->GetInParents<Body>();
        // A body on the collider's own object has been told already.
        if (body && body->object != told->object)
            SceneRuntime::SendTriggerEnter(body->object, triggerSide ? other : trigger);
    };
    for (bool triggerSide : {true, false})
        for (bool bodyInstead : {false, true}) tell(triggerSide, bodyInstead);
}

static void StepTriggers() {
    ColliderGrid& colliders = TheColliders();
    colliders.Refresh(true);
    colliders.FindBodies();
    KeepApart(colliders);
    auto& [now, before, entered] = *touches;
    std::swap(now, before);
    now.clear();
    for (const ColliderGrid::Entry& trigger : colliders.Entries()) {
        if (!trigger.isTrigger) continue;
        colliders.VisitNear(trigger.bounds, [&](const ColliderGrid::Entry& other) {
            if (trigger.body == other.body || trigger.collider->object == other.collider->object)
                return;  // neither moves, or both do as one
            if (other.isTrigger && other.order < trigger.order) return;  // this pair is met from the other side
            if (trigger.solid.Meets(other.solid))
                now.push_back({trigger.order, other.order, colliders.PlaceOf(trigger), colliders.PlaceOf(other)});
        });
    }
    // set_difference needs both lists sorted; the one before was sorted a step ago. With (1,4)
    // before and (1,4), (1,7) now, only (1,7) has entered.
    std::sort(now.begin(), now.end());
    entered.clear();
    std::set_difference(now.begin(), now.end(), before.begin(), before.end(), std::back_inserter(entered));
    // Told after the search, since a listener may switch colliders on and so move the entries. The
    // copy keeps the pair valid whatever happens to the list.
    for (size_t i = 0; i < entered.size(); i++) TellEntered(Touch(entered[i]));
}
static FrameStep stepTriggers(FramePhase::Triggers, 0, "triggers", &StepTriggers);

// ---- questions

template <class Found> static void CastRay(Ray ray, float distance, uint32_t layers, Found found) {
    const float length = glm::length(ray.direction);
    // Written as negations so that NaN is turned away too.
    if (!(length > 0) || !(distance >= 0)) return;
    ray.direction /= length;
    // An infinite distance times a direction's 0 would give NaN.
    distance = std::min(distance, 1e5f);
    layers &= ~(1u << Physics::IgnoreRaycastLayer);
    const Vector3 end = ray.origin + ray.direction * distance;
    // Catches objects that have moved since the last step; a changed size alone waits for the next
    // triggers step, unless a collider was just switched on.
    TheColliders().Refresh(false);
    // The box around the whole ray is searched; beyond 16 units along x or z it counts as wide,
    // and the bounds of every collider are compared.
    TheColliders().VisitNear(
        {glm::min(ray.origin, end), glm::max(ray.origin, end)}, [&](const ColliderGrid::Entry& entry) {
            RayHit hit{entry.collider};
            const bool isAsked = layers >> (entry.collider->object->layer & 31) & 1;
            if (isAsked && entry.solid.IsHitBy(ray, distance, hit)) found(hit);
        });
}

bool Physics::Raycast(Ray ray, float distance, RayHit* hit, uint32_t layers) {
    RayHit nearest;
    CastRay(ray, distance, layers, [&](const RayHit& found) {
        if (!nearest.collider || found.distance < nearest.distance) nearest = found;
    });
    // Also written on a miss, then without a collider.
    if (hit) *hit = nearest;
    return nearest.collider;
}

std::vector<RayHit> Physics::RaycastAll(Ray ray, float distance, uint32_t layers) {
    std::vector<RayHit> hits;
    CastRay(ray, distance, layers, [&](const RayHit& found) { hits.push_back(found); });
    std::stable_sort(
        hits.begin(), hits.end(), [](const RayHit& a, const RayHit& b) { return a.distance < b.distance; });
    // Cut after sorting, so that the nearest 32 stay.
    if (hits.size() > 32) hits.resize(32);
    return hits;
}
