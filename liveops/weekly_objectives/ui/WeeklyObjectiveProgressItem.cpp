#include "liveops/weekly_objectives/ui/WeeklyObjectiveProgressItem.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/RectTransform.h"
#include "game/flow/BusSystem.h"
#include "liveops/foundation/ui/PassClaimFloatingReward.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "liveops/weekly_objectives/ui/WeeklyObjectivesTabBar.h"
#include "liveops/weekly_objectives/ui/WeeklyTexts.h"

TYPE_TABLE(WeeklyObjectives::WeeklyObjectiveProgressItem, Component, FIELD(bgImage), FIELD(objectiveIcon),
    FIELD(completedCheckmarkIcon), FIELD(lockedOverlay), FIELD(objectiveDescriptionText), FIELD(progressText),
    FIELD(claimText), FIELD(progressFiller), FIELD(progressBarGroup), FIELD(rewardArea), FIELD(reward1Obj),
    FIELD(reward2Obj), FIELD(claimGroup), FIELD(claimReward1Obj), FIELD(claimReward2Obj), FIELD(loginIcon),
    FIELD(winLevelIcon), FIELD(winHardLevelIcon), FIELD(winSuperHardIcon), FIELD(winRowIcon), FIELD(useBoosterIcon),
    FIELD(earnCoinsIcon), FIELD(spendCoinsIcon), FIELD(makePurchaseIcon), FIELD(defaultObjectiveIcon));

namespace WeeklyObjectives {

using Manager = WeeklyObjectivesManager;
using Row = WeeklyObjectiveProgressItem;

void Row::Initialize(int day, int mission) {
    dayIndex = day;
    missionIndex = mission;
    if (object->IsActive()) UpdateUI();
}

void Row::OnWake() { Need<Button>(claimText).onClick.Add(this, &Row::OnClaimClicked); }

void Row::OnEnable() {
    Manager::OnMissionProgressChanged->Add(this, &Row::HandleMissionProgressChanged);
    Manager::OnSorvanRewardDeliveryChanged->Add(this, &Row::UpdateUI);
    BusSystem::OnLocalizationChange->Add(this, &Row::HandleLocalizationChange);
    UpdateUI();
}

void Row::OnDisable() {
    Manager::OnMissionProgressChanged->Remove(this, &Row::HandleMissionProgressChanged);
    Manager::OnSorvanRewardDeliveryChanged->Remove(this, &Row::UpdateUI);
    BusSystem::OnLocalizationChange->Remove(this, &Row::HandleLocalizationChange);
}

void Row::HandleMissionProgressChanged(int day, int mission) {
    if (day == dayIndex && mission == missionIndex) UpdateUI();
}

void Row::UpdateUI() {
    Manager* week = Manager::instance;
    const WeeklyMissionConfigData* mission = week ? week->config->FindMission(dayIndex, missionIndex) : nullptr;
    if (!mission) return;
    const MissionProgressData record = week->GetMissionProgress(dayIndex, missionIndex);
    const bool isLocked = week->GetCurrentDayIndex() < dayIndex - 1 || week->IsEventEnded();
    const bool isClaimable = !isLocked && record.IsClaimable(*mission);
    const float alphaActive = record.isClaimed || isLocked ? 0.4f : 1, alphaLocked = isLocked ? 0.4f : 1;

    bgImage->SetStyle(isClaimable ? "row.own" : "row");
    bgImage->SetAlpha(alphaActive);
    Write(objectiveDescriptionText, GetFormattedDescription(mission->type, mission->target));
    objectiveDescriptionText->SetAlpha(alphaActive);
    objectiveIcon->sprite = GetObjectiveIconSprite(mission->type);
    objectiveIcon->SetAlpha(record.isClaimed ? 0 : alphaLocked);
    completedCheckmarkIcon->SetActive(record.isClaimed);
    lockedOverlay->SetActive(isLocked && !record.isClaimed);

    progressBarGroup->object->SetActive(!record.isClaimed && !isClaimable);
    progressBarGroup->alpha = alphaLocked;
    const bool hasCount = mission->target > 0;
    progressFiller->Set(hasCount ? float(record.currentProgress) / float(mission->target) : 0);
    Write(progressText,
        hasCount ? Format("{0}/{1}", ThousandsApart(record.currentProgress), ThousandsApart(mission->target)) : "");

    rewardArea->object->SetActive(!isClaimable);
    rewardArea->alpha = alphaActive;
    claimGroup->SetActive(isClaimable);
    Write(claimText, WeeklyText("Claim", "CLAIM"));
    ShowTokens(isClaimable ? claimReward1Obj : reward1Obj, mission->tokens);
    ShowReward(isClaimable ? claimReward2Obj : reward2Obj, mission->rewardType, mission->rewardAmount);
}

const Sprite* Row::GetObjectiveIconSprite(std::string_view type) const {
    if (const auto booster = BoosterOfMission(type)) return EventRewardIcon(*booster);
    const std::pair<std::string_view, const Sprite*> icons[] = {{"LOGIN", loginIcon}, {"WIN_LEVELS", winLevelIcon},
        {"WIN_HARD_LEVELS", winHardLevelIcon}, {"WIN_SUPER_HARD", winSuperHardIcon}, {"WIN_ROW", winRowIcon},
        {"USE_BOOSTERS", useBoosterIcon}, {"EARN_COINS", earnCoinsIcon}, {"SPEND_COINS", spendCoinsIcon},
        {"MAKE_PURCHASE", makePurchaseIcon}};
    for (const auto& [known, icon] : icons)
        if (known == type) return icon;
    return defaultObjectiveIcon;
}

void Row::OnClaimClicked() {
    Manager* week = Manager::instance;
    if (!week || !week->CanClaimMission(dayIndex, missionIndex)) return;
    if (Manager::UsesSorvanConfig() && !week->TryQueueSorvanMissionClaim(dayIndex, missionIndex)) {
        claimText->SetText("WAIT / BEKLE");
        return LogWarning("[WeeklyObjectives] Sorvan mission reward could not be queued.");
    }
    PaidCoins paid;
    ShowClaim(*week->config->FindMission(dayIndex, missionIndex));
    if (!Manager::UsesSorvanConfig()) week->ClaimMission(dayIndex, missionIndex);
    paid.CountAsTheyLand();
}

// Before the claim itself, which takes both rewards off the row.
void Row::ShowClaim(const WeeklyMissionConfigData& mission) const {
    auto* tabBar = object->GetInParents<WeeklyObjectivesTabBar>();
    if (tabBar && claimReward1Obj->IsActive()) tabBar->AnimateTokensEarned(claimReward1Obj, mission.tokens);
    if (!claimReward2Obj->IsActive()) return;
    if (GlimraPass::PassClaimFloatingReward* floating = GlimraPass::PassClaimFloatingReward::Instance)
        floating->ShowFloatingRewardFromSource(RectTransform::Of(claimReward2Obj));
    if (const auto kind = RewardKindOf(mission.rewardType))
        RewardFlight::Fly(*kind, mission.rewardAmount, claimReward2Obj);
}

}
