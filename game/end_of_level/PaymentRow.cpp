/*
 * Fills in the row of pay buttons for an offer to go on, and fades a screen out while it is held.
 * Show sets the texts, layout and icon for one offer and calls UpdateButtonRVStatus, which works
 * alone too when only the videos change. BoardPeek shares no state with the row.
 */
#include "game/end_of_level/PaymentRow.h"
#include "app/services/ads/RVLayoutSetup.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/end_of_level/EndPanel.h"
#include <algorithm>

TYPE_TABLE(PaymentRow, Component, FIELD(rvLayoutSetup), FIELD(coinCostText), FIELD(discountCoinText), FIELD(buttonRV),
    OPTIONAL_FIELD(actionTitleText), OPTIONAL_FIELD(actionIcon), FIELD(addSlotTitle), FIELD(fillABoxTitle));
TYPE_TABLE(BoardPeek, Component, FIELD(canvasGroup), FIELD(peekFadeDuration));

std::string PaymentRow::TitleOf(ContinueKind kind) const {
    switch (kind) {
        case ContinueKind::ExtraSlot: return addSlotTitle;
        case ContinueKind::FillABox: return fillABoxTitle;
        case ContinueKind::RemoveBlockers: return "Remove blockers";
        default: return "Continue";
    }
}

void PaymentRow::Show(ContinueKind kind, int price, int discount) {
    object->SetActive(kind != ContinueKind::None);
    // A price of 900 with a discount of 200 gives 900 here and 700 below. A discount above the
    // price gives 0, not a negative cost.
    discountCoinText->SetText(ThousandsApart(price));
    coinCostText->SetText("<sprite=coin 82><space=10>" + ThousandsApart(std::max(price - discount, 0)));
    if (discount > 0) rvLayoutSetup->SetDiscount();
    else rvLayoutSetup->SetOriginal();
    UpdateButtonRVStatus();
    // Without a title the icon is left alone too.
    if (!actionTitleText) return;
    actionTitleText->SetKey("UIs", TitleOf(kind));
    actionIcon->sprite = LoadAsset<Sprite>(kind == ContinueKind::ExtraSlot  ? "slot"
                                           : kind == ContinueKind::FillABox ? "fill"
                                                                            : "unlocked");
    ExtraSlotIconOverrideUtility::TryReplaceImage(actionIcon);
}

void PaymentRow::UpdateButtonRVStatus() {
    const bool hasVideo = EndPanel::IsFailRVEnabled();
    buttonRV->SetActive(hasVideo);
    const RectTransform* video = RectTransform::Of(buttonRV);
    Need<RectTransform>(rvLayoutSetup).SetWidth(hasVideo ? video->width : video->ParentRect()->width);
}

void BoardPeek::FadeTo(float alpha) {
    canvasGroup->interactable = alpha > 0;      // another finger on the board would press what can't be seen
    // A quick press and release would otherwise leave two fades pulling at one alpha; Kill finds
    // the old one by the target set below.
    Tweens::Kill(this);
    UiMoves::Fade(canvasGroup, alpha, peekFadeDuration).SetUnscaled().SetTarget(this);
}

// Disabling in mid-hold stops the fade, which would leave the screen faint and dead to presses, so
// both values are put back at once.
void BoardPeek::OnDisable() {
    Tweens::Kill(this);
    if (canvasGroup) canvasGroup->alpha = canvasGroup->interactable = 1;
}
