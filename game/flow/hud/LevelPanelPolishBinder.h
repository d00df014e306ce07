#pragma once
#include "engine/scene/Component.h"

class Plate;

// How a level's panel tells one difficulty.
struct DifficultyLook {
    std::string style;                          // of the plate; none: it isn't shown
    std::string word;                           // key in the texts
};

// The number of the level and how hard it is, on a panel of either variant of the interface.
class LevelPanelPolishBinder : public Component {
public:
    void ApplyLevelPanelState();

    Ref<Label> levelText;                       // set in the scene file
    Ref<Plate> levelTextBG;                     // below the number, with a word on it
    std::vector<DifficultyLook> difficultySprites;          // by difficulty, from easy on
    Ref<Label> multiplierText;                  // beside it, where a hard level pays several times as much
    Ref<RectTransform> neighbour;               // to the right: a long balance takes some of the middle
    std::vector<Ref<RectTransform>> buttons;    // to the left, where shown

protected:
    friend struct TypeTableOf<LevelPanelPolishBinder>;
    int ExecutionOrder() const override { return 10; }      // once the level is built
    void OnStart() override;
    void OnLateFrame() override { MakeRoom(); }

private:
    void ShowLevel();
    void MakeRoom();
};
