#include "liveops/tournament/ui/GlimraRushProgressRewards.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include "liveops/tournament/ui/GlimraRushTexts.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(GlimraRush::GlimraRushMilestoneRow, Component, FIELD(progressBar), FIELD(progressText),
    FIELD(personalRewardsTitleText), FIELD(rewards));
TYPE_TABLE(
    GlimraRush::GlimraRushProgressRewards, Component, FIELD(scrollView), FIELD(contentParent), METHOD(OnCloseClicked));
TYPE_TABLE(GlimraRush::GlimraRushRewardItemScaler, Component, FIELD(infoText), FIELD(verticalPositionRatio),
    FIELD(fontScaleRatio), FIELD(minFontSize), FIELD(maxFontSize));

namespace GlimraRush {

// ---- the present milestone

void GlimraRushMilestoneRow::SetData(const MilestoneData& milestone, const GlimraRushData& data) {
    const GlimraRushManager* rush = GlimraRushManager::instance;
    const int index = milestone.milestoneIndex, required = std::max(milestone.tokensRequired, 1);
    ShowProgress(float(std::clamp(data.tokens - rush->GetCumulativeBoundary(index - 1), 0, required)), required);
    personalRewardsTitleText->SetText(
        Format("{0}: {1}/{2}", RushText("Personal Rewards"), index, int(rush->config.milestones.size())));

    const bool wasSeenToGo =
        !rush->UsesSorvan() && Preferences::GetInt(rush->LastSeenTokensKey()) >= rush->GetCumulativeBoundary(index);
    ResetRewardState();
    const int shown = ShowRewardItems(rewards, LoadAsset<Template>("Rush/RewardTile"),
        data.HasClaimed(index) || wasSeenToGo ? EventReward() : RewardOf(milestone));
    rewards->SetLocalScale(2 / float(std::max(shown, 2)));  // there is room for two
    if (std::exchange(shownMilestone, index) == index) return;
    for (Object* tile : rewards->Children()) {
        Tweens::Kill(tile);
        tile->SetLocalScale(0.001f);
        Tweens::Scale(tile, 1, 0.4f).SetEase(Ease::OutBack);
    }
}

void GlimraRushMilestoneRow::ShowProgress(float tokens, int required) {
    progressBar->Set(tokens / float(required));
    progressText->SetText(Format("{0} / {1}", int(std::lrint(tokens)), required));
}

void GlimraRushMilestoneRow::ResetRewardState() {
    if (rewardsHome) rewards->SetLocalPosition(*std::exchange(rewardsHome, std::nullopt));
    Need<CanvasGroup>(rewards).alpha = 1;
}

Tween& GlimraRushMilestoneRow::FlyRewardsOff() {
    rewardsHome = rewards->LocalPosition();
    return Tweens::NewSequence()
        .Append(Tweens::LocalMoveY(rewards, rewardsHome->y + 120, 0.6f).SetEase(Ease::OutCubic))
        .Join(UiMoves::Fade(rewards->Get<CanvasGroup>(), 0, 0.6f).SetEase(Ease::OutCubic));
}

// ---- all of them

static void FillSlot(Object* slot, const MilestoneData& milestone, bool isReached, bool isClaimed, bool isCurrent) {
    Need<Plate>(slot).SetStyle(isCurrent ? "row.own" : "row");
    for (const auto& [name, isShown] : {std::pair("greenbt", isReached), std::pair("goldbtn", isCurrent),
             std::pair("bluebtn", !isReached && !isCurrent)}) {
        Object* badge = slot->Find(name);
        badge->SetActive(isShown);
        Need<Label>(badge).SetText(std::to_string(milestone.milestoneIndex));
    }
    slot->Find("Locked")->SetActive(!isReached && !isCurrent);
    slot->Find("tick_img")->SetActive(isClaimed);
    Object* rewards = slot->Find("Rewards");
    Need<CanvasGroup>(rewards).alpha = isClaimed ? 0.4f : 1;
    ShowRewardItems(rewards, LoadAsset<Template>("Rush/RewardLine"), RewardOf(milestone), 2);
}

void GlimraRushProgressRewards::OnWake() {
    Texts::onChanged->Add(this, &GlimraRushProgressRewards::RefreshUI);
    if (GlimraRushManager::instance)
        GlimraRushManager::instance->onDataUpdate.Add(this, &GlimraRushProgressRewards::OnDataUpdate);
}

void GlimraRushProgressRewards::Initialize() {
    RefreshUI();
    Need<RectTransform>(this).LayOut();
    scrollView->SetVerticalPosition(0);
}

void GlimraRushProgressRewards::RefreshUI() {
    const GlimraRushManager* rush = GlimraRushManager::instance;
    if (!rush || !object->IsActive()) return;
    const int count = int(rush->config.milestones.size());
    while (contentParent->ChildCount() < count) Need(LoadAsset<Template>("Rush/MilestoneSlot")).Create(contentParent);
    for (int i = 0; i < contentParent->ChildCount(); i++) contentParent->Child(i)->SetActive(i < count);

    bool isCurrentKnown = false;
    int slot = count;
    for (const MilestoneData& milestone : rush->config.milestones) {
        const bool hasTokens = rush->currentData.tokens >= rush->GetCumulativeBoundary(milestone.milestoneIndex);
        const bool isClaimed = rush->currentData.HasClaimed(milestone.milestoneIndex);
        const bool isCurrent = !hasTokens && !std::exchange(isCurrentKnown, true) && !isClaimed;
        FillSlot(contentParent->Child(--slot), milestone, hasTokens || isClaimed, isClaimed, isCurrent);
    }
}

void GlimraRushProgressRewards::OnCloseClicked() {
    GlimraRushCanvasController::Find()->OpenMainPopup(ImpressionTrigger::Automatic);
}

std::vector<EventRewardItem> GlimraRushProgressRewards::GetActiveRewards(const MilestoneData& milestone) {
    return RewardItemsOf(RewardOf(milestone), RushAmounts());
}
std::string GlimraRushProgressRewards::GetRewardDescription(const MilestoneData& milestone) {
    const std::vector<EventRewardItem> rewards = GetActiveRewards(milestone);
    return rewards.empty() ? "Reward" : rewards.front().description;
}
const Sprite* GlimraRushProgressRewards::GetRewardSprite(const MilestoneData& milestone) {
    const std::vector<EventRewardItem> rewards = GetActiveRewards(milestone);
    return rewards.empty() ? nullptr : rewards.front().sprite;
}

// ---- a tile

void GlimraRushRewardItemScaler::OnLateFrame() {
    const Vector2 size = Need<RectTransform>(this).Size();
    if (std::exchange(knownSize, size) == size) return;
    RectTransform* text = infoText->Rect();
    text->SetAnchors({0.5f, 0}, {0.5f, 0});
    text->SetPivot(Vector2(0.5f));
    text->SetAnchoredPosition({0, size.y * verticalPositionRatio});
    infoText->SetSize(std::max(minFontSize, std::min(std::min(size.x, size.y) * fontScaleRatio, maxFontSize)));
}

}
