/*
 * Pays out what an ended season still owes. RefreshAndShow loads the unclaimed rows of both
 * tracks, UpdateSlots turns them into one total per reward kind, and the popup opens only if some
 * slot has a total above zero. A click hands those same rows to Deliver, sends the rewards flying
 * and starts the delayed close. The ledger is told that the season is finished when there was
 * nothing to show or when both tracks are settled; otherwise the canvas is asked to put the popup
 * off.
 */
#include "liveops/season_pass/ui/BattlePassFinishedClaimPopupController.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/ui/PassClaimFloatingReward.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/season_pass/PassFinishedRewardDelivery.h"
#include "liveops/season_pass/PassScreens.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include <algorithm>

TYPE_TABLE(GlimraPass::BattlePassFinishedClaimPopupController, Component, FIELD(itemsContainer), FIELD(slotTypes),
    FIELD(claimButton), FIELD(rewardTypeSprites), FIELD(closeDelayAfterFloating));

namespace GlimraPass {

using ClaimPopup = BattlePassFinishedClaimPopupController;

void ClaimPopup::OnWake() { claimButton->onClick.Add(this, &ClaimPopup::OnClaimClicked); }

bool ClaimPopup::RefreshAndShow() {
    const auto data = PassSeasonUnclaimedLedger::BuildDataForClaimPopup(claimTargetSeason);
    unclaimedFree = data ? data->tiersFree : std::vector<TierRow>();
    // Premium rows count only if the season was played with the premium track; without it the list
    // is emptied, so neither the totals nor Deliver see those tiers.
    unclaimedPremium = data && data->hadPremium == 1 ? data->tiers : std::vector<TierRow>();
    if (!UpdateSlots()) {
        PassSeasonUnclaimedLedger::OnClaimPopupCompletedForSeason(claimTargetSeason);
        return false;
    }
    object->SetActive(true);
    return true;
}

// Slot i takes its kind from slotTypes and its object from the container's child i, so the shorter
// of the two lists sets the limit. With 5 kinds and 4 children, the fifth kind gets no slot.
int ClaimPopup::SlotCount() const { return std::min(int(slotTypes.size()), itemsContainer->ChildCount()); }

int ClaimPopup::AmountOf(PassRewardType type) const {
    // Sums in 64 bits and caps at the end, so that large amounts can't overflow an int. Negative
    // amounts count as zero: coins of 100, 50 and -5 give 150.
    int64_t sum = 0;
    for (const auto* rows : {&unclaimedFree, &unclaimedPremium})
        for (const TierRow& row : *rows)
            for (const PassRewardEntry& reward : row.rewards)
                if (reward.type == type) sum += std::max(reward.amount, 0);
    return int(std::min<int64_t>(sum, INT32_MAX));
}

// Tells whether any is shown.
bool ClaimPopup::UpdateSlots() {
    // Needs both row lists to be filled already, as each total is worked out from them anew.
    bool showsAny = false;
    for (int i = 0; i < SlotCount(); i++) {
        const PassRewardType type = slotTypes[size_t(i)];
        Object* slot = itemsContainer->Child(i);
        slot->SetActive(AmountOf(type) > 0);
        // PlayFloatingAnimationsForActiveSlots leaves paid slots at alpha 0 though still active,
        // so a popup that is shown again must undo that here.
        Need<CanvasGroup>(slot).alpha = 1;
        // Reads the slot's own flag, because the popup around it is switched on only after this
        // method has returned.
        showsAny |= slot->IsActiveSelf();
        Ref(slot->GetInChildren<Label>(true))->SetText(FormatAmount(type, AmountOf(type)));
        if (const Sprite* other = PassRewardDisplay::OtherBoosterIcon(type))
            Ref(slot->GetInChildren<Image>(true))->sprite = other;
    }
    // Comes after the loop, so it also meets the icons that were just set.
    ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(object);
    return showsAny;
}

std::string ClaimPopup::FormatAmount(PassRewardType type, int amount) {
    // Relies on the order of the enum: every kind from AddSlot to FillABox is taken for a booster,
    // so a kind inserted between them gets the "x" too. Three boosters read "x3", three coins "3",
    // and an amount below 1 gives an empty text.
    const bool isBooster = type >= PassRewardType::AddSlot && type <= PassRewardType::FillABox;
    return amount < 1 ? "" : (isBooster ? "x" : "") + ThousandsApart(amount);
}

RectTransform* ClaimPopup::GetIconRectForSlot(const Object* slot) {
    const Image* icon = slot ? slot->GetInChildren<Image>(true) : nullptr;
    return icon ? icon->Rect() : nullptr;
}

// ---- claiming

void ClaimPopup::OnClaimClicked() {
    // A second click during the closing delay must not deliver the rows again.
    if (closing) return;
    bool isFreeSettled = false, isPremiumSettled = false;
    PaidCoins paid;
    {
        const SavesTogether together;  // on a full disk the next save has it; the screen closes all the same
        // Both tracks are delivered in statements of their own; joined by && in one expression, an
        // unsettled free track would keep the premium one from being paid.
        isFreeSettled = Deliver(unclaimedFree, false);
        isPremiumSettled = Deliver(unclaimedPremium, true);
    }
    SoundManager::Play("Collect");
    PlayFloatingAnimationsForActiveSlots();
    paid.CountAsTheyLand();
    PassScreens::RefreshTierRows();
    closing = CloseAfterFloatingDelay(isFreeSettled && isPremiumSettled);
}

// False: something is still owed, and can be paid another time. A tier that never can doesn't hold up the others.
bool ClaimPopup::Deliver(const std::vector<TierRow>& rows, bool isPremium) {
    bool isSettled = true;
    for (const TierRow& row : rows) {
        // The claim is saved only after the grant has succeeded, so a failed grant never marks a
        // tier as claimed. If tier 3 is granted, tier 4 needs review and tier 5 does neither, the
        // result is false because of tier 5 alone.
        if (PassFinishedRewardDelivery::TryGrant(claimTargetSeason, row.tier, isPremium, row.rewards))
            (isPremium ? PassClaimSave::SavePremiumClaim : PassClaimSave::SaveFreeClaim)(claimTargetSeason, row.tier);
        else if (PassFinishedRewardDelivery::NeedsReview(claimTargetSeason, row.tier, isPremium, row.rewards))
            LogError("[GlimraPass] Tier {0} of season {1} is passed over: its receipt needs review.", row.tier,
                claimTargetSeason);
        else isSettled = false;
    }
    return isSettled;
}

void ClaimPopup::PlayFloatingAnimationsForActiveSlots() {
    PassClaimFloatingReward* overlay = PassClaimFloatingReward::Instance;
    // Without an overlay the loop doesn't run at all: the slots stay visible and the popup still
    // closes after its delay. The totals come from the rows that filled the slots, so both show
    // the same numbers.
    for (int i = 0; overlay && i < SlotCount(); i++) {
        const PassRewardEntry sum{slotTypes[size_t(i)], AmountOf(slotTypes[size_t(i)])};
        if (sum.amount <= 0) continue;
        // Only coins pass their amount a second time; the other kinds give 0 there.
        Object* floating = overlay->ShowFloatingReward(GetIconRectForSlot(itemsContainer->Child(i)),
            rewardTypeSprites->GetFloatingTemplate(sum.type), sum.amount,
            sum.type == PassRewardType::Coin ? sum.amount : 0);
        if (floating) {
            PassRewardDisplay::ShowIcons(floating, {sum});
            PassRewardDisplay::ShowAmounts(floating, {sum});
        }
        if (const auto kind = EventKindOf(sum.type))
            RewardFlight::Fly(*kind, sum.amount, GetIconRectForSlot(itemsContainer->Child(i))->object);
        Need<CanvasGroup>(itemsContainer->Child(i)).alpha = 0;  // or it would be seen twice
    }
}

Routine ClaimPopup::CloseAfterFloatingDelay(bool isSettled) {
    // Unscaled time, so a stopped game clock can't keep the popup open.
    co_await UnscaledSeconds(closeDelayAfterFloating);
    const SavesTogether together;
    // An unsettled season isn't reported as completed.
    if (isSettled) PassSeasonUnclaimedLedger::OnClaimPopupCompletedForSeason(claimTargetSeason);
    PassCanvasController* canvas = PassCanvasController::instance;
    // With no canvas to do the closing, the popup just switches itself off.
    if (!canvas) co_return Close();
    if (!isSettled) canvas->PutOffClaimPopup();
    canvas->CloseBattlePassFinishedClaimPopup();
}

}
