/*
 * Closes a cell for good once its bucket has left. Initialize listens to the cell; a change that
 * leaves it empty starts a routine, which gives way to lifts, tunnels and reservations, then locks
 * the cell and raises the block. The lock takes effect before anything is seen to rise, so the
 * board's rules never wait for the animation. The level builder places one blocker for each
 * obstacle bucket in the level data that is found on the board.
 */
#include "game/board/obstacles/ObstacleBlocker.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/MovingBucket.h"

TYPE_TABLE(ObstacleBlocker, Component, FIELD(risingBlockSkinnedMesh), FIELD(_particleSystems), FIELD(animationDuration),
    FIELD(animationEase));

void ObstacleBlocker::Initialize(Bucket*, Grid* sourceGrid) {
    _sourceGrid = sourceGrid;
    _isLocked = false;
    // Weight 100 is the sunk shape; PlayRiseAnimation later takes it to 0.
    if (risingBlockSkinnedMesh && risingBlockSkinnedMesh->BlendShapeCount() > 0)
        risingBlockSkinnedMesh->SetWeight(0, 100);
    if (sourceGrid) {
        const Vector3 cell = sourceGrid->Position();
        // Takes x and z from the cell but keeps its own height.
        object->SetPosition({cell.x, Position().y, cell.z});
        // Removed before it is added, so a second Initialize on the same cell does not make it
        // listen twice.
        sourceGrid->onBucketChanged.Remove(this, &ObstacleBlocker::OnSourceGridBucketChanged);
        sourceGrid->onBucketChanged.Add(this, &ObstacleBlocker::OnSourceGridBucketChanged);
    }
    SetParticleActive(true);
}

Bucket* ObstacleBlocker::TrackedBucket() const { return _sourceGrid ? _sourceGrid->bucket() : nullptr; }

void ObstacleBlocker::OnSourceGridBucketChanged(Grid*, Bucket* previousBucket) {
    if (_isLocked) return;
    // Kept because the cell no longer knows this bucket, while the routine still has to wait until
    // it is out of the way.
    _leaving = previousBucket;
    BeginFinalizeWhenSourceGridVacated();
}

void ObstacleBlocker::BeginFinalizeWhenSourceGridVacated() {
    if (!_isLocked && !TrackedBucket()) CoFinalizeWhenSourceGridVacated();
}

// The cell closes within its change, before any other element finds it open. Only what comes out of a tunnel or up
// with a lift goes first.
Routine ObstacleBlocker::CoFinalizeWhenSourceGridVacated() {
    if (_sourceGrid->isElevatorGrid) co_return;
    // A tunnel may refill its exit within the same frame. Waiting for the end of the frame gives
    // it that chance.
    if (MovingBucket::FindTunnelExitAtPosition(_sourceGrid->Position())) co_await EndOfFrame();
    // Asked again, since the wait may have let another bucket in or another routine lock the cell.
    // If it ends here, the next change that empties the cell starts a new try.
    if (_isLocked || TrackedBucket() || BucketPathfinder::IsReserved(_sourceGrid)) co_return;
    LockSourceGrid();
    SetParticleActive(false);
    // A claw takes a moment to lift the bucket off.
    co_await Until([this] { return !_leaving || glm::distance(_leaving->Position(), _sourceGrid->Position()) > 0.3f; });
    PlayRiseAnimation();
}

void ObstacleBlocker::LockSourceGrid() {
    _isLocked = true;
    if (_sourceGrid) {
        // The cell counts as a barrier from now on, not as a wall. All three flags are set before
        // the buckets look around again, so they already see it closed.
        _sourceGrid->isWall = false;
        _sourceGrid->isBarrier = true;
        _sourceGrid->canAcceptBucket = false;
    }
    if (LevelBase* level = LevelBase::InPlay()) level->UpdateAllBucketsAroundCheck();
}

void ObstacleBlocker::SetParticleActive(bool isActive) {
    for (Particles* effect : _particleSystems)
        if (effect && isActive) effect->Play();
        else if (effect) effect->Clear();
}

void ObstacleBlocker::PlayRiseAnimation() {
    // A blocker without a mesh, such as one added to a bare template by SpawnObstacles, still
    // closes its cell; it only has nothing to show.
    if (!risingBlockSkinnedMesh || risingBlockSkinnedMesh->BlendShapeCount() == 0) return;
    if (_blendshapeTween) _blendshapeTween->Kill();
    _blendshapeTween =
        &MeshMoves::BlendShape(risingBlockSkinnedMesh, 0, 0, animationDuration).SetEase(animationEase).LinkTo(object);
}

void ObstacleBlocker::ReleaseGridBlockImmediate() {
    _isLocked = false;
    if (_sourceGrid) {
        _sourceGrid->isBarrier = false;
        _sourceGrid->canAcceptBucket = true;
    }
    // Buckets and boxes nearby may depend on this cell, so they look again once it is open.
    if (LevelBase* level = LevelBase::InPlay()) {
        level->UpdateAllBucketsAroundCheck();
        level->ReevaluateAllBoxingBoxTriggers();
    }
}

void ObstacleBlocker::OnDestroy() {
    if (_sourceGrid) _sourceGrid->onBucketChanged.Remove(this, &ObstacleBlocker::OnSourceGridBucketChanged);
}

void LevelManager::SpawnObstacles(LevelBase* levelBase, const LevelData& levelData) {
    // The list is built anew for each level.
    levelBase->obstacles.clear();
    const Template* prefab = nullptr;
    for (const BucketData& data : levelData.buckets) {
        if (!data.isObstacle) continue;
        const std::string path = PrefabFolderPath() + "Obstacle";
        // The template is loaded at the first obstacle only, and from the common folder if the
        // level's own folder has none.
        if (!prefab) prefab = LoadAsset<Template>(ObjectFiles::HasTemplate(path) ? path : "Prefabs/Obstacle");
        if (!prefab) return LogWarning("Obstacle prefab not found at Resources/{0}", path);
        Grid* grid = levelBase->GridAt(data.row, data.column);
        Bucket* bucket = grid ? grid->bucket() : nullptr;
        if (!bucket) {
            LogWarning("Obstacle could not find bucket at [{0},{1}]", data.row, data.column);
            continue;
        }
        Object* placed = prefab->Create(bucket->Position(), bucket->object->Rotation(), levelBase->bucketParent);
        placed->name = Format("Obstacle_{0}_{1}", data.row, data.column);
        auto* obstacle = placed->Get<ObstacleBlocker>();
        if (!obstacle) obstacle = placed->AddComponent<ObstacleBlocker>();
        obstacle->Initialize(bucket, grid);
        levelBase->obstacles.push_back(obstacle);
    }
}
