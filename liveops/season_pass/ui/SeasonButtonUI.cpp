#include "liveops/season_pass/ui/SeasonButtonUI.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/Texts.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "liveops/season_pass/ui/PassTokenGainFlyAnimation.h"

TYPE_TABLE(GlimraPass::SeasonButtonUI, Component, FIELD(lockedShakeStrength));

namespace GlimraPass {

static bool IsOffered() { return PassTimer::IsOffered() && PassTimer::instance && PassTimer::instance->passConfig; }

static bool IsEligible(int level) { return PassTimer::instance && PassTimer::instance->IsOpenTo(level); }

PerRun<Ref<SeasonButtonUI>> SeasonButtonUI::instance;

void SeasonButtonUI::OnWake() {
    instance = this;
    look = Get<EventButton>();
    Need<Button>(this).onClick.Add(this, &SeasonButtonUI::OnClicked);
}

// The menu opens only after the remote settings were applied.
void SeasonButtonUI::OnStart() {
    BusSystem::OnLevelComplete->Add(this, &SeasonButtonUI::OnLevelComplete);
    DataManager::OnProgressionChanged->Add(this, &SeasonButtonUI::OnProgressionChanged);
    Texts::onChanged->Add(this, &SeasonButtonUI::RefreshLabel);
    if (PassProgression::instance)
        PassProgression::instance->OnTierCompleted.Add(this, &SeasonButtonUI::OnTierCompleted);
    if (PassTimer* timer = PassTimer::instance) {
        timer->OnSeasonExpired.Add(this, &SeasonButtonUI::OnSeasonExpired);
        timer->OnTimeChanged.Add(this, &SeasonButtonUI::OnPassTimeChanged);
    }
    Refresh();
    PassCanvasController::TryScheduleBattlePassChainIfMainMenu();
}

// ---- its states

void SeasonButtonUI::Refresh() {
    isUnlocked = IsEligible(GameManager::PlayerLevel());
    SetPresentationState(IsOffered(), IsOffered());
    object->SetActive(IsOffered());
    if (isUnlocked) SetUnlockedState();
    RefreshLabel();
}

void SeasonButtonUI::SetUnlockedState() {
    PassTimer* timer = PassTimer::instance;
    timer->CheckAndActivate(GameManager::PlayerLevel());
    if (timer->IsSeasonExpired()) {
        isUnlocked = false;
        return SetPresentationState(false, false);
    }
    timer->LoadCurrentSeasonStateIfNeeded();
    RecalculateNotification();
    if (PassTokenGainFlyAnimation::Instance) PassTokenGainFlyAnimation::Instance->ShowWhatHasLanded();
}

void SeasonButtonUI::SetPresentationState(bool isVisible, bool isInteractable) {
    look->SetPresentation(isVisible, isInteractable);
}

void SeasonButtonUI::RefreshLabel() {
    if (isUnlocked) UpdateTimer(PassTimer::instance->RemainingTimeDisplay());
    else if (PassTimer::instance) look->ShowLocked(PassTimer::instance->UnlockLevel());
}

void SeasonButtonUI::UpdateTimer(const std::string& text) {
    if (isUnlocked) look->ShowTimer(text);
}

std::string SeasonButtonUI::GetSelectedLocaleCode() { return Texts::Selected(); }

void SeasonButtonUI::RefreshIfUnlockEligibilityChanged(int level) {
    if (IsActiveAndEnabled() && IsEligible(level) != isUnlocked) Refresh();
}

void SeasonButtonUI::OnProgressionChanged(int level, int) { RefreshIfUnlockEligibilityChanged(level); }

void SeasonButtonUI::OnPassTimeChanged() {
    RefreshIfUnlockEligibilityChanged(GameManager::PlayerLevel());
    if (isUnlocked) RefreshLabel();
}

void SeasonButtonUI::OnSeasonExpired() {
    if (!IsActiveAndEnabled()) return;
    if (PassCanvasController::instance) PassCanvasController::instance->CloseAll();
    if (LifeSystem::Instance) LifeSystem::Instance->SetMaxLives(LifeSystem::DefaultMaxLives);
    isUnlocked = false;
    SetPresentationState(false, false);
}

// ---- its badge

void SeasonButtonUI::OnLevelComplete(bool isWon) {
    if (!isUnlocked || !isWon) return;
    if (PassProgression::instance) PassProgression::instance->Recalculate();
    RecalculateNotification();
}

void SeasonButtonUI::RecalculateNotification() {
    const PassProgression* progression = PassProgression::instance;
    SetUnclaimedCount(progression ? progression->GetUnclaimedCountForTokenCount(progression->TotalTokens()) : 0);
}

void SeasonButtonUI::SetUnclaimedCount(int count) {
    unclaimedCount = count;
    RefreshNotification();
}

void SeasonButtonUI::RefreshNotification() { look->SetBadge(isUnlocked ? unclaimedCount : 0); }

// ---- taps

void SeasonButtonUI::OnClicked() { isUnlocked ? OnUnlockedClicked() : OnLockedClicked(); }

void SeasonButtonUI::OnLockedClicked() {
    if (PassCanvasController::instance)
        return PassCanvasController::instance->ShowGlimraPassLockedMessage(object, PassTimer::instance->UnlockLevel());
    Tweens::Kill(object, true);
    Tweens::PunchScale(object, Vector3(-lockedShakeStrength), 0.3f, 1, 1).SetUnscaled();
}

void SeasonButtonUI::OnUnlockedClicked() {
    if (Tweens::IsTweening(this)) return;  // it is about to open
    Tweens::Scale(object, 0.8f, 0.1f).SetUnscaled().SetTarget(this).OnComplete([this] {
        object->SetLocalScale(1);
        if (MainMenuPopupCollision::IsAnotherShowing(MenuFeature::Pass)) return;  // it was quicker
        if (isUnlocked && PassCanvasController::instance)
            PassCanvasController::instance->OpenShop(PassCanvasController::SeasonButtonSource);
    });
}

}
