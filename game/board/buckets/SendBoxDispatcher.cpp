#include "game/board/buckets/SendBoxDispatcher.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/SpriteRenderer.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/buckets/SendBoxVisual.h"
#include "game/flow/BusSystem.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include "game/level/MovingBucket.h"
#include <algorithm>
#include <glm/common.hpp>
#include <utility>

static constexpr float SPRING_OPEN_DURATION = 0.08f, SPRING_CLOSED_WEIGHT = 0, SPRING_OPEN_WEIGHT = 100;
static constexpr float SPRING_CLOSED_TOP = 0.31f, SPRING_OPEN_GROWTH = 0.86f;
static constexpr Vector3 SPRING_TOP_BEND{0, 0, -0.056f};
static constexpr float SPRING_HOLD_DURATION = 0.15f, SPRING_SINK_DURATION = 0.4f;
static constexpr float WAITING_MARKER_BOB_HEIGHT = 0.15f, WAITING_MARKER_BOB_DURATION = 0.15f;

namespace {
struct TargetBlocker : Living, IBucketBlocker {
    bool BlockMoveABucket() const override { return true; }
    void OnTakenAway(Bucket*) override {}       // its mark goes along
};

struct Target {
    int id = 0;                                 // of its send box
    Ref<Bucket> bucket;
    Ref<Object> marker;
    Vector3 markerPlace{0}, markerScale{1};     // at rest
    Ref<Tween> waitingHop;
};

struct State {
    TargetBlocker blocker;
    std::vector<Target> designatedTargets;      // their send boxes are still on the board
    std::vector<Target> pendingTargets;         // called, but there was no slot; in that order
    const Template* markerPrefab = nullptr;
    const Template* springPrefab = nullptr;
    float springYOffset = 0, springYaw = 180;
};
PerRun<State> state;
}

void SendBoxDispatcher::RegisterPrefabs(
    const Template* marker, const Template* spring, float springYOffset, float springYaw) {
    if (marker) state->markerPrefab = marker;
    if (!spring) return;
    state->springPrefab = spring;
    state->springYOffset = springYOffset;
    state->springYaw = springYaw;
}

// ---- the marker

// A little box is flat and narrow: the marker keeps its size there.
static Vector3 GetMarkerScale(const Bucket* bucket, const Object* marker) {
    Vector3 scale = marker->LocalScale();
    if (!bucket->little.isLittle) return scale;
    for (int axis = 0; axis < 3; axis++) {
        Vector3 own(0);
        own[axis] = 1;
        const Vector3 way = glm::abs(marker->LocalRotation() * own);
        const float shrink = 0.7f * way.x + way.y + 0.7f * way.z;
        if (shrink > 0.0001f) scale[axis] /= shrink;
    }
    return scale;
}

static void Bob(Object* marker, Vector3 place, float height, float seconds) {
    Tweens::LocalMoveY(marker, place.y + height, seconds).SetEase(Ease::InOutSine).SetLoops(-1, Loop::Yoyo);
}

static void SpawnMarker(Target& target) {
    Bucket* bucket = target.bucket;
    Object* holder = bucket->bucketAnimator ? bucket->bucketAnimator : bucket->availableBox.jumpAnimParent;
    if (!state->markerPrefab || !holder) return;
    const Ref<Object> marker = target.marker = Need(state->markerPrefab).Create(holder);
    for (SpriteRenderer* sprite : marker->GetAllInChildren<SpriteRenderer>(true))
        SendBoxPalette::Apply(sprite, target.id);
    for (MeshRenderer* rings : marker->GetAllInChildren<MeshRenderer>(true)) SendBoxPalette::Apply(rings, target.id, 0);
    target.markerPlace = marker->LocalPosition();
    target.markerScale = GetMarkerScale(bucket, marker);
    marker->SetLocalScale(0);
    Tweens::Scale(marker, target.markerScale, 0.25f)
        .SetEase(Ease::OutBack)
        .OnComplete([marker, place = target.markerPlace] { Bob(marker, place, 0.08f, 0.5f); });
}

// ---- before its send box leaves

static bool HasSendBox(const LevelBase& level, int id) {
    return std::any_of(level.buckets.begin(), level.buckets.end(),
        [id](const Bucket* bucket) { return bucket && bucket->sendBox.isSendBox && bucket->sendBox.id == id; });
}

void SendBoxDispatcher::SetupDesignatedTargets() {
    const LevelBase* level = LevelBase::instance.Get();
    if (!level || !state->designatedTargets.empty()) return;
    for (Bucket* bucket : level->buckets) {
        if (!bucket || !bucket->isSendBoxTarget) continue;
        const int id = bucket->sendBoxTargetId;
        const auto& targets = state->designatedTargets;
        if (bucket->sendBox.isSendBox) {
            LogWarning("[SendBox] Kova [{0},{1}] hem Send Box hem hedef işaretli; hedef yok sayıldı.", bucket->row,
                bucket->column);
        } else if (std::any_of(targets.begin(), targets.end(), [id](const Target& other) { return other.id == id; })) {
            LogWarning("[SendBox] ID {0} için zaten bir hedef var; kova [{1},{2}] yok sayıldı.", id, bucket->row,
                bucket->column);
        } else if (!HasSendBox(*level, id)) {
            LogWarning("[SendBox] No send box has the id {0}; its target [{1},{2}] stays free.", id, bucket->row,
                bucket->column);
        } else {
            Target& target = state->designatedTargets.emplace_back(Target{.id = id, .bucket = bucket});
            bucket->BlockByFeature(&state->blocker);
            bucket->SetAroundBuckets();
            SpawnMarker(target);
            continue;
        }
        bucket->isSendBoxTarget = false;
    }
}

// ---- the way into a slot

static void ExitWaitingState(Target& target) {
    if (!target.waitingHop) return;
    target.waitingHop->Kill();
    if (Object* hops = target.bucket ? target.bucket->availableBox.jumpAnimParent.Get() : nullptr)
        hops->SetLocalPosition(Vector3(0));
}

static void Unmark(Target& target, float markerDelay) {
    ExitWaitingState(target);
    if (target.bucket) target.bucket->ReleaseByFeature(&state->blocker);
    const Ref<Object> marker = target.marker;
    if (!marker) return;
    Tweens::Kill(marker);
    Tweens::Scale(marker, 0, 0.15f).SetDelay(markerDelay).SetEase(Ease::InBack).OnComplete([marker] {
        marker->Destroy();
    });
}

static float GetSpringRiseToGround(Vector3 from) {
    const Object* board = LevelBase::instance ? LevelBase::instance->bucketParent.Get() : nullptr;
    if (!board) return -from.y;
    const Vector3 local = board->PointToLocal(from);
    return board->PointToWorld({local.x, 0, local.z}).y - from.y;
}

static float GetBucketBottomY(const Bucket* bucket) {
    for (const MeshRenderer* renderer : bucket->mainBoxRenderers)
        if (renderer) return renderer->WorldBounds().min.y;
    return bucket->Position().y;
}

// Out of the ground below the bucket, and back into it.
static void LaunchSpring(Vector3 place, float rise, float delay) {
    const Ref<Object> spring =
        Need(state->springPrefab).Create(place, Euler(0, state->springYaw, 0), LevelBase::instance->bucketParent);
    const Ref<MeshRenderer> coil = spring->GetInChildren<MeshRenderer>(true);
    const auto stretch = [coil](float weight, float seconds) -> Tween& {
        return Tweens::To(
            [coil] { return coil->Weight(0); }, [coil](float now) { coil->SetWeight(0, now); }, weight, seconds)
            .SetTarget(coil);
    };
    const bool stretches = coil && coil->BlendShapeCount() > 0;
    if (stretches) coil->SetWeight(0, SPRING_CLOSED_WEIGHT);
    spring->SetActive(false);
    Sequence& jump = Tweens::NewSequence();
    jump.AppendInterval(delay);
    jump.AppendCallback([spring] {
        spring->SetActive(true);
        SoundManager::Play("SendboxSpring");
    });
    jump.Append(Tweens::MoveY(spring, place.y + rise, SPRING_OPEN_DURATION));
    if (stretches) jump.Join(stretch(SPRING_OPEN_WEIGHT, SPRING_OPEN_DURATION));
    jump.AppendInterval(SPRING_HOLD_DURATION);
    jump.Append(Tweens::MoveY(spring, place.y - 1.58f, SPRING_SINK_DURATION).SetEase(Ease::InQuad));
    if (stretches) jump.Join(stretch(SPRING_CLOSED_WEIGHT, SPRING_SINK_DURATION));
    jump.LinkTo(spring).OnComplete([spring] { spring->Destroy(); });
}

static void PlayTravelTrail(const Bucket* bucket, float jumpDelay) {
    const Ref<Object> trail = bucket->smokeTrail;
    if (!trail || !trail->GetInChildren<Particles>(true)) return;
    Sequence& flight = Tweens::NewSequence();
    flight.AppendInterval(jumpDelay);
    flight.AppendCallback([trail] {
        trail->SetActive(true);
        Particles::RestartAll(trail);
    });
    flight.AppendInterval(MovingBucket::GetJumpDuration(bucket->row));
    flight.AppendCallback([trail] { Particles::StopAll(trail); });
    flight.AppendInterval(Particles::LongestLifeOf(trail));
    flight.LinkTo(bucket->object).OnComplete([trail] { trail->SetActive(false); });
}

// Whatever else holds the bucket: the spring is stronger. False while there is no slot for it.
static bool TrySend(Target& target, float launchDelay) {
    Bucket* bucket = target.bucket;
    if (!bucket || bucket->isOnArea || bucket->isMoving || bucket->area) {
        Unmark(target, 0);
        return true;
    }
    Object* slot = Area::FindBucketArea(bucket);
    if (!slot) return false;
    Unmark(target, launchDelay);
    bucket->RevealHiddenBucket();
    if (bucket->rope.connectedBucket) bucket->DisconnectRopeBuckets();

    auto* mover = bucket->Get<MovingBucket>();
    float jumpDelay = launchDelay;
    if (state->springPrefab) {
        jumpDelay += SPRING_OPEN_DURATION;
        const Vector3 place(bucket->Position().x, GetBucketBottomY(bucket) + state->springYOffset - SPRING_CLOSED_TOP,
            bucket->Position().z);
        const float rise = GetSpringRiseToGround(place);
        const Vector3 lift = Vector3(0, rise + SPRING_OPEN_GROWTH, 0) + Euler(0, state->springYaw, 0) * SPRING_TOP_BEND;
        mover->ForceMoveBucketToArea(slot, jumpDelay, lift, SPRING_OPEN_DURATION);
        LaunchSpring(place, rise, launchDelay);
    } else mover->ForceMoveBucketToArea(slot, jumpDelay, Vector3(0), 0);
    PlayTravelTrail(bucket, jumpDelay);
    if (bucket->isMoving) BusSystem::CallOnBucketStartedMoving(bucket);
    LevelBase::instance->UpdateAllBucketsAroundCheck();
    return true;
}

// ---- waiting for a slot: it hops with its lid open

static void EnterWaitingState(Target& target) {
    Bucket* bucket = target.bucket;
    bucket->AnimateBlendShapes();
    bucket->_hasAnimatedBlendShapes = false;
    const AvailableBox& box = bucket->availableBox;
    if (box.jumpAnimParent && !target.waitingHop)
        target.waitingHop = &Tweens::LocalJump(box.jumpAnimParent, Vector3(0), box.jumpPower, 1, box.jumpDuration)
                                 .SetLoops(-1)
                                 .LinkTo(bucket->object);
    if (!target.marker) return;
    Tweens::Kill(target.marker);
    target.marker->SetLocalScale(target.markerScale);
    target.marker->SetLocalPosition(target.markerPlace);
    Bob(target.marker, target.markerPlace, WAITING_MARKER_BOB_HEIGHT, WAITING_MARKER_BOB_DURATION);
}

void SendBoxDispatcher::SendPending() {
    if (LevelBase::instance && LevelBase::instance->isPlayerNext) return;
    auto& pending = state->pendingTargets;
    for (Target& target : std::vector(pending))  // one that leaves may call others
        if (TrySend(target, 0)) std::erase_if(pending, [&](const Target& each) { return each.id == target.id; });
}

static void OnAreaCleared(Area*) { SendBoxDispatcher::SendPending(); }

// Besides cleared slots, a partner may land with which a half or little box shares its slot.
static void Listen(bool listens) {
    BusSystem::onAreaCleared->Remove(&OnAreaCleared);
    BusSystem::OnBucketJump->Remove(&SendBoxDispatcher::SendPending);
    if (!listens) return;
    BusSystem::onAreaCleared->Add(&OnAreaCleared);
    BusSystem::OnBucketJump->Add(&SendBoxDispatcher::SendPending);
}

void SendBoxDispatcher::Trigger(Bucket* sender, int id, float launchDelay) {
    auto& targets = state->designatedTargets;
    const auto found =
        std::find_if(targets.begin(), targets.end(), [id](const Target& target) { return target.id == id; });
    if (found == targets.end() || !found->bucket || found->bucket == sender) return;
    Target target = *found;
    targets.erase(found);
    if (TrySend(target, launchDelay)) return;
    EnterWaitingState(target);
    state->pendingTargets.push_back(target);
    Listen(true);
}

void SendBoxDispatcher::Reset() {
    for (auto* targets : {&state->designatedTargets, &state->pendingTargets})
        for (Target& target : std::exchange(*targets, {})) {
            ExitWaitingState(target);
            if (target.bucket) target.bucket->ReleaseByFeature(&state->blocker);
            if (target.marker) target.marker->Destroy();
        }
    state->markerPrefab = state->springPrefab = nullptr;
    Listen(false);
}
