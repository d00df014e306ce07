/*
 * Shows the premium card in the shop while it is on sale, either alone or as the right one of two
 * pages. PassPackWatcher listens to season and onboarding events while enabled and calls
 * OnSaleChanged, where each kind of controller asks GlimraPassPackVisibility again and switches
 * its card. A purchase goes through NotifyPurchaseSuccess instead, which shrinks the card before
 * it is switched off. With two pages, the start of a drag stores the position, and its end chooses
 * a page by comparing with it.
 */
#include "liveops/season_pass/ui/PassShopPack.h"
#include "engine/base/TypeTable.h"
#include "engine/input/PointerEvent.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/ScrollView.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/PassOnboarding.h"

TYPE_TABLE(
    GlimraPass::GlimraPassShopPackController, Component, FIELD(shopPack), FIELD(hideAnimDuration), FIELD(hideEase));
TYPE_TABLE(GlimraPass::PassPackSnapController, Component, FIELD(scrollRect), FIELD(glimrapassPack), FIELD(packAreaRoot),
    FIELD(applySmoothScroll), FIELD(decelerationRate), FIELD(snapDuration), FIELD(hideAnimDuration),
    FIELD(snapThresholdToRight), FIELD(snapThresholdToLeft));
TYPE_TABLE(GlimraPass::PassPackSnapOnEndDrag, Component);
TYPE_TABLE(GlimraPass::PassPackSnapButtonArea, Component, FIELD(snapController), FIELD(leftImage), FIELD(rightImage),
    FIELD(activeColor), FIELD(inactiveColor), FIELD(activeScale), FIELD(inactiveScale));

namespace GlimraPass {

static void ShowAtFullSize(const Ref<Object>& pack, bool isShown) {
    // A hide animation still running has to stop first, or it would go on shrinking a card that
    // was just shown. The scale returns to 1 because a finished hide leaves it at 0, and the card
    // would be active but invisible next time.
    Tweens::Kill(pack);
    pack->SetLocalScale(1);
    pack->SetActive(isShown);
}

void PassPackWatcher::OnEnable() {
    if (PassTimer* timer = PassTimer::instance) {
        timer->OnSeasonExpired.Add(this, &PassPackWatcher::OnSaleChanged);
        timer->OnNewSeason.Add(this, &PassPackWatcher::OnNewSeason);
    }
    if (PassOnboardingManager::instance)
        PassOnboardingManager::instance->OnOnboardingComplete.Add(this, &PassPackWatcher::OnSaleChanged);
    // Events fired while this was disabled were missed, so it looks once right away.
    OnSaleChanged();
}

void PassPackWatcher::OnDisable() {
    if (PassTimer* timer = PassTimer::instance) {
        timer->OnSeasonExpired.Remove(this, &PassPackWatcher::OnSaleChanged);
        timer->OnNewSeason.Remove(this, &PassPackWatcher::OnNewSeason);
    }
    if (PassOnboardingManager::instance)
        PassOnboardingManager::instance->OnOnboardingComplete.Remove(this, &PassPackWatcher::OnSaleChanged);
}

// ---- the card alone

void GlimraPassShopPackController::NotifyPurchaseSuccess() {
    for (auto* each : FindAll<GlimraPassShopPackController>()) each->HideAnimated();
}

bool GlimraPassShopPackController::ShouldShowPack() { return GlimraPassPackVisibility::ShouldShowGlimraPassPack(); }
void GlimraPassShopPackController::UpdateVisibility() { ShowAtFullSize(shopPack, ShouldShowPack()); }
void GlimraPassShopPackController::HideImmediate() { ShowAtFullSize(shopPack, false); }

void GlimraPassShopPackController::HideAnimated() {
    if (!shopPack->IsActive()) return;
    // The card is switched off only at the end, as an inactive one could not be seen shrinking.
    // Unscaled time keeps this going while game time is stopped.
    Tweens::Scale(shopPack, 0, hideAnimDuration).SetEase(hideEase).SetUnscaled().OnComplete([this] {
        HideImmediate();
    });
}

// ---- two pages

void PassPackSnapController::OnWake() {
    if (applySmoothScroll) {
        scrollRect->hasInertia = true;
        scrollRect->deceleration = decelerationRate;
    }
}

void PassPackSnapController::NotifyPurchaseSuccess() {
    for (auto* each : FindAll<PassPackSnapController>()) each->HideGlimraPassPackAnimated();
}

bool PassPackSnapController::ShouldShowGlimraPassPack() { return GlimraPassPackVisibility::ShouldShowGlimraPassPack(); }
void PassPackSnapController::UpdateGlimraPassVisibility() { ShowPack(ShouldShowGlimraPassPack()); }

// With one page it leaves all drags to the list.
void PassPackSnapController::ShowPack(bool shown) {
    // Scrolling is switched off below, so a player on the right page would be stuck where the card
    // used to be. The jump back happens only on the change from shown to hidden.
    if (isShown && !shown) SnapToLeft(true);
    isShown = shown;
    ShowAtFullSize(glimrapassPack, shown);
    packAreaRoot->SetActive(shown);
    scrollRect->SetEnabled(shown);
}

void PassPackSnapController::HideGlimraPassPackAnimated() {
    if (!isShown) return;
    // Stops a snap in progress, which has this controller as its target, so the page doesn't slide
    // while the card shrinks. isShown stays true until the end, so that ShowPack(false) still sees
    // a change and returns to the left page.
    Tweens::Kill(this);
    Tweens::Scale(glimrapassPack, 0, hideAnimDuration).SetEase(Ease::InBack).SetUnscaled().OnComplete([this] {
        ShowPack(false);
    });
}

float PassPackSnapController::HorizontalNormalizedPosition() const { return scrollRect->HorizontalPosition(); }

void PassPackSnapController::SetNormalizedPosition(float target, bool instant) {
    // A newer target replaces the older snap, or both would pull at the position.
    Tweens::Kill(this);
    const auto move = [this](float position) {
        // Needed at each step: leftover speed from the drag would otherwise push against the
        // position set here.
        scrollRect->StopMovement();
        scrollRect->SetHorizontalPosition(position);
    };
    if (instant) return move(target);
    Tweens::Value(HorizontalNormalizedPosition(), target, snapDuration, move)
        .SetEase(Ease::OutCubic)
        .SetUnscaled()
        .SetTarget(this);
}

void PassPackSnapController::SnapToRight(bool instant) {
    // Without the card there is no right page to go to; the left one can be reached at any time.
    if (isShown) SetNormalizedPosition(1, instant);
}

void PassPackSnapController::SnapToNearest() {
    const float position = HorizontalNormalizedPosition();
    const bool goesRight =
        isShown && (dragStart < 0.5f ? position > snapThresholdToRight : position >= snapThresholdToLeft);
    SetNormalizedPosition(goesRight ? 1 : 0, false);
}

void PassPackSnapOnEndDrag::OnWake() {
    auto* pages = object->GetInParents<PassPackSnapController>(true);
    Need<ScrollView>(this).onDragBegin.Add(pages, &PassPackSnapController::OnScrollBeginDrag);
    Need<ScrollView>(this).onDragEnd.Add(pages, &PassPackSnapController::OnScrollEndDrag);
}

void PassPackSnapButtonArea::RefreshIndicator() {
    // Read from the position each frame, so the dots follow drags, snaps and jumps alike. Exactly
    // halfway counts as right.
    const bool isRight = snapController->HorizontalNormalizedPosition() >= 0.5f;
    for (const Ref<Graphic>& dot : {leftImage, rightImage}) {
        // True for one dot at a time: on the left page isRight is false, and so is the comparison
        // for the left dot, which makes them equal.
        const bool isActive = (dot == rightImage) == isRight;
        dot->color = isActive ? activeColor : inactiveColor;
        dot->object->SetLocalScale(isActive ? activeScale : inactiveScale);
    }
}

void PassPackSnapButtonArea::OnPointerClick(const PointerEvent& event) {
    // x counts from the rect's own origin, and 0 itself belongs to the right. A tap there does
    // nothing while the card is hidden.
    if (Need<RectTransform>(this).ToLocal(event.position).x < 0) snapController->SnapToLeft(false);
    else snapController->SnapToRight(false);
}

}
