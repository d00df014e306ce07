#pragma once
#include "engine/scene/Component.h"
#include "game/conveyor/boosters/BoosterTypes.h"

class LocalizedText;
class Sprite;

// How a booster presents itself. The texts are keys too.
struct BoosterInfo {
    std::string boosterTitle;
    BoosterTypes type{};
    const Sprite* boosterSprite = nullptr;
    std::string boosterDescription;
};

// Sells a booster that has run out: a pack for coins, or one for a video. The bar opens it; part of the gameplay scene.
class AddBoosterPopupUI : public Component {
public:
    void Initalize(BoosterTypes type);
    void SetActivePopopSmoothly(bool isActive);
    bool RefreshRewardedButton();  // whether a video may be offered now
    void OnClick_BuyBooster();
    void OnClick_BuyBoosterByAds();
    static std::string RewardedPlacementOf(BoosterTypes type);

    BoosterTypes boosterType{};
    int count = 2, price = 100;  // of the pack

    // Set in the scene file.
    Ref<Button> rewardAdsButton;  // on a tile that comes and goes with it
    Ref<Image> boosterIcon;
    std::vector<Ref<Image>> tileIcons;
    Ref<Label> boosterCountText, priceText;
    Ref<LocalizedText> titleText, descriptionText;
    const Sprite* newMoveBlockedSprite = nullptr;
    std::vector<BoosterInfo> boosterInfos;

protected:
    void OnEnable() override { RefreshRewardedButton(); }

private:
    void Present(BoosterInfo info);
    void LookUpPack();
    bool IsOpen() const;
};
