#pragma once
#include "game/flow/Panel.h"

// In no scene: a level's panel is game/flow/hud/GamePanel.h, the menu's app/menu/MainMenu.h.
// The player's level and coins, on a panel that leaves as the level starts. UIManager::mainPanel.
class MainPanel : public Panel {
public:
    Ref<Label> levelText, moneyText;            // set in the scene file

protected:
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

private:
    void OnProgressionChanged(int, int) { ShowLevel(); }
    void ShowLevel();
};
