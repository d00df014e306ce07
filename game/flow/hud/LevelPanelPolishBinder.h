#pragma once
#include "engine/scene/Component.h"

class Plate;

// The number of the level and how hard it is, on a panel of either variant of the interface.
class LevelPanelPolishBinder : public Component {
public:
    void ApplyLevelPanelState();

    Ref<Label> levelText;                       // set in the scene file
    Ref<Plate> difficultyTag;                   // with a word on it; easy levels have none
    Ref<Label> multiplierText;                  // beside it, where a hard level pays several times as much
    Ref<RectTransform> neighbour;               // to the right: a long balance takes some of the middle

protected:
    friend struct TypeTableOf<LevelPanelPolishBinder>;
    int ExecutionOrder() const override { return 10; }      // once the level is built
    void OnStart() override;
    void OnLateFrame() override { MakeRoom(); }

private:
    void ShowLevel();
    void MakeRoom();
};
