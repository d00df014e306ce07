// All that the model of the pass asks of its screens. Where a screen isn't there, nothing happens.
#pragma once
#include <optional>

namespace GlimraPass::PassScreens {

void RefreshTierRows();
void RefreshBadge();
void RefreshPurchaseButtons();
void OnPremiumPurchased();
void CompleteTokenFlight();
void ActivateSeasonButton();
void MarkSeasonFinishedPopupDue();
std::optional<bool> IsOnboardingComplete();  // none away from the menu
bool IsShopOnboardingComplete(int season);

}
