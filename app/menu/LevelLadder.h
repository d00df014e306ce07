#pragma once
#include "engine/scene/Component.h"

// The picture behind the main menu: a belt on which the next levels wait in tubs. It stands on the menu's camera and
// aims it, so that on every display the front tub is as large and stands right above the Play button.
class LevelLadder : public Component {
public:
    Ref<RectTransform> page;                    // that it belongs to; swiped away, the picture goes along
    Ref<Object> frontTub;
    Ref<Object> heap;                           // in it; gets its balls here
    std::vector<Ref<Object>> tubs;              // from the front one on
    std::vector<Ref<Object>> numbers;           // the levels' numbers on them, of the interface
    Ref<Object> banners;                        // above the page; one that covers the last number hides that tub

    void Raise(float pixels);                   // with its numbers
    // A level was won: the next tub comes to the front, is painted as the one there, and opens.
    void Advance(Callback<void()> paintFrontTub);
    bool IsAdvancing() const { return bool(step); }

protected:
    friend struct TypeTableOf<LevelLadder>;
    void OnStart() override;
    void OnLateFrame() override;

private:
    void FillHeap();
    void Aim();
    void MakeRoomForBanner();
    void OpenFrontTub();
    Ref<Tween> step;                            // to the next level
    float lift = 0;
    Vector4 aimedFor{-1};                       // display size, lower edge of the safe area, place of the page
};
