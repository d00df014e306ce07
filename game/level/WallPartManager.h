#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// One place of the wall. Beside and behind the board its row and column go on beyond the board's.
struct WallPart {
    int gridX = 0, gridY = 0;                   // row and column
    bool isActive = false;                      // a wall stands there
    Vector3 position{0};
};

// The wall that the board lies in: all around it except towards the slots, and on each of its wall cells.
// Part of the gameplay scene; one mesh, built once all elements stand.
class WallPartManager : public Component {
public:
    static PerRun<Ref<WallPartManager>> Instance;

    void BuildAtEndOfFrame(LevelBase* levelBase);
    void RemoveWallAt(Vector3 position);        // an element stands there
    static void HideWallAt(Grid* cell);         // an element stands there that closes the cell itself until it goes
    const WallPart* GetWallPartTransformAt(int gridX, int gridY) const;  // none towards the slots and far away
    // Whether it is a border: no wall stands on one of its four sides.
    bool CheckNeighbours(const WallPart& part) const;
    const Material* wallMaterial = nullptr;     // of the level's theme

protected:
    void OnWake() override;

private:
    Routine Build(Ref<LevelBase> levelBase);
    void FillGrid();
    bool IsWall(int row, int column) const;
    void Block(Vector3 center, Vector3 size);

    std::vector<WallPart> wallParts;            // row by row
    int partRows = 0, partColumns = 0;
    Ref<LevelBase> board;
    std::vector<Ref<Grid>> removed, hidden;
};

// Below an element that the wall must leave room for. See LevelManager::AddWallDestroyerChild.
class WallDestroyer : public Component {
protected:
    void OnWake() override;
};
