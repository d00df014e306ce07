#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

// Coins and lives above a shop; what is bought there lands on them.
class HeaderShopUI : public Component {
public:
    void UpdateCoinText();
    void RefreshLifeUiAfterVariantSwitch() { EnsureLifeTextBindingsAndRefresh(); }
    Object* CoinTarget() const;
    Object* LifeTarget() const;
    static Object* FindDeepChild(Object* root, std::string_view name);  // the root first, inactive ones too

    // Set in the scene file.
    Ref<Image> coinIcon, lifeIcon;
    Ref<Label> coinText, lifeText, lifeCountText;  // lifeText: the time to the next one
    bool autoRebindLifeTextsWhenTargetsInactive = true;  // to the texts of the look that is shown
    std::string lifeGroupObjectName = "Life";

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    void SpawnCoinsAnimate() { UpdateCoinText(); }
    void ShowFlyingCoins(int amount);
    void UpdateLifeDisplay(int) { EnsureLifeTextBindingsAndRefresh(); }
    void UpdateTimerDisplay(std::string) { EnsureLifeTextBindingsAndRefresh(); }
    void OnLivesRefilledFullRefresh() { EnsureLifeTextBindingsAndRefresh(); }
    void OnLocalizationChangeLife(std::string);
    void EnsureLifeTextBindingsAndRefresh();
    void TryRebindLifeTextsIfNeeded();
    Routine RefreshValueInSecondUpdate();

    Routine refresh;
    double flightEnd = 0;  // unscaled; until then the flying coins say what the counter shows
};
