#include "app/services/purchases/IAPManager.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(IAPManager, Component);

PerRun<Ref<IAPManager>> IAPManager::Instance;

void IAPManager::OnWake() {
    if (!Instance) Instance = this;
}       // unbuilt: purchases
void IAPManager::SetNewProducts(const std::string&) {}              // unbuilt
void IAPManager::RetryPendingGlimraPassPurchaseIfReady() {}         // unbuilt
