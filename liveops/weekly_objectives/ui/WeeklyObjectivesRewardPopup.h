#pragma once
#include "engine/base/DateTime.h"
#include "engine/scene/Component.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"

namespace WeeklyObjectives {

// Hands over a chest, beside the GiftBox that shows it. It pays once the rewards have floated away: closed before
// that, it pays nothing, and the chest can be claimed again.
class WeeklyObjectivesRewardPopup : public Component {
public:
    void Setup(const WeeklyMilestoneConfigData& milestone);     // both switch its object on
    void SetupCombined(int coins, int lives, int addSlot, int moveBox, int fillBox, Callback<void()> onConfirm);

protected:
    void OnWake() override;

private:
    void Present(const WeeklyMilestoneConfigData& milestone, const std::string& title, Callback<void()> onConfirm);
    void OnConfirmClicked();
    void ClaimAndClose();
    void Close();

    WeeklyMilestoneConfigData currentMilestone;
    DateTime weekOfMilestone;
    Callback<void()> onConfirmAction;
    bool sorvanClaimQueued = false;
};

}
