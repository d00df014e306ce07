#pragma once
#include "engine/scene/Component.h"

class IAPManager;

// A purchase that a screen waits for; a member of that screen. Its completion runs once, and never for a screen that
// is gone. A payment that the store puts off counts as failed here, so that nothing stays locked: what it brings is
// delivered whenever it comes.
class AwaitedPurchase {
public:
    AwaitedPurchase() = default;
    AwaitedPurchase(const AwaitedPurchase&) = delete;
    ~AwaitedPurchase() { Drop(); }

    static bool CanStart();  // asked by a press: there is a store, and it isn't busy, or else says so
    void Start(Component* screen, const std::string& productId, Callback<void(bool)> completion);
    bool IsWaiting() const { return bool(store); }
    void Drop();  // only the waiting ends

private:
    void OnResult(const std::string& productId, bool isSuccess);
    void OnDeferred() { Finish(false); }
    void Finish(bool isSuccess);

    Ref<IAPManager> store;
    Ref<Component> owner;
    std::string awaitedId;
    Callback<void(bool)> onResult;
};
