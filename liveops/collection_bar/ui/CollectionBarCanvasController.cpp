#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/ui/Popup.h"
#include "liveops/collection_bar/ui/CollectionBarOnboarding.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include "liveops/collection_bar/ui/CollectionBarProgressRewards.h"
#include "liveops/collection_bar/ui/CollectionBarRewardPopup.h"
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "liveops/collection_bar/ui/CollectionTokenGainFlyAnimation.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/MenuTurn.h"
#include <algorithm>

TYPE_TABLE(CollectionBar::CollectionBarCanvasController, Component, FIELD(rewardPopupController),
    FIELD(progressRewardsPopup), FIELD(startOnboardingPopup), FIELD(onboardingPopup));

namespace CollectionBar {
namespace {

using Arbiter = MainMenuPopupCollision;
using Manager = CollectionBarManager;

Manager* RunningEvent() {
    return Manager::instance && Manager::instance->IsEventActive() ? Manager::instance.Get().Get() : nullptr;
}

// Pass, race and journey come first; and nothing opens over another's screen or the way into a level.
bool IsMenuHeld() {
    return Arbiter::DoesBattlePassWantToOpen() || Arbiter::ShouldDeferTokenGainFlyAnimationsOnMainMenu() ||
           Arbiter::IsAnotherShowing(MenuFeature::CollectionBar);
}

template <class T> bool IsUp(const Ref<T>& popup) { return popup && popup->object->IsActiveSelf(); }
template <class T> void Hide(const Ref<T>& popup) {
    if (popup) popup->object->SetActive(false);
}

PerRun<Ref<CollectionBarCanvasController>> present;

}

CollectionBarCanvasController* CollectionBarCanvasController::Find() { return present; }

void CollectionBarCanvasController::OnWake() {
    present = this;
    CollectionBarScreens::onSeasonStartDue->Add(this, &CollectionBarCanvasController::CheckCollectionBar);
    CollectionBarScreens::onLevelEnded->Add(
        this, &CollectionBarCanvasController::ForceDismissAllOverlaysOutsideMainMenu);
}

// ---- what comes by itself

Routine CollectionBarCanvasController::CoOnSceneLoadedDelay() {
    co_await NextFrame();
    CheckCollectionBar();
}

bool CollectionBarCanvasController::MayOpenByItself() const { return _hasWaitedItsLongest || !IsMenuHeld(); }

void CollectionBarCanvasController::CheckCollectionBar() {
    _coDeferredCheckCollectionBarOnMainMenu.Stop();
    if (!IsMenuHeld()) return CheckCollectionBarInternal();
    if (Arbiter::ShouldDeferTokenGainFlyAnimationsOnMainMenu()) PrepareHudAndScheduleTokenFliesOnly();
    _coDeferredCheckCollectionBarOnMainMenu = CoDeferredCheckCollectionBarOnMainMenu();
}

Routine CollectionBarCanvasController::CoDeferredCheckCollectionBarOnMainMenu() {
    co_await NextFrame();
    co_await Until(MenuTurn(&IsMenuHeld));
    const RaisedFlag waited(_hasWaitedItsLongest);
    CheckCollectionBarInternal();
}

void CollectionBarCanvasController::CheckCollectionBarInternal() {
    if (!RunningEvent()) CloseProgressRewardsPopup();           // else what the player was quick to open stays
    CollectionBarWidget::RefreshAll();
    Manager* manager = Manager::instance;
    if (!manager || TryShowRewardLeftBehind() || !manager->IsFeatureAvailable()) return;
    manager->RefreshTokenSystemActiveState();
    manager->SyncPendingClaimsFromProgress(true);
    if (!manager->IsEventActive() || IsAnyAutoFlowPopupOpen()) return;
    if (manager->ShouldShowSeasonStartPopup()) return OpenStartOnboardingPopup();

    CollectionBarWidget::ForceVisibleForSeasonFlow();
    if (const int gain = *Manager::PendingTokenGainToShow)  // the bar offers the claims once they have landed
        LogInfo("[CollectionBar] Main Menu Loaded -> Flushing {0} pending tokens", gain);
    else if (TryRecoverPendingRewards()) return;
    if (!manager->HasCompletedOnboardingForCurrentSeason()) OpenOnboardingPopup();
}

void CollectionBarCanvasController::PrepareHudAndScheduleTokenFliesOnly() {
    CollectionBarWidget::RefreshAll();
    Manager* manager = RunningEvent();
    if (!manager) return CloseProgressRewardsPopup();
    manager->ActivateTokenSystemForCurrentSeason();
    CollectionBarWidget::ForceVisibleForSeasonFlow();
    if (const int gain = *Manager::PendingTokenGainToShow)
        LogInfo("[CollectionBar] Race panel open — deferring UI; token flies wait for Race close (+{0})", gain);
}

void CollectionBarCanvasController::PresentWhatIsLeft() {
    if (WantsExclusiveMainMenuPopup()) CheckCollectionBar();
}

bool CollectionBarCanvasController::TryRecoverPendingRewards() {
    Manager* manager = Manager::instance;
    if (!manager || !manager->HasPendingReward()) return false;
    manager->ActivateTokenSystemForCurrentSeason();
    CollectionBarWidget::ForceVisibleForSeasonFlow();
    std::vector<Milestone> due = manager->GetClaimableMilestones();
    if (due.empty()) {
        const Milestone* pending = manager->GetNextPendingRewardMilestone();
        if (!pending) return false;
        due.push_back(*pending);
    }
    LogInfo("[CollectionBar] Recovering pending rewards ({0}) — via fill/batch sequence", int(due.size()));
    CollectionBarWidget::TryBeginMilestoneSequencesOnAll();
    if (!CollectionBarWidget::IsAnyMilestoneSequenceRunning())
        ShowRewardPopup(CollectionBarRewardData::Combine(due), &CollectionBarWidget::TryBeginMilestoneSequencesOnAll);
    return true;
}

bool CollectionBarCanvasController::TryShowRewardLeftBehind() {
    if (IsAnyAutoFlowPopupOpen()) return false;
    const CollectionBarRewardData reward = Manager::instance->RewardLeftBehind();
    if (reward.HasAnyReward()) ShowRewardPopup(reward, nullptr);
    return reward.HasAnyReward();
}

bool CollectionBarCanvasController::TryShowNextClaimableReward(Callback<void()> onClaimed) {
    if (!Manager::instance || !Manager::instance->HasClaimableMilestones()) return false;
    ShowRewardPopup(
        CollectionBarRewardData::Combine(Manager::instance->GetClaimableMilestones()), std::move(onClaimed));
    return true;
}

void CollectionBarCanvasController::ShowRewardPopup(const Milestone* milestone, Callback<void()> onClaimed) {
    ShowRewardPopup(CollectionBarRewardData::FromMilestone(milestone), std::move(onClaimed));
}

void CollectionBarCanvasController::ShowRewardPopup(
    const CollectionBarRewardData& rewardData, Callback<void()> onClaimed) {
    if (!rewardPopupController) {
        LogError("[CollectionBarCanvasController] CollectionBarRewardPopup not assigned.");
        if (onClaimed) onClaimed();
        return;
    }
    if (!rewardData.HasAnyReward()) {           // nobody opens an empty box
        if (Manager* manager = Manager::instance) manager->ClaimRewardPopup(rewardData);
        if (onClaimed) onClaimed();
        return;
    }
    if (Manager* manager = Manager::instance; manager && manager->GetCurrentSeasonId() == rewardData.runId)
        for (int index : rewardData.NamedMilestones()) manager->SetPendingReward(index, true);
    CloseAllPopups();
    rewardPopupController->Show(rewardData, std::move(onClaimed));
}

void CollectionBarCanvasController::OpenStartOnboardingPopup() {
    if (!startOnboardingPopup)
        return LogError("[CollectionBarCanvasController] CollectionBarStartOnboardingPopup not assigned.");
    CloseAllPopups();
    startOnboardingPopup->Initialize(this);
}

void CollectionBarCanvasController::HandleSeasonStartPopupConfirmed() {
    Manager* manager = RunningEvent();
    if (!manager) return;                       // it ended behind the popup
    manager->ConfirmSeasonStart();
    CollectionBarWidget::ForceVisibleForSeasonFlow();
    if (!manager->HasCompletedOnboardingForCurrentSeason()) return OpenOnboardingPopup();
    OpenMainPopup();
    PresentWhatIsLeft();
}

void CollectionBarCanvasController::OpenOnboardingPopup(Callback<void()> onComplete) {
    CloseAllPopups();
    CollectionBarWidget::ForceVisibleForSeasonFlow();
    const auto done = [this, onComplete] {
        OpenMainPopup();
        if (onComplete) onComplete();
        PresentWhatIsLeft();
    };
    if (onboardingPopup) return void(onboardingPopup->TryShow(done));
    LogWarning("[CollectionBarCanvasController] CollectionBarOnboarding not found — skipping FTUE.");
    CollectionBarOnboarding::MarkOnboardingCompleted();
    done();
}

// ---- what the player opens and closes

void CollectionBarCanvasController::Open(ImpressionTrigger trigger) {
    Manager* manager = Manager::instance;
    if (!manager) return;
    if (!manager->IsFeatureAvailable())
        return LogWarning("[CollectionBarCanvasController] Open aborted: inactive or locked.");
    manager->RefreshTokenSystemActiveState();
    if (manager->ShouldShowSeasonStartPopup()) OpenStartOnboardingPopup();
    else if (!manager->HasCompletedOnboardingForCurrentSeason()) OpenOnboardingPopup();
    else OpenMainPopup(trigger);
}

void CollectionBarCanvasController::OpenMainPopup(std::optional<ImpressionTrigger> trigger) {
    CloseAllPopups();
    if (trigger) CollectionBarAnalytics::TrackImpression(*trigger);
}

void CollectionBarCanvasController::OpenFromWidget() {
    const Manager* manager = RunningEvent();
    if (!IsOnMainMenu() || IsWidgetOpenSuppressed() || !manager) return;
    if (manager->ShouldShowSeasonStartPopup()) return OpenStartOnboardingPopup();
    if (IsExclusivePopupBlockingWidgetOpen()) return;
    CollectionBarAnalytics::TrackImpression(ImpressionTrigger::Manual);
    OpenProgressRewardsPopup();
}

void CollectionBarCanvasController::OpenProgressRewardsPopup() {
    if (!IsOnMainMenu()) return LogWarning("[CollectionBar] OpenProgressRewardsPopup blocked outside Main Menu.");
    if (!progressRewardsPopup)
        return LogError("[CollectionBarCanvasController] CollectionBarProgressRewards not assigned.");
    CloseAllPopups();
    const RaisedFlag permit(_progressRewardsOpenPermit);
    Need<Popup>(progressRewardsPopup).Open();
    progressRewardsPopup->Initialize();
}

void CollectionBarCanvasController::SuppressWidgetOpenBriefly(float seconds) {
    _suppressWidgetOpenUntilRealtime = Time::RealSinceStart() + std::max(seconds, 0.05f);
}

void CollectionBarCanvasController::CloseAllPopups() {
    CloseClaimPopupsForLevelLoad();
    Hide(startOnboardingPopup);
    Hide(onboardingPopup);
}

void CollectionBarCanvasController::CloseProgressRewardsPopup() { Hide(progressRewardsPopup); }

void CollectionBarCanvasController::CloseClaimPopupsForLevelLoad() {
    Hide(rewardPopupController);
    Hide(progressRewardsPopup);
}

// ---- what is up, and what wants to be

bool CollectionBarCanvasController::IsRewardPopupOpen() const { return IsUp(rewardPopupController); }
bool CollectionBarCanvasController::IsOnboardingUiActive() const {
    return onboardingPopup && onboardingPopup->IsActive();
}
bool CollectionBarCanvasController::IsStartOnboardingUiActive() const { return IsUp(startOnboardingPopup); }
bool CollectionBarCanvasController::IsAnyPopupOpen() const {
    return IsAnyAutoFlowPopupOpen() || IsUp(progressRewardsPopup);
}
bool CollectionBarCanvasController::IsWidgetOpenSuppressed() const {
    return Time::RealSinceStart() < _suppressWidgetOpenUntilRealtime;
}

bool CollectionBarCanvasController::IsExclusiveUiBusy() const {
    return IsAnyPopupOpen() || CollectionBarWidget::IsAnyMilestoneSequenceRunning();
}

bool CollectionBarCanvasController::HasTokenGainToShow() const {
    return *Manager::PendingTokenGainToShow > 0 || CollectionTokenGainFlyAnimation::IsAnyHandling();
}

bool CollectionBarCanvasController::WantsExclusiveMainMenuPopup() const {
    if (Manager::instance && Manager::instance->RewardLeftBehind().HasAnyReward()) return true;
    Manager* manager = RunningEvent();
    return manager && (manager->ShouldShowSeasonStartPopup() || manager->HasPendingReward() ||
                          !manager->HasCompletedOnboardingForCurrentSeason());
}

bool CollectionBarCanvasController::WantsToPresentMainMenuFlow() const {
    return WantsExclusiveMainMenuPopup() || *Manager::PendingTokenGainToShow > 0 ||
           CollectionBarWidget::IsAnyMilestoneSequenceRunning();
}

// ---- the gate before Play

PerRun<bool> CollectionBarMainMenuTutorialGate::s_forceBlockPlay;

void CollectionBarMainMenuTutorialGate::SetForceBlockPlay(bool block) {
    s_forceBlockPlay = block;
    RefreshMainMenuPlayButton();
}

void CollectionBarMainMenuTutorialGate::RefreshMainMenuPlayButton() {
    if (MainMenu::instance) MainMenu::instance->RefreshPlayButtonInteractable();
}

bool CollectionBarMainMenuTutorialGate::ShouldBlockMainMenuPlay() {
    return *s_forceBlockPlay || (present && (present->IsOnboardingUiActive() || present->IsStartOnboardingUiActive()));
}

void CollectionBarMainMenuTutorialGate::PrepareForMainMenuLevelLoad() {
    if (ShouldBlockMainMenuPlay()) return;
    if (present) present->CloseClaimPopupsForLevelLoad();
    RefreshMainMenuPlayButton();
}

}
