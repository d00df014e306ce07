#include "game/conveyor/Conveyor.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "engine/spline/Spline.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/CustomSplineFollower.h"
#include "game/flow/BusSystem.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/shapes/BoardShapes.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(Conveyor, Component, FIELD(conveyorComputer), FIELD(minFollowerPosition), FIELD(maxFollowerPosition),
    FIELD(typeCreators), FIELD(conveyorPointsParent), FIELD(conveyorWalls), FIELD(conveyorShadows),
    FIELD(conveyorMaterial));

PerRun<Ref<Conveyor>> Conveyor::instance;

static constexpr const char* HoldDebugLogTag = "[ConveyorHoldDebug]";
static constexpr float NormalSpeedMultiplier = 1, BoostSpeedMultiplier = 2;

static const LevelData* LevelInPlay() {
    return LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr;
}
static float LevelFollowerSpeed() {             // −1 in log lines
    return LevelBase::instance ? LevelBase::instance->followerSpeed : -1;
}

// ---- start: the level root creates the points, then the belt places them and lays out the balls

void Conveyor::OnWake() {
    if (!conveyorPointsParent) return LogError("[Conveyor] {0} woke without a container for its points", object->name);
    conveyorPointsParent->SetAsFirstSibling();
    if (!instance) instance = this;
    SetSpeedOnceLevelExists();
}

Routine Conveyor::SetSpeedOnceLevelExists() {
    for (int frame = 0; frame < 30 && !LevelBase::instance; frame++) co_await NextFrame();
    if (LevelBase::instance) SetFollowerSpeed();
    else LogError("[Conveyor] {0} still finds no level root after 30 frames", object->name);
}

void Conveyor::OnStart() {
    if (conveyorMaterial && LevelBase::instance) conveyorMaterial->OwnMaterial().offset = Vector2(0);
    SetUpOncePointsExist();
}

bool Conveyor::HasPointsOfLevel() const {
    const LevelData* level = LevelInPlay();
    return level && int(conveyorPoints.size()) == level->conveyorPointsCount;
}

Routine Conveyor::SetUpOncePointsExist() {
    co_await Until([this] { return HasPointsOfLevel(); });
    if (LevelBase::instance) SetupCustomSplineFollowers();
    else LogError("[Conveyor] {0} finds no level root to set up its points for", object->name);
}

void Conveyor::SetConveyorPointsCount(int count) {
    if (conveyorPointsParent) PlacePointsOnceCreated(count);
}

Routine Conveyor::PlacePointsOnceCreated(int count) {
    co_await Until([this, count] { return conveyorPointsParent && conveyorPointsParent->ChildCount() == count; });
    SetFollowerStartPositions();
}

void Conveyor::SetFollowerStartPositions() {
    RefreshConveyorPoints();
    if (conveyorPoints.size() < 2) return;
    LevelBase* level = LevelBase::instance.Get();
    for (Object* point : conveyorPoints)
        if (auto* follower = point->Get<CustomSplineFollower>()) {
            follower->SetSpline(conveyorComputer);
            if (level) follower->followSpeed = level->followerSpeed;
        }
    if (level) level->ApplySavedConveyorUiBoostIfNeeded();
}

void Conveyor::RefreshConveyorPoints() {
    conveyorPoints.clear();
    if (!conveyorPointsParent) return;
    for (Object* child : conveyorPointsParent->Children()) {
        if (child->Get<CustomSplineFollower>()) conveyorPoints.push_back(child);
        else
            for (Object* grandchild : child->Children())
                if (grandchild->Get<CustomSplineFollower>()) conveyorPoints.push_back(grandchild);
    }
}

void Conveyor::SetupCustomSplineFollowers() {
    if (conveyorPoints.size() < 2) return;
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return LogWarning("[Conveyor] {0} finds no level root in its set-up", object->name);
    for (size_t i = 0; i < conveyorPoints.size(); i++) {
        auto* follower = conveyorPoints[i] ? conveyorPoints[i]->Get<CustomSplineFollower>() : nullptr;
        if (!follower) continue;
        follower->SetSpline(conveyorComputer);
        follower->followSpeed = level->followerSpeed;
        follower->SetPosition(minFollowerPosition +
                              float(i) / float(conveyorPoints.size()) * (maxFollowerPosition - minFollowerPosition));
    }
    level->ApplySavedConveyorUiBoostIfNeeded();
    SpawnBallsFromTypeCreators(GetLevelTypeCreators());
}

std::vector<TypeCreator> Conveyor::GetLevelTypeCreators() const {
    const LevelData* level = LevelInPlay();
    return level && !level->typeCreators.empty() ? level->typeCreators : typeCreators;
}

// One ball on each point, run after run. The belt is ready once a run ends on its last point.
void Conveyor::SpawnBallsFromTypeCreators(const std::vector<TypeCreator>& runs) {
    const Template* prefab = LevelManager::instance ? LevelManager::instance->BallPrefab() : nullptr;
    if (conveyorPoints.empty())
        return LogWarning("[Conveyor] conveyorPoints list is empty or null in SpawnBallsFromTypeCreators!");
    if (!prefab) return LogError("[Conveyor] {0} has no template for its balls", object->name);
    size_t next = 0;
    for (const TypeCreator& run : runs) {
        if (run.isHidden && run.ballCount > 0 && next < conveyorPoints.size())
            PlaceHiddenMark(next + size_t(run.ballCount / 2));
        for (int i = 0; i < run.ballCount; i++, next++) {
            if (next >= conveyorPoints.size())
                return LogWarning(
                    "[Conveyor] Not enough conveyor points to spawn all balls from TypeCreators. Stopping spawn.");
            Object* point = conveyorPoints[next];
            Object* holder = point && point->ChildCount() > 0 ? point->Child(0) : nullptr;
            if (!holder) {
                LogWarning("[Conveyor] ConveyorPoints null");
                continue;
            }
            PlaceBall(prefab, holder, run);
        }
        if (next < conveyorPoints.size() || IsReady) continue;
        IsReady = true;
        BusSystem::CallMainConveyorReady();
    }
    if (!IsReady)
        LogWarning("[Conveyor] {0} has {1} balls for {2} points, so the level never gets ready", object->name, next,
            conveyorPoints.size());
}

void Conveyor::PlaceBall(const Template* prefab, Object* holder, const TypeCreator& run) {
    Object* made = prefab->Create(holder->Position(), holder->Rotation());
    made->SetParent(holder);
    made->SetLocalPosition(Vector3(0));
    auto* ball = made->Get<Ball>();
    if (!ball) return;
    ball->Wear(Ball::MaterialOf(run.isHidden ? BallTypes::Hidden : run.BallTypes));
    ball->ballType = run.BallTypes;
    ball->AddConveyor(this);
}

void Conveyor::PlaceHiddenMark(size_t pointIndex) {
    Object* point = pointIndex < conveyorPoints.size() ? conveyorPoints[pointIndex].Get() : nullptr;
    const Template* prefab = point ? LoadAsset<Template>("Prefabs/HiddenMark") : nullptr;
    if (!prefab) return;
    Object* mark = prefab->Create(point->Position(), Quaternion(1, 0, 0, 0));
    mark->SetParent(point);
    mark->SetLocalEuler({90, 0, 0});
    mark->SetLocalPosition({0, 0.25f, 0});
}

// ---- speed: LevelBase.BeltSpeed.cpp decides on it, and holding the screen doubles it here

void Conveyor::ApplyFollowerSpeedToSplinePoints(float speed) {
    const float effective = GetEffectiveFollowerSpeed(speed);
    int count = 0;
    for (Object* point : conveyorPoints)
        if (auto* follower = point ? point->Get<CustomSplineFollower>() : nullptr) {
            follower->followSpeed = effective;
            count++;
        }
    if (speedMultiplier > NormalSpeedMultiplier || count == 0)
        LogInfo(
            "[ConveyorHoldDebug] ApplyFollowerSpeedToSplinePoints on '{0}': base={1:F4} * mult={2:F2} => effective={3:F4}, points={4}",
            object->name, speed, speedMultiplier, effective, count);
}

void Conveyor::SetFollowerSpeed() {
    if (LevelBase::instance) ApplyFollowerSpeedToSplinePoints(LevelBase::instance->followerSpeed);
    else LogWarning("[Conveyor] {0} finds no level root to take its speed from", object->name);
}

void Conveyor::SetSpeedBoostActive(bool isActive) {
    const float target = isActive ? BoostSpeedMultiplier : NormalSpeedMultiplier;
    if (Approximately(target, speedMultiplier))
        return LogInfo("{0} SetSpeedBoostActive({1}) on '{2}' skipped — already at multiplier={3:F2}", HoldDebugLogTag,
            isActive, object->name, speedMultiplier);
    const float before = std::exchange(speedMultiplier, target);
    LogInfo(
        "{0} SetSpeedBoostActive({1}) on '{2}': multiplier {3:F2} -> {4:F2}, baseConveyor={5:F4}, effectiveConveyor={6:F4}, baseFollower={7:F4}",
        HoldDebugLogTag, isActive, object->name, before, target, _conveyorSpeed, _conveyorSpeed * target,
        LevelFollowerSpeed());
    SetFollowerSpeed();
    AuditFollowerSpeeds("RefreshSpeedMultiplierEffects");
}

std::vector<Ref<Conveyor>> Conveyor::OfLevel() {
    if (LevelBase::instance && !LevelBase::instance->conveyors.empty()) return LevelBase::instance->conveyors;
    const std::vector<Conveyor*> found = FindAll<Conveyor>();
    return {found.begin(), found.end()};
}

void Conveyor::ResetAllSpeedBoosts() {
    for (Conveyor* belt : OfLevel())
        if (belt) belt->ResetSpeedMultiplier();
}

void Conveyor::DebuggerSetFollowerSpeed(float speed) {
    if (!LevelBase::instance || !InitializeManager::instance)
        return LogWarning(
            "[Conveyor] {0} can't take a tester's speed: the level root or the start-up hub is missing", object->name);
    InitializeManager::instance->remoteInGameSetting.followerSpeed = speed;
    LevelBase::instance->followerSpeed = speed;
    RefreshConveyorPoints();
    ApplyFollowerSpeedToSplinePoints(speed);
}

void Conveyor::AuditFollowerSpeeds(const char* context) const {
    const Object* first = conveyorPoints.empty() ? nullptr : conveyorPoints[0].Get();
    const auto* follower = first ? first->Get<CustomSplineFollower>() : nullptr;
    if (!follower) return;
    const float expected = LevelBase::instance ? LevelFollowerSpeed() * speedMultiplier : -1;
    LogInfo(
        "[ConveyorHoldDebug] AuditFollowerSpeeds({0}) '{1}' point0: followSpeed={2:F4}, expected={3:F4}, multiplier=x{4:F2}",
        context, object->name, follower->followSpeed, expected, speedMultiplier);
}

// The pattern's speed counts in ribs a second. Below a full belt it can't be seen, and stands still.
void Conveyor::OnFrame() {
    if (!LevelManager::instance || LevelManager::instance->IsGameEnded()) return;
    if (!Approximately(speedMultiplier, lastLoggedSpeedMultiplier)) {
        lastLoggedSpeedMultiplier = speedMultiplier;
        LogInfo("{0} '{1}' multiplier changed in Update loop: x{2:F2}, effectiveBeltSpeed={3:F4} (base={4:F4})",
            HoldDebugLogTag, object->name, speedMultiplier, _conveyorSpeed * speedMultiplier, _conveyorSpeed);
    }
    if (conveyorBalls.size() != conveyorPoints.size()) {
        if (!conveyorMaterial || !LevelBase::instance) return;
        float& offset = conveyorMaterial->OwnMaterial().offset.x;
        offset = std::fmod(offset - Time::Delta() * GetEffectiveConveyorSpeed() * BeltRibDistance, BeltRibDistance);
    } else if (speedMultiplier > NormalSpeedMultiplier && Time::UnscaledNow() >= nextHoldSpeedAuditLogTime) {
        nextHoldSpeedAuditLogTime = Time::UnscaledNow() + 2;
        LogWarning(
            "{0} '{1}' hold boost active (x{2:F2}) but belt texture scroll is SKIPPED (conveyorBalls.Count == conveyorPoints.Count => {3}). "
            "Ball movement uses CustomSplineFollower.followSpeed — check follower audit logs.",
            HoldDebugLogTag, object->name, speedMultiplier, conveyorBalls.size());
        AuditFollowerSpeeds("Update-belt-skipped");
    }
}

// ---- what lies on the belt

static bool IsEmpty(const Object* point) {
    return !point || point->ChildCount() == 0 || point->Child(0)->ChildCount() == 0;
}

Ball* Conveyor::BallAt(const Object* point) { return IsEmpty(point) ? nullptr : Ball::On(point->Child(0)); }

bool Conveyor::HasAnyBall() const {
    return std::any_of(
        conveyorPoints.begin(), conveyorPoints.end(), [](const Ref<Object>& point) { return !IsEmpty(point); });
}

bool Conveyor::HasMatchingBalls(const Bucket* bucket) {
    if (!bucket || !instance) return false;
    if (const Bucket* inner = bucket->multiBox.InnerBucket()) bucket = inner;
    if (!bucket->CanCollectBalls()) return false;
    const BallTypes wanted = bucket->FillBallType();
    for (Object* point : instance->conveyorPoints)
        if (const Ball* ball = BallAt(point); ball && ball->ballType == wanted) return true;
    return false;
}

std::vector<Ball*> Conveyor::GetMatchingBalls(BallTypes type) const {
    std::vector<Ball*> matching;
    for (Object* point : conveyorPoints)
        if (Ball* ball = BallAt(point); ball && ball->ballType == type) matching.push_back(ball);
    return matching;
}

std::vector<int> Conveyor::GetBallCounts(int& emptyPoints, int maxRow) const {
    std::vector<int> units(BallTypesCount);
    emptyPoints = 0;
    int rows = 0;
    for (Object* point : conveyorPoints) {
        if (IsEmpty(point)) continue;
        if (point->Child(0)->Child(0)->IsBeingDestroyed()) {
            emptyPoints++;
            continue;
        }
        if (const Ball* ball = BallAt(point)) units[size_t(ball->ballType)] += 5;
        if (++rows == maxRow) break;
    }
    return units;
}

void Conveyor::RevealHiddenBalls(BallTypes ballType) {
    const Material* material = Ball::MaterialOf(ballType);
    for (Object* point : conveyorPoints) {
        if (!point) continue;
        int holders = 0;
        for (Object* child : point->Children()) {
            if (child->name.find("HiddenMark") != std::string::npos) child->SetActive(false);
            Ball* ball = holders++ < HolderCount ? Ball::On(child) : nullptr;
            if (ball && ball->ballType == ballType) ball->Wear(material);
        }
    }
}

// ---- theme

void Conveyor::ChangeWallMaterials(const Material* wallMaterial) {
    for (Conveyor* arm : object->GetAllInChildren<Conveyor>(true))
        if (arm != this) arm->ChangeWallMaterials(wallMaterial);
    for (MeshRenderer* wall : conveyorWalls)
        if (wall) wall->SetSharedMaterial(wallMaterial);
}

void Conveyor::ChangeShadowMaterials(const Material* shadowMaterial) {
    if (!shadowMaterial) return;
    for (Conveyor* arm : object->GetAllInChildren<Conveyor>(true))
        if (arm != this) arm->ChangeShadowMaterials(shadowMaterial);
    for (MeshRenderer* shadow : conveyorShadows)
        if (shadow) shadow->SetSharedMaterial(shadowMaterial, shadow->MaterialCount() > 1 ? 1 : 0);
}
