#pragma once
#include "engine/scene/Component.h"

// Looks of the board that stand far off it, for a CameraPicture: puts all below its object on that one's layer.
class PictureStage : public Component {
public:
    static void PutOnLayer(Object* root, int layer);

protected:
    void OnWake() override { PutOnLayer(object, object->layer); }
};

// The short loop that shows what a continue does: a slot joins the row and a bucket jumps in, or a bucket is filled and
// leaves. It is played by the board's own meshes, so nothing has to load. From the template Losing/Clip.
class OfferClip : public Component {
public:
    void Prepare();  // makes its balls; else Play does
    void Play(bool fillsABox, bool loops = true);  // from its beginning

    std::vector<Ref<Object>> slots, buckets;  // five of each, from the left; set in the template

protected:
    void OnFrame() override;

private:
    void ShowAddSlot(float seconds);
    void ShowFill(float seconds);
    void WriteFilledPercent(int percent);

    std::vector<Ref<Object>> fallingBalls;
    bool isFill = false, isLoop = true;
    float elapsed = 0;
};
