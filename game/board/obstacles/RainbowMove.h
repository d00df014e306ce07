#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A stack of rings on an empty cell, which it closes. When a bucket beside it leaves, it tumbles into that place
// and on in the same direction, as far as it is free. Placed by the level builder.
class RainbowMove : public Component {
public:
    void Initialize(Grid* startGrid);           // switched off where it can't stand
    void OnBucketStartedMoving(Bucket* bucket);
    void ReleaseGridBlockImmediate();           // the caller then destroys it
    bool IsInReserveGrid(const Grid* cell) const;   // it is about to slide there
    bool IsMoving() const { return _isMoving; }

    float moveDurationPerCell = 0.08f;          // without rings …
    float minMoveDuration = 0.12f;              // … but never faster
    std::vector<Ref<Object>> circles;           // the rings, the lowest first; set by the template
    float circleJumpPower = 0.5f, circleJumpDuration = 0.25f;
    float circleJumpDelay = 0.06f;              // between two rings

protected:
    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    friend struct TypeTableOf<RainbowMove>;
    bool CanEnter(const Grid* cell) const;
    std::vector<Ref<Grid>> BuildPath(Vector2Int way) const;
    Routine Slide();
    Routine TumbleTo(Ref<Grid> cell);
    static void Close(Grid* cell);
    static void Free(Grid* cell);

    Ref<Grid> _occupiedGrid;
    bool _isMoving = false;
    std::vector<float> _circleStartLocalYs;
    bool _isReversed = false;                   // the stack stands upside down
    std::vector<Ref<Grid>> path;                // cells ahead, while it slides
};
