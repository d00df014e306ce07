#include "game/board/obstacles/CandyBox.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/ElevatorBase.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/WallPartManager.h"

TYPE_TABLE(CandyBox, Component, FIELD(rotatePivot), FIELD(middleMesh), FIELD(piecePrefab), FIELD(destructParticle));

// ---- at the start

void CandyBox::Initialize(const CandyBoxData& data, Grid* startGrid) {
    startPos = {startGrid->row, startGrid->column};
    moveDir = StepOf(data.direction);
    remainCandy = data.candyNumber;
    startGrid->boxesAbove++;                    // no tunnel brings a bucket out under the wrapper
    object->SetPosition(startGrid->Position());
    rotatePivot->SetLocalEuler({0, ForWay(data.direction, {90.0f, 180.0f, 0.0f, -90.0f, 90.0f}), 0});
    const Vector2 spacing = LevelManager::instance->GridSpacing();
    PlacePieces(moveDir.x != 0 ? spacing.x : spacing.y);
    if (startGrid->isWall) WallPartManager::HideWallAt(startGrid);
    AutoListenGrids();
    for (int i = 0; i <= remainCandy; i++) Hold(startPos + i * moveDir);
}

void CandyBox::PlacePieces(float spacing) {
    for (int i = 1; i <= remainCandy; i++) {
        Object* piece = Need(piecePrefab).Create(middleMesh);
        piece->SetLocalPosition(piece->LocalPosition() + Vector3(float(i) * spacing, 0, 0));
        pieces.push_back(piece);
    }
}

void CandyBox::Hold(Vector2Int position) {
    const Grid* cell = LevelBase::instance->GridAt(position.x, position.y);
    Bucket* bucket = heldBuckets.emplace_back(cell ? cell->bucket() : nullptr);
    if (bucket) bucket->BlockByFeature(this);
}

// The bucket that it took there, wherever a mover has brought it since.
void CandyBox::Release(int place) {
    if (Bucket* bucket = heldBuckets[size_t(place)]) bucket->ReleaseByFeature(this);
}

// ---- the cells round the bar: behind its wrapper, along both sides, and beyond its end

void CandyBox::AutoListenGrids() {
    const Vector2Int side(-moveDir.y, moveDir.x);
    ListenGrid(startPos - moveDir);
    for (int i = 0; i <= remainCandy; i++) {
        ListenGrid(startPos + i * moveDir + side);
        ListenGrid(startPos + i * moveDir - side);
    }
    ListenGrid(startPos + (remainCandy + 1) * moveDir);
}

void CandyBox::ListenGrid(Vector2Int position) {
    Grid* cell;
    if (!LevelBase::instance->TryGetGrid(position, cell)) return;
    listeningGrids.push_back(cell);
    cell->onBucketChanged.Add(this, &CandyBox::OnGridBucketChanged);
}

void CandyBox::ClearListeningGrids() {
    for (Grid* cell : listeningGrids)
        if (cell) cell->onBucketChanged.Remove(this, &CandyBox::OnGridBucketChanged);
    listeningGrids.clear();
}

// ---- a piece less

void CandyBox::OnGridBucketChanged(Grid* cell, Bucket*) {
    if (cell->bucket()) return;
    ClearListeningGrids();
    Release(remainCandy);
    remainCandy--;
    TakeInPiece();
    if (remainCandy > 0) AutoListenGrids();
}

void CandyBox::TakeInPiece() {
    if (sequence) sequence->Complete();
    const size_t taken = pieces.size() - size_t(std::max(remainCandy, 0));
    const Ref<Object> piece = taken > 0 ? pieces[taken - 1].Get() : nullptr;
    if (!piece) return FinalDestruction();
    const float way = pieces[0]->LocalPosition().x * float(taken);
    const Vector3 mouth = rotatePivot->Position() + Vector3(float(moveDir.y), 0, float(-moveDir.x)) * 0.55f;
    FXPoolManager::PlayFX("particles/CandyCrumbs", mouth + Vector3(0, 0.55f, 0));
    SoundManager::Play("CandyBite");
    sequence = &Tweens::NewSequence();
    sequence->Append(Tweens::LocalMoveX(middleMesh, -way, 0.3f).SetEase(Ease::OutQuart))
        .Join(Tweens::ShakePosition(
            rotatePivot, 0.3f, {0.06f * float(std::abs(moveDir.y)), 0, 0.06f * float(std::abs(moveDir.x))}))
        .OnComplete([this, piece, isLast = remainCandy == 0] {          // the next one may cut it short
            if (piece) piece->SetActive(false);
            if (isLast) FinalDestruction();
        })
        .LinkTo(object);
}

void CandyBox::FinalDestruction() {
    Grid* start;
    LevelBase* level = LevelBase::instance.Get();
    if (!level || !level->TryGetGrid(startPos, start)) return;
    start->isWall = false;
    start->boxesAbove--;
    Need<Collider>(this).SetEnabled(false);  // it shrinks for a while, and toggles look round them for free space
    Release(0);
    LookAtBoardAgain();  // a way has opened
    level->CheckFail();
    Tweens::Scale(object, 0, 0.2f).SetEase(Ease::InBack);
    FXPoolManager::PlayFX(destructParticle, Position() + Vector3(0, 0.5f, 0));
    SoundManager::Play("CandyPop");
    CallLater(0.5f, [this] { object->Destroy(); });
}

// ---- the builder's part

void LevelManager::SpawnCandyBoxes(LevelBase* levelBase, const LevelData& levelData) {
    const auto* prefab = levelData.candyBoxes.empty() ? nullptr : LoadAsset<Template>("Prefabs_New/CandyBox");
    if (!prefab) return;
    for (const CandyBoxData& data : levelData.candyBoxes) {
        Grid* start;
        if (!levelBase->TryGetGrid(data.row, data.column, start))
            LogError("Candy box of ({0}, {1}) position can't be spawned, out of grid area!", data.row, data.column);
        else if (StepOf(data.direction) == Vector2Int(0) || data.candyNumber < 1)
            LogError("Candy box of ({0}, {1}) needs a direction and at least one piece!", data.row, data.column);
        else if (ElevatorBase::KeepsOut("candy box", levelData, {data.row, data.column})) continue;
        else if (auto* box = prefab->CreateAs<CandyBox>(levelBase->bucketParent)) box->Initialize(data, start);
    }
}
