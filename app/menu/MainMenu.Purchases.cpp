#include "app/menu/MainMenu.h"
#include "app/services/purchases/IAPManager.h"
#include "app/services/purchases/PurchasePopups.h"
#include "engine/base/Log.h"

// An offer that an earlier run left paid but unclaimed. A store that gets ready later sees to it by itself.
Routine MainMenu::ApplyPendingOfferClaimAfterIapIfNeeded() {
    const Ref<IAPManager> store = *IAPManager::Instance;
    for (int frames = 0; frames < 90 && store && !store->IsInitialized(); frames++) co_await NextFrame();
    if (store) store->TryApplyPendingOfferClaimFromPlayerPrefsOnAppLaunch();
}

void MainMenu::ShowIAPLoading() {
    if (FindPurchasePopup(iapLoadingPopup)) iapLoadingPopup->Show();
    else LogError("MainMenu: IAPLoadingPopup bulunamadı!");
}

void MainMenu::HideIAPLoading() {
    if (FindPurchasePopup(iapLoadingPopup)) iapLoadingPopup->Hide();
}

void MainMenu::ShowIAPError(const std::string& message) {
    if (FindPurchasePopup(iapErrorPopup)) iapErrorPopup->Show(message);
    else LogError("MainMenu: IAPErrorPopup bulunamadı!");
}
