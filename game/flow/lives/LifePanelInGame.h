#pragma once
#include "engine/async/Routine.h"
#include "game/flow/coins/AwaitedPurchase.h"

class ProductItemUI;

// Offers lives within a level: one for a video, all for coins, or the store's happy hour. It opens by being switched
// on.
class LifePanelInGame : public Component {
public:
    static int RefillPrice();
    static bool TryBuyRefill();  // false: too few coins
    static void GiveLifeForVideo(int& countOfVideos);

    void ClosePanel();
    void BuyRefillLifes();
    void AdsAddLife();
    void OnHappyHourButtonClicked() { BuyHappyHour(nullptr); }
    void BuyHappyHour(Callback<void(bool)> completion);  // also while the panel is closed; the completion runs once
    void AddLives(int amount);
    void RefillLives();
    void UpdateGetMoreLivesUI();
    std::string GetDebugStateLine() const;

    // Set in the scene file.
    Ref<Label> getMoreLifePriceText, timerText;
    Ref<Object> getLifeAdsParent, refillTile;
    Ref<ProductItemUI> happyHour;
    Ref<Button> happyHourButton;
    std::string happyHourProductIdFallback = "happyhour_zubrik";

protected:
    void OnEnable() override;
    void OnFrame() override { UpdateGetMoreLivesUI(); }
    void OnDestroy() override { happyHourPurchase.Drop(); }

private:
    Routine TryStartCloseRefillAfterDelay();

    AwaitedPurchase happyHourPurchase;
};
