/*
 * Sells one pack of coins while holding the controller's purchase input lock. A flag remembers
 * that this popup took the lock: it turns a second click away and tells ReleaseLock whether there
 * is anything to give back. A successful purchase and a close are both handed on to the
 * controller.
 */
#include "game/end_of_level/popups/EGPCoinBuyPopup.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/TypeTable.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPurchasePopup.h"

TYPE_TABLE(EGPCoinBuyPopup, EGPPopup, FIELD(pack), METHOD(OnClickBuy), METHOD(OnClickClose));

void EGPCoinBuyPopup::OnClickBuy() {
    if (_egpPurchaseInputLockHeld || !AwaitedPurchase::CanStart()) return;
    if (!IAPManager::Instance->IsInitialized())
        return UIManager::instance->ShowIAPError(IAPManager::PurchaseFailedText);
    _egpPurchaseInputLockHeld = true;
    controller->BeginEgpPurchaseInputLock();
    pack->Buy([this](bool isSuccess) {
        ReleaseLock();
        if (isSuccess) controller->OnCoinBuyPurchaseCompleted();
    });
}

void EGPCoinBuyPopup::OnClickClose() {
    controller->OnCoinBuyClosed();
    SoundManager::Play("Popup");
}

void EGPCoinBuyPopup::SetCoinAnimationTargets(Object* start, Object* target) {
    pack->start = start;
    pack->target = target;
}

void EGPCoinBuyPopup::OnDisable() {
    EGPPopup::OnDisable();
    ReleaseLock();
}

// The flag is cleared before the controller is told, so of the purchase's answer, OnDisable and
// OpenForSource only the first to come ends the lock.
void EGPCoinBuyPopup::ReleaseLock() {
    if (std::exchange(_egpPurchaseInputLockHeld, false) && controller) controller->EndEgpPurchaseInputLock();
}
