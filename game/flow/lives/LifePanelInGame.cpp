#include "game/flow/lives/LifePanelInGame.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/end_of_level/EGPDebug.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPurchasePopup.h"
#include "game/flow/lives/LifeSystem.h"

TYPE_TABLE(LifePanelInGame, Component, FIELD(getMoreLifePriceText), FIELD(timerText), FIELD(getLifeAdsParent),
    FIELD(refillTile), FIELD(happyHour), FIELD(happyHourButton), FIELD(happyHourProductIdFallback), METHOD(ClosePanel),
    METHOD(BuyRefillLifes), METHOD(AdsAddLife), METHOD(OnHappyHourButtonClicked));

static bool IsVideoOffered() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub && AdsManager::MayOffer(hub->remoteValues.extraLifeRVinGame,
                      hub->remoteValues.extraLifeRVinGameStartLevel, &AdsManager::CanShowExtraLifeInGameRV);
}

void LifePanelInGame::OnEnable() {
    UpdateGetMoreLivesUI();
    UiMoves::PopIn(object);
    SoundManager::Play("Popup");
}

void LifePanelInGame::ClosePanel() {
    SoundManager::Play("Popup");
    UiMoves::PopOut(object);
}

void LifePanelInGame::UpdateGetMoreLivesUI() {
    const LifeSystem* lives = LifeSystem::Instance;
    if (!lives) return;
    timerText->SetText(lives->TimePillText());
    getMoreLifePriceText->SetText("<sprite=coin 70><space=8>" + ThousandsApart(RefillPrice()));
    refillTile->Parent()->SetActive(!lives->IsMaxLives());
    getLifeAdsParent->SetActive(IsVideoOffered());
}

Routine LifePanelInGame::TryStartCloseRefillAfterDelay() {
    co_await UnscaledSeconds(1.5f);
    ClosePanel();
}

void LifePanelInGame::AddLives(int amount) {
    if (LifeSystem::Instance) LifeSystem::Instance->AddLives(amount);
}
void LifePanelInGame::RefillLives() {
    if (LifeSystem::Instance) LifeSystem::Instance->RefillLives();
}

// ---- for coins

int LifePanelInGame::RefillPrice() {
    return std::max(
        (InitializeManager::instance ? InitializeManager::instance->baseEconomy : BaseEconomy218()).refillLife, 0);
}

bool LifePanelInGame::TryBuyRefill() {
    GameManager* game = GameManager::instance;
    const int price = RefillPrice();
    if (!game || !LifeSystem::Instance || !game->HasMoney(price)) return false;
    const SavesTogether saves;                  // never the price without the lives
    game->AddMoney(-price, true);
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->OnItemTransaction(
            ItemIAP::Coins, -price, 1, Placement::buy_refill_lifes, ItemIAP::Coins);
    LifeSystem::Instance->RefillLives();
    return true;
}

void LifePanelInGame::BuyRefillLifes() {
    if (!LifeSystem::Instance || LifeSystem::Instance->IsMaxLives()) return;
    if (TryBuyRefill()) return void(TryStartCloseRefillAfterDelay());
    LogInfo("Yeterli para yok!");
    if (CoinPurchasePopup* coins = UIManager::instance->GetActiveCoinPurchasePopup()) coins->OpenPopup();
}

// ---- for a video

// When the last life came back during the video, the video brought nothing and doesn't count.
void LifePanelInGame::GiveLifeForVideo(int& countOfVideos) {
    const SavesTogether saves;                  // the life and its count
    const bool isNeeded = !LifeSystem::Instance->IsMaxLives();
    LifeSystem::Instance->AddLives(1);
    countOfVideos += isNeeded;
    AdsManager::Instance->SaveRVCounts();
}

void LifePanelInGame::AdsAddLife() {
    if (!AdsManager::Instance) return;
    AdsManager::Instance->ShowRewardedVideo(
        [panel = Ref(this)](bool wasSeen) {
            if (!wasSeen || !LifeSystem::Instance) return LogInfo("Reklam tamamlanmadı, ödül verilmedi.");
            GiveLifeForVideo(AdsManager::Instance->shownExtraLifeRVInGameRVCount);
            if (panel && panel->object->IsActive()) panel->TryStartCloseRefillAfterDelay();
        },
        "WatchLifeRewardAds");
}

// ---- the happy hour

void LifePanelInGame::BuyHappyHour(Callback<void(bool)> completion) {
    const std::string productId =
        happyHour && !happyHour->productID.empty() ? happyHour->productID : happyHourProductIdFallback;
    const auto finish = [this, completion](bool isSuccess) {
        EGPDebugTrace::Log("HH", Format("HappyHourPurchaseResult isSuccess={0}", isSuccess));
        if (completion) completion(isSuccess);
        if (isSuccess && object->IsActive()) TryStartCloseRefillAfterDelay();
    };
    EGPDebugTrace::Log("HH", "BuyHappyHour " + GetDebugStateLine());
    if (!productId.empty()) return happyHourPurchase.Start(this, productId, finish);
    LogWarning(
        "[LifePanelInGame] Happy Hour: ne happyHour ne de happyHourProductIdFallback tanımlı; satın alma başlatılamadı.");
    finish(false);
}

std::string LifePanelInGame::GetDebugStateLine() const {
    return Format("LifePanel happyHour={0} pid={1} fallback={2} btn={3} on {4}", happyHour ? "True" : "False",
        happyHour ? happyHour->productID : "-", happyHourProductIdFallback, happyHourButton ? "True" : "False",
        object->name);
}
