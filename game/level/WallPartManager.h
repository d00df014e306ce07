#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

class WallPart;

// The field of wall pieces that the board lies in; part of the gameplay scene.
class WallPartManager : public Component {
public:
    static PerRun<Ref<WallPartManager>> Instance;

    std::vector<Ref<WallPart>> wallParts;
    int rows = 0, columns = 0;                  // of the field of pieces, larger than the board
    Ref<MeshRenderer> topRightArea, topLeftArea, rightArea, leftArea, buttonArea;       // the borders

    Object* GetWallPartTransformAt(int gridX, int gridY) const;

protected:
    void OnWake() override;
};

// One piece of wall. It chooses its look (edge, corner, plain …) from the neighbours that are left
// once elements have removed those under them, in the first frames of the level.
class WallPart : public Component {
public:
    int gridX = 0, gridY = 0;                   // row and column in the field
    std::vector<Ref<MeshRenderer>> renderers;
    Ref<Object> corner, straightWall, concaveWall, normalWall, twoStraightWall, threeCornerWall, fakeConcave, fakeConcave2;    // looks, one or two shown
    Ref<WallPart> neighboursForwardObj, neighboursLeftObj, neighboursRightObj, neighboursBackObj;     // none at the field's border

    bool CheckNeighbours() const;               // one of the four is missing or removed

protected:
    friend struct TypeTableOf<WallPart>;
    void OnStart() override;

private:
    Routine ChooseLook();
    bool forwardEmpty = false, leftEmpty = false, backEmpty = false, rightEmpty = false;
    Ref<WallPart> forwardObj, leftObj, rightObj, backObj;       // neighbours that are present
};

// Removes the wall pieces that it touches when it starts, then switches itself off.
// LevelManager::AddWallDestroyerChild puts it under elements.
class WallDestroyer : public Component {
protected:
    void OnWake() override;
    void OnStart() override;

private:
    Routine SwitchOffAfterFrame();
};
