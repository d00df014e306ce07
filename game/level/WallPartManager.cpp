/*
 * Gathers the cells that must stay free of wall, then builds the wall around and on the board in
 * one go. Elements add to two lists, removed and hidden, before Build resumes on the next frame.
 * Build clears the flags of removed cells, takes a snapshot of all places in FillGrid, and hands
 * IsWall to the mesh builder as a callback. The colliders are then made from the same snapshot, so
 * mesh and colliders agree.
 */
#include "game/level/WallPartManager.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/render/Ground.h"
#include "engine/render/MeshRenderer.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/shapes/BoardShapes.h"
#include <algorithm>

TYPE_TABLE(WallPartManager, Component);
TYPE_TABLE(WallDestroyer, Component);

PerRun<Ref<WallPartManager>> WallPartManager::Instance;

static constexpr int Beside = 20, Behind = 11, LastRow = 16;  // how far the wall goes on: more than any display shows

void WallPartManager::OnWake() { Instance = this; }
// The cell is looked up at once, for the board moves a little before the wall is built.
void WallPartManager::RemoveWallAt(Vector3 position) {
    if (Grid * cell; LevelBase::instance && LevelBase::instance->TryGetGrid(position, cell)) removed.push_back(cell);
}
void WallPartManager::HideWallAt(Grid* cell) {
    if (Instance) Instance->hidden.push_back(cell);
}
void WallPartManager::BuildAtEndOfFrame(LevelBase* levelBase) { Build(levelBase); }

// ---- its places

void WallPartManager::FillGrid() {
    // A place without a cell counts as wall, which makes the surroundings solid. On the board the
    // flag alone is not enough: a bucket or an entry in hidden keeps the wall away.
    const auto isWall = [this](const Grid* cell) {
        return !cell ||
               (cell->isWall && !cell->bucket() && std::find(hidden.begin(), hidden.end(), cell) == hidden.end());
    };
    const Vector3 corner = board->GridAt(0, 0)->Position();
    // One row and one column more than the mesh on each open end, since Walls also asks for
    // neighbours. With 8 rows the mesh ends at row 19 and the parts at row 20; with 7 columns the
    // mesh spans -20 to 27 and the parts -21 to 28.
    partRows = std::max(board->RowCount() + Behind, LastRow) + 2;
    partColumns = board->ColumnCount() + 2 * Beside + 3;
    wallParts.clear();
    wallParts.reserve(size_t(partRows * partColumns));
    for (int row = 0; row < partRows; row++)
        for (int column = -Beside - 1; column < partColumns - Beside - 1; column++)
            wallParts.push_back({row, column, isWall(board->GridAt(row, column)),
                corner + CellSize * Vector3(float(column), 0, -float(row))});
}

const WallPart* WallPartManager::GetWallPartTransformAt(int gridX, int gridY) const {
    // Shifts the first column, -21, to index 0. With 50 part columns, place (2, 3) is index 2 * 50
    // + 24 = 124. The pointer holds until FillGrid refills the vector.
    const int column = gridY + Beside + 1;
    if (gridX < 0 || gridX >= partRows || column < 0 || column >= partColumns) return nullptr;
    return &wallParts[size_t(gridX * partColumns + column)];
}

bool WallPartManager::IsWall(int row, int column) const {
    // A place outside the table is no wall, so row 0 gets a finished edge towards the slots.
    const WallPart* part = GetWallPartTransformAt(row, column);
    return part && part->isActive;
}

bool WallPartManager::CheckNeighbours(const WallPart& part) const {
    return !IsWall(part.gridX - 1, part.gridY) || !IsWall(part.gridX + 1, part.gridY) ||
           !IsWall(part.gridX, part.gridY - 1) || !IsWall(part.gridX, part.gridY + 1);
}

// ---- the whole

Routine WallPartManager::Build(Ref<LevelBase> levelBase) {
    co_await NextFrame();  // elements clear cells when they start; that frame has enough to do, and the cover still lies
    board = levelBase;
    // FillGrid and the corner below need cell (0, 0), so a board without rows must end here.
    if (!board || board->RowCount() == 0) co_return;
    // Has to come before FillGrid, which reads the flags.
    for (Grid* cell : removed)  // unless a chest stands there, too, or something else that goes later
        if (cell && std::find(hidden.begin(), hidden.end(), cell) == hidden.end()) cell->isWall = false;
    FillGrid();
    const int rows = board->RowCount(), columns = board->ColumnCount();
    const Vector3 corner = board->GridAt(0, 0)->Position();

    Object* wall = Object::Create("Wall", object);
    wall->SetPosition(corner);
    auto* renderer = wall->AddComponent<MeshRenderer>();
    renderer->SetMesh(Walls(
        0, std::max(rows + Behind, LastRow), -Beside, columns + Beside,
        [](const void* self, int row, int column) {
            return static_cast<const WallPartManager*>(self)->IsWall(row, column);
        },
        this));
    if (wallMaterial) renderer->SetSharedMaterial(wallMaterial);
    renderer->shadowsGround = true;

    const float width = CellSize * float(columns), depth = CellSize * float(rows);
    const float left = corner.x - CellSize / 2, far = corner.z + CellSize / 2;
    if (Ground* ground = LevelManager::instance ? LevelManager::instance->ground.Get() : nullptr)
        ground->cells = {left, far - depth, left + width, far};

    // What stops the rays that look for free space beside a bucket.
    const float middle = far - depth / 2;
    // Three slabs, one cell thick, just outside the left, right and back edges; the side towards
    // the slots stays open. The corner is a cell's middle, hence the half cells above.
    Block({left - CellSize / 2, 0, middle}, {CellSize, 1, depth});
    Block({left + width + CellSize / 2, 0, middle}, {CellSize, 1, depth});
    Block({left + width / 2, 0, far - depth - CellSize / 2}, {width, 1, CellSize});
    for (const WallPart& part : wallParts)
        if (part.isActive && board->GridAt(part.gridX, part.gridY) && CheckNeighbours(part))
            Block(part.position, {1, 1, 1});
}

void WallPartManager::Block(Vector3 center, Vector3 size) {
    Object* block = Object::Create("Block", object);
    block->tag = "Block";
    block->SetPosition(center);
    block->AddComponent<Collider>()->size = size;
}

// The position is read once, on waking, so the parent must stand on its cell by then.
void WallDestroyer::OnWake() {
    if (WallPartManager::Instance) WallPartManager::Instance->RemoveWallAt(Position());
}

void LevelManager::AddWallDestroyerChild(Object* parent) {
    Object::Create("WallDestroyer", parent)->AddComponent<WallDestroyer>();
}
