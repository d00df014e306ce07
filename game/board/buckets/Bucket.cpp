/*
 * Takes a bucket from its start through filling to its end. OnStart stores poses and cell and sets
 * up the features. Each arriving ball goes through IncreasePercent, or waits in heldBalls while
 * ice, crate or bomb covers the bucket, until CountHeldBalls adds it. At 100 percent
 * StartBucketDestructionSequence starts Vanish, which first gives the slot back and at the end
 * calls DestroyBucket; inDestruction keeps this from starting twice. The searches for neighbours
 * serve those who need the buckets around a cell.
 */
#include "game/board/buckets/Bucket.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Outline.h"
#include "engine/tween/Tween.h"
#include "engine/ui/SpriteRenderer.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/BucketValidator.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameDatas.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <charconv>
#include <glm/geometric.hpp>

TYPE_TABLE(Bucket, Component, FIELD(ballType), FIELD(hidden), FIELD(ice), FIELD(bomb), FIELD(lockObj), FIELD(key),
    FIELD(toggle), FIELD(rope), FIELD(crate), FIELD(switchColor), FIELD(halfBox), FIELD(multiBox), FIELD(paint),
    FIELD(little), FIELD(availableBox), FIELD(pinBox), FIELD(sendBox), OPTIONAL_FIELD(frontBucket),
    FIELD(firstBallPoint), FIELD(shadow), FIELD(boxCover), FIELD(squash), FIELD(mainBox),
    OPTIONAL_FIELD(mainBoxGlass) /* for a look with glass */, FIELD(mainBoxRenderers),
    FIELD(bucketAvailabilityRenderers), FIELD(smokeTrail), FIELD(clickableBoosterParticle),
    FIELD(fillABucketBoosterParticle), FIELD(onAreaParticle), FIELD(bucketAnimator), FIELD(moveDefaultParent),
    FIELD(sandboxAlt), FIELD(boosterPlatformParent), FIELD(keyParent), FIELD(arrow), FIELD(outlines), FIELD(shine),
    FIELD(percentText), METHOD(Poke));

// ---- start

void Bucket::OnStart() {
    // Has to come first, because the start look and the features may change the parts whose poses
    // are stored here.
    RememberPoses();
    BucketValidator(this).ApplyStartLook();
    InitializeModifiers();
    // Set before the cell is worked out, as that may have to be read from worldPosition.
    originalPosition = worldPosition = object->Position();
    originalRotation = object->Rotation();
    if (grid) SetGridPosition(grid->row, grid->column);
    else SetGridPositionFromWorldPosition();
    SetOutline(false, false);
    SetText();
    if (boxCover) {                             // out of sight until the bucket is full
        // StartBucketDestructionSequence later brings it down to 0.674 and back to full size.
        boxCover->SetLocalPosition(boxCover->LocalPosition() + Vector3(0, 1, 0));
        boxCover->SetLocalScale(0);
    }
    AdjustIceCountTextPosition();
    // Comes after the shift for the rope, since it sets a fixed place and so replaces that shift.
    if (ice.isIce && ice.iceCountText && (key.isKey || lockObj.isLock)) {       // the lid is taken: on the front
        ice.iceCountText->object->SetLocalPosition({0, 0.5f, -0.52f});
        ice.iceCountText->object->SetLocalScale(0.8f);
    }
}

// Hands the features their bucket, except paint, which takes none. The toggle is switched on only
// after all of them are set up.
void Bucket::InitializeModifiers() {
    ice.Initialize(this);
    crate.Initialize(this);
    bomb.Initialize(this);
    lockObj.Initialize(this);
    key.Initialize(this);
    toggle.Initialize(this);
    rope.Initialize(this);
    switchColor.Initialize(this);
    halfBox.Initialize(this);
    multiBox.Initialize(this);
    paint.Initialize();
    little.Initialize(this);
    availableBox.Initialize(this);
    pinBox.Initialize(this);
    if (toggle.isToggle) toggle.SetAsSwitchBucket();
}

// DestroyBucket cleans up availableBox as well, so that Cleanup has to bear being called twice.
void Bucket::OnDestroy() {
    availableBox.Cleanup();
    sendBox.Cleanup();
}

// ---- where it is

void Bucket::SetGridPosition(int newRow, int newColumn) {
    row = newRow;
    column = newColumn;
}

// To be called after the bucket was put elsewhere. A known cell wins; the position is read first
// because the other way may depend on it.
void Bucket::UpdateWorldPosition() {
    worldPosition = object->Position();
    if (grid) SetGridPosition(grid->row, grid->column);
    else SetGridPositionFromWorldPosition();
}

// The number after each of the first two underlines of "Bucket_3_4".
static bool ReadCellFromName(std::string_view name, int& row, int& column) {
    // Cuts the name after the next underline and takes the text up to the one after it. The whole
    // piece must be a number: "Bucket_3b_4" is refused, while in "Bucket_3_4_5" the last part is
    // ignored. "Bucket_3" sets the row and still returns false, so use the numbers only on true.
    const auto next = [&name](int& number) {
        const size_t line = name.find('_');
        if (line == name.npos) return false;
        name.remove_prefix(line + 1);
        const std::string_view digits = name.substr(0, name.find('_'));
        return std::from_chars(digits.data(), digits.data() + digits.size(), number).ptr ==
                   digits.data() + digits.size() &&
               !digits.empty();
    };
    return next(row) && next(column);
}

void Bucket::SetGridPositionFromWorldPosition() {
    int newRow = 0, newColumn = 0;
    if (!ReadCellFromName(object->name, newRow, newColumn)) {
        const GameDatas& settings = ScriptableManager::Settings();
        // Only for names without a cell. With a spacing of 2, a z of 5.8 gives 2.9 and so row 3.
        newRow = RoundToInt(worldPosition.z / settings.bucketRowSpacing);
        newColumn = RoundToInt(worldPosition.x / settings.bucketColumnSpacing);
    }
    SetGridPosition(newRow, newColumn);
}

// ---- balls

float Bucket::MaxFillPercent() const { return halfBox.isHalf ? 0 : little.isLittle ? 50 : 100; }
// Asks fakePercent and not the percent on the label. A little bucket stops at 50, and a half never
// collects.
bool Bucket::CanCollectBalls() const { return !halfBox.isHalf && !Approximately(fakePercent, MaxFillPercent()); }
// While there is an inner bucket, its colour is the one being filled.
BallTypes Bucket::FillBallType() const { return multiBox.InnerBucket() ? multiBox.InnerBucket()->ballType : ballType; }

// Only buckets in slots ever need them.
const std::vector<Ref<Object>>& Bucket::ballPoints() {
    // Created on first use. Without a firstBallPoint the list stays empty.
    if (_ballPoints.empty() && firstBallPoint) InitializeBallPoints();
    return _ballPoints;
}

// Five by five in four layers, the lowest first.
void Bucket::InitializeBallPoints() {
    constexpr float Distance = 0.14f;
    _ballPoints.reserve(100);
    for (int i = 0; i < 100; i++) {
        Object* point = Object::Create("BallPoint", firstBallPoint);
        // The index runs along x, then z, then up. Point 37 is column 2, row 2 of layer 1, which
        // gives (2, 0.25, 2) times 0.14, or (0.28, 0.035, 0.28).
        point->SetLocalPosition(Distance * Vector3(i % 5, float(i / 25) - 0.75f, i / 5 % 5));
        _ballPoints.push_back(point);
    }
    if (little.isLittle) little.TamperBallPoints(true);
}

// A place is taken while it has a child, so a ball has to be attached before the next search. The
// lowest places come first; if all are taken, point is null and the result false.
bool Bucket::TryGetEmptyBallPoint(Object*& point) {
    const auto& places = ballPoints();
    const auto free =
        std::ranges::find_if(places, [](const Object* place) { return place && place->ChildCount() == 0; });
    point = free == places.end() ? nullptr : free->Get();
    return point != nullptr;
}

// Reads the list directly, so that asking a bucket which never needed places doesn't create a
// hundred objects.
std::vector<Ball*> Bucket::GetBalls() const {
    std::vector<Ball*> balls;
    for (Object* place : _ballPoints)
        if (place)
            for (Object* child : place->Children())
                if (auto* ball = child->Get<Ball>()) balls.push_back(ball);
    return balls;
}

// Each call is one ball and one percent; the number passed in is not used.
void Bucket::IncreasePercent(float) {
    // Comes before the check below, so if this ball frees the bucket of its ice, it counts at once
    // instead of being held.
    if (LevelBase::instance) LevelBase::instance->DecreaseIceBuckets();
    if (ice.isIce || crate.isCrate || bomb.isBomb) {
        heldBalls++;
        return;
    }
    percent++;
    SetText();
    if (Approximately(percent, 100)) StartBucketDestructionSequence();
}

// Waits until ice, crate and bomb are all gone. The store is emptied as it is added, so a second
// call adds nothing: 40 percent and 7 held balls give 47 once.
void Bucket::CountHeldBalls() {
    if (heldBalls == 0 || ice.isIce || crate.isCrate || bomb.isBomb) return;
    percent += float(std::exchange(heldBalls, 0));
    SetText();
    if (Approximately(percent, 100)) StartBucketDestructionSequence();
}

// ---- the full bucket goes: the lid drops, the bucket rises, spins, and is gone after 0.9 s

void Bucket::StartBucketDestructionSequence() {
    if (inDestruction) return;
    if (percentText && !multiBox.InnerBucket()) percentText->object->SetActive(false);
    FXPoolManager::PlayFX("particles/StarExplosion", object->Position() + Vector3(0, 1, 0));
    if (boxCover) {
        boxCover->SetActive(true);
        Tweens::Scale(boxCover, 1, 0.3f).SetEase(Ease::OutBack);
        Tweens::LocalMove(boxCover, {0, 0.674f, 0}, 0.3f).SetEase(Ease::OutExpo);
    }
    DecreaseCurtainCount();
    SetShine(false);
    BusSystem::CallOnBucketDestroyStarted(this);
    // Must stand before inDestruction is set, because SetShake ignores a bucket that is going, and
    // the tremble would never end.
    SetShake(false);
    inDestruction = true;
    Vanish();
}

Routine Bucket::Vanish() {
    co_await Seconds(0.3f);
    // The slot is free after 0.3 s, while this bucket is still rising, so the next one needn't
    // wait for the whole show.
    GiveSlotBack();
    Tweens::Move(object, object->Position() + Vector3(0, 2, 0), 0.3f).SetEase(Ease::InOutSine);
    co_await Seconds(0.3f);
    // Kept for the confetti, since the bucket itself is down to 0 by then.
    const Vector3 scaleBefore = object->LocalScale();
    Tweens::Scale(object, 0, 0.3f).SetEase(Ease::InExpo);
    Tweens::LocalRotatePastFull(object, object->LocalEuler() + Vector3(0, 360, 0), 0.3f).SetEase(Ease::Linear);
    co_await Seconds(0.3f);
    DestroyBucket(scaleBefore);
}

// An inner bucket passes the slot to its outer one, which carries on as a plain bucket; another
// one clears the slot and reports it.
void Bucket::GiveSlotBack() {
    Bucket* outer = multiBox.isMultiBox ? multiBox.mainBucket : nullptr;
    // An inner bucket may have no slot of its own and then uses the one of its outer bucket.
    Area* slot = area ? area.Get() : outer ? outer->area.Get() : nullptr;
    if (outer && outer != this) {               // the inner bucket is full: the outer one goes on in its place
        if (slot) slot->ReplaceBucket(outer);
        outer->SetText();
        outer->ResetTextColor();
        outer->multiBox.isMultiBox = false;
        outer->Squeeze(0.3f);
    } else if (slot) {
        slot->ClearBucket();
        BusSystem::CallAreaCleared(slot);
    }
    multiBox.isMultiBox = false;
    // Let go once the slot no longer names this bucket, so that it rises by itself. Boosters are
    // told last, when the slot is settled.
    if (slot && slot->currentBucket != this) object->SetParent(nullptr);
    if (BoosterManager::instance) BoosterManager::instance->OnCheckBucketArea.Raise();
}

void Bucket::DestroyBucket(Vector3 scaleBefore) {
    LevelBase* level = LevelBase::instance.Get();
    if (!level) return;
    switchColor.Cleanup();
    availableBox.Cleanup();
    if (Object* confetti = FXPoolManager::PlayFX("particles/ConfettiBlastRainbow", object->Position()))
        confetti->SetLocalScale(scaleBefore);
    SoundManager::Play("BucketDestroy");
    // Searches anew each time, because erasing makes the earlier position invalid. A second find
    // after the erase means that the bucket was listed twice.
    const auto find = [&] { return std::find(level->buckets.begin(), level->buckets.end(), this); };
    if (find() != level->buckets.end()) level->buckets.erase(find());
    if (find() != level->buckets.end())
        LogLine(LogLevel::Error, level,
            "Duplicate bucket detected! Please find and delete unnecessary LevelBase.buckets.Add() method!");
    // The bucket must be off the list before the level is checked, or it would still count as
    // being on the board.
    level->CheckWin();
    BusSystem::CallOnDestroyBucket();           // paint dries: another colour may have its slot now
    level->CheckFail();
    // Last, as everything above still uses this bucket.
    object->Destroy();
}

// ---- neighbours

std::vector<Bucket*> Bucket::GetAdjacentBuckets(const Grid* cell) {
    return GetAdjacentBuckets(Vector2Int(cell->row, cell->column));
}

// The cell is given as row and column. For (2, 3) it looks at (2, 4), (3, 3), (2, 2) and (1, 3),
// and skips cells that don't exist or hold no bucket. Without a level the result is empty.
std::vector<Bucket*> Bucket::GetAdjacentBuckets(Vector2Int cell) {
    std::vector<Bucket*> adjacent;
    for (Vector2Int step : {Vector2Int(0, 1), Vector2Int(1, 0), Vector2Int(0, -1), Vector2Int(-1, 0)}) {
        Grid* neighbour;
        if (LevelBase::instance && LevelBase::instance->TryGetGrid(cell + step, neighbour) && neighbour->bucket())
            adjacent.push_back(neighbour->bucket());
    }
    return adjacent;
}

// Needs no cells, only colliders. It looks along the axes of the world and not the bucket's own,
// and sees just the first thing on each side, so a bucket behind something else isn't found.
std::vector<Bucket*> Bucket::GetAdjacentBucketsByRays() const {
    std::vector<Bucket*> adjacent;
    for (Vector3 way : {Vector3(0, 0, 1), Vector3(0, 0, -1), Vector3(1, 0, 0), Vector3(-1, 0, 0)}) {
        RayHit hit;
        if (!Physics::Raycast({object->Position(), way}, ADJACENT_RAY_DISTANCE, &hit)) continue;
        if (auto* bucket = hit.collider->Get<Bucket>()) adjacent.push_back(bucket);
    }
    return adjacent;
}
