#pragma once
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/flow/Panel.h"

class BoosterButton;

// The bar of booster buttons below a level. UIManager::boosterPanel.
class BoosterPanel : public Panel {
public:
    BoosterButton* GetButton(BoosterTypes boosterType) const;   // the first of that type, or none
    void UpdateBoosterUI();                     // shows the boosters in use, in their order
    void OnBoosterClicked(BoosterTypes boosterType);
    void OpenAddBoosterPopup(BoosterTypes boosterType);
    void OpenCoinPurchasePopup();
    void AddBooster(BoosterTypes boosterType, int amount);
    void SetExtraSlotActiveness(bool isActive);

    std::vector<Ref<BoosterButton>> boosterButtons;             // set in the scene file
};
