/*
 * Turns a collider into a center and three half edges in world space, then answers overlap,
 * push-out and ray questions from these alone. Solid::Of does the conversion, and the other
 * methods rely on its order of half edges for balls. The box tests work along the half edges
 * without scaling them to length 1, and take them to be at right angles to each other.
 */
#include "engine/physics/Solid.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

Solid Solid::Of(const Collider& collider) {
    const Matrix& toWorld = collider.object->ToWorld();
    Solid solid;
    solid.center = collider.center == Vector3(0) ? Vector3(toWorld[3]) : collider.object->PointToWorld(collider.center);
    solid.isBall = collider.shape == Collider::Shape::Sphere;
    const Vector3 size = glm::abs(solid.isBall ? Vector3(collider.size.x) : collider.size);
    // A negative size counts like a positive one. A size of 0 becomes 0.0001, but a scale of 0 in
    // the matrix still gives half edges of length 0, which the methods below have to bear.
    const Vector3 halfSize = glm::max(size, Vector3(1e-4f)) * 0.5f;         // also a flat one can be hit
    for (int axis = 0; axis < 3; axis++) solid.half[axis] = Vector3(toWorld[axis]) * halfSize[axis];
    // The longest comes first, since a ball's radius is read from half[0]: size 1 under a scale of
    // (1, 3, 2) gives radius 1.5.
    if (solid.isBall)
        std::sort(solid.half, solid.half + 3, [](Vector3 a, Vector3 b) { return glm::dot(a, a) > glm::dot(b, b); });
    return solid;
}

Bounds Solid::Around() const {
    const Vector3 reach =
        isBall ? Vector3(glm::length(half[0])) : glm::abs(half[0]) + glm::abs(half[1]) + glm::abs(half[2]);
    return {center - reach, center + reach};
}

static bool BallMeetsBox(const Solid& ball, const Solid& box) {
    Vector3 away = ball.center - box.center;    // less the nearest place within the box
    const Vector3 apart = away;
    // The quotient is the ball's place along this half edge, with -1 and 1 at the faces. For a
    // half edge of 0.5 and a center 1 away it is 2, cut to 1, which leaves 0.5 outside. The check
    // on square avoids a division by 0.
    for (Vector3 half : box.half)
        if (const float square = glm::dot(half, half); square > 0)
            away -= half * Clamp(glm::dot(apart, half) / square, -1.0f, 1.0f);
    return glm::dot(away, away) <= glm::dot(ball.half[0], ball.half[0]);
}

// Two boxes are apart when along one of these directions their shadows are.
static bool BoxesMeet(const Solid& a, const Solid& b) {
    const Vector3 apart = b.center - a.center;
    // The length of way doesn't matter, as it scales both sides of the comparison alike. Boxes
    // that just touch aren't apart.
    const auto areApartAlong = [&](Vector3 way) {
        float reach = 0;
        for (int i = 0; i < 3; i++) reach += std::abs(glm::dot(a.half[i], way)) + std::abs(glm::dot(b.half[i], way));
        return std::abs(glm::dot(apart, way)) > reach;
    };
    for (int i = 0; i < 3; i++)
        if (areApartAlong(a.half[i]) || areApartAlong(b.half[i])) return false;
    for (Vector3 one : a.half)
        for (Vector3 other : b.half)
            if (areApartAlong(glm::cross(one, other))) return false;
    return true;
}

bool Solid::Meets(const Solid& other) const {
    if (isBall && other.isBall) {
        const float reach = glm::length(half[0]) + glm::length(other.half[0]);
        const Vector3 apart = other.center - center;
        return glm::dot(apart, apart) <= reach * reach;
    }
    if (isBall) return BallMeetsBox(*this, other);
    return other.isBall ? BallMeetsBox(other, *this) : BoxesMeet(*this, other);
}

Vector3 Solid::PushOut(const Solid& ball) const {
    const float radius = glm::length(ball.half[0]);
    const Vector3 apart = ball.center - center;
    // Lengthens way to reach and returns only the part added: a distance of 0.1 with a reach of
    // 0.15 gives a push of 0.05.
    const auto along = [](Vector3 way, float reach) {
        const float length = glm::length(way);
        return length > 0 && length < reach ? way * (reach / length - 1) : Vector3(0);
    };
    // Two balls with the same center have no direction between them, so the push goes up.
    if (isBall) return along(apart == Vector3(0) ? Vector3(0, 1e-4f, 0) : apart, radius + glm::length(half[0]));
    Vector3 nearest{0}, out{0};
    float least = INFINITY;                     // from the ball's center to the nearest face, when it is inside
    for (Vector3 axis : half) {
        const float length = glm::length(axis);
        if (length <= 0) return Vector3(0);
        const float place = glm::dot(apart, axis) / length;
        nearest += axis * (Clamp(place, -length, length) / length);
        // From inside, the ball leaves by the nearest face and must clear it whole: in a unit box,
        // a center at y = 0.4 with radius 0.15 moves by 0.1 + 0.15 to 0.65.
        if (const float left = length - std::abs(place); left < least) {
            least = left;
            out = axis * ((place < 0 ? -1.0f : 1.0f) * (left + radius) / length);
        }
    }
    // least is above 0 only when the center lies between all three pairs of faces.
    return least > 0 ? out : along(apart - nearest, radius);
}

bool Solid::IsHitBy(const Ray& ray, float longest, RayHit& hit) const {
    const Vector3 apart = center - ray.origin;
    if (isBall) {
        const float along = glm::dot(apart, ray.direction),
                    inside = glm::dot(apart, apart) - glm::dot(half[0], half[0]);
        // The radius squared less the squared distance between center and ray line. For a center 3
        // ahead and radius 0.5: 9 - 8.75 = 0.25, whose root taken from 3 gives 2.5.
        const float depth = along * along - inside;
        if (inside < 0 || along < 0 || depth < 0) return false;
        hit.distance = along - std::sqrt(depth);
        hit.point = ray.origin + ray.direction * hit.distance;
        hit.normal = hit.point == center ? -ray.direction : glm::normalize(hit.point - center);
        // By now hit is filled in, even when the ball is too far, so a caller must go by the
        // returned value.
        return hit.distance <= longest;
    }
    // The ray is inside the box from the last near face it passes until the first far one.
    float enter = -INFINITY, leave = INFINITY;
    Vector3 face{0};
    for (Vector3 axis : half) {
        const float square = glm::dot(axis, axis), toCenter = glm::dot(axis, apart),
                    pace = glm::dot(axis, ray.direction);
        if (square <= 0) return false;          // shrunk to nothing
        // Nearly parallel to these two faces: dividing by pace would be useless, and the ray
        // misses unless it starts between them.
        if (std::abs(pace) < 1e-6f * std::sqrt(square)) {
            if (std::abs(toCenter) > square) return false;
            continue;
        }
        // Along axis the faces lie at toCenter minus and plus square. For a unit box 6 ahead that
        // is (3 - 0.25) / 0.5 = 5.5 and (3 + 0.25) / 0.5 = 6.5.
        const float near = (toCenter - std::copysign(square, pace)) / pace,
                    far = (toCenter + std::copysign(square, pace)) / pace;
        if (near > enter) {
            enter = near;
            face = pace > 0 ? -axis : axis;
        }
        leave = std::min(leave, far);
    }
    // A negative enter means that the ray starts inside or the box lies behind it.
    if (enter < 0 || enter > leave || enter > longest) return false;
    hit.distance = enter;
    hit.point = ray.origin + ray.direction * enter;
    hit.normal = glm::normalize(face);
    return true;
}
