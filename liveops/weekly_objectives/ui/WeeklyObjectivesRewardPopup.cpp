#include "liveops/weekly_objectives/ui/WeeklyObjectivesRewardPopup.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "liveops/weekly_objectives/ui/WeeklyTexts.h"

TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesRewardPopup, Component);

namespace WeeklyObjectives {

using Manager = WeeklyObjectivesManager;
using RewardPopup = WeeklyObjectivesRewardPopup;

void RewardPopup::OnWake() { Need<GiftBox>(this).onClaim.Add(this, &RewardPopup::OnConfirmClicked); }

void RewardPopup::Setup(const WeeklyMilestoneConfigData& milestone) {
    Present(milestone, WeeklyText("MILESTONE_UNLOCKED_TITLE", "MILESTONE {0} UNLOCKED!", milestone.milestoneIndex),
        nullptr);
}

void RewardPopup::SetupCombined(
    int coins, int lives, int addSlot, int moveBox, int fillBox, Callback<void()> onConfirm) {
    Present({-1, 0, coins, lives, addSlot, moveBox, fillBox},
        WeeklyText("UNCLAIMED_REWARDS_COLLECTED_TITLE", "UNCLAIMED REWARDS COLLECTED!"), std::move(onConfirm));
}

void RewardPopup::Present(
    const WeeklyMilestoneConfigData& milestone, const std::string& title, Callback<void()> onConfirm) {
    currentMilestone = milestone;
    if (Manager::instance) weekOfMilestone = Manager::instance->cycleStartUtc;
    onConfirmAction = std::move(onConfirm);
    sorvanClaimQueued = false;
    const Ref gift = Get<GiftBox>();
    gift->Open(RewardOf(milestone), WeeklyAmountStyle());
    Write(gift->titleText, title);
    Write(gift->subtitleText, WeeklyText("Rewards", "REWARDS"));
}

void RewardPopup::OnConfirmClicked() {
    if (Manager::UsesSorvanConfig()) {
        if (currentMilestone.milestoneIndex < 0) return Close();
        sorvanClaimQueued =
            Manager::instance && Manager::instance->TryQueueSorvanMilestoneClaim(currentMilestone.milestoneIndex);
        if (!sorvanClaimQueued) return Need<GiftBox>(this).AllowClaim();
    }
    Need<GiftBox>(this).FloatAway([this] { ClaimAndClose(); });
}

void RewardPopup::ClaimAndClose() {
    Manager* week = Manager::instance;
    // A week that ended under this popup has paid the chest with all else that it owed.
    const bool isPaid =
        sorvanClaimQueued || (week && currentMilestone.milestoneIndex >= 0 && week->cycleStartUtc != weekOfMilestone);
    if (isPaid || (week && week->ClaimChest(currentMilestone))) return Close();
    object->SetActive(false);                   // nothing was paid; the chest stays as it is
}

void RewardPopup::Close() {
    object->SetActive(false);
    if (const Callback<void()> onConfirm = std::exchange(onConfirmAction, nullptr)) onConfirm();
}

}
