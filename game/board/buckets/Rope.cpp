#include "game/board/buckets/Rope.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/GameDatas.h"
#include "game/flow/ScriptableManager.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

RECORD_TABLE(Rope, FIELD(ropeRenderer), FIELD(ropeSkinnedRenderer), FIELD(openCloseValue));

static constexpr float OverSides = 1.04f;       // how much longer it is than from one bucket's middle to the other's

static bool IsLeftOf(Vector3 a, Vector3 b) { return std::abs(a.x - b.x) > 0.01f ? a.x < b.x : a.z > b.z; }

bool Rope::IsLeftEnd() const {
    return bucket && connectedBucket && IsLeftOf(bucket->Position(), connectedBucket->Position());
}

void Rope::Stretch() {
    if (!ropeRenderer || !ropeSkinnedRenderer || !connectedBucket) return;
    const Object* owner = ropeRenderer->Parent();
    Vector3 from = owner->Position(), to = connectedBucket->Position();
    ropeRenderer->SetPosition({(from.x + to.x) / 2, std::max(from.y, to.y), (from.z + to.z) / 2});  // over both lids
    if (!IsLeftOf(from, to)) std::swap(from, to);
    const Vector3 way = to - from;
    Object* mesh = ropeSkinnedRenderer->object;
    mesh->SetLocalEuler({0, -std::atan2(way.z, way.x) * 180 / Pi, 0});
    const float cell =
        way.x != 0 ? ScriptableManager::Settings().bucketColumnSpacing : ScriptableManager::Settings().bucketRowSpacing;
    mesh->SetLocalScale({(glm::length(way) + OverSides) / (cell + OverSides), 1, 1});
}

Rope& Rope::Shown() { return ropeRenderer && ropeRenderer->IsActiveSelf() ? *this : connectedBucket->rope; }

void Rope::FollowBuckets() {
    if (connectedBucket) Shown().Stretch();
}

void Rope::FollowLids() {
    if (!connectedBucket) return;
    for (Bucket* end : {bucket, connectedBucket.Get()})
        end->rope.FollowLid(end->rope.IsLeftEnd() ? 0 : 1, end->_hasAnimatedBlendShapes ? 0 : 100, 0.3f);
}

void Rope::SetLeftBlendShape(float lidWeight, float duration) { FollowLid(0, lidWeight, duration); }
void Rope::SetRightBlendShape(float lidWeight, float duration) { FollowLid(1, lidWeight, duration); }

void Rope::FollowLid(int shape, float lidWeight, float duration) {
    if (!connectedBucket) return;
    MeshRenderer* mesh = Shown().ropeSkinnedRenderer;
    if (!mesh || mesh->BlendShapeCount() <= shape) return;
    const float weight = Lerp(openCloseValue.x, openCloseValue.y, Clamp01(1 - lidWeight / 100));
    ScriptableManager::EaseAsAvailable(
        MeshMoves::BlendShape(mesh, shape, weight, ScriptableManager::AvailableDuration(duration)));
}

void Rope::MoveToHeight(float height) {
    if (ropeRenderer)
        ScriptableManager::EaseAsAvailable(
            Tweens::LocalMoveY(ropeRenderer, height, ScriptableManager::AvailableDuration(0.3f)));
}

void Rope::SetToZero() {
    if (ropeRenderer) ropeRenderer->SetLocalPosition(ropeRenderer->LocalPosition() * Vector3(1, 0, 1));
}
