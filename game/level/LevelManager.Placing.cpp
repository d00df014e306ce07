// How LevelManager sets up a board: buckets, tunnels, ropes and cells.
#include "game/level/LevelManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Tunnel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelBounds.h"
#include "game/level/LevelData.h"
#include <algorithm>
#include <map>

// Columns are centred on x = 0 and rows run from the front row towards smaller z. With 5 columns
// and a column spacing of 2, column 0 lies at (0 - 2) * 2 = -4 and column 4 at 4; with 4 columns
// the outer ones lie at -3 and 3. levelDimensions must be set before the first call, or the
// centring is wrong.
Vector3 LevelManager::CellPosition(int row, int column) const {
    const Vector2 spacing = GridSpacing();
    const LevelBase* levelBase = LevelBase::instance.Get();
    // The spacing is crossed on purpose: its y, the step between columns, goes into x, and its x,
    // the step between rows, goes into z. Without a LevelBase row 0 lies at z = 0.
    return {spacing.y * (float(column) - float(levelDimensions.y - 1) * 0.5f), 0,
        (levelBase ? levelBase->FrontRowZ() : 0) - spacing.x * float(row)};
}

// Unlike CellPosition, this needs a living LevelBase and a prefab that isn't null, so callers
// check what they have loaded first. The position is local to bucketParent, so whatever is placed
// here moves along with it.
Object* LevelManager::PlaceOnBoard(const Template* prefab, int row, int column, std::string name) const {
    Object* placed = prefab->Create(LevelBase::instance->bucketParent);
    placed->SetLocalPosition(CellPosition(row, column));
    placed->name = std::move(name);
    return placed;
}

static std::string CellName(std::string_view kind, int row, int column) {
    return Format("{0}_{1}_{2}", kind, row, column);
}

// ---- buckets and tunnels

// A counted lock has a body of its own, with a number on it.
static void PlaceMultipleLock(Bucket* bucket, const std::string& folder) {
    // The folder of the art in use comes first; a folder without such a template borrows the one
    // from Prefabs_New.
    const Template* prefab = ObjectFiles::HasTemplate(folder + "MultipleLock")
                                 ? LoadAsset<Template>(folder + "MultipleLock")
                                 : LoadAsset<Template>("Prefabs_New/MultipleLock");
    // Without a template the bucket keeps the lock renderer it came with.
    if (!prefab) return;
    Object* display = prefab->Create(bucket->object);
    display->SetLocalPosition(Vector3(0));
    display->SetLocalRotation(Quaternion(1, 0, 0, 0));
    // The old body has to be hidden before the next line, which overwrites the lock's reference to
    // it. Otherwise both bodies would be seen.
    if (bucket->lockObj.lockRenderer) bucket->lockObj.lockRenderer->SetActive(false);
    bucket->lockObj.lockRenderer = display;
    if (Object* counter = display->Find("Counter_Text")) bucket->lockObj.counterText = counter->Get<WorldText>();
}

// The second bucket that a multi box carries.
static void PlaceInnerBucket(Bucket* bucket, const std::string& folder) {
    // Where the bucket has a parent for its moving parts, the inner one hangs there and follows
    // it; otherwise it hangs on the bucket itself.
    Object* holder = bucket->moveDefaultParent ? bucket->moveDefaultParent.Get() : bucket->object;
    if (const auto* prefab = LoadAsset<Template>(folder + "InnerBucket"))
        bucket->multiBox.bucket = prefab->CreateAs<Bucket>(holder);
}

// Counts below none, as a published level may have them, would run on for ever.
static void CopyModifiers(Bucket* bucket, const BucketData& data, const std::string& folder) {
    // The setters below take no arguments, so the fields of a modifier are filled before its
    // setter is called. Keep that order when a modifier is added.
    bucket->ballType = data.color;
    bucket->hidden.isHidden = data.isHidden;
    bucket->ice.isIce = data.isIce;
    bucket->ice.iceCount = std::max(data.iceCount, 0);
    bucket->ice.SetIceCount();
    bucket->crate.isCrate = data.isCrate;
    bucket->crate.crateCount = std::max(data.crateCount, 0);
    bucket->crate.SetCrateCount();
    // A record marked as a bomb with a count of 0 or -1 becomes a bucket without a bomb, though
    // the count itself is still copied.
    bucket->bomb.isBomb = data.isBomb && data.bombCount > 0;  // else it would be about to go off for ever
    bucket->bomb.bombCount = data.bombCount;
    bucket->bomb.SetBombCount();
    Lock& lock = bucket->lockObj;
    // A counted lock is a lock too, so code that asks only for isLock finds both kinds. The colour
    // below comes from the field that belongs to the kind.
    lock.isLock = data.isLock || data.isMultipleLock;
    lock.isMultipleLock = data.isMultipleLock;
    lock.lockColor = data.isMultipleLock ? data.multipleLockColor : data.lockColor;
    if (data.isMultipleLock) {
        lock.count = std::max(data.multipleLockCount, 0);
        PlaceMultipleLock(bucket, folder);
    }
    // Runs after PlaceMultipleLock, when lockRenderer and counterText already point at the counted
    // body, if one was made.
    lock.SetLockColor();
    bucket->key.isKey = data.isKey;
    bucket->key.keyColor = data.keyColor;
    bucket->key.SetKeyColor();
    bucket->toggle.isToggle = data.isToggle;
    bucket->toggle.switchState = data.switchState;
    bucket->switchColor.isSwitchColor = data.isSwitchColor;
    bucket->switchColor.switchID = data.switchColorID;
    bucket->halfBox.isHalf = data.isHalf;
    bucket->halfBox.isOtherHalf = data.halfValue;
    bucket->multiBox.isMultiBox = data.isMultibox;
    bucket->multiBox.boxColor = data.multiboxColor;
    if (data.isMultibox) PlaceInnerBucket(bucket, folder);
    bucket->paint.isPaint = data.isPaint;
    bucket->paint.paintCount = data.paintCount;
    bucket->little.isLittle = data.isLittle;
    bucket->availableBox.isAvailableBox = data.isAvailableBox;
    bucket->pinBox.isPinBox = data.isPinBucket;
    bucket->pinBox.pinDirection = data.pinBucketDirection;
    bucket->sendBox.isSendBox = data.isSendBox;
    bucket->sendBox.id = data.sendBoxId;
    bucket->sendBox.direction = data.sendBoxDirection;
    bucket->isSendBoxTarget = data.isSendBoxTarget;
    bucket->sendBoxTargetId = data.sendBoxTargetId;
}

void LevelManager::PlaceBuckets(LevelBase* levelBase, const LevelData& levelData) {
    // Goes from the last child to the first, because each destroyed child would shift the indexes
    // of those behind it.
    for (int i = levelBase->bucketParent->ChildCount() - 1; i >= 0; i--)
        levelBase->bucketParent->Child(i)->DestroyNow();
    levelBase->buckets.clear();
    const std::string folder = PrefabFolderPath();
    const Template* tunnelPrefab = nullptr;
    for (const BucketData& data : levelData.buckets) {
        if (!IsPlaced(data)) continue;
        const bool isTunnel = data.tunnelDirection != TunnelDirection::None;
        // Loaded at the first tunnel of the level and kept for the others, so a level without
        // tunnels never asks for it.
        if (isTunnel && !tunnelPrefab) tunnelPrefab = LoadAsset<Template>(folder + "Tunnel");
        Object* placed = PlaceOnBoard(isTunnel && tunnelPrefab ? tunnelPrefab : BucketPrefab(), data.row, data.column,
            CellName("Bucket", data.row, data.column));
        // What was placed decides how it is set up, not the record: the object is asked for a
        // Bucket and then for a Tunnel, and each one found goes into its own list.
        // SetupRopeConnections and SetupGridSystem work from these lists.
        if (auto* bucket = placed->Get<Bucket>()) {
            CopyModifiers(bucket, data, folder);
            bucket->SetGridPosition(data.row, data.column);
            levelBase->buckets.push_back(bucket);
        }
        if (auto* tunnel = placed->Get<Tunnel>()) {
            tunnel->Initialize(data.nestedBallTypes, data.tunnelDirection);
            // Replaces the bucket name that was given on placing, before it was known that the
            // object has a Tunnel.
            placed->name = CellName("Tunnel", data.row, data.column);
            levelBase->tunnels.push_back(tunnel);
        }
    }
}

// ---- ropes

void LevelManager::SetupRopeConnections(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.bucketConnections.empty()) return;
    std::map<std::pair<int, int>, Bucket*> byCell;          // of two on one cell, the later
    for (Bucket* bucket : levelBase->buckets) byCell[{bucket->row, bucket->column}] = bucket;
    for (const BucketConnection& rope : levelData.bucketConnections) {
        const auto from = byCell.find({rope.fromRow, rope.fromColumn}), to = byCell.find({rope.toRow, rope.toColumn});
        // A rope with an end on a cell without a bucket, such as an empty one, is dropped without
        // a word.
        if (from == byCell.end() || to == byCell.end()) continue;
        // The first rope wins. With ropes A-B and B-C the second is skipped, because B already has
        // a partner, and C stays free. A rope from a bucket to itself is refused as well.
        if (from->second == to->second || from->second->rope.connectedBucket || to->second->rope.connectedBucket) {
            LogWarning("A rope ties two buckets, and one bucket only once: {0}", from->second->object->name);
            continue;
        }
        // Only the bucket at the "from" end shows and stretches its rope, so a pair has one rope
        // and not two.
        if (Object* display = from->second->rope.ropeRenderer) display->SetActive(true);
        // Both ends are linked before Stretch runs, so that it finds the pair complete.
        from->second->rope.connectedBucket = to->second;
        to->second->rope.connectedBucket = from->second;
        from->second->rope.Stretch();
        from->second->AdjustIceCountTextPosition();
        to->second->AdjustIceCountTextPosition();
    }
}

// ---- cells

void LevelManager::SetupGridSystem(LevelBase* levelBase, const LevelData& levelData) {
    // Each cell gets its Grid, also where nothing stands. This must be finished before the loops
    // below, which look cells up by row and column.
    for (int row = 0; row < levelDimensions.x; row++)
        for (int column = 0; column < levelDimensions.y; column++) {
            Object* cell = Object::Create(CellName("Grid", row, column), levelBase->bucketParent);
            cell->SetLocalPosition(CellPosition(row, column));
            levelBase->PlaceGrid(cell->AddComponent<Grid>(), row, column);
        }
    // A bucket whose place has no cell is left out here, but stays in the list of buckets.
    for (Bucket* bucket : levelBase->buckets)
        if (Grid* cell = levelBase->GridAt(bucket->row, bucket->column)) cell->SetBucket(bucket);

    for (const Tunnel* tunnel : levelBase->tunnels) {
        const Vector2Int place = tunnel->GetTunnelGridPosition();
        if (Grid * cell; levelBase->TryGetGrid(place, cell)) cell->isTunnel = true;
    }

    // An empty cell is a wall, unless something stands there that buckets pass.
    std::vector<Grid*> open;
    // Lights, rainbow moves and lines are spawned only after this method, so their cells are taken
    // from the level's records and not from the scene. Should GridAt give null for a record, that
    // entry matches no cell.
    const auto collect = [&](const auto& records) {
        for (const auto& record : records) open.push_back(levelBase->GridAt(record.row, record.column));
    };
    collect(levelData.lights);
    collect(levelData.rainbowMoves);
    collect(levelData.lines);
    for (int row = 0; row < levelDimensions.x; row++)
        for (int column = 0; column < levelDimensions.y; column++) {
            Grid* cell = levelBase->GridAt(row, column);
            // Only a bucket or an entry in the open list keeps a cell from being a wall; the
            // isTunnel mark set above isn't looked at.
            if (!cell->bucket() && std::find(open.begin(), open.end(), cell) == open.end()) cell->isWall = true;
        }
    CheckBoxingBoxAssignmentsAfterInitialization(levelBase, levelDimensions.x, levelDimensions.y);
}

void LevelManager::SpawnLines(LevelBase*, const LevelData& levelData) {
    if (levelData.lines.empty()) return;
    const std::string path = PrefabFolderPath() + "Line";
    const auto* prefab = LoadAsset<Template>(path);
    if (!prefab) return LogWarning("Line prefab not found at Resources/{0}", path);
    for (const LineData& line : levelData.lines) {
        Object* placed = PlaceOnBoard(prefab, line.row, line.column, CellName("Line", line.row, line.column));
        placed->SetLocalEuler({0, line.eulerY, 0});
        // The walls are built at the end of the frame, after all spawners, so the child is there
        // in time.
        AddWallDestroyerChild(placed);
    }
}
