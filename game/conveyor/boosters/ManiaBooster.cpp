#include "game/conveyor/boosters/ManiaBooster.h"
#include "engine/async/Routine.h"
#include "engine/base/Exceptions.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/conveyor/boosters/LooseUnit.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(ManiaBooster, Component, FIELD(ballEntryPoint), FIELD(ballExitPoint), FIELD(visualParent), FIELD(ballParent),
    FIELD(ballRadius), FIELD(ballSpreadCount));

static constexpr float GrowSeconds = 0.5f, PathSeconds = 0.2f, UnitGap = 0.002f;
static constexpr Vector3 OverBelt{0, 0.2f, -0.1f};

static Vector3 Bezier(Vector3 from, Vector3 first, Vector3 second, Vector3 to, float t) {
    const float s = 1 - t;
    return s * s * s * from + 3 * s * s * t * first + 3 * s * t * t * second + t * t * t * to;
}

Vector3 PlaceInHeap(int index, int columns, int rows, float radius) {
    const float x = float(index % columns) + 0.5f - float(columns) / 2;
    const float z = float(index / columns % rows) + 0.5f - float(rows) / 2;
    return Vector3(x, float(index / (columns * rows)), z) * (2 * radius);
}

Vector3 ManiaBooster::GetTargetLocalPosition(int ballID) const {
    return PlaceInHeap(ballID, std::max(int(ballSpreadCount.x), 1), std::max(int(ballSpreadCount.z), 1), ballRadius);
}
Vector3 ManiaBooster::GetTargetWorldPosition(int ballID) const {
    return ballParent->PointToWorld(GetTargetLocalPosition(ballID));
}

bool ManiaBooster::HasWork() {
    const std::vector<Bucket*> buckets = SlotBuckets();
    return std::any_of(buckets.begin(), buckets.end(),
        [](Bucket* bucket) { return bucket->CanCollectBalls() && !BallsToTakeFor(BucketToFill(bucket)).empty(); });
}

void ManiaBooster::Initialize() {
    if (!BucketAreas::instance) {
        object->Destroy();
        throw InvalidOperationException("Mania booster won't work without BucketAreas!");
    }
    object->SetPose(LevelBase::instance->conveyor->Position() + OverBelt, Euler(0, 180, 0));
    std::vector<Load> loads;
    for (Bucket* bucket : SlotBuckets()) {
        if (!bucket->CanCollectBalls()) continue;
        if (Load load = TakeBallsFor(BucketToFill(bucket), "Mania"); !load.empty()) loads.push_back(std::move(load));
    }
    Run(std::move(loads));
}

Routine ManiaBooster::Run(std::vector<Load> loads) {
    const InputHold hold;
    Tweens::Scale(object, 0, GrowSeconds).From().SetEase(Ease::OutBack);
    const float sucking = SuckUp(loads);
    co_await Seconds(GrowSeconds);
    SetShakeTween(true);
    co_await Seconds(sucking);
    if (FillABucketManager::instance) FillABucketManager::instance->ShiftConveyor(0.3f);
    SetShakeTween(false);
    SetPunchTween(true);

    size_t total = 0, shot = 0;
    for (const Load& load : loads) total += load.size();
    for (size_t i = 0; i < loads.size(); i++) {
        const float shooting = Shoot(loads[i], shot, total);
        shot += loads[i].size();
        co_await Seconds(shooting);
    }
    SetPunchTween(false);
    co_await Seconds(0.5f);
    Tweens::Scale(object, 0, GrowSeconds).SetEase(Ease::InBack);
    Tweens::PunchPosition(object, {0, 1, 0}, GrowSeconds, 4, 0);
    co_await Seconds(GrowSeconds);
    object->Destroy();
}

// The last bucket's balls come first, so that each bucket finds its own on top of the heap.
float ManiaBooster::SuckUp(const std::vector<Load>& loads) {
    const LooseUnit::Way way = [entry = ballEntryPoint](Vector3 from, Vector3 to, float part) {
        return Bezier(from, from + Vector3(0, 2, 0), entry->Position(), to, part);
    };
    int ballID = 0;
    for (auto load = loads.rbegin(); load != loads.rend(); ++load)
        for (auto unit = load->rbegin(); unit != load->rend(); ++unit, ballID++) {
            const float wait = GrowSeconds + UnitGap * float(ballID + 1);
            unit->Ride(wait);
            Tween& flight = unit->FlyTo(ballParent, GetTargetLocalPosition(ballID), PathSeconds, way).SetDelay(wait);
            if (ballID % LooseUnit::OfBall == 0) flight.OnStart([] { Haptics::Play(Haptic::Light); });
        }
    return UnitGap * float(ballID + 1) + PathSeconds;
}

float ManiaBooster::Shoot(const Load& load, size_t shotBefore, size_t total) {
    if (!load[0].bucket) return 0;
    LookAtBucket(load[0].bucket);
    const LooseUnit::Way way = [exit = ballExitPoint->Position(), ahead = ballExitPoint->Forward()](
                                   Vector3, Vector3 to, float part) {
        return Bezier(exit, exit + ahead * 0.7f, to + Vector3(0, 1, 0), to, part);
    };
    for (size_t i = 0; i < load.size(); i++) {
        Tweens::Complete(load[i].ball);
        const auto sound = [pitch = RisingPitch(shotBefore + i, total)] { SoundManager::Play("Collect", pitch); };
        load[i].FlyIn(PathSeconds, way, sound).SetDelay(UnitGap * float(i + 1));
    }
    return UnitGap * float(load.size()) + PathSeconds;
}

void ManiaBooster::LookAtBucket(const Bucket* bucket) {
    const Vector3 way = bucket->Position() - Position();
    object->SetRotation(Euler(0, std::atan2(way.x, way.z) * 180 / Pi, 0));
}

void ManiaBooster::SetShakeTween(bool play, float delay) {
    if (positionShakeTween) positionShakeTween->Kill(true);
    if (!play) return;
    positionShakeTween =
        &Tweens::ShakePosition(visualParent, 0.4f, {0.1f, 0, 0.1f}, 50, 90).SetDelay(delay).SetLoops(-1);
}

void ManiaBooster::SetPunchTween(bool play) {
    if (scalePunchTween) scalePunchTween->Kill(true);
    if (play) scalePunchTween = &Tweens::PunchScale(visualParent, {0, 0.3f, 0}, 0.4f, 40, 0).SetLoops(-1);
}
