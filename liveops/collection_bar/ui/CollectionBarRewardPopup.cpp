/*
 * Presents a reward in the GiftBox on the same object and turns the tap on it into a claim. Show
 * stores the reward and the callback; the tap commits the claim, then the box floats away, and
 * only after that does the popup close and call back. _claimInProgress stays set from the first
 * tap until the next Show, which blocks further taps and keeps language changes from rebuilding a
 * box on its way out.
 */
#include "liveops/collection_bar/ui/CollectionBarRewardPopup.h"
#include "app/menu/MainMenu.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Need.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/flow/coins/CoinPanel.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "liveops/foundation/ui/GiftBox.h"

TYPE_TABLE(CollectionBar::CollectionBarRewardPopup, Component);

namespace CollectionBar {

void CollectionBarRewardPopup::OnWake() {
    Need<GiftBox>(this).onClaim.Add(this, &CollectionBarRewardPopup::OnClaimClicked);
    Texts::onChanged->Add(this, &CollectionBarRewardPopup::OnLocalizationChange);
}

void CollectionBarRewardPopup::Show(const Milestone* milestone, Callback<void()> onClaimed) {
    Show(CollectionBarRewardData::FromMilestone(milestone), std::move(onClaimed));
}

void CollectionBarRewardPopup::Show(const CollectionBarRewardData& rewardData, Callback<void()> onClaimed) {
    _rewardData = rewardData;
    _onClaimed = std::move(onClaimed);
    _claimInProgress = false;
    Need<GiftBox>(this).Open(_rewardData, BarAmounts());
    ApplyRewardTextsAndVisibility();
}

void CollectionBarRewardPopup::ApplyRewardTextsAndVisibility() {
    const Ref gift = Get<GiftBox>();
    // Set again although Open already had the reward, because this also runs alone after a
    // language change and the amounts contain translated units.
    gift->SetReward(_rewardData, BarAmounts());
    gift->SetTexts(_rewardData.titleOverride.empty() ? BarText("Box of Treasure Rewards") : _rewardData.titleOverride,
        _rewardData.subtitleOverride);
    gift->subtitleText->object->SetActive(!_rewardData.subtitleOverride.empty());
}

void CollectionBarRewardPopup::OnLocalizationChange() {
    if (object->IsActive() && !_claimInProgress) ApplyRewardTextsAndVisibility();
}

void CollectionBarRewardPopup::OnClaimClicked() {
    // The exchange lets the first tap through and turns later ones away, so one Show can't pay
    // twice.
    if (std::exchange(_claimInProgress, true)) return;
    Haptics::Play(Haptic::Light);
    if (!CommitClaimToSave()) {  // it stays pending for the next visit, and the player isn't held here
        Close();
        if (MainMenu::instance) MainMenu::instance->ShowInfoText(BarText("Claim_Later"));
        return;
    }
    Need<GiftBox>(this).FloatAway([this] { ExecuteClaimAndClose(); });
}

bool CollectionBarRewardPopup::CommitClaimToSave() {
    CollectionBarManager* manager = CollectionBarManager::instance;
    // A reward without grantOnClaim is not granted here, yet its claim counts as done. The
    // refreshes below come after the grant so that they show the new balance.
    if (_rewardData.grantOnClaim && manager && !manager->ClaimRewardPopup(_rewardData)) return false;
    if (MainMenu::instance && MainMenu::instance->coinPanel) MainMenu::instance->coinPanel->UpdateCoinText();
    CoinPanelPolishBinder::RefreshAllFromGameManagerInstant();
    CollectionBarWidget::RefreshAll();
    return true;
}

// It closes first, for what follows may open it anew.
void CollectionBarRewardPopup::ExecuteClaimAndClose() {
    // Moved out of the member before anything else runs, so a new Show can store its own callback
    // without this one being lost or called twice.
    const Callback<void()> onClaimed = std::exchange(_onClaimed, nullptr);
    Close();
    CollectionBarWidget::TryBeginMilestoneSequencesOnAll();
    if (onClaimed) onClaimed();
    auto* controller = CollectionBarCanvasController::Find();
    if (controller && _rewardData.grantOnClaim) controller->PresentWhatIsLeft();
}

void CollectionBarRewardPopup::Close() {
    // Runs after a failed claim too, and in that case onClaimed is not called.
    if (auto* controller = CollectionBarCanvasController::Find()) controller->SuppressWidgetOpenBriefly(0.75f);
    object->SetActive(false);
}

}
