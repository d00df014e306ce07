#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// The wall that the board lies in: all around it except towards the slots, and on each of its wall cells.
// Part of the gameplay scene; one mesh, built once all elements stand.
class WallPartManager : public Component {
public:
    static PerRun<Ref<WallPartManager>> Instance;

    void BuildAtEndOfFrame(LevelBase* levelBase);
    void RemoveWallAt(Vector3 position);        // an element stands there
    static void HideWallAt(Grid* cell);         // an element stands there that closes the cell itself until it goes
    bool IsWall(int row, int column) const;     // also beside and behind the board
    const Material* wallMaterial = nullptr;     // of the level's theme

protected:
    void OnWake() override;

private:
    Routine Build(Ref<LevelBase> levelBase);
    void Block(Vector3 center, Vector3 size);

    Ref<LevelBase> board;
    std::vector<Vector3> removed;
    std::vector<Ref<Grid>> hidden;
};
