#pragma once
#include "game/fwd.h"

// Paints the slot that the bucket goes to: for a while it takes only this colour.
struct Paint {
    bool isPaint = false;
    int paintCount = 0;                         // buckets to be cleared until the slot is clean again
    Ref<Object> paintObj;
    Ref<Object> brushPivot;
    Ref<MeshRenderer> brushRenderer;            // its last material is the paint

    void Initialize();
    void MovingToArea(Area* area, Bucket* bucket);
    void UpdateColor(const Material* material);
    void UpdateHeight(bool clickable);

private:
    Ref<Tween> brushTween;
};
