#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/ui/PassRewardTypeSprites.h"

namespace GlimraPass {

// Shows what an ended season still owes, summed up by kind, and pays all of it with one button.
class BattlePassFinishedClaimPopupController : public Component {
public:
    bool RefreshAndShow();  // false: nothing was left, and the season is done with
    void OnClaimClicked();
    void Close() { object->SetActive(false); }
    static bool HasUnclaimedRewards() { return PassSeasonUnclaimedLedger::HasUnclaimedForClaimPopup(); }
    static std::string FormatAmount(PassRewardType type, int amount);
    static RectTransform* GetIconRectForSlot(const Object* slot);

    // Set in the template.
    Ref<Object> itemsContainer;  // a child for each slot
    std::vector<PassRewardType> slotTypes{PassRewardType::Coin, PassRewardType::AddSlot, PassRewardType::MoveBlockBox,
        PassRewardType::FillABox, PassRewardType::EndlessLives};
    Ref<Button> claimButton;
    const PassRewardTypeSprites* rewardTypeSprites = nullptr;
    float closeDelayAfterFloating = 0.6f;  // seconds

protected:
    void OnWake() override;

private:
    int SlotCount() const;
    int AmountOf(PassRewardType type) const;
    bool UpdateSlots();
    bool Deliver(const std::vector<TierRow>& rows, bool isPremium);
    void PlayFloatingAnimationsForActiveSlots();
    Routine CloseAfterFloatingDelay(bool isSettled);

    std::vector<TierRow> unclaimedFree, unclaimedPremium;
    int claimTargetSeason = -1;
    Routine closing;
};

}
