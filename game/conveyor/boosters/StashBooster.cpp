#include "game/conveyor/boosters/StashBooster.h"
#include "engine/async/Routine.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/LooseUnit.h"
#include "game/conveyor/boosters/ManiaBooster.h"
#include "game/flow/BusSystem.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>

TYPE_TABLE(StashBooster, Component, FIELD(ballParent), FIELD(pivot), FIELD(visual), FIELD(ballRadius));

static PerRun<Ref<StashBooster>> present;

static constexpr float OutOfView = -10, BesideSlot = -1.5f, GatherSeconds = 0.2f;
static constexpr int HeapSide = 5;

bool StashBooster::IsActive() { return bool(present); }
bool StashBooster::IsGathering() { return present && present->isGathering; }
int StashBooster::UnitsHeld() { return present ? int(present->balls.size()) : 0; }

Vector3 StashBooster::GetTargetLocalPosition(int ballID) const {
    return PlaceInHeap(ballID, HeapSide, HeapSide, ballRadius);
}
Vector3 StashBooster::GetTargetWorldPosition(int ballID) const {
    return ballParent->PointToWorld(GetTargetLocalPosition(ballID));
}

// ---- it comes

void StashBooster::Initialize() {
    present = this;
    BusSystem::CallOnBoosterStarted(BoosterTypes::Stash);
    object->SetParent(BucketAreas::instance->waitingAreas[0]);
    object->SetLocalPosition({OutOfView, 0, 0});
    MakeRoom();
    Arrive();
}

Routine StashBooster::Arrive() {
    Tweens::LocalMoveX(object, BesideSlot, 0.3f).SetEase(Ease::Linear);
    co_await Seconds(0.3f);
    Tweens::LocalRotate(pivot, {0, 0, -15}, 0.3f).SetEase(Ease::Flash);
    Tweens::LocalMoveY(pivot, 0.1f, 0.3f).SetRelative().SetEase(Ease::Flash);
    co_await Seconds(0.3f);
    GatherBalls();
    co_await Seconds(GatherSeconds + 0.01f);
    OnAnimationEnded();
}

// ---- it gathers

std::vector<int> StashBooster::Surplus() {
    int emptyPoints;
    std::vector<int> units = LevelBase::instance->conveyor->GetBallCounts(emptyPoints, 0);
    for (const Bucket* bucket : SlotBuckets()) units[size_t(bucket->ballType)] -= RoundToInt(100 - bucket->fakePercent);
    return units;
}

// The largest surplus among the colours that are on the belt; chance decides between equal ones.
static BallTypes ChooseColour(const Conveyor& belt) {
    const std::vector<int> surplus = StashBooster::Surplus();
    std::vector<size_t> best;
    for (size_t colour = 0; colour < surplus.size(); colour++) {
        if (belt.GetMatchingBalls(BallTypes(colour)).empty()) continue;
        if (!best.empty() && surplus[colour] > surplus[best[0]]) best.clear();
        if (best.empty() || surplus[colour] == surplus[best[0]]) best.push_back(colour);
    }
    return best.empty() ? BallTypes::None : BallTypes(best[size_t(Random::Range(0, int(best.size())))]);
}

// Whole balls, and the single units that an almost full bucket left behind.
static std::vector<LooseUnit> TakeAll(const Conveyor& belt, BallTypes colour) {
    std::vector<LooseUnit> units;
    for (const Object* point : belt.conveyorPoints)
        for (Object* holder : point->Children()) {
            Ball* ball = Ball::On(holder);
            if (!ball || ball->ballType != colour || ball->object->IsBeingDestroyed()) continue;
            if (ball->IsSingle) {
                ball->object->SetParent(nullptr);
                units.push_back({.ball = ball->object});
            } else
                for (const LooseUnit& unit : LooseUnit::Split(ball)) units.push_back(unit);
        }
    return units;
}

void StashBooster::GatherBalls() {
    const Conveyor& belt = *LevelBase::instance->conveyor;
    currentType = ChooseColour(belt);
    scaleTween = &Tweens::PunchScale(visual, {0, 0.2f, 0}, 0.3f, 5, 0).SetLoops(-1);
    const std::vector<LooseUnit> units = TakeAll(belt, currentType);
    for (size_t i = 0; i < units.size(); i++) {
        balls.push_back(units[i].ball);
        Tween& flight = units[i].FlyTo(ballParent, GetTargetLocalPosition(int(i)), GatherSeconds, LooseUnit::Arc(0.6f));
        if (i % LooseUnit::OfBall != 0) continue;
        SoundManager::Play("Collect", RisingPitch(i, units.size() / LooseUnit::OfBall));
        flight.OnComplete([] { Haptics::Play(Haptic::Light); });
    }
}

void StashBooster::OnAnimationEnded() {
    if (scaleTween) scaleTween->Kill(true);
    isGathering = false;
    Listen(true);
    OnBucketJumped();
    BoosterManager::CheckFailSoon();
}

// ---- it hands out

void StashBooster::Listen(bool listens) {
    const auto listen = [&](auto& event, auto handler) {
        event.Remove(this, handler);
        if (listens) event.Add(this, handler);
    };
    listen(*BusSystem::OnBucketJump, &StashBooster::OnBucketJumped);
    listen(*BusSystem::OnDestroyBucket, &StashBooster::OnBucketJumped);
    if (!BucketAreas::instance) return;
    listen(BucketAreas::instance->onNewAreaAdded, &StashBooster::OnNewAreaAdded);
    listen(BucketAreas::instance->onAreaRemoved, &StashBooster::OnAreaRemoved);
}

int StashBooster::UnitsFor(const Bucket* bucket) {
    return present && bucket->FillBallType() == present->currentType ? UnitsHeld() : 0;
}
void StashBooster::HandTo(Bucket* bucket) {
    if (UnitsFor(bucket) > 0) present->PlaceBallsInBucket(bucket);
}

void StashBooster::OnBucketJumped() {
    for (Bucket* bucket : SlotBuckets())
        if (bucket->isOnArea && bucket->FillBallType() == currentType) PlaceBallsInBucket(bucket);
    if (balls.empty()) Disappear();
}

static void Pulse(Object* bucketVisual) {
    Tweens::Kill(bucketVisual);
    bucketVisual->SetLocalScale(1);
    Tweens::Scale(bucketVisual, 1.05f, 0.1f).OnComplete([visual = Ref<Object>(bucketVisual)] {
        Haptics::Play(Haptic::Light);
        Tweens::Scale(visual, 1, 0.1f).SetEase(Ease::InQuad);
    });
}

void StashBooster::PlaceBallsInBucket(Bucket* targetBucket) {
    const Ref<Bucket> bucketToFill = BucketToFill(targetBucket);
    const size_t before = balls.size();
    while (!balls.empty()) {
        LooseUnit unit{.ball = balls.back()};
        if (!unit.PromiseTo(bucketToFill)) break;
        balls.pop_back();
        Tweens::Complete(unit.ball);
        unit.ball->SetParent(nullptr);
        unit.FlyIn(0.4f, LooseUnit::Arc(1.5f), [bucketToFill] {
            Pulse(bucketToFill->object->Child(0));
            BusSystem::CallOnBallsJump();
        });
    }
    if (balls.size() < before) BoosterManager::DropPendingFail();  // the landing asked before these were promised
}

// The row moves over; the camera draws back where that isn't enough.
void StashBooster::MakeRoom() {
    BucketAreas::instance->UpdateWaitingAreaPositions();
    LevelBase::instance->ForceApplyCameraSettings();
}

// ---- it goes

void StashBooster::Disappear() {
    Listen(false);
    Tweens::MoveX(object, OutOfView, 1).SetEase(Ease::InQuad);
    CallLater(0.6f, [this] { object->Destroy(); });
}

void StashBooster::OnDestroy() {
    Listen(false);
    if (present != this) return;
    present = nullptr;
    if (LevelBase::InPlay() && BucketAreas::instance) MakeRoom();
    BusSystem::CallOnBoosterEnded(BoosterTypes::Stash);
}
