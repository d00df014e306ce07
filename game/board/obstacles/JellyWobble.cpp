/*
 * Makes an object wobble like jelly after a hit, with damped springs for squash, sway and twist. A
 * hit only changes the springs' speeds; each frame then moves them on and turns their values into
 * a pose, until all are still and the rest pose returns. Meshes that can be rebuilt from their
 * name are bent point by point in a copy; if there are none, the whole object is scaled and
 * tilted. What it needs to know of the rest state is gathered once, at the first hit, and each
 * pose is computed from that, so errors don't add up.
 */
#include "game/board/obstacles/JellyWobble.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "engine/render/MeshRecipe.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Time.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

RECORD_TABLE(JellyWobble::Spring, FIELD(stiffness), FIELD(damping), FIELD(impulse), FIELD(max), FIELD(maxVelocity));
TYPE_TABLE(JellyWobble, Component, FIELD(deformTargets), FIELD(followTop), FIELD(squash), FIELD(sway), FIELD(twist),
    FIELD(maxStretch), FIELD(volumePreserve), FIELD(anchorHeight), FIELD(updateNormals));

// Points and normals are those of the wobbling object, at rest.
struct JellyWobble::Target {
    Ref<MeshRenderer> renderer;
    // Shown while nothing moves, and never changed here.
    const Mesh* atRest = nullptr;
    Mesh* moving = nullptr;                     // a copy; the renderer owns it
    std::vector<Vector3> points, normals, movedPoints, movedNormals;
    std::vector<float> heights;                 // all that occur …
    std::vector<int> heightOf;                  // … and the number of each point's own
    // From the wobbling object's space back to the mesh's own. Fixed when the target is built, so
    // the renderer must not move relative to the object afterwards.
    Matrix toMesh{1};
    glm::mat3 normalToMesh{1};
};

JellyWobble::JellyWobble() = default;
JellyWobble::~JellyWobble() = default;

// ---- springs

void JellyWobble::Step(float& x, float& v, const Spring& spring, float dt) {
    // Speed first, then place with the new speed; the other order would feed energy into the
    // spring. With stiffness 100, damping 5, x 0.1, v 0 and dt 0.02, v becomes -0.2 and x 0.096.
    v += (-spring.stiffness * x - spring.damping * v) * dt;
    x += v * dt;
}

float JellyWobble::SoftLimit(float x, float maxNegative, float maxPositive) {
    const float max = x < 0 ? maxNegative : maxPositive;
    // Nearly unchanged for small values, and never beyond the limit: with 0.2, an x of 0.1 gives
    // about 0.092 and an x of 1 just under 0.2. Both limits are given as positive numbers; 0
    // switches that side off.
    return max <= 0 ? 0 : max * std::tanh(x / max);
}

float JellyWobble::Smooth(float x) {
    x = Clamp01(x);
    // Flat at both ends, so the bend has no crease where it begins: 0.25 gives about 0.16, 0.5
    // gives 0.5.
    return x * x * (3 - 2 * x);
}

void JellyWobble::Hit(Vector3 worldDir, float strength) {
    // The rest state has to be taken before the first pose changes the object.
    Build();
    const Vector3 direction = glm::inverse(object->Rotation()) * worldDir;
    Vector2 side(direction.x, direction.z);
    // A hit from straight above has no side, and normalizing a zero vector would give no valid
    // number. It then only squashes and twists.
    side = glm::dot(side, side) > 0.0001f ? glm::normalize(side) : Vector2(0);
    const float k = strength * Random::Range(0.85f, 1.15f), aside = Random::Range(-0.3f, 0.3f);
    sqVel = Clamp(sqVel - k * squash.impulse, -squash.maxVelocity, squash.maxVelocity);
    // Adds up to 0.3 of the push at right angles to it, so equal hits don't look the same.
    swVel += Vector2(side.x - aside * side.y, side.y + aside * side.x) * k * sway.impulse;
    // Limits the length and not each axis, which keeps the direction. Quick hits in a row can't
    // build up more speed than this.
    if (glm::length(swVel) > sway.maxVelocity) swVel = glm::normalize(swVel) * sway.maxVelocity;
    sleeping = false;
    twVel = Clamp(twVel + (Random::Value() < 0.5f ? -k : k) * twist.impulse, -twist.maxVelocity, twist.maxVelocity);
}

void JellyWobble::OnFrame() {
    if (sleeping) return;
    const float dt = std::min(Time::Delta(), 1 / 30.0f);       // a long frame must not blow up the springs
    if (dt <= 0) return;
    Step(sq, sqVel, squash, dt);
    Step(sw.x, swVel.x, sway, dt);
    Step(sw.y, swVel.y, sway, dt);
    Step(tw, twVel, twist, dt);
    // Place and speed must both be small: in mid-swing the place is 0 at full speed, at the
    // turning point the speed is 0. The sway limits are squared, 0.001 and 0.01 in length.
    const bool isSettled = std::abs(sq) < 0.001f && std::abs(sqVel) < 0.01f && glm::dot(sw, sw) < 0.000001f &&
                           glm::dot(swVel, swVel) < 0.0001f && std::abs(tw) < 0.05f && std::abs(twVel) < 0.5f;
    if (!isSettled) return ApplyPose();
    sq = sqVel = tw = twVel = 0;
    sw = swVel = Vector2(0);
    sleeping = true;
    ApplyRestPose();
}

// ---- what wobbles

static bool ReadShape(const Mesh* mesh, MeshBuilder& shape) {
    // The shape is built again from the mesh's name, as a named mesh or else as a recipe; a mesh
    // without a name can't be bent.
    return mesh && !mesh->name.empty() && (AddNamedMesh(mesh->name, shape) || ReadMeshRecipe(mesh->name, shape));
}

// The builder's z points to the player.
static Vector3 Turned(Vector3 point) { return {point.x, point.y, -point.z}; }

// Points of equal height share one slice. Heights 1, 0, 1 and 0.5 give the list 0, 0.5, 1 and the
// numbers 2, 0, 2, 1. Exact comparison is enough, as each value is looked up in a list made from
// the same values.
static void FindHeights(JellyWobble::Target& target) {
    for (const Vector3& point : target.points) target.heights.push_back(point.y);
    std::sort(target.heights.begin(), target.heights.end());
    target.heights.erase(std::unique(target.heights.begin(), target.heights.end()), target.heights.end());
    for (const Vector3& point : target.points)
        target.heightOf.push_back(
            int(std::lower_bound(target.heights.begin(), target.heights.end(), point.y) - target.heights.begin()));
}

void JellyWobble::Build() {
    // Marked as built even if no mesh turns out to be usable; it isn't tried again.
    if (std::exchange(built, true)) return;
    baseScale = object->LocalScale();
    baseRotation = object->LocalRotation();
    const std::vector<MeshRenderer*> all = object->GetAllInChildren<MeshRenderer>(true);
    if (deformTargets.empty()) deformTargets.assign(all.begin(), all.end());
    for (MeshRenderer* renderer : deformTargets)
        if (renderer && renderer->mesh) AddTarget(*renderer);

    std::optional<Bounds> measured;
    const auto include = [&](Vector3 a, Vector3 b) {
        // Sorted per axis, since a corner that was the smaller one in the world can be the larger
        // one in a turned object.
        const Bounds part{glm::min(a, b), glm::max(a, b)};
        if (measured) measured->Include(part);
        else measured = part;
    };
    for (const auto& target : targets)
        for (const Vector3& point : target->points) include(point, point);
    if (targets.empty())                        // it leans as far as it is high
        for (const MeshRenderer* renderer : all) {
            const Bounds world = renderer->WorldBounds();
            include(object->PointToLocal(world.min), object->PointToLocal(world.max));
        }
    if (measured) bounds = *measured;
    // Keeps the height above zero, because SliceAt, ApplyPose and Deform divide by it or a part of
    // it.
    bounds.max.y = std::max(bounds.max.y, bounds.min.y + 0.0001f);

    for (Object* follower : followTop)
        if (follower)
            followers.push_back({follower, object->PointToLocal(follower->Position()),
                glm::inverse(object->Rotation()) * follower->Rotation()});
}

void JellyWobble::AddTarget(MeshRenderer& renderer) {
    MeshBuilder shape;
    if (!ReadShape(renderer.mesh, shape))
        return LogLine(LogLevel::Warning, &renderer,
            "JellyWobble: '{0}' mesh'inin Read/Write ayarı kapalı, bu parça jöle gibi deforme olamaz. Modelin import ayarından Read/Write'ı açın.",
            renderer.mesh->name);
    Target& target = *targets.emplace_back(std::make_unique<Target>());
    const Matrix fromMesh = glm::inverse(object->ToWorld()) * renderer.object->ToWorld();
    target.renderer = &renderer;
    target.atRest = renderer.mesh;
    target.moving = &renderer.SetMesh(shape);
    // SetMesh has put the copy in place; the original goes back until the first pose needs the
    // copy.
    renderer.mesh = target.atRest;
    target.toMesh = glm::inverse(fromMesh);
    // Normals need the inverse transpose of the matrix for points. For toMesh that is the
    // transpose of fromMesh, and the other way round when they are read below.
    target.normalToMesh = glm::transpose(glm::mat3(fromMesh));
    for (const MeshBuilder::Vertex& vertex : shape.vertices) {
        target.points.push_back(fromMesh * Vector4(Turned(vertex.position), 1));
        target.normals.push_back(glm::transpose(glm::mat3(target.toMesh)) * Turned(vertex.normal));
    }
    target.movedPoints = target.points;
    target.movedNormals = target.normals;
    FindHeights(target);
}

// ---- the pose

JellyWobble::Slice JellyWobble::SliceAt(float y) const {
    const float part = Clamp01((y - bounds.min.y) / (bounds.max.y - bounds.min.y));
    // Nothing moves below anchorHeight, which must be less than 1. With 0.2, a point at 0.6 of the
    // height gets half the sway and twist. The width has its own curve: unchanged at the bottom,
    // full from 0.45 upwards.
    const float weight = Smooth((part - anchorHeight) / (1 - anchorHeight)),
                width = 1 + (xzScale - 1) * Smooth(part / 0.45f);
    return {width * Vector2(std::cos(twistAngle * weight), std::sin(twistAngle * weight)), swayOffset * weight};
}

// Multiplies as complex numbers do: the angle of the second vector turns the point and its length
// scales it. That is why a slice holds twist and width in one vector.
static Vector2 Turn(Vector2 point, Vector2 turn) {
    return {point.x * turn.x - point.y * turn.y, point.x * turn.y + point.y * turn.x};
}

Vector3 JellyWobble::Deform(Vector3 point) const {
    const Slice slice = SliceAt(point.y);
    const Vector2 center(bounds.min.x + bounds.max.x, bounds.min.z + bounds.max.z);
    const Vector2 place = center / 2.0f + Turn(Vector2(point.x, point.z) - center / 2.0f, slice.turn) + slice.offset;
    // Heights are scaled from the bottom, so the object stays on its ground while it squashes.
    return {place.x, bounds.min.y + (point.y - bounds.min.y) * yScale, place.y};
}

void JellyWobble::ApplyPose() {
    const float height = bounds.max.y - bounds.min.y, swing = glm::length(sw);
    yScale = 1 + SoftLimit(sq, squash.max, maxStretch);
    // With volumePreserve 1 the volume stays the same: a yScale of 0.81 gives a width of 1.11 both
    // ways, and 0.81 x 1.11 x 1.11 is about 1. The lower limit of 0.05 keeps the power defined.
    xzScale = std::pow(std::max(yScale, 0.05f), -0.5f * volumePreserve);
    // Limits the length and keeps the direction. The limit is a share of the height, so tall and
    // low objects lean alike.
    swayOffset = swing > 0.000001f ? sw * (SoftLimit(swing, sway.max, sway.max) / swing * height) : Vector2(0);
    twistAngle = glm::radians(SoftLimit(tw, twist.max, twist.max));
    if (targets.empty()) {                      // no mesh that could be bent: the whole object moves
        object->SetLocalScale(baseScale * Vector3(xzScale, yScale, xzScale));
        // The angle at which the top would be shifted by the offset: a tenth of the height gives
        // about 5.7 degrees.
        const Vector3 lean(std::atan(swayOffset.y / height), twistAngle, -std::atan(swayOffset.x / height));
        return object->SetLocalRotation(baseRotation * Euler(glm::degrees(lean)));
    }
    for (const auto& target : targets)
        if (target->renderer) Deform(*target);
    PlaceFollowers();
}

// The same for a whole mesh: slices are shared, and normals follow from how the space around them is bent.
void JellyWobble::Deform(Target& target) const {
    const float step = 0.02f * (bounds.max.y - bounds.min.y);
    std::vector<Slice> slices, slopes;
    for (float y : target.heights) {
        // A second slice 2% of the height further up shows how fast twist, width and sway change
        // there, which the normals need.
        const Slice slice = SliceAt(y), above = SliceAt(y + step);
        slices.push_back(slice);
        slopes.push_back({(above.turn - slice.turn) / step, (above.offset - slice.offset) / step});
    }
    const Vector2 center = Vector2(bounds.min.x + bounds.max.x, bounds.min.z + bounds.max.z) / 2.0f;
    for (size_t i = 0; i < target.points.size(); i++) {
        const Vector3 &point = target.points[i], &normal = target.normals[i];
        const Slice &slice = slices[size_t(target.heightOf[i])], &slope = slopes[size_t(target.heightOf[i])];
        const Vector2 fromCenter = Vector2(point.x, point.z) - center,
                      place = center + Turn(fromCenter, slice.turn) + slice.offset;
        const Vector2 lean = Turn(fromCenter, slope.turn) + slope.offset;
        const Vector2 side = Turn(Vector2(normal.x, normal.z), slice.turn);
        // The inverse transpose of the bend, multiplied through by yScale and the squared width so
        // that nothing is divided; normalizing below removes the factor. Squashed to half without
        // lean, a normal with 0.6 sideways and 0.8 up becomes 0.3 and 0.8, so it points further
        // up.
        const Vector3 bent =
            updateNormals ? Vector3(yScale * side.x, glm::dot(slice.turn, slice.turn) * normal.y - glm::dot(lean, side),
                                yScale * side.y)
                          : normal;
        target.movedPoints[i] =
            target.toMesh * Vector4(place.x, bounds.min.y + (point.y - bounds.min.y) * yScale, place.y, 1);
        target.movedNormals[i] = glm::normalize(target.normalToMesh * bent);
    }
    target.moving->MoveVertices(target.movedPoints, target.movedNormals);
    target.renderer->mesh = target.moving;
}

void JellyWobble::ApplyRestPose() {
    // Reset before the followers are placed: SliceAt and Deform then change nothing, and the
    // followers land where Build found them.
    yScale = xzScale = 1;
    twistAngle = 0;
    swayOffset = Vector2(0);
    if (targets.empty()) {
        object->SetLocalScale(baseScale);
        return object->SetLocalRotation(baseRotation);
    }
    for (const auto& target : targets)
        if (target->renderer) target->renderer->mesh = target->atRest;
    PlaceFollowers();
}

void JellyWobble::PlaceFollowers() {
    for (const Follower& follower : followers) {
        if (!follower.object) continue;
        const Slice slice = SliceAt(follower.position.y);
        // The minus is needed because Turn carries x towards z, while a positive turn about y goes
        // the other way. Only the angle is used; a follower is neither widened nor tilted.
        const Quaternion turn = Euler(0, -glm::degrees(std::atan2(slice.turn.y, slice.turn.x)), 0);
        follower.object->SetPose(
            object->PointToWorld(Deform(follower.position)), object->Rotation() * turn * follower.rotation);
    }
}
