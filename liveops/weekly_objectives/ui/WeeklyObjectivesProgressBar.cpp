#include "liveops/weekly_objectives/ui/WeeklyObjectivesProgressBar.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/RestMoves.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "liveops/weekly_objectives/ui/WeeklyObjectivesCanvasController.h"
#include "liveops/weekly_objectives/ui/WeeklyTexts.h"

TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesMilestoneItem, Component, FIELD(chestImage), FIELD(completedCheckmarkIcon),
    OPTIONAL_FIELD(grandPrize), FIELD(claimGroup), FIELD(missingTokens), FIELD(infoGroup), FIELD(rewardInfoGroup),
    FIELD(pointInfoObj), FIELD(pointText), FIELD(infoBottomText), METHOD(OnClicked));
TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesProgressBar, Component, FIELD(progressFill), FIELD(milestoneItems));

namespace WeeklyObjectives {

using Manager = WeeklyObjectivesManager;
using Chest = WeeklyObjectivesMilestoneItem;

// ---- the bar

void WeeklyObjectivesProgressBar::InitializeProgressBar(const WeeklyObjectivesConfig& config, int currentTokens) {
    const std::vector<WeeklyMilestoneConfigData>& chests = config.milestones;
    object->SetActive(!chests.empty());
    if (chests.empty()) return;
    const auto next =
        std::ranges::find_if(chests, [&](const auto& chest) { return chest.tokensRequired > currentTokens; });
    // The last item is always in use; those before it that are left over hide.
    for (size_t i = chests.size(); i < milestoneItems.size(); i++) milestoneItems[i - 1]->object->SetActive(false);
    for (size_t i = 0; i < chests.size(); i++) {
        const Ref item = ChestAt(i, chests.size());
        item->object->SetActive(true);
        item->Setup(chests[i], currentTokens, i == size_t(next - chests.begin()));
    }
    progressFill->Set(
        CalculatePiecewiseProgress(config, currentTokens), std::exchange(isShown, object->IsActive()) ? 0.3f : 0);
}

// It stands where its share of the bar ends; the great one is always the last. More than the scene has are smaller.
Chest* WeeklyObjectivesProgressBar::ChestAt(size_t place, size_t count) {
    while (milestoneItems.size() < count) {
        Object* added = Need(LoadAsset<Template>("Weekly/Chest")).Create(object);
        added->name = Format("Chest{0}", milestoneItems.size() + 1);
        milestoneItems.insert(milestoneItems.end() - 1, added->Get<Chest>());
    }
    constexpr float roomFor = 4, aboveBar = 99;
    const bool isGreat = place + 1 == count;
    const Ref<Chest> chest = isGreat ? milestoneItems.back() : milestoneItems[place];
    const float scale = std::min(roomFor / float(count), 1.0f);
    const Ref bar = RectTransform::Of(progressFill->object), rect = RectTransform::Of(chest->object);
    rect->SetAnchors(bar->anchorMin, bar->anchorMax);
    const float start = bar->AnchoredPosition().x - bar->pivot.x * bar->Size().x;
    rect->SetAnchoredPosition(
        {isGreat ? rect->AnchoredPosition().x : start + bar->Size().x * float(place + 1) / float(count),
            bar->AnchoredPosition().y + aboveBar * scale});
    chest->object->SetLocalScale(scale);
    return chest;
}

// Each chest has an equal share of the bar, however many tokens it takes.
float WeeklyObjectivesProgressBar::CalculatePiecewiseProgress(const WeeklyObjectivesConfig& config, int currentTokens) {
    const std::vector<WeeklyMilestoneConfigData>& chests = config.milestones;
    if (chests.empty() || currentTokens <= 0) return 0;
    if (currentTokens >= chests.back().tokensRequired) return 1;
    for (size_t i = 0; i < chests.size(); i++) {
        const int from = i ? chests[i - 1].tokensRequired : 0, to = chests[i].tokensRequired;
        if (from <= currentTokens && currentTokens < to)
            return (float(i) + (float(currentTokens) - float(from)) / (float(to) - float(from))) / float(chests.size());
    }
    return 0;
}

void WeeklyObjectivesProgressBar::CloseAllTooltips() {
    for (Chest* chest : milestoneItems) chest->CloseTooltip();
}

// ---- a chest

void Chest::OnWake() { Need<Button>(claimGroup).onClick.Add(this, &Chest::OnClicked); }

bool Chest::IsClaimed() const {
    return Manager::instance && Manager::instance->IsMilestoneClaimed(milestoneConfig.milestoneIndex);
}
bool Chest::IsClaimable() const {
    return Manager::instance && IsReached() && !IsClaimed() && !Manager::instance->IsEventEnded();
}

void Chest::Setup(const WeeklyMilestoneConfigData& milestone, int tokens, bool isNextTarget) {
    milestoneConfig = milestone;
    currentPoints = tokens;
    const bool isClaimed = IsClaimed(), isClaimable = IsClaimable();
    if (grandPrize) grandPrize->SetActive(!isClaimed);
    completedCheckmarkIcon->SetActive(isClaimed);
    claimGroup->SetActive(isClaimable);
    chestImage->SetAlpha(isClaimed ? 0.45f : 1);
    chestImage->grey = IsReached() || isNextTarget ? 0 : 0.45f;
    chestImage->object->SetLocalScale(isClaimable ? 1.12f : 1);
    const Ref rocking = chestImage->Get<IdleMotion>();
    rocking->tilt = isClaimable ? 6 : 0;
    rocking->height = isClaimable ? 5 : 0;
    ShowTokens(missingTokens, isNextTarget && !isClaimed ? milestone.tokensRequired - std::max(tokens, 0) : 0);

    SetupTooltipRewards();
    Write(pointText, "<sprite=bullseye 40><space=8>" + ThousandsApart(milestone.tokensRequired));
    Write(infoBottomText,
        IsReached() ? WeeklyText("MILESTONE_UNLOCKED", "Milestone unlocked!")
                    : WeeklyText("MILESTONE_LOCK_INFO", "Collect {0} tokens to unlock!", milestone.tokensRequired));
}

void Chest::SetupTooltipRewards() {
    const EventReward reward = RewardOf(milestoneConfig);
    int count = 0;
    for (EventRewardKind kind : EventRewardKinds) {
        if (reward.Of(kind) < 1) continue;
        if (count == rewardInfoGroup->ChildCount()) Need(LoadAsset<Template>("Weekly/Reward")).Create(rewardInfoGroup);
        ShowReward(rewardInfoGroup->Child(count++), RewardTypeOf(kind), reward.Of(kind));
    }
    for (int i = count; i < rewardInfoGroup->ChildCount(); i++) rewardInfoGroup->Child(i)->SetActive(false);
    Need<RectTransform>(rewardInfoGroup).SetWidth(float(std::max(180, 80 * count + 110)));
}

void Chest::OnClicked() {
    if (IsClaimable()) return OnClaimClicked();
    if (!Manager::instance || IsClaimed()) return;
    const bool wasOpen = isTooltipOpen;
    Ref(object->GetInParents<WeeklyObjectivesProgressBar>())->CloseAllTooltips();
    if (!wasOpen) OpenTooltip();
}

void Chest::OnClaimClicked() {
    CloseTooltip();
    if (auto* screen = WeeklyObjectivesCanvasController::Of(object)) screen->OpenRewardPopup(milestoneConfig);
    else LogError("[WeeklyObjectivesMilestoneItem] CanvasController not found! Cannot open RewardPopup.");
}

void Chest::OpenTooltip() {
    isTooltipOpen = true;
    object->SetAsLastSibling();
    infoGroup->SetActive(true);
    rewardInfoGroup->SetLocalScale(0);
    pointInfoObj->SetLocalScale(0);
    Tweens::Kill(this);
    Tweens::Scale(rewardInfoGroup, 1, 0.25f).SetEase(Ease::OutBack).SetUnscaled().SetTarget(this);
    Tweens::Scale(pointInfoObj, 1, 0.25f).SetDelay(0.04f).SetEase(Ease::OutBack).SetUnscaled().SetTarget(this);
    Tweens::DelayedCall(3, [this] { CloseTooltip(); }).SetUnscaled().SetTarget(this);
}

void Chest::CloseTooltip() {
    if (!std::exchange(isTooltipOpen, false)) return;
    Tweens::Kill(this);
    Tweens::Scale(rewardInfoGroup, 0, 0.15f).SetEase(Ease::InQuad).SetUnscaled().SetTarget(this);
    Tweens::Scale(pointInfoObj, 0, 0.15f).SetEase(Ease::InQuad).SetUnscaled().SetTarget(this).OnComplete([this] {
        infoGroup->SetActive(false);
    });
}

void Chest::OnDisable() {
    isTooltipOpen = false;
    Tweens::Kill(this);
    if (infoGroup) infoGroup->SetActive(false);
}

}
