#pragma once
#include "game/end_of_level/popups/EGPPopup.h"

class CoinPackCard;

// Sells a pack of coins when another popup asked for more than there are, and returns to that one.
class EGPCoinBuyPopup : public EGPPopup {
public:
    void OpenForSource(EGPPopupId) { ReleaseLock(); }   // ready for a purchase; its texts keep themselves current
    void OnClickBuy();
    void OnClickClose();
    void SetCoinAnimationTargets(Object* start, Object* target);

    Ref<CoinPackCard> pack;

protected:
    void OnDisable() override;

private:
    void ReleaseLock();

    bool _egpPurchaseInputLockHeld = false;
};
