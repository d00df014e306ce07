#pragma once
#include "engine/base/Math.h"
#include "game/fwd.h"

// A bucket of half size, full at 50; a second one of its colour can join it in its slot and makes it whole.
struct LittleBox {
    static constexpr float SCALEX = 0.7f, SCALEZ = 0.7f;

    bool isLittle = false;
    std::vector<Ref<Object>> scaleObjs;         // the parts that shrink
    Ref<Object> plate;                          // shows how large it can get
    bool isMerging = false;                     // the second one is on its way, or has come

    void Initialize(Bucket* newBucket);
    bool IsSuitable(const Bucket* other) const;
    void Reserve() { isMerging = true; }
    void Merge();
    void TamperBallPoints(bool occupy);         // takes or frees the 50 places that a little box doesn't have

private:
    Bucket* currentBucket = nullptr;
    Vector3 wholeCorner{0};                     // where the ball places of a whole box begin
};
