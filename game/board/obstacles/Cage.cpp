#include "game/board/obstacles/Cage.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/flow/BusSystem.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(Cage, Component, FIELD(arrowTransform), FIELD(activeYOffset), FIELD(sinkYOffset), FIELD(sinkDuration),
    FIELD(riseDuration), FIELD(sinkEase), FIELD(riseEase));

void Cage::Initialize(const CageData& newData, Grid* startGrid) {
    data = newData;
    currentGrid = startGrid;
    currentPathIndex = 0;
    pathGrids = {startGrid};
    for (Vector2Int cell : data.path)
        if (Grid * grid; LevelBase::instance->TryGetGrid(cell, grid)) pathGrids.push_back(grid);
    object->SetPosition(startGrid->Position() + Vector3(0, activeYOffset, 0));
    BlockBucketOnGrid(currentGrid);
    InitializeIndicators(startGrid);
    if (!arrowTransform) arrowTransform = object->Find("Arrow");
    UpdateArrowRotation(false);
    BusSystem::OnBucketStartedMoving->Remove(this, &Cage::OnBucketSentToSlot);
    BusSystem::OnBucketStartedMoving->Add(this, &Cage::OnBucketSentToSlot);
    LevelBase::instance->onMoveDone.Remove(this, &Cage::OnGridMovementCompleted);
    LevelBase::instance->onMoveDone.Add(this, &Cage::OnGridMovementCompleted);
}

// ---- what it holds

void Cage::BlockBucketOnGrid(Grid* grid) {
    if (!grid) return;
    ReleaseGridBlock();
    grid->onBucketChanged.Add(this, &Cage::OnBucketChanged);
    blockedBucket = grid->bucket();
    if (blockedBucket) return blockedBucket->BlockByFeature(this);
    isAwaiting = BucketPathfinder::IsReserved(grid);
    if (isAwaiting) {
        CloseIfNothingComes();
        return;
    }
    grid->isCageBlocked = true;
    hasClosedGrid = std::exchange(grid->canAcceptBucket, false);
}

void Cage::ReleaseGridBlock() {
    if (!currentGrid) return;
    currentGrid->onBucketChanged.Remove(this, &Cage::OnBucketChanged);
    isAwaiting = false;
    if (!currentGrid->isCageBlocked) return;
    currentGrid->isCageBlocked = false;
    if (hasClosedGrid) currentGrid->canAcceptBucket = true;
}

void Cage::ReleaseBucket() {
    ReleaseGridBlock();
    if (blockedBucket) blockedBucket->ReleaseByFeature(this);
    blockedBucket = nullptr;
}

// An awaited one is held at once, as is one that a carrier has taken out of the cage and brings back.
void Cage::OnBucketChanged(Grid* grid, Bucket*) {
    if (grid == currentGrid && grid->bucket() && (!blockedBucket || grid->bucket() == blockedBucket))
        BlockBucketOnGrid(grid);
}

// A glove reserves more cells than it has buckets for.
Routine Cage::CloseIfNothingComes() {
    co_await Until([this] { return !isAwaiting || !BucketPathfinder::IsReserved(currentGrid); });
    if (isAwaiting) Arrive();
}

// A mover may have brought a bucket, or taken the held one away.
void Cage::OnGridMovementCompleted() {
    if (!currentGrid || currentGrid->bucket() == blockedBucket) return;
    ReleaseBucket();
    BlockBucketOnGrid(currentGrid);
    LevelBase::instance->UpdateAllBucketsAroundCheck();
}

// ---- its way

Grid* Cage::NextGrid() const { return pathGrids[size_t(currentPathIndex + 1) % pathGrids.size()]; }

void Cage::OnBucketSentToSlot(Bucket*) {
    if (pathGrids.size() < 2 || lastAdvanceFrame == int64_t(Time::FrameCount())) return;  // two on a rope are one step
    lastAdvanceFrame = int64_t(Time::FrameCount());
    ReleaseBucket();
    currentGrid = NextGrid();
    currentPathIndex = (currentPathIndex + 1) % int(pathGrids.size());
    UpdateArrowRotation(true);
    MoveToCurrentGrid();
}

void Cage::MoveToCurrentGrid() {
    if (moveTween) moveTween->Kill();
    const Vector3 cell = currentGrid->Position();
    moveTween = &Tweens::NewSequence();
    moveTween->Append(Tweens::MoveY(object, cell.y + sinkYOffset, sinkDuration).SetEase(sinkEase));
    moveTween->AppendCallback(
        [self = Ref<Cage>(this), cell] { self->object->SetPosition(cell + Vector3(0, self->sinkYOffset, 0)); });
    moveTween->Append(Tweens::MoveY(object, cell.y + activeYOffset, riseDuration).SetEase(riseEase));
    moveTween->LinkTo(object).OnComplete([self = Ref<Cage>(this)] { self->Arrive(); });
}

void Cage::Arrive() {
    BlockBucketOnGrid(currentGrid);
    LevelBase* level = LevelBase::InPlay();
    if (!level) return;
    level->UpdateAllBucketsAroundCheck();
    level->CheckFail();  // it may bar the last way
}

// ---- what it shows

void Cage::UpdateArrowRotation(bool animate) {
    if (!arrowTransform) return;
    arrowTransform->SetActive(pathGrids.size() >= 2);
    const Grid *from = pathGrids[size_t(currentPathIndex)], *to = NextGrid();
    if (pathGrids.size() < 2 || !from || !to) return;
    const Vector3 way = to->Position() - from->Position();
    if (way.x * way.x + way.z * way.z <= 0.001f) return;
    const Vector3 turn(0, glm::degrees(std::atan2(way.x, way.z)), 0);
    if (animate)
        Tweens::LocalRotate(arrowTransform, turn, 0.25f).SetDelay(0.25f).SetEase(Ease::OutBack).LinkTo(arrowTransform);
    else arrowTransform->SetLocalEuler(turn);
}

void Cage::InitializeIndicators(Grid* startGrid) {
    ClearIndicators();
    indicatorParent = Object::Create(
        Format("Cage_IndicatorParent_{0}_{1}", startGrid->row, startGrid->column), LevelBase::instance->bucketParent);
    indicatorParent->SetLocalPosition(Vector3(0));
    const auto* prefab = LoadAsset<Template>("looks/PathMark");
    for (size_t i = 0; i < pathGrids.size() && prefab; i++) {
        if (std::find(pathGrids.begin(), pathGrids.begin() + ptrdiff_t(i), pathGrids[i]) !=
            pathGrids.begin() + ptrdiff_t(i))
            continue;
        const Vector3 cell = pathGrids[i]->Position(), way = pathGrids[(i + 1) % pathGrids.size()]->Position() - cell;
        Object* mark = prefab->Create(cell + Vector3(0, 0.6f, 0), Quaternion(1, 0, 0, 0), indicatorParent);
        Object* arrow = mark->Find("Arrow");
        const float angle = std::atan2(-way.z, way.x);
        const Vector3 toRight = arrow->LocalPosition();
        arrow->SetLocalPosition({toRight.x * std::cos(angle), toRight.y, -toRight.x * std::sin(angle)});
        arrow->SetLocalEuler({0, glm::degrees(angle), 0});
        arrow->SetActive(pathGrids.size() > 1);
        spawnedIndicators.push_back(mark);
    }
    GamePanel* hud = UIManager::Hud();
    if (!hud) return;
    hud->OnMoveBlockedBucketPanelToggled.Remove(this, &Cage::OnMoveABucketTriggered);
    hud->OnMoveBlockedBucketPanelToggled.Add(this, &Cage::OnMoveABucketTriggered);
}

void Cage::ClearIndicators() {
    if (moveABlockTween) moveABlockTween->Kill();
    spawnedIndicators.clear();
    if (indicatorParent) indicatorParent->Destroy();
    indicatorParent = nullptr;
}

void Cage::OnMoveABucketTriggered(bool isOpen) {
    if (!indicatorParent) return;
    if (moveABlockTween && moveABlockTween->IsPlaying()) moveABlockTween->Complete();
    moveABlockTween = &Tweens::LocalMoveY(indicatorParent, isOpen ? Bucket::MOVE_BUCKET_OFFSET : 0, 0.15f);
}

void Cage::OnDestroy() {
    BusSystem::OnBucketStartedMoving->Remove(this, &Cage::OnBucketSentToSlot);
    if (GamePanel* hud = UIManager::Hud())
        hud->OnMoveBlockedBucketPanelToggled.Remove(this, &Cage::OnMoveABucketTriggered);
    if (moveTween) moveTween->Kill();
    if (!LevelBase::InPlay()) return;
    LevelBase::instance->onMoveDone.Remove(this, &Cage::OnGridMovementCompleted);
    ClearIndicators();
    ReleaseBucket();
}

void LevelManager::SpawnCages(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.cages.empty()) return;
    const std::string path = PrefabFolderPath() + "Cage";
    const auto* prefab = LoadAsset<Template>(ObjectFiles::HasTemplate(path) ? path : "Prefabs/Cage");
    if (!prefab) return LogError("Cage prefab not found at Resources/Prefabs/Cage");
    for (const CageData& data : levelData.cages) {
        Grid* grid;
        if (!levelBase->TryGetGrid(data.row, data.column, grid)) {
            LogError("Cage is outside of grid!");
            continue;
        }
        Object* placed = PlaceOnBoard(prefab, data.row, data.column, Format("Cage_{0}_{1}", data.row, data.column));
        AddWallDestroyerChild(placed);
        auto* cage = placed->Get<Cage>();
        if (!cage) cage = placed->AddComponent<Cage>();
        cage->Initialize(data, grid);
        levelBase->cages.push_back(cage);
    }
}
