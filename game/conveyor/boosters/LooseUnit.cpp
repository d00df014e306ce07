#include "game/conveyor/boosters/LooseUnit.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/QuestionMark.h"
#include <algorithm>
#include <memory>

// ---- off the belt

std::vector<LooseUnit> LooseUnit::Split(Ball* beltBall) {
    Object* point = beltBall->object->Parent()->Parent();
    const BallTypes colour = beltBall->ballType;
    if (auto* mark = point->GetInChildren<QuestionMark>()) mark->object->SetActive(false);
    beltBall->object->SetActive(false);
    beltBall->object->SetParent(nullptr);
    beltBall->object->Destroy();

    std::vector<LooseUnit> units;
    for (int k = 0; k < OfBall; k++) {
        Object* holder = point->Child(k);
        Object* made =
            Need(LevelManager::instance->FakeBallPrefab()).Create(holder->Position(), Quaternion(1, 0, 0, 0));
        made->name = "Not";
        const Ref fake = made->Get<Ball>();
        fake->ballType = colour;
        fake->Wear(Ball::MaterialOf(colour));
        units.push_back({.ball = made, .holder = holder});
    }
    return units;
}

bool LooseUnit::PromiseTo(Bucket* target) {
    Object* free;
    if (!target->CanCollectBalls() || !target->TryGetEmptyBallPoint(free)) return false;
    Object::Create("Occupy", free);
    target->fakePercent++;
    bucket = target;
    place = free;
    return true;
}

static int CountFreePlaces(Bucket* bucket) {
    const auto& places = bucket->ballPoints();
    return int(
        std::count_if(places.begin(), places.end(), [](const Object* place) { return place->ChildCount() == 0; }));
}

static int UnitsNeeded(const Bucket* bucket) { return RoundToInt(bucket->MaxFillPercent() - bucket->fakePercent); }

static std::vector<Ball*> CandidatesFor(const Bucket* bucket) {
    std::vector<Ball*> balls;
    if (!LevelBase::instance) return balls;
    for (Ball* ball : LevelBase::instance->ballsOnScene) {
        if (int(balls.size()) >= UnitsNeeded(bucket)) break;
        if (!ball || ball->ballType != bucket->FillBallType() || ball->IsSingle) continue;
        const Object* holder = ball->object->Parent();
        if (ball->object->IsActive() && !ball->object->IsBeingDestroyed() && holder && holder->Parent() &&
            !FillABucketManager::IsBallInAnyBucket(ball))
            balls.push_back(ball);
    }
    return balls;
}

std::vector<Ball*> BallsToTakeFor(Bucket* bucket) {
    std::vector<Ball*> balls = CandidatesFor(bucket);
    const int fit = std::max(0, std::min(CountFreePlaces(bucket), UnitsNeeded(bucket))) / LooseUnit::OfBall;
    balls.resize(std::min(balls.size(), size_t(fit)));
    return balls;
}

std::vector<LooseUnit> TakeBallsFor(Bucket* bucket, const char* booster) {
    const std::vector<Ball*> balls = BallsToTakeFor(bucket);
    const int places = int(bucket->ballPoints().size()), free = CountFreePlaces(bucket);
    LogInfo("Bucket {0} - Toplam ballPoints: {1}, Boş ballPoints: {2}, Dolu ballPoints: {3}", bucket->object->name,
        places, free, places - free);
    LogInfo("{4} hesaplaması - ballsNeeded: {0}, ballsToMove.Count: {1}, emptyBallPoints: {2}, actualBallsToUse: {3}",
        UnitsNeeded(bucket), CandidatesFor(bucket).size(), free, balls.size(), booster);
    std::vector<LooseUnit> units;
    for (Ball* ball : balls)
        for (LooseUnit& unit : LooseUnit::Split(ball))
            if (unit.PromiseTo(bucket)) units.push_back(unit);
    return units;
}

// ---- on its way

void LooseUnit::Ride(float seconds) const {
    Tweens::Value(0, 1, seconds, [unit = *this](float) {
        if (unit.holder) unit.ball->SetPosition(unit.holder->Position());
    }).SetTarget(ball);
}

Tween& LooseUnit::FlyTo(Object* parent, Vector3 localPlace, float seconds, Way way) const {
    struct Flight {
        Ref<Object> ball, parent;
        Vector3 from{0}, fromScale{1};
        bool hasLeft = false;
    };
    const auto flight = std::make_shared<Flight>(Flight{ball, parent});
    return Tweens::Value(0, 1, seconds,
        [flight, localPlace, way](float part) {
            if (!flight->parent) return;
            if (!std::exchange(flight->hasLeft, true)) {
                flight->from = flight->ball->Position();
                flight->ball->SetParent(flight->parent);
                flight->fromScale = flight->ball->LocalScale();
            }
            flight->ball->SetPosition(way(flight->from, flight->parent->PointToWorld(localPlace), part));
            flight->ball->SetLocalScale(Lerp(flight->fromScale, Vector3(1), Clamp01(2 * part)));
        })
        .SetEase(Ease::Linear)
        .SetTarget(ball);
}

Tween& LooseUnit::FlyIn(float seconds, Way way, Callback<void()> onLanded) const {
    return FlyTo(place, Vector3(0), seconds, std::move(way)).OnComplete([unit = *this, onLanded] {
        if (!unit.ball || !unit.place || !unit.bucket) return;
        unit.place->Child(0)->DestroyNow();     // what kept the place for it
        unit.ball->SetLocalPosition(Vector3(0));
        unit.bucket->IncreasePercent(1);
        if (onLanded) onLanded();
    });
}

LooseUnit::Way LooseUnit::Arc(float height) {
    return [height](Vector3 from, Vector3 to, float part) {
        return Lerp(from, to, Evaluate(Ease::OutQuad, part)) + Vector3(0, 4 * height * part * (1 - part), 0);
    };
}

float RisingPitch(size_t index, size_t count) {
    return 0.8f + Clamp01(float(index) / float(std::max<size_t>(count, 1)));
}
