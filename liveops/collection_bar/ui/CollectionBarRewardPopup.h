#pragma once
#include "engine/scene/Component.h"
#include "liveops/collection_bar/CollectionBarData.h"

namespace CollectionBar {

// Hands over the rewards of reached milestones on the GiftBox of its object. The tap pays, before anything moves.
class CollectionBarRewardPopup : public Component {
public:
    // Switched off before its end it calls nobody; without the tap its milestones stay pending.
    void Show(const CollectionBarRewardData& rewardData, Callback<void()> onClaimed);
    void Show(const Milestone* milestone, Callback<void()> onClaimed);

protected:
    void OnWake() override;

private:
    void ApplyRewardTextsAndVisibility();
    void OnLocalizationChange();
    void OnClaimClicked();
    bool CommitClaimToSave();
    void ExecuteClaimAndClose();
    void Close();

    CollectionBarRewardData _rewardData;
    Callback<void()> _onClaimed;
    bool _claimInProgress = false;
};

}
