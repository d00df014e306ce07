#pragma once
#include "engine/scene/Component.h"

// The menu's coin counter.
class CoinPanel : public Component {
public:
    void UpdateCoinText();                      // to what is stored
    void UpdateCoinText(int amount);
    Routine RefreshValueInSecondUpdate();       // to what is stored, each second

    Ref<Label> coinText;                        // else the first one below
    Ref<Image> coinIcon;                        // where flying coins land

protected:
    friend struct TypeTableOf<CoinPanel>;
    void OnStart() override;

private:
    void CountToStored();
    int shownCoins = 0;
};
