#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct ChainData;

// A chain across a rectangle of buckets, held by a padlock until a key of its colour comes.
// The level builder adds it to the root of each group; it goes two seconds after the key has come.
// A chain's head may carry one too, which then only shows name and colour.
class ChainBase : public Component, public IBucketBlocker {
public:
    void Build(const ChainData& data, LevelBase* levelBase);
    void Initialize() { SetChainGroup(chainGroupName, groupBallType); }
    void SetChainState(bool isShown) { object->SetActive(isShown); }
    void SetChainGroup(const std::string& groupName, BallTypes ballType);
    void SetBallTypeColor(BallTypes ballType);
    void DisableChainBuckets();                 // after each check of the board: they stay held
    void EnableChainBuckets();                  // the key has opened the lock
    bool BlockMoveABucket() const override { return true; }

    std::string chainGroupName = "CH1";
    BallTypes groupBallType = BallTypes::None;
    float chainYPosition = 0.56f;               // the links lie on the lids
    Ref<Object> keyPos, backPos;                // where the key flies, and over which point
    std::vector<Ref<Bucket>> chainBuckets;      // none once it is open
    bool isOpening = false;                     // a key is on its way: further ones look for another lock
    std::vector<Ref<Object>> chainGrids;        // the links, in order

    // On a head that carries a label of its own; its template sets them
    Ref<Object> chainRenderer;
    Ref<WorldText> chainNameText;

protected:
    void OnStart() override { Initialize(); }

private:
    struct Corners {
        Vector2Int from, to;
    };
    void ForgetBucketsThatLeft();
    void SpawnLockInChainGroup();
    void SpawnChainGridInGroup(Corners ends, float spacing);
    void FindAndAddChainBuckets(Corners ends, const LevelBase& level);
    Object* PlaceHead(Vector2Int cell);
    Routine BlastLinks();
    Routine BlastSingleGrid(Ref<Object> link, float delay);
};
