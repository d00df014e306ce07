/*
 * Shows and hides the two popups of a purchase and closes them after a time. Both go through
 * ShowFor, which brings them to the front and starts a timer, and the timer ends in OnTimeUp. The
 * loading popup also listens to IAPManager, so a purchase's start opens it and its result closes
 * it.
 */
#include "app/services/purchases/PurchasePopups.h"
#include "app/services/purchases/IAPManager.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"

TYPE_TABLE(PurchasePopup, Component, OPTIONAL_FIELD(panelObject));
TYPE_TABLE(IAPLoadingPopup, PurchasePopup, FIELD(spinnerTransform), FIELD(autoCloseTimeout));
TYPE_TABLE(IAPErrorPopup, PurchasePopup, FIELD(messageText), FIELD(autoCloseDuration));

void PurchasePopup::ShowFor(float seconds) {
    for (Object* shown : {object, Panel()}) {
        shown->SetAsLastSibling();
        shown->SetActive(true);
    }
    // The old timer must stop first, or it would close the new showing early: shown for 30 seconds
    // and again after 20, the popup goes at 50. An inactive object gets no timer.
    autoClose.Stop();
    if (object->IsActive()) autoClose = CloseAfter(seconds);
}

Routine PurchasePopup::CloseAfter(float seconds) {
    co_await UnscaledSeconds(seconds);
    OnTimeUp();
}

void PurchasePopup::Hide() {
    autoClose.Stop();
    Panel()->SetActive(false);
    object->SetActive(false);
}

// ---- loading

PerRun<Ref<IAPLoadingPopup>> IAPLoadingPopup::Instance;

void IAPLoadingPopup::OnWake() {
    if (!Instance) Instance = this;
    if (!spinnerTransform) spinnerTransform = object->Find("icon");
}

void IAPLoadingPopup::OnEnable() {
    // OnEnable runs at each activation, and the flag keeps the handlers from being added twice.
    // Without a manager the flag stays false, so the next activation tries again.
    if (!IAPManager::Instance || std::exchange(isListeningIAP, true)) return;
    IAPManager::Instance->OnPurchaseStarted.Add(this, &IAPLoadingPopup::OnPurchaseStarted);
    IAPManager::Instance->OnPurchaseResult.Add(this, &IAPLoadingPopup::OnPurchaseResult);
}

void IAPLoadingPopup::Show() {
    ShowFor(autoCloseTimeout);
    if (spinnerTransform) spinnerTransform->SetLocalEuler(Vector3(0));
}

void IAPLoadingPopup::OnTimeUp() {
    LogWarning("[IAPLoadingPopup] No result after {0} seconds; closing.", autoCloseTimeout);
    Hide();
}

// ---- error

void IAPErrorPopup::Show(const std::string& message) {
    ShowFor(autoCloseDuration);
    SoundManager::Play("error");
    if (!messageText) return;
    // The message is both key and fallback, so a text without a translation appears as it stands.
    // An empty one leaves the label's present text.
    if (!message.empty()) messageText->SetText(LocalizationManager::GetLocalizedString("UIs", message, message));
    UiMoves::Hop(messageText->object);
}
