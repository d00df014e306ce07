/*
 * Passes requests from elsewhere in the game on to the season pass screens that exist at the
 * moment. Where a call goes through an instance pointer, that pointer is checked first, so the
 * call does nothing while its screen is absent. The static functions are called directly.
 */
#include "liveops/season_pass/PassScreens.h"
#include "liveops/season_pass/ui/PassButtons.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "liveops/season_pass/ui/PassOnboarding.h"
#include "liveops/season_pass/ui/PassTokenGainFlyAnimation.h"
#include "liveops/season_pass/ui/SeasonButtonUI.h"

namespace GlimraPass::PassScreens {

void RefreshTierRows() {
    if (PassLayerSpawner::instance) PassLayerSpawner::instance->RefreshAll();
}

void RefreshBadge() {
    if (SeasonButtonUI::instance) SeasonButtonUI::instance->RecalculateNotification();
}

void RefreshPurchaseButtons() {
    PassPurchaseButton::RefreshAllButtons();
    PassBuyPopupButton::RefreshAll();
}

void OnPremiumPurchased() { PassPurchaseButton::OnPurchaseSuccess(); }

void CompleteTokenFlight() {
    if (PassTokenGainFlyAnimation::Instance) PassTokenGainFlyAnimation::Instance->CompleteCurrentAnimationImmediately();
}

void ActivateSeasonButton() {
    if (SeasonButtonUI::instance) SeasonButtonUI::instance->Refresh();
}

void MarkSeasonFinishedPopupDue() { PassCanvasController::MarkSeasonEndedInGamePending(); }

// An empty result means there is no manager to ask, which differs from false. Callers must look at
// the value inside, since an optional that holds false still counts as true in a condition.
std::optional<bool> IsOnboardingComplete() {
    if (!PassOnboardingManager::instance) return std::nullopt;
    return PassOnboardingManager::instance->IsOnboardingComplete();
}

bool IsShopOnboardingComplete(int season) { return ShopInfoClosedOnboarding::IsCompleteForSeason(season); }

}
