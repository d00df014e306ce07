/*
 * Opens, swaps and closes panels by id and fades the layer that holds them. PanelFor turns an id
 * into an object, preferring the current group's own panel to the shared one, and
 * ApplyVariantVisibility switches the two parents to match. Open brings the layer up if it isn't
 * already, and Close takes it down once no panel is left. OfferPanel, at the end, ends the tweens
 * and particles of a single panel when it is disabled.
 */
#include "liveops/offers/ui/OfferPopupsCanvasController.h"
#include "app/menu/MainMenu.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/UiMoves.h"
#include "liveops/foundation/ui/PopupScaleAnimation.h"
#include "liveops/offers/OfferSurroundings.h"
#include <algorithm>

RECORD_TABLE(OfferPopupsCanvasController::OfferPopupPanelBinding, FIELD(id), OPTIONAL_FIELD(panel));
TYPE_TABLE(OfferPopupsCanvasController, Component, FIELD(canvasGroup), FIELD(fadeDuration), FIELD(glimraFavorPanel),
    FIELD(bronzeGlimraKitPanel), FIELD(silverGlimraKitPanel), FIELD(goldGlimraKitPanel), FIELD(purchaseSuccessPanel),
    FIELD(purchaseFailPanel), FIELD(endlessPanel), OPTIONAL_FIELD(oldPanelsParent), OPTIONAL_FIELD(newPanelsParent),
    OPTIONAL_FIELD(oldPanels), OPTIONAL_FIELD(newPanels), FIELD(deactivateAllPanelsInAwake));
TYPE_TABLE(OfferPanel, Component, OPTIONAL_FIELD(rootCanvasGroup), FIELD(stopParticlesOnDisable));

PerRun<Ref<OfferPopupsCanvasController>> OfferPopupsCanvasController::Instance;

static bool IsOpen(const Object* panel) { return panel && panel->IsActiveSelf(); }

OfferPopupsCanvasController* OfferPopupsCanvasController::Find() {
    OfferPopupsCanvasController* awake = Instance;
    return awake ? awake : FindFirst<OfferPopupsCanvasController>(true);
}

void OfferPopupsCanvasController::OnWake() {
    Instance = this;
    ApplyVariantVisibility();
    if (!canvasGroup) canvasGroup = Get<CanvasGroup>();
    // The group is created if need be, since the lines below write to it unchecked.
    if (!canvasGroup) canvasGroup = object->AddComponent<CanvasGroup>();
    if (deactivateAllPanelsInAwake) DeactivateKnownPanels();
    // The layer starts invisible and lets touches through until Open fades it in.
    canvasGroup->alpha = 0;
    canvasGroup->blocksTouches = canvasGroup->interactable = false;
}

void OfferPopupsCanvasController::OnDisable() {
    if (canvasGroup) Tweens::Kill(canvasGroup);
}

// ---- which panel is which

void OfferPopupsCanvasController::ApplyVariantVisibility() {
    Offers::SetActive(oldPanelsParent, !MainMenu::IsRemotePolishGroupB());
    Offers::SetActive(newPanelsParent, MainMenu::IsRemotePolishGroupB());
}

Object* OfferPopupsCanvasController::SharedPanel(OfferPopupPanelId id) const {
    // The id is the index, so this order must stay that of OfferPopupPanelId.
    Object* const panels[PanelCount] = {glimraFavorPanel, bronzeGlimraKitPanel, silverGlimraKitPanel,
        goldGlimraKitPanel, purchaseSuccessPanel, purchaseFailPanel, endlessPanel};
    // PanelOf computes ids by subtraction, and any id outside the list gives null here rather than
    // a read past the array.
    return int(id) >= 0 && int(id) < PanelCount ? panels[int(id)] : nullptr;
}

Object* OfferPopupsCanvasController::PanelFor(OfferPopupPanelId id) const {
    // A binding whose panel is empty is passed over, and the search goes on to the shared one.
    for (const OfferPopupPanelBinding& binding : MainMenu::IsRemotePolishGroupB() ? newPanels : oldPanels)
        if (binding.id == id && binding.panel) return binding.panel;
    return SharedPanel(id);
}

bool OfferPopupsCanvasController::IsPanelOpen(OfferPopupPanelId id) const { return IsOpen(PanelFor(id)); }

// Looks through the panels of both groups and the shared ones, so a panel counts as open even if
// the current group would not choose it.
bool OfferPopupsCanvasController::IsAnyPanelOpen() const {
    for (int id = 0; id < PanelCount; id++)
        if (IsOpen(SharedPanel(OfferPopupPanelId(id)))) return true;
    const auto isOpen = [](const OfferPopupPanelBinding& binding) { return IsOpen(binding.panel); };
    return std::ranges::any_of(oldPanels, isOpen) || std::ranges::any_of(newPanels, isOpen);
}

void OfferPopupsCanvasController::DeactivateKnownPanels() {
    for (int id = 0; id < PanelCount; id++) Offers::SetActive(SharedPanel(OfferPopupPanelId(id)), false);
    for (const auto* bindings : {&oldPanels, &newPanels})
        for (const OfferPopupPanelBinding& binding : *bindings) Offers::SetActive(binding.panel, false);
}

// ---- opening and closing

void OfferPopupsCanvasController::Open(OfferPopupPanelId id) {
    ApplyVariantVisibility();
    Object* panel = PanelFor(id);
    if (!panel) return LogWarning("[OfferPopupsCanvasController] Panel atanmamış: {0}", EnumName(id));
    // Asked before the others are closed. Afterwards a swap would look like a first opening, and
    // the layer would blink out and fade in again.
    const bool wasAnyOpen = IsAnyPanelOpen();
    CloseAllOtherPanels(id);
    panel->SetActive(false);                    // one that is closing begins anew
    panel->SetActive(true);
    // The alpha test also catches a layer that is still part way through a fade; it starts over
    // from 0.
    if (canvasGroup && (!wasAnyOpen || canvasGroup->alpha < 0.99f)) Fade(true);
}

void OfferPopupsCanvasController::CloseAllOtherPanels(OfferPopupPanelId keep) {
    ApplyVariantVisibility();
    for (int id = 0; id < PanelCount; id++) {
        Object* panel = id == int(keep) ? nullptr : PanelFor(OfferPopupPanelId(id));
        if (!IsOpen(panel)) continue;
        // The likeness is made while the panel is still active, and only then is the panel
        // switched off.
        LeaveFadingLikeness(panel, 0.18f);      // the other one comes up over it
        panel->SetActive(false);
    }
}

void OfferPopupsCanvasController::Close(OfferPopupPanelId id, Callback<void()> onComplete) {
    const Ref<Object> panel = PanelFor(id);
    // The callback runs before the check for open panels, so if it opens another one the layer
    // stays up instead of fading out and in.
    const auto finish = [this, panel, onComplete] {
        Offers::SetActive(panel, false);
        if (onComplete) onComplete();
        if (!IsAnyPanelOpen()) Fade(false);
    };
    // A panel that is missing or already closed has no animation to play, but finish still runs
    // and the callback is still called.
    auto* animation = IsOpen(panel) ? panel->GetInChildren<GlimraPass::PopupScaleAnimation>(true) : nullptr;
    animation ? animation->PlayClose(finish) : finish();
}

void OfferPopupsCanvasController::CloseAllImmediate() {
    DeactivateKnownPanels();
    Fade(false);
}

void OfferPopupsCanvasController::ClosePurchaseFeedback() {
    if (IsPanelOpen(PurchaseSuccess)) ClosePurchaseSuccess();
    if (IsPanelOpen(PurchaseFail)) ClosePurchaseFail();
}

void OfferPopupsCanvasController::Fade(bool isIn) {
    if (!canvasGroup) return;
    // An older fade would go on pulling alpha towards its own end.
    Tweens::Kill(canvasGroup);
    // Fading in begins at 0, while fading out goes on from the alpha of the moment.
    if (isIn) canvasGroup->alpha = 0;
    // Touches change hands when the fade starts, so a layer that is fading out no longer holds up
    // the menu beneath.
    canvasGroup->blocksTouches = canvasGroup->interactable = isIn;
    UiMoves::Fade(canvasGroup, isIn ? 1 : 0, fadeDuration).SetUnscaled();
}

// ---- a panel

void OfferPanel::OnWake() {
    if (!rootCanvasGroup) rootCanvasGroup = Get<CanvasGroup>();
}

void OfferPanel::OnDisable() {
    if (rootCanvasGroup) Tweens::Kill(rootCanvasGroup);
    Tweens::Kill(object, true);
    for (const Particles* particles : stopParticlesOnDisable)
        if (particles) Particles::StopAll(particles->object, true);
}
