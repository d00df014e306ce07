#include "game/flow/hud/BoosterShopPanel.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Button.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include <algorithm>

TYPE_TABLE(BoosterShopPanel, Component, FIELD(extraSlotBuyButton), FIELD(moveBlockedBucketBuyButton),
    FIELD(fillABucketBuyButton), FIELD(allBoostersBuyButton), FIELD(extraSlotPriceText),
    FIELD(moveBlockedBucketPriceText), FIELD(fillABucketPriceText), FIELD(allBoostersPriceText), FIELD(icons),
    FIELD(extraSlotPrice), FIELD(moveBlockedBucketPrice), FIELD(fillABucketPrice), FIELD(allBoostersPrice),
    FIELD(allBoostersAmount), FIELD(coinNotEnoughWarning));

void BoosterShopPanel::OnStart() {
    const auto offer = [this](Button* button, Label* priceText, int price, void (BoosterShopPanel::*buy)()) {
        priceText->SetText("<sprite=coin 70><space=8>" + ThousandsApart(price));
        button->onClick.Add(this, buy);
    };
    offer(extraSlotBuyButton, extraSlotPriceText, extraSlotPrice, &BoosterShopPanel::BuyFirst);
    offer(moveBlockedBucketBuyButton, moveBlockedBucketPriceText, moveBlockedBucketPrice, &BoosterShopPanel::BuySecond);
    offer(fillABucketBuyButton, fillABucketPriceText, fillABucketPrice, &BoosterShopPanel::BuyThird);
    offer(allBoostersBuyButton, allBoostersPriceText, allBoostersPrice, &BoosterShopPanel::BuyAllBoosters);
    RemoteBoosterConfig& list = BoosterManager::Catalogue();
    for (size_t place = 0; place < icons.size(); place++) {
        icons[place]->object->SetActive(place < list.Boosters().size());
        if (place < list.Boosters().size()) icons[place]->sprite = list.GetBoosteerIcon(list.Boosters()[place]);
    }
    if (coinNotEnoughWarning) coinNotEnoughWarning->SetActive(false);
}

bool BoosterShopPanel::Charge(int price) {
    if (GameManager::IsQaReplay() || !GameManager::instance || !BoosterManager::instance) return false;
    if (!GameManager::instance->HasMoney(price)) {
        warning.Stop();
        if (coinNotEnoughWarning) warning = ShowCoinNotEnoughWarning();
        return false;
    }
    GameManager::instance->AddMoney(-price, true);
    ReportItem(ItemIAP::Coins, -price, 1, Placement::booster_shop_panel);
    return true;
}

Routine BoosterShopPanel::ShowCoinNotEnoughWarning() {
    coinNotEnoughWarning->SetActive(true);
    co_await Seconds(1);
    coinNotEnoughWarning->SetActive(false);
}

void BoosterShopPanel::BuyAt(size_t place, int price) {
    const std::vector<BoosterTypes>& bar = BoosterManager::Catalogue().Boosters();
    if (place < bar.size()) BuyBooster(bar[place], price);
}

void BoosterShopPanel::BuyBooster(BoosterTypes boosterType, int price) {
    SavesTogether saves;
    if (!Charge(price)) return;
    const RemoteBoosterConfig& list = BoosterManager::Catalogue();
    BoosterManager::instance->AddBooster(boosterType, PackSize);
    ReportItem(list.GetBoosterIAP(boosterType), PackSize, price, list.GetBoosterBuyPlacement(boosterType));
}

void BoosterShopPanel::BuyAllBoosters() {
    SavesTogether saves;
    if (!Charge(allBoostersPrice)) return;
    const std::vector<BoosterTypes>& bar = BoosterManager::Catalogue().Boosters();
    for (BoosterTypes type : bar) BoosterManager::instance->AddBooster(type, allBoostersAmount);
    const int cost = bar.empty() ? 0 : allBoostersPrice / int(bar.size());
    for (int place = 0; place < std::clamp(int(bar.size()), 3, 4); place++)
        ReportItem(ItemIAP(int(ItemIAP::booster_1) + place), allBoostersAmount, cost,
            Placement(int(Placement::buy_all_booster_1) + place));
}
