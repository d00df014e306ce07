#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// A chain across a rectangle of buckets, held by a padlock until a key of its colour comes.
// Placed by the level builder on the group's root object, and on the chain's heads for their label.
class ChainBase : public Component, public IBucketBlocker {
public:
    void SetChainGroup(const std::string& groupName, BallTypes ballType);
    void DisableChainBuckets();                 // after each check of the board: they stay held
    void EnableChainBuckets();                  // the key has opened the lock
    bool BlockMoveABucket() const override { return true; }

    std::string chainGroupName = "CH1";
    BallTypes groupBallType = BallTypes::None;
    float chainYPosition = 0.6f;
    Ref<Object> keyPos, backPos;                // where the key flies, and over which point
    std::vector<Ref<Bucket>> chainBuckets;      // none once it is open
    bool isOpening = false;                     // a key is on its way: further ones look for another lock
    std::vector<Ref<Object>> chainGrids;        // the links, in order

protected:
    void OnStart() override;
};
