/*
 * Opens and closes the pass's panels on one shared canvas. Open picks the right variant of a
 * panel, activates it and fades the canvas in if it isn't revealed yet; closing usually ends in a
 * check that fades it out once nothing is up. Whether the canvas is revealed is read from
 * canvasGroup->interactable, which changes at the start of a fade. The list of tiers opens either
 * directly or with an animated intro after the season start onboarding, and both ways lead to the
 * first-time info. CloseShop has to undo whatever the intro left half done.
 */
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/ui/PopupScaleAnimation.h"
#include "liveops/season_pass/GlimraPassLiveOpsAnalytics.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "liveops/season_pass/ui/PassOnboarding.h"
#include "liveops/season_pass/ui/PopupVariants.h"

TYPE_TABLE(GlimraPass::PassCanvasController, Component, FIELD(canvasGroup), FIELD(shopPanel), FIELD(infoPanel),
    FIELD(buyChestPanel), FIELD(newSeasonOfferPanel), FIELD(battlePassFinishedPopup),
    FIELD(battlePassFinishedClaimPopup), FIELD(shopInfoClosedOnboarding), FIELD(glimraPassLockedText),
    FIELD(fadeDuration), FIELD(shopPanelScaleStart), FIELD(scaleToNormalDuration), FIELD(scrollToTopDuration),
    METHOD(OpenNewSeasonOffer));

namespace GlimraPass {

static bool IsFirstSeason() { return PassTimer::instance && PassTimer::instance->IsCurrentSeasonUserFirstSeason(); }
// Needs a timer, so callers test for one first. Each season has its own mark: index 4 gives
// "GlimraPass_InfoShown_4".
static std::string InfoShownKey() {
    return Format("GlimraPass_InfoShown_{0}", PassTimer::instance->CurrentSeasonIndex());
}

static void ApplyDeferredTokens() {
    if (PassProgression::instance) PassProgression::instance->ApplyDeferredTokensFromFirstUnlockWin();
}

static void ReportOpening(bool isManual) {
    GlimraPassLiveOpsAnalytics::TryTrackEventJoined();
    GlimraPassLiveOpsAnalytics::TrackImpressions(isManual ? "Manual" : "Automatic");
}

PerRun<Ref<PassCanvasController>> PassCanvasController::instance;

void PassCanvasController::OnWake() { instance = this; }

void PassCanvasController::ResolvePopupVariantReferences() {
    // Works on the addresses of the fields, so a chosen variant replaces the reference itself and
    // later code sees only that one.
    for (Ref<Object>* popup : {&shopPanel, &infoPanel, &buyChestPanel, &newSeasonOfferPanel, &battlePassFinishedPopup,
             &battlePassFinishedClaimPopup})
        *popup = PopupVariants::ResolvePopupVariant(object, *popup);
    PopupVariants::ApplyVariantVisibilityUnderRoot(shopPanel);
    Event<>& continuing = Ref(battlePassFinishedPopup->GetInChildren<Button>(true))->onClick;
    // This method runs again with each Open, and the popup may be another variant by then. Without
    // the removal, one click would close the popup several times over.
    continuing.Remove(this, &PassCanvasController::CloseBattlePassFinishedPopup);
    continuing.Add(this, &PassCanvasController::CloseBattlePassFinishedPopup);
    ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(object);
}

// ---- the canvas

void PassCanvasController::FadeIn() {
    // A fade out that is still running would otherwise pull alpha the other way.
    Tweens::Kill(canvasGroup);
    canvasGroup->alpha = 0;
    canvasGroup->interactable = canvasGroup->blocksTouches = true;
    UiMoves::Fade(canvasGroup, 1, fadeDuration).SetUnscaled();
}

void PassCanvasController::FadeOut() {
    Tweens::Kill(canvasGroup);
    // Touches stop at once, not at the end of the fade, so the menu beneath can be used while the
    // canvas is still fading.
    canvasGroup->interactable = canvasGroup->blocksTouches = false;
    UiMoves::Fade(canvasGroup, 0, fadeDuration).SetUnscaled();
}

void PassCanvasController::Reveal() {
    // Without this test, a second panel opening over a first would make the whole canvas blink
    // from alpha 0.
    if (!canvasGroup->interactable) FadeIn();
}

// Leaves out the info panel, the season popups and the onboarding; IsAnythingUp adds those for
// deciding about the canvas.
bool PassCanvasController::IsAnyPanelOpen() const {
    return shopPanel->IsActiveSelf() || buyChestPanel->IsActiveSelf() || newSeasonOfferPanel->IsActiveSelf();
}

bool PassCanvasController::IsAnythingUp() const {
    return IsAnyPanelOpen() || infoPanel->IsActiveSelf() || battlePassFinishedPopup->IsActiveSelf() ||
           battlePassFinishedClaimPopup->IsActiveSelf() ||
           Need<PassOnboardingManager>(this).IsSeasonStartStatePending();
}

void PassCanvasController::CloseRestoredSeasonStartOverlayIfUnowned() {
    if (!IsAnythingUp()) FadeOut();
}

bool PassCanvasController::IsPassRootCanvasBlockingConcurrentMainMenuUi() const {
    return object->IsActive() && canvasGroup->interactable;  // from the start of its fade in to that of its fade out
}

void PassCanvasController::Open(Ref<Object>& panel) {
    // May change what the reference points to. That is why the panel comes in as a reference to
    // the field: a plain pointer would still name the old variant.
    ResolvePopupVariantReferences();
    if (auto* popping = panel->Get<PopupScaleAnimation>(); popping && panel->IsActiveSelf())
        popping->PlayOpen();  // it may be closing
    panel->SetActive(true);
    Reveal();
}

void PassCanvasController::ClosePanelWithAnimation(Object* panel) {
    if (!panel->IsActiveSelf()) return;
    // Holds the panel itself and not the field, so the one that began to close is the one switched
    // off, even if the field has since been given another variant.
    const auto onClosed = [this, panel] {
        panel->SetActive(false);
        CloseRestoredSeasonStartOverlayIfUnowned();
    };
    if (auto* popping = panel->GetInChildren<PopupScaleAnimation>(true)) popping->PlayClose(onClosed);
    else onClosed();
}

void PassCanvasController::CloseNewSeasonOfferAndOpenBuyChest() {
    // Goes without animation and without the closing check, so the canvas stays up for the panel
    // that follows.
    newSeasonOfferPanel->SetActive(false);
    OpenBuyChest();
}

// ---- the list of tiers

void PassCanvasController::OpenShop(const std::string& source) {
    const Ref onboarding = Get<PassOnboardingManager>();
    // The season start onboarding goes first: while it is pending, or if it comes up now, the list
    // stays shut.
    if (onboarding->IsSeasonStartStatePending() || onboarding->TryShowSeasonStartOnboarding()) return;
    // Applied before the rows are built, so they already count these tokens.
    ApplyDeferredTokens();
    Open(shopPanel);
    ReportOpening(source == SeasonButtonSource);
    RefreshShopContent(true);
    CheckFirstTimeInfo();
    SoundManager::Play("Popup");
}

void PassCanvasController::RefreshShopContent(bool scrollToFirstClaimable) {
    // The rows are built from the progression, so it has to be up to date first.
    if (PassProgression::instance) PassProgression::instance->Recalculate();
    if (auto* rows = shopPanel->GetInChildren<PassLayerSpawner>(true)) rows->Build(scrollToFirstClaimable);
}

// In the player's first season the list runs from its foot to its top, to show all there is to win.
void PassCanvasController::OpenShopFromSeasonStartOnboarding() {
    SeasonStartOnboarding::MarkCompleteForCurrentSeason();
    // Two intros at once would both move the same scale, alpha and scroll position.
    if (intro) intro->Kill();
    ReportOpening(false);
    Open(shopPanel);
    RefreshShopContent(false);
    // The new rows need their sizes before a scroll position means anything. In the line after
    // next, 0 is the foot of the list and 1 its top.
    RectTransform::LayOutAll();
    const Ref list = shopPanel->GetInChildren<ScrollView>(true);
    list->SetVerticalPosition(IsFirstSeason() ? 0 : 1);
    if (IsFirstSeason()) shopInfoClosedOnboarding->ShowRootDuringPassShopIntroScroll();

    shopPanel->SetLocalScale(shopPanelScaleStart);
    const Ref card = shopPanel->GetInChildren<CanvasGroup>(true);
    card->alpha = 0;
    // With the header's defaults, the panel shrinks from 1.2 to 1 in 0.25 s and is opaque after
    // 0.125 s. In a first season the list then scrolls from 0.25 s to 0.85 s.
    Sequence& show = Tweens::NewSequence();
    show.Append(Tweens::Scale(shopPanel, 1, scaleToNormalDuration).SetEase(Ease::OutCubic));
    show.Join(UiMoves::Fade(card, 1, scaleToNormalDuration / 2));
    if (IsFirstSeason()) show.Append(UiMoves::Scroll(list, 1, scrollToTopDuration).SetEase(Ease::OutCubic));
    intro = &show.SetUnscaled().SetTarget(this).OnComplete([this] {
        ApplyDeferredTokens();
        // Comes after the intro, so that neither onboarding nor info covers the list while it
        // moves.
        CheckFirstTimeInfo();
    });
}

void PassCanvasController::CloseShop() {
    // Killed before the values are reset below, or it would go on changing them.
    if (intro) intro->Kill();
    shopInfoClosedOnboarding->RestoreCompletedFromLocal();
    CloseAllItemDetailPopups();
    for (Object* panel : {shopPanel.Get(), infoPanel.Get()}) {
        // A likeness does the fading, so the panel itself can be switched off at once. One that
        // isn't visible leaves none.
        if (panel->IsActive()) LeaveFadingLikeness(panel, fadeDuration);
        panel->SetActive(false);
    }
    // An intro cut short leaves the panel too large and half transparent, and OpenShop doesn't set
    // either value.
    shopPanel->SetLocalScale(1);
    Ref(shopPanel->GetInChildren<CanvasGroup>(true))->alpha = 1;
    CloseRestoredSeasonStartOverlayIfUnowned();
}

void PassCanvasController::HidePanels() {
    buyChestPanel->SetActive(false);
    newSeasonOfferPanel->SetActive(false);
    // Last, because its closing check must find the other two panels already off.
    CloseShop();
}

void PassCanvasController::CloseAllItemDetailPopups() {
    for (PassItemBase* item : shopPanel->GetAllInChildren<PassItemBase>(true)) item->CloseDetailPopup();
}

// ---- the rules

bool PassCanvasController::HasUserClosedInfoForCurrentSeason() {
    return PassTimer::instance && PassStore::GetInt(InfoShownKey()) == 1;
}

void PassCanvasController::OpenInfo() {
    Open(infoPanel);
    shopInfoClosedOnboarding->SetRaycastBlockerVisible(false);
    Need<PassOnboardingManager>(this).OnInfoPanelOpened();
}

void PassCanvasController::CloseInfo() {
    if (infoPanel->IsActive()) LeaveFadingLikeness(infoPanel, fadeDuration);
    infoPanel->SetActive(false);
    // HasUserClosedInfoForCurrentSeason reads this, so the info opens by itself only until it has
    // been closed once.
    if (PassTimer::instance) PassStore::SetInt(InfoShownKey(), 1);
    SaveOrLog();
    // The next step may open something, so it goes before the check that could fade the canvas
    // out.
    if (IsShopOpen()) Need<PassOnboardingManager>(this).TryShowNextIncompleteStep();
    CloseRestoredSeasonStartOverlayIfUnowned();
}

void PassCanvasController::CheckFirstTimeInfo() {
    const Ref onboarding = Get<PassOnboardingManager>();
    // A first season has two stages: the shop onboarding until it is complete, then the info. In
    // later seasons neither opens from here.
    if (IsFirstSeason() && !onboarding->IsShopOnboardingComplete()) onboarding->TryShowShopOnboarding();
    else OpenInfoIfFirstTimeAfterShopOnboarding();
}

void PassCanvasController::OpenInfoIfFirstTimeAfterShopOnboarding() {
    if (IsFirstSeason() && !HasUserClosedInfoForCurrentSeason()) OpenInfo();
}

// ---- "not yet"

// Older translations name the level that was in force when they were written.
std::string PassCanvasController::WithUnlockLevel(const std::string& text, int unlockLevel) {
    const std::string level = std::to_string(unlockLevel);
    // With level 45, "Reach level 30" becomes "Reach level {0}" and then "Reach level 45". A text
    // that already contains 45 is returned as it is.
    if (!Contains(text, "{0}"))
        return Contains(text, level) ? text : Replace(Replace(Replace(text, "30", "{0}"), "60", "{0}"), "{0}", level);
    try {
        // A translation with a faulty placeholder makes this throw; the raw text is then shown
        // instead.
        return Format(text, unlockLevel);
    } catch (const std::exception& error) {
        LogError("[PassCanvasController] Error formatting locked message: {0}", error.what());
        return text;
    }
}

void PassCanvasController::ShowGlimraPassLockedMessage(Object* lockObj, int unlockLevel) {
    // Further taps are ignored while the notice moves. A second run would also take its raised
    // position for home and leave it there.
    if (lockedMessage) return;
    Tweens::PunchScale(lockObj, Vector3(-0.2f), 0.3f, 1, 1).SetUnscaled();
    glimraPassLockedText->SetText(
        WithUnlockLevel(Texts::Find("UIs", "Pass locked", "Glimra Pass will be activated at Level {0}"), unlockLevel));
    Object* notice = glimraPassLockedText->object;
    notice->SetActive(true);
    const Ref group = notice->Get<CanvasGroup>();
    group->alpha = 0;
    const Vector3 home = notice->LocalPosition();
    Sequence& rise = Tweens::NewSequence();
    rise.Append(Tweens::LocalMoveY(notice, home.y + 150, 1).SetEase(Ease::OutQuart))
        .Join(UiMoves::Fade(group, 1, 0.2f));
    // Placed at a fixed time: the rise ends at 1 s, the notice stands until 1.2 s and is gone at
    // 1.4 s, when it is put back and hidden.
    rise.Insert(1.2f, UiMoves::Fade(group, 0, 0.2f));
    lockedMessage = &rise.SetUnscaled().SetTarget(notice).OnComplete([notice, home] {
        notice->SetLocalPosition(home);
        notice->SetActive(false);
    });
}

}
