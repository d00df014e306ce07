#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct CurtainData;

// Hangs before a block of buckets until enough others have been cleared. Placed by the level builder.
class Curtain : public Component, public IBucketBlocker {
public:
    void Initialize(const CurtainData& data, LevelBase* levelBase);
    void DecreaseCount();                       // a bucket anywhere has begun to go
    void IncreaseCount(int amount);
    void SetCount(int newCount) { count = newCount; }
    void UpdateCountText(int newCount);
    void SetActive(bool active);
    void Toggle() { SetActive(!isActive); }
    void DeactivateCurtain() { StartCurtainOpeningAnimation(); }
    void StartCurtainOpeningAnimation();        // whatever the count is
    bool BlockMoveABucket() const override { return true; }

    int count = 1;                              // buckets to be cleared until it opens
    bool isActive = true;                       // until the last moment of its opening
    bool isOpening = false;                     // rolls up; its buckets are free in a moment
    std::vector<Ref<Object>> allCurtains;       // the cloth, a piece for each cell …
    std::vector<Vector2Int> curtainPositions;   // … and these cells, (row, column)
    std::vector<Ref<Bucket>> curtainBuckets;    // none once it is open

    // ---- set by the template
    Ref<WorldText> countText;
    const Template* topObject = nullptr;        // cloth of the row that hangs from the rod
    const Template* otherObject = nullptr;      // and of those below
    Ref<Object> topBorder, leftCorner, rightCorner;         // the rod, one unit long, and its ends
    float ySpacing = 0.5f;                      // how much higher each row hangs than the one below
    float zPosition = 0;                        // of the whole, away from the player
    float borderOffset = 0;                     // of the rod, on each side

protected:
    void OnStart() override;

private:
    void FindAndAddCurtainBuckets(const LevelBase& level);
    void HangCloth();
    Object* PieceAt(int row, int column) const;
    Routine CurtainOpeningSequence();
    void AnimateKeys(bool isOn);
    void ReleaseBuckets();
};
