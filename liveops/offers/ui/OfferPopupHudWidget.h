#pragma once
#include "engine/scene/Component.h"

// A mark that is there while any offer runs for this player. It hangs on the first button that leads to one.
class OfferPopupHudWidget : public Component {
public:
    void Refresh();

    Ref<Object> iconRoot;
    std::vector<Ref<Object>> buttons;           // from the top one down; without any the mark stays where it is
    bool requirePurchaseToShow = false;         // only campaigns in which the player has bought something count

protected:
    void OnEnable() override;
    void OnDisable() override { Listen(false); }

private:
    void Listen(bool isOn);
};
