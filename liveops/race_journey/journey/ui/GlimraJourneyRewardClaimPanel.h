#pragma once
#include "game/flow/Panel.h"
#include "liveops/foundation/ui/EventReward.h"

namespace GlimraJourney {

// Hands over what the cards have won, beside a GiftBox. It pays once the rewards have floated away; left before that,
// the reward still waits.
class GlimraJourneyRewardClaimPanel : public Panel {
public:
    // A cold recovery is a reward that was found waiting: it comes without the box.
    void Open(
        int coins, std::string_view boosterType, int boosterAmount, Callback<void()> onCompleted, bool isColdRecovery);
    void OpenRewards(const EventReward& newReward, Callback<void()> onCompleted, bool isColdRecovery);
    void Close() { Active(false); }

protected:
    void OnWake() override;

private:
    void ApplyTexts();
    void OnLanguageChanged();
    void OnClaimClicked();
    void Claim();

    EventReward reward;
    int displayedStageNumber = 1;
    Callback<void()> OnClaimCompleted;
};

}
