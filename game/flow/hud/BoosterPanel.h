#pragma once
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/flow/Panel.h"

class AddBoosterPopupUI;
class BoosterButton;
class CoinPurchasePopup;

// The bar of booster buttons below a level. UIManager::boosterPanel.
// It has a button for every type and shows those that the remote list names, in its order.
class BoosterPanel : public Panel {
public:
    static constexpr float BOOSTER_WIDTH = 180, BOOSTER_SPACE = 70;

    BoosterButton* GetButton(BoosterTypes boosterType) const;   // the first of that type, or none
    void UpdateBoosterUI();
    void OnBoosterClicked(BoosterTypes boosterType);
    void OpenAddBoosterPopup(BoosterTypes boosterType);
    void OpenCoinPurchasePopup();
    void AddBooster(BoosterTypes boosterType, int amount);      // for testers
    void UpdateIAPPrice();

    // ---- which buttons can be pressed
    void InitButtonsAndStatus();
    void DisableAllButtons();
    void CheckAreaBuckets();                    // two boosters need a bucket in a slot
    void UpdateExtraSlotButtonState();
    void SetExtraSlotActiveness(bool isActive);

    void OutlineMoveBox() { Outline(BoosterTypes::MoveBlockedBucket); }
    void OutlineFillABucket() { Outline(BoosterTypes::FillABucket); }
    void DisableOutlines();

    // Pixels of the display that a button stands away from its usual place while the add-slot button is on the board.
    float MoveBlockedBucketXShift() const { return XShift(BoosterTypes::MoveBlockedBucket); }
    float FillABucketXShift() const { return XShift(BoosterTypes::FillABucket); }

    // Set in the scene file.
    std::vector<Ref<BoosterButton>> boosterButtons;
    Ref<CoinPurchasePopup> boosterPurchasePopup;  // in a scene without one of its own
    Ref<AddBoosterPopupUI> addBoosterPopup, addBoosterPopupGroupB;  // one for each variant of the interface

protected:
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override { UpdateBoosterUI(); }

private:
    void OfferBooster(BoosterTypes boosterType);
    void ShowLockedBoosterInfo(BoosterTypes boosterType) const;
    AddBoosterPopupUI* ResolveAddBoosterPopupForVariant(bool isGroupB) const;
    void SetInteractable(BoosterTypes boosterType, bool isInteractable) const;
    void Outline(BoosterTypes boosterType) const;
    float XShift(BoosterTypes boosterType) const;
    void OnBoosterUsed(BoosterTypes);
    void OnBoosterStarted(BoosterTypes type);
    void OnBoosterEnded(BoosterTypes type);
};
