/*
 * Ties one store purchase to one callback: Start listens to the store and buys, a matching result
 * or any deferral leads to Finish, and Drop ends the listening. A set store reference is what
 * marks the wait.
 */
#include "game/flow/coins/AwaitedPurchase.h"
#include "app/services/purchases/IAPManager.h"

bool AwaitedPurchase::CanStart() { return IAPManager::Instance && !IAPManager::Instance->RefuseWhileBusy(); }

void AwaitedPurchase::Start(Component* screen, const std::string& productId, Callback<void(bool)> completion) {
    if (!CanStart()) return completion(false);
    store = *IAPManager::Instance;
    owner = screen;
    awaitedId = productId;
    onResult = completion;
    // Listening starts before buying, so that a result given within BuyProduct is heard, too.
    store->OnProductPurchaseResult.Add(this, &AwaitedPurchase::OnResult);
    store->OnPurchaseDeferredByStore.Add(this, &AwaitedPurchase::OnDeferred);
    store->BuyProduct(productId);
}

void AwaitedPurchase::Drop() {
    if (!store) return;
    store->OnProductPurchaseResult.Remove(this, &AwaitedPurchase::OnResult);
    store->OnPurchaseDeferredByStore.Remove(this, &AwaitedPurchase::OnDeferred);
    store = nullptr;
}

void AwaitedPurchase::OnResult(const std::string& productId, bool isSuccess) {
    if (productId == awaitedId) Finish(isSuccess);
}

void AwaitedPurchase::Finish(bool isSuccess) {
    // The wait is over and the callback taken out before it runs, so it may start the next
    // purchase on this same object.
    Drop();
    const Callback<void(bool)> completion = std::exchange(onResult, nullptr);
    if (owner && completion) completion(isSuccess);
}
