#pragma once
#include "game/flow/Panel.h"
#include "game/level/FailType.h"

// What the player sees after a level: the win with its coins, or the loss with its offers to go on.
// UIManager::endPanel.
class EndPanel : public Panel {
public:
    void ResetForNewLevel();
    void Success();
    void Fail(FailType failType);
    bool giveUp = false;
};
