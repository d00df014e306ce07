#include "liveops/tournament/ui/GlimraRushRewardPopup.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/flow/coins/CoinPanel.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include "liveops/tournament/ui/GlimraRushTexts.h"

TYPE_TABLE(GlimraRush::GlimraRushRewardPopup, Component);
TYPE_TABLE(GlimraRush::GlimraRushPersonalProgressPopup, GlimraRush::GlimraRushRewardPopup);

namespace GlimraRush {

static EventReward ClaimableMilestoneRewards() {
    EventReward sum;
    for (const MilestoneData& milestone : GlimraRushManager::instance->GetClaimableMilestones())
        sum.Add(RewardOf(milestone));
    return sum;
}

// ---- showing

void GlimraRushRewardPopup::OnWake() {
    Need<GiftBox>(this).onClaim.Add(this, &GlimraRushRewardPopup::OnClaimClicked);
    Texts::onChanged->Add(this, &GlimraRushRewardPopup::Redraw);
    if (GlimraRushManager::instance)
        GlimraRushManager::instance->onDataUpdate.Add(this, &GlimraRushRewardPopup::OnDataUpdate);
}

void GlimraRushRewardPopup::OnDisable() {
    _claimInFlight = false;
    _claimGeneration++;
}

void GlimraRushRewardPopup::Initialize() {
    if (!GlimraRushManager::instance) return;
    _claimInFlight = _claimErrorShown = false;
    _claimStatusMessage.clear();
    Need<GiftBox>(this).Open(Reward(), RushAmounts(), IsLeaderboardClaim());
    UpdateLocalizedTexts();
}

void GlimraRushRewardPopup::Redraw() {
    if (_claimInFlight || !object->IsActive() || !GlimraRushManager::instance) return;
    Need<GiftBox>(this).SetReward(Reward(), RushAmounts());
    UpdateLocalizedTexts();
    ShowClaimStatus(_claimStatusMessage);
}

EventReward GlimraRushRewardPopup::Reward() const {
    const GlimraRushManager* rush = GlimraRushManager::instance;
    EventReward reward = rush->CalculateCumulativeReward(rush->GetPlayerRank());
    reward.Add(ClaimableMilestoneRewards());
    return reward;
}

void GlimraRushRewardPopup::UpdateLocalizedTexts() {
    const int rank = GlimraRushManager::instance->GetPlayerRank();
    Need<GiftBox>(this).SetTexts(RushText(Reward().IsEmpty() ? "Finished" : "Awesome!"),
        rank < 1 ? "" : Format(RushText("You Placed"), GetLocalizedRank(rank)));
}

// ---- claiming

void GlimraRushRewardPopup::OnClaimClicked() {
    if (_claimErrorShown) return CloseRewardView();
    if (!GlimraRushManager::instance) return FailClaimUnavailable();
    if (std::exchange(_claimInFlight, true)) return;
    if (GlimraRushManager::instance->UsesSorvan()) return QueueSorvanClaim();
    Need<GiftBox>(this).FloatAway([this] { ExecuteClaimAndClose(); });
}

void GlimraRushRewardPopup::ExecuteClaimAndClose() {
    GlimraRushManager* rush = GlimraRushManager::instance;
    LogInfo("[GlimraRushDebug] ExecuteClaimAndClose called. GlimraRushManager.instance is null: {0}", !rush);
    if (!rush) return FailClaimUnavailable();
    if (rush->UsesSorvan()) return ClaimSorvanAndClose(true).Forget();
    const SavesTogether saves;
    rush->AutoClaimUnclaimedMilestones();
    rush->ClaimLeaderboardReward();
    CloseRewardView();
}

void GlimraRushRewardPopup::RefreshCoins() {
    if (MainMenu::instance && MainMenu::instance->coinPanel) {
        LogInfo("[GlimraRushDebug] Updating main menu coin panel text.");
        MainMenu::instance->coinPanel->UpdateCoinText();
    }
    CoinPanelPolishBinder::RefreshAllFromGameManagerInstant();
}

void GlimraRushRewardPopup::CloseRewardView() {
    RefreshCoins();
    GlimraRushCanvasController* controller = GlimraRushCanvasController::Find();
    LogInfo("[GlimraRushDebug] Closing glimraRush. canvasController is null: {0}", !controller);
    if (controller) controller->Close();
    else object->SetActive(false);
}

// ---- when it can't be had

void GlimraRushRewardPopup::ShowClaimStatus(const std::string& text) {
    _claimStatusMessage = text;
    if (!text.empty()) Need<GiftBox>(this).subtitleText->SetText(RushText(text));
}

void GlimraRushRewardPopup::ShowClaimError(const std::string& text) {
    _claimErrorShown = true;
    ShowClaimStatus(text);
    CloseShortly();
}

Routine GlimraRushRewardPopup::CloseShortly() {
    co_await UnscaledSeconds(2.5f);
    CloseRewardView();
}

void GlimraRushRewardPopup::FailClaimUnavailable() { FailClaim("Reward service is not ready. Closing shortly."); }

void GlimraRushRewardPopup::FailClaim(const std::string& text) {
    _claimInFlight = false;
    ShowClaimError(text);
    Need<GiftBox>(this).AllowClaim();
}

// ---- milestones alone

EventReward GlimraRushPersonalProgressPopup::Reward() const { return ClaimableMilestoneRewards(); }

void GlimraRushPersonalProgressPopup::UpdateLocalizedTexts() {
    Need<GiftBox>(this).SetTexts(RushText("Reward!"), RushText("You unlocked milestone rewards!"));
}

void GlimraRushPersonalProgressPopup::ExecuteClaimAndClose() {
    LogInfo("[GlimraRushDebug] GlimraRushPersonalProgressPopup ExecuteClaimAndClose called.");
    GlimraRushManager* rush = GlimraRushManager::instance;
    if (!rush) return FailClaimUnavailable();
    if (rush->UsesSorvan()) return ClaimSorvanAndClose(false).Forget();
    const SavesTogether saves;
    for (const MilestoneData& milestone : rush->GetClaimableMilestones()) {
        Preferences::SetInt(LocalLastSeenTokensKey, rush->GetCumulativeBoundary(milestone.milestoneIndex));
        rush->ClaimMilestone(milestone.milestoneIndex);
    }
    CloseRewardView();
}

}
