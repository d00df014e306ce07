#pragma once
#include "engine/scene/Component.h"

// The mark on the shop's tab that is there while any offer runs for this player.
class OfferPopupHudWidget : public Component {
public:
    void Refresh();

    Ref<Object> iconRoot;
    bool requirePurchaseToShow = false;         // only campaigns in which the player has bought something count

protected:
    void OnEnable() override;
    void OnDisable() override { Listen(false); }

private:
    void Listen(bool isOn);
};
