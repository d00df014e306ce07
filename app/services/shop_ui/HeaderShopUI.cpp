#include "app/services/shop_ui/HeaderShopUI.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/lives/LifeSystem.h"

TYPE_TABLE(HeaderShopUI, Component, FIELD(coinIcon), FIELD(lifeIcon), FIELD(coinText), FIELD(lifeText),
    FIELD(lifeCountText), FIELD(autoRebindLifeTextsWhenTargetsInactive), FIELD(lifeGroupObjectName));

void HeaderShopUI::OnEnable() {
    if (LifeSystem* lives = LifeSystem::Instance) {
        lives->OnLivesChanged.Add(this, &HeaderShopUI::UpdateLifeDisplay);
        lives->OnTimerChanged.Add(this, &HeaderShopUI::UpdateTimerDisplay);
        lives->OnLivesRefilled.Add(this, &HeaderShopUI::OnLivesRefilledFullRefresh);
    }
    BusSystem::OnCoinAdded->Add(this, &HeaderShopUI::SpawnCoinsAnimate);
    BusSystem::OnCoinSimulated->Add(this, &HeaderShopUI::ShowFlyingCoins);
    BusSystem::OnLocalizationChange->Add(this, &HeaderShopUI::OnLocalizationChangeLife);
    OnLocalizationChangeLife("");
    if (!refresh) refresh = RefreshValueInSecondUpdate();
}

void HeaderShopUI::OnDisable() {
    if (LifeSystem* lives = LifeSystem::Instance) {
        lives->OnLivesChanged.Remove(this, &HeaderShopUI::UpdateLifeDisplay);
        lives->OnTimerChanged.Remove(this, &HeaderShopUI::UpdateTimerDisplay);
        lives->OnLivesRefilled.Remove(this, &HeaderShopUI::OnLivesRefilledFullRefresh);
    }
    BusSystem::OnCoinAdded->Remove(this, &HeaderShopUI::SpawnCoinsAnimate);
    BusSystem::OnCoinSimulated->Remove(this, &HeaderShopUI::ShowFlyingCoins);
    BusSystem::OnLocalizationChange->Remove(this, &HeaderShopUI::OnLocalizationChangeLife);
}

Routine HeaderShopUI::RefreshValueInSecondUpdate() {
    for (;;) {
        if (Time::UnscaledNow() >= flightEnd) UpdateCoinText();
        EnsureLifeTextBindingsAndRefresh();
        co_await UnscaledSeconds(1);
    }
}

// ---- coins

Object* HeaderShopUI::CoinTarget() const { return coinIcon ? coinIcon->object : coinText ? coinText->object : nullptr; }

void HeaderShopUI::UpdateCoinText() {
    if (coinText && DataManager::instance) coinText->SetText(ThousandsApart(DataManager::instance->money));
}

void HeaderShopUI::ShowFlyingCoins(int amount) {
    constexpr double mostSecondsToNextCoin = 2;
    flightEnd = Time::UnscaledNow() + mostSecondsToNextCoin;
    if (coinText) coinText->SetText(ThousandsApart(amount));
}

// ---- lives

Object* HeaderShopUI::LifeTarget() const { return lifeIcon ? lifeIcon->object : lifeText ? lifeText->object : nullptr; }

void HeaderShopUI::OnLocalizationChangeLife(std::string) {
    if (const LocalizationManager* languages = LocalizationManager::Instance)
        for (Label* label : {lifeCountText.Get(), lifeText.Get()})
            languages->ApplyFontToTMP(label, languages->CurrentLanguage());
    EnsureLifeTextBindingsAndRefresh();
}

void HeaderShopUI::EnsureLifeTextBindingsAndRefresh() {
    TryRebindLifeTextsIfNeeded();
    const LifeSystem* lives = LifeSystem::Instance;
    if (!lives) return;
    lives->SetCurrentLives(lifeCountText);
    if (lifeText) lifeText->SetText(lives->GetTimeToNextLife());
}

void HeaderShopUI::TryRebindLifeTextsIfNeeded() {
    const auto isShown = [](const Label* label) { return label && label->object->IsActive(); };
    if (!autoRebindLifeTextsWhenTargetsInactive || (isShown(lifeCountText) && isShown(lifeText))) return;
    const Object* group = FindDeepChild(object, lifeGroupObjectName);
    if (!group) return;
    bool hasTimer = false;
    for (Label* label : group->GetAllInChildren<Label>()) {
        if (label->object->name == "Text (Life)") lifeCountText = label;
        if (label->object->name == "Text (TMP)" && !std::exchange(hasTimer, true)) lifeText = label;
    }
}

Object* HeaderShopUI::FindDeepChild(Object* root, std::string_view name) {
    if (!root || name.empty()) return nullptr;
    if (root->name == name) return root;
    for (Object* child : root->Children())
        if (Object* found = FindDeepChild(child, name)) return found;
    return nullptr;
}
