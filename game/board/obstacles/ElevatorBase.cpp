/*
 * Brings a second layer of buckets up into a group of cells once that group is empty. The level
 * builder places a lift and hands it its cells, colours and the places of the buckets standing
 * there; when it starts, it creates the waiting buckets below and listens to its cells. The change
 * that empties the last cell starts the rise, at once or after a wait for reserved cells and
 * turning loops. The waiting buckets take over the cells before they move, and stay blocked until
 * the lift has shrunk away and handed the cells back.
 */
#include "game/board/obstacles/ElevatorBase.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/board/obstacles/Direction.h"
#include "game/flow/GameDatas.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/SoundManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/MetaLevel.h"
#include "game/level/WallPartManager.h"
#include <algorithm>
#include <cmath>

// Only spawnParent may be missing in the template; CreateUnderBuckets then takes the level's
// bucketParent.
TYPE_TABLE(
    ElevatorBase, Component, FIELD(bucketPrefab), OPTIONAL_FIELD(spawnParent), FIELD(spawnHeight), FIELD(riseSpeed));

// ---- placement

Vector2Int ElevatorBase::SizeOf(const ElevatorData& data) {
    // Both numbers must be given; with one of them below 1 the size comes from the cells, of which
    // there must be at least one.
    if (data.width >= 1 && data.height >= 1) return {data.width, data.height};
    Vector2Int first = data.positions[0], last = first;
    for (Vector2Int cell : data.positions) {
        first = {std::min(first.x, cell.x), std::min(first.y, cell.y)};
        last = {std::max(last.x, cell.x), std::max(last.y, cell.y)};
    }
    // In a cell x is the row and y the column, so the two swap places here: cells (2,0) and (2,1)
    // give 2 across and 1 deep.
    return {last.y - first.y + 1, last.x - first.x + 1};
}

static void FindAndAddElevatorBuckets(ElevatorBase& elevator, const ElevatorData& data, const LevelBase& level) {
    // Positions outside the level are dropped, so elevatorGrids can be shorter than the record's
    // list.
    for (Vector2Int position : data.positions)
        if (Grid * cell; level.TryGetGrid(position, cell)) elevator.elevatorGrids.push_back(cell);
    // Without a list of its own, the record gives its single colour to every position.
    elevator.SetElevatorColors(data.bucketColors.empty()
                                   ? std::vector<BallTypes>(data.positions.size(), data.newBucketColor)
                                   : data.bucketColors);
}

bool ElevatorBase::KeepsOut(const char* element, const LevelData& level, Vector2Int cell) {
    // Only active lifts count; the cells of an inactive record stay open to other elements.
    const bool isAbove = std::any_of(level.elevators.begin(), level.elevators.end(), [cell](const ElevatorData& lift) {
        return lift.isActive && std::find(lift.positions.begin(), lift.positions.end(), cell) != lift.positions.end();
    });
    if (isAbove)
        LogWarning("The {0} on cell {1} {2} stands in the way of a lift and is left out", element, cell.x, cell.y);
    return isAbove;
}

void LevelManager::SpawnElevators(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.elevators.empty()) return;
    const auto* prefab = LoadAsset<Template>(PrefabFolderPath() + "Elevator");
    if (!prefab) return LogWarning("Elevator prefab not found at Resources/Prefabs/Elevator");
    int number = 0;
    for (const ElevatorData& data : levelData.elevators) {
        // Counts skipped records too, so the number in the object's name is the record's place in
        // the level data, starting at 1.
        number++;
        if (!data.isActive || data.positions.empty()) continue;
        const auto isTunnel = [levelBase](Vector2Int position) {
            Grid* cell;
            return levelBase->TryGetGrid(position, cell) && cell->isTunnel;
        };
        // A single tunnel cell is enough to drop the whole lift.
        if (std::any_of(data.positions.begin(), data.positions.end(), isTunnel)) {
            LogWarning("Elevator_{0} can't come up under a tunnel and is left out", number);
            continue;
        }
        Vector3 middle(0);
        // The lift stands at the average of its cells. UnderPlaces relies on that when it lays out
        // places around the centre.
        for (Vector2Int cell : data.positions) middle += CellPosition(cell.x, cell.y) / float(data.positions.size());
        Object* placed = prefab->Create(levelBase->bucketParent);
        placed->SetLocalPosition(middle);
        placed->name = Format("Elevator_{0}", number);
        levelBase->elevators.push_back(placed);
        auto* elevator = placed->Get<ElevatorBase>();
        if (!elevator) {
            LogError(
                "ElevatorBase component not found on {0}. Make sure the Elevator prefab has ElevatorBase component.",
                placed->name);
            continue;
        }
        // SizeOf reads the first position; the check for empty positions above makes sure there is
        // one.
        const Vector2Int size = ElevatorBase::SizeOf(data);
        elevator->SetElevatorSize(size.x, size.y);
        elevator->bucketColor = data.newBucketColor;
        FindAndAddElevatorBuckets(*elevator, data, *levelBase);
        // Needs the cells from the line before, and the buckets must already stand in them: those
        // places are noted now, before any bucket moves.
        elevator->StoreOriginalBucketData();
    }
}

void ElevatorBase::SetElevatorSize(int newWidth, int newHeight) {
    width = newWidth;
    height = newHeight;
    is2x2 = width == 2 && height == 2;
    SetActiveChildBySize();
}

void ElevatorBase::SetElevatorGroup(bool newIs2x2) {
    is2x2 = newIs2x2;
    SetActiveChildBySize();
}

void ElevatorBase::SetElevatorColors(const std::vector<BallTypes>& colors) { elevatorColors = colors; }

// Empty cells add nothing, so there are as many places as cells only if each cell held a bucket.
// UnderPlaces uses that count to decide whether the list will do.
void ElevatorBase::StoreOriginalBucketData() {
    originalPositions.clear();
    for (const Grid* cell : elevatorGrids)
        if (const Bucket* bucket = cell ? cell->bucket() : nullptr)
            originalPositions.push_back(bucket->object->LocalPosition());
}

void ElevatorBase::SetActiveChildBySize() {
    for (Object* look : object->Children()) look->SetActive(false);
    // The looks are children named by size, such as "2x1" for two across and one deep.
    const std::string name = Format("{0}x{1}", width, height);
    Object* look = object->Find(name);
    // All looks are hidden by now and stay so. The lift still works: later steps skip a platform
    // or hole mask that is null.
    if (!look) {
        LogWarning("Elevator child '{0}' not found! Available children:", name);
        for (const Object* each : object->Children()) LogWarning("- {0}", each->name);
        return;
    }
    look->SetActive(true);
    platform = look->Find("Plane");
    holeMask = look->Find("HoleMask");
    // The hole appears only when OpenDoors starts to move a door.
    if (holeMask) holeMask->SetActive(false);
}

// ---- the buckets below

void ElevatorBase::OnStart() {
    SetActiveChildBySize();
    // Comes before the listening below, so nothing done while creating the buckets can start the
    // rise.
    CreateUnderBuckets();
    for (Grid* cell : elevatorGrids) {
        if (!cell) continue;
        if (cell->bucket()) cell->bucket()->SetClickabe(false);
        cell->elevator = this;
        cell->isElevatorGrid = true;
        // From here on each change of a cell is reported, until Rise stops listening.
        cell->onBucketChanged.Add(this, &ElevatorBase::OnGridBucketChanged);
        occupyGrids.push_back(cell);
        LogInfo("Elevator grid [{0},{1}] updated - isElevatorGrid: {2}", cell->row, cell->column, cell->isElevatorGrid);
    }
    ColorLater();
}

// Where the waiting buckets go, in the order of the colours. Stored places follow the order of the
// record's cells; computed ones run row by row, columns first.
std::vector<Vector3> ElevatorBase::UnderPlaces() const {
    const size_t count = size_t(width * height);
    std::vector<Vector3> places;
    if (originalPositions.size() >= count)
        places.assign(originalPositions.begin(), originalPositions.begin() + std::ptrdiff_t(count));
    else
        for (int row = 0; row < height; row++)
            for (int column = 0; column < width; column++) {
                const Vector2 spacing = LevelManager::instance->GridSpacing();
                // Centres the places on the lift: for a width of 2 the columns lie at -0.5 and
                // +0.5 times the spacing, for 3 at -1, 0 and +1.
                places.push_back(object->LocalPosition() + Vector3(spacing.y * (float(column) - float(width - 1) / 2),
                                                               0, spacing.x * (float(row) - float(height - 1) / 2)));
            }
    for (Vector3& place : places) place.y += spawnHeight;
    return places;
}

// Compares only x and z, since the waiting bucket hangs spawnHeight lower than the one it looks
// for. Buckets without a cell don't count.
static const Bucket* FindAbove(const LevelBase* level, const Bucket* under) {
    const Vector3 place = under->object->LocalPosition();
    for (const Bucket* bucket : level->buckets) {
        if (!bucket || bucket == under || !bucket->grid) continue;
        const Vector3 away = bucket->object->LocalPosition() - place;
        if (std::abs(away.x) < 0.1f && std::abs(away.z) < 0.1f) return bucket;
    }
    return nullptr;
}

void ElevatorBase::CreateUnderBuckets() {
    LevelBase* level = LevelBase::instance;
    if (!bucketPrefab && LevelManager::instance)
        bucketPrefab = LoadAsset<Template>(LevelManager::instance->PrefabFolderPath() + "Bucket");
    if (!bucketPrefab) return LogError("Bucket prefab not found in Resources/Prefabs/");
    if (!spawnParent && level) spawnParent = level->bucketParent;
    if (!spawnParent) return LogError("Spawn parent not found!");
    size_t number = 0;
    for (const Vector3& place : UnderPlaces()) {
        const Ref under = Need(bucketPrefab).Create(spawnParent)->Get<Bucket>();
        under->object->SetLocalPosition(place);
        // Places beyond the colour list fall back to bucketColor: with two colours for four
        // places, numbers 2 and 3 get it.
        under->ballType = number < elevatorColors.size() ? elevatorColors[number] : bucketColor;
        underBuckets.push_back(under);
        if (const Bucket* above = FindAbove(level, under)) {
            // The waiting bucket knows its cell, but the cell is not told: it goes on holding the
            // bucket above until Rise calls SetBucket.
            under->grid = above->grid;
            under->SetGridPosition(above->row, above->column);
            LogInfo("UnderBucket {0} grid assigned from same position bucket {1} - Row: {2}, Column: {3}", number,
                above->object->name, above->row, above->column);
        } else {                                // it comes up in an empty shaft
            LogWarning("No bucket found at same position for UnderBucket {0} at {1}", number,
                Format("({0}, {1}, {2})", place.x, place.y, place.z));
            // With no bucket above to copy from, the cell is found by position and accepted only
            // if it belongs to this lift. Otherwise the bucket has no cell, and Rise lifts it
            // without placing it in one.
            if (Grid * cell; level->TryGetGrid(under->object->Position(), cell) &&
                             std::find(elevatorGrids.begin(), elevatorGrids.end(), cell) != elevatorGrids.end()) {
                under->grid = cell;
                WallPartManager::HideWallAt(cell);
            }
        }
        level->buckets.push_back(under);
        // Held in this lift's name from the start; Leave is where it lets go.
        under->BlockByFeature(this);
        number++;
    }
}

Routine ElevatorBase::ColorLater() {
    co_await Seconds(1);
    // A bucket may have gone during the second of waiting, hence the check.
    for (Bucket* under : underBuckets)
        if (under) under->UpdateBucketColor();
}

// ---- it rises

void ElevatorBase::OnGridBucketChanged(Grid* cell, Bucket*) {
    // Filling a cell is no reason to rise, nor is emptying one while another is still held. With
    // two cells, the first to empty ends here and the second goes on.
    if (isRising || cell->bucket() || !CanRise()) return;
    if (AreGridsFree()) Rise();
    else RiseWhenUnreserved();
}

// A loop changes its cells one after the other: in the middle of its turn nobody knows which will be empty.
bool ElevatorBase::AreGridsFree() const {
    const LevelBase* level = LevelBase::instance;
    // One turning loop anywhere on the level is enough to wait, whether or not it runs through
    // this shaft.
    if (level && std::any_of(level->directions.begin(), level->directions.end(),
                     [](const Direction* loopCell) { return loopCell && loopCell->isMoving; }))
        return false;
    // Stricter than CanRise: a cell without a bucket can still be reserved for one on its way, or
    // not take buckets for another reason.
    return std::all_of(occupyGrids.begin(), occupyGrids.end(),
        [](const Grid* cell) { return cell && cell->TakesBuckets() && !BucketPathfinder::IsReserved(cell); });
}

bool ElevatorBase::CanRise() const {
    return std::none_of(
        elevatorGrids.begin(), elevatorGrids.end(), [](const Grid* cell) { return cell && cell->bucket(); });
}

// Nothing tells it when a box drops its claim on a cell without sending a bucket there, or when something else leaves
// the shaft.
Routine ElevatorBase::RiseWhenUnreserved() {
    // One waiter is enough; further changes during the wait would otherwise each start their own.
    if (waitsForGrids) co_return;
    waitsForGrids = true;
    co_await Until([this] { return AreGridsFree(); });
    waitsForGrids = false;
    // Asked again because the wait can be long: a change of a cell may have started the rise, or a
    // bucket may have come in. In the second case the next emptying starts it all anew.
    if (!isRising && CanRise()) Rise();
}

Routine ElevatorBase::Rise() {
    // Set before anything else, as both ways into Rise check it.
    isRising = true;
    // Must precede SetBucket below, so that the lift's own buckets entering the cells are not
    // reported back to it.
    for (Grid* cell : elevatorGrids)
        if (cell) cell->onBucketChanged.Remove(this, &ElevatorBase::OnGridBucketChanged);
    const Ref theme = MetaLevel::InUse();
    const MetaLevelColor* ground = MetaLevel::GroundInUse();
    if (auto* plate = platform ? platform->GetInChildren<MeshRenderer>() : nullptr; plate && ground && ground->ground)
        plate->OwnMaterial().SetColor(ground->ground->color);
    for (Bucket* under : underBuckets) {
        if (!under) continue;
        if (under->grid) {
            // The cells are taken before the first wait, while the buckets are still below, so the
            // shaft counts as occupied during the whole rise.
            under->grid->isWall = false;
            under->grid->SetBucket(under);
        }
        // A colour for the ride only; the ordinary bucket material follows after the rise.
        if (theme) under->ChangeBucketColor(theme->ElevatorMaterial(under->ballType), false);
    }
    co_await Seconds(0.1f);
    const float openingTime = OpenDoors();
    if (openingTime > 0) co_await Seconds(openingTime);

    // spawnHeight is negative, so subtracting it lifts: -3 moves the platform up by 3. riseSpeed
    // is a duration, and a larger value makes the lift slower.
    if (platform) Tweens::MoveY(platform, platform->Position().y - spawnHeight, riseSpeed).SetEase(Ease::OutBack);
    for (Bucket* under : underBuckets) {
        if (!under) continue;
        under->AnimateBlendShapesClose();
        under->SetAroundBuckets();
        under->SetOutline(false, false);
        // The same distance, time and easing as the platform, so that buckets and platform move as
        // one.
        Tweens::LocalMove(under->object, under->object->LocalPosition() - Vector3(0, spawnHeight, 0), riseSpeed)
            .SetEase(Ease::OutBack);
    }
    // Not awaited; it runs alongside. With riseSpeed 2 it checks the board 2.1 seconds from here,
    // while Leave comes at 2.5, after the ride and the half second of shrinking.
    CheckAfterRise();
    co_await Seconds(riseSpeed);
    for (Bucket* under : underBuckets)
        if (under && theme) under->ChangeBucketColor(theme->BucketMaterial(under->ballType), true);
    Tweens::MoveY(object, -0.04f, 0.5f).SetEase(Ease::InBack);
    // Only width and depth shrink. The buckets were created under spawnParent and not under the
    // lift.
    Tweens::Scale(object, {0, object->LocalScale().y, 0}, 0.5f).SetEase(Ease::InBack);
    co_await Seconds(0.5f);
    Leave();
}

// Gives the time that it takes.
float ElevatorBase::OpenDoors() {
    const float duration = ScriptableManager::Settings().availableAnimationDuration;
    float longest = 0;
    for (MeshRenderer* doors : object->GetAllInChildren<MeshRenderer>()) {
        // Skips meshes that have no shape to open and doors that are already open. If none is left
        // the result is 0, and Rise doesn't wait.
        if (doors->BlendShapeCount() == 0 || Approximately(doors->Weight(0), 100)) continue;
        if (holeMask) holeMask->SetActive(true);
        SoundManager::Play("Elevator");
        doors->SetWeight(0, 0);
        MeshMoves::BlendShape(doors, 0, 100, duration);
        // All doors start together and take the same time, so the times are not added up.
        longest = duration;
    }
    return longest;
}

Routine ElevatorBase::CheckAfterRise() {
    co_await Seconds(riseSpeed + 0.1f);
    LevelBase* level = LevelBase::instance.Get();
    if (!level) co_return;
    // Goes by index and reads the size anew each time, so the loop stays valid if the list grows
    // during a check.
    for (size_t i = 0; i < level->buckets.size(); i++) {
        Bucket* bucket = level->buckets[i];
        if (!bucket) continue;
        bucket->SetAroundBuckets();
        if (bucket->row == 0 && bucket->isClickabe()) bucket->SetOutline(true, false);
    }
    if (BucketPathfinder::instance) BucketPathfinder::instance->UpdateAllBucketsPathfinding();
}

void ElevatorBase::Leave() {
    // Has to come before the checks at the end, which should find these buckets released.
    for (Bucket* under : underBuckets)
        if (under) under->ReleaseByFeature(this);
    underBuckets.clear();
    for (Grid* cell : occupyGrids) {
        // A cell that meanwhile belongs to another lift keeps its marks.
        if (!cell || cell->elevator != this) continue;
        cell->elevator = nullptr;
        cell->isElevatorGrid = false;
    }
    isRising = false;
    object->SetActive(false);
    // CheckAfterRise did this too, but while the buckets were still blocked and the cells still
    // marked as the lift's.
    if (BucketPathfinder::instance) BucketPathfinder::instance->UpdateAllBucketsPathfinding();
    if (LevelBase* level = LevelBase::instance) {
        level->CheckAllCarriersForMovement();  // they didn't push into its cells
        level->CheckFail();
    }
}
