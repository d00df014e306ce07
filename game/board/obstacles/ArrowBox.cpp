#include "game/board/obstacles/ArrowBox.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <cmath>
#include <glm/trigonometric.hpp>

TYPE_TABLE(ArrowBox, Component, FIELD(visualRoot));

static float YawOf(ArrowBoxData::Direction direction) {
    switch (direction) {
        case ArrowBoxData::Direction::Up: return 180;
        case ArrowBoxData::Direction::Left: return 90;
        case ArrowBoxData::Direction::Right: return -90;
        default: return 0;
    }
}

void ArrowBox::Initialize(const ArrowBoxData& data, Grid* hostGrid) {
    _hostGrid = hostGrid;
    if (!hostGrid) return LogError("ArrowBox requires a host grid.");
    _hostBucket = hostGrid->bucket();
    if (_hostBucket) {
        _hostBucket->BlockByFeature(this);
        _bucketPose = _hostBucket->object->PoseVersion();
    } else LogWarning("ArrowBox at ({0}, {1}) has no bucket on its grid cell.", data.row, data.column);
    Visual()->SetLocalEuler({0, YawOf(data.direction), 0});

    LevelBase* level = LevelBase::instance;
    Grid* target = nullptr;
    if (!level || !level->TryGetGrid(
                      Vector2Int(hostGrid->row, hostGrid->column) + ArrowBoxData::GetDelta(data.direction), target))
        return LogWarning(
            "ArrowBox at ({0}, {1}) points off-grid ({2}).", data.row, data.column, EnumName(data.direction));
    _targetGrid = target;
    target->onBucketChanged.Add(this, &ArrowBox::OnTargetBucketChanged);
    level->onMoveDone.Add(this, &ArrowBox::OnMoveDone);
    RefreshTargetWatch();
}

// Carriers and loops may take its bucket along: the arrow goes with it and still shows what it waits for.
// A rope may even pull it into a slot: then there is nothing left to hold.
void ArrowBox::OnLateFrame() {
    RefreshTargetWatch();                       // a light may have opened the cell after the last move
    if (_resolved || !_hostBucket.WasSet()) return;
    if (!_hostBucket || _hostBucket->area) return Resolve();
    if (_hostBucket->object->PoseVersion() == _bucketPose) return;
    _bucketPose = _hostBucket->object->PoseVersion();
    object->SetPosition(_hostBucket->Position());
    if (!_targetGrid) return;
    const Vector3 way = _targetGrid->Position() - _hostBucket->Position();
    if (std::abs(way.x) + std::abs(way.z) > 0.1f)
        Visual()->SetLocalEuler({0, glm::degrees(std::atan2(-way.x, -way.z)), 0});
}

void ArrowBox::RefreshTargetWatch() {
    if (!_resolved && IsTargetCellVacated()) Resolve();
}

// A loop may even bring its own bucket there: whatever it waited for has left then.
bool ArrowBox::IsTargetCellVacated() const {
    return _targetGrid && (_targetGrid->IsEmpty() || (_hostBucket && _targetGrid->bucket() == _hostBucket));
}

bool ArrowBox::LetGo() {
    if (_resolved) return false;
    _resolved = true;
    UnregisterListeners();
    if (!_hostBucket) return true;
    _hostBucket->ReleaseByFeature(this);
    _hostBucket->SetAroundBuckets();
    return true;
}

void ArrowBox::Resolve() {
    if (LetGo()) PlayDisappearAndDestroy();
}

void ArrowBox::PlayDisappearAndDestroy() {
    const Ref<Object> whole = object;
    Tweens::Scale(Visual(), 0, 0.2f).SetEase(Ease::InBack).OnComplete([whole] { whole->Destroy(); });
}

void ArrowBox::ForceReleaseAndDestroy() {
    if (LetGo()) object->Destroy();
}

void ArrowBox::UnregisterListeners() {
    if (_targetGrid) _targetGrid->onBucketChanged.Remove(this, &ArrowBox::OnTargetBucketChanged);
    if (LevelBase::instance) LevelBase::instance->onMoveDone.Remove(this, &ArrowBox::OnMoveDone);
}

void ArrowBox::OnDestroy() {
    UnregisterListeners();
    if (!_resolved && _hostBucket) _hostBucket->ReleaseByFeature(this);
}

void LevelManager::SpawnArrowBoxes(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.arrowBoxes.empty()) return;
    const std::string path = PrefabFolderPath() + "ArrowBox";
    const auto* prefab = LoadAsset<Template>(path);
    if (!prefab) return LogError("ArrowBox prefab not found at Resources/{0}", path);
    for (const ArrowBoxData& data : levelData.arrowBoxes) {
        Object* placed = PlaceOnBoard(prefab, data.row, data.column, Format("ArrowBox_{0}_{1}", data.row, data.column));
        auto* arrowBox = placed->Get<ArrowBox>();
        if (!arrowBox) continue;
        if (Grid* cell = levelBase->GridAt(data.row, data.column)) arrowBox->Initialize(data, cell);
        else LogError("ArrowBox grid is outside of grid at ({0}, {1})!", data.row, data.column);
        levelBase->arrowBoxes.push_back(arrowBox);
    }
}
