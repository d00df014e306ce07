// What a paid product turns into. Each grant checks all that it needs before it gives anything.
#include "app/services/purchases/IAPManager.h"
#include "app/menu/MainMenu.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/AddCount.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/PlayerChanges.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/StoredRecord.h"
#include "liveops/foundation/ui/EventReward.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "sdk/Dravik.h"

// Reports and redrawing must not break a grant off half-way.
template <class Work> static void BesideTheGrant(Work work) {
    try {
        work();
    } catch (const std::exception&) {
        LogCaughtException(nullptr, "beside the grant of a purchase");
    }
}

static void ReportItem(ItemIAP item, int amount, int cost, Placement placement) {
    if (PuzzleAnalytics::Instance)
        BesideTheGrant(
            [&] { PuzzleAnalytics::Instance->OnItemTransaction(item, amount, cost, placement, ItemIAP::iap); });
}

static void CountPurchase(bool isConsumable) {
    if (PuzzleAnalytics::Instance) BesideTheGrant([&] { PuzzleAnalytics::Instance->IAPPurchaseEvent(isConsumable); });
}

// Also in the backup: what was bought for good outlives damaged preferences.
static void Own(const char* key) {
    SavesTogether saves;
    for (PreferenceFile* file : {&Preferences::File(), &Preferences::Backup()}) {
        file->SetInt(key, 1);
        file->Save();
    }
    saves.Commit();
    if (IAPManager::Instance) IAPManager::Instance->OnEntitlementsChanged();
}

// The starter bundle belongs to an account: where the ledger is still there, another account's record took it away.
void IAPManager::TakeBackWhatIsOwned() {
    const bool isLedgerLost = !Preferences::HasKey(RewardedTransactionIdsKey);
    for (const std::string_view key : {NO_ADS_KEY, FirstPurchaseDoneKey, ConveyorSpeedOfferProduct::PlayerPrefsKey}) {
        const bool isKnown = Preferences::GetInt(key, 0) == Preferences::GetInt(key, 1);  // of another type: damaged
        if (isKnown || Preferences::Backup().GetInt(key) != 1) continue;
        if (key == FirstPurchaseDoneKey && !isLedgerLost) continue;
        LogWarning("[IAPManager] \"{0}\" was lost; the backup says that it was bought.", key);
        Preferences::SetInt(key, 1);
    }
}

// The store answers before the remote settings do, and they say what a product brings.
static bool IsStillBooting() { return Scenes::ActiveName() == "Initializer"; }

bool IAPManager::AreGrantServicesReady() {
    return !IsStillBooting() && (GameManager::instance || DataManager::instance) && LifeSystem::Instance &&
           BoosterManager::instance;
}

bool IAPManager::CanGrant(const std::optional<ProductReward>& reward, const std::string& productId) {
    const auto notReady = [&](const char* what) {
        LogWarning("[IAPManager] {0} is not ready for {1}; keeping purchase pending before granting any reward.", what,
            productId == OfferIapIds::BuyAllMaster ? "Buy All master" : productId);
        return false;
    };
    if (IsStillBooting()) return false;
    if (!reward || !reward->IsAnything()) {
        LogWarning("IAPManager: No reward configuration found for product ID: {0}", productId);
        return false;
    }
    if (reward->lifeMinute > 0 && !LifeSystem::Instance) return notReady("LifeSystem");
    if (reward->HasBoosters() && !BoosterManager::instance) return notReady("BoosterManager");
    if (reward->coinAmount <= 0 || GameManager::instance || DataManager::instance) return true;
    LogWarning("[IAPManager] Failed to add {0} coins for {1}. Player data not ready.", reward->coinAmount, productId);
    return false;
}

// The card showed it when the player paid. By the time of the delivery the publisher's table may say something else.
static std::string PromiseKey(const std::string& productId) { return "IAPManager_Promised_" + productId; }

void IAPManager::RememberPromise(const std::string& productId) const {
    std::optional<ProductReward> reward = GetOfferVisualSnapshot(productId);
    if (!reward) return;
    reward->productId = productId;              // some take the row of another one
    Preferences::SetText(PromiseKey(productId), ToJson(*reward));
}

std::optional<ProductReward> IAPManager::PromisedReward(const std::string& productId) const {
    const auto promised = LoadStoredRecord<ProductReward>(PromiseKey(productId), "IAPManager");
    return promised ? promised : GetOfferVisualSnapshot(productId);
}

bool IAPManager::GrantProduct(const std::string& productId) {
    SavesTogether saves;
    if (productId == ProductCatalogue::SeasonPass) return GrantSeasonPass();
    if (productId == OfferIapIds::BuyAllMaster) return GrantBuyAllMasterAggregatedRewards();
    if (!ProductCatalogue::IsBoughtForGood(productId)) return GrantRewardProduct(productId);

    GrantRestoredEntitlementsOnly(productId);
    bool bringsMore = false;
    if (productId == ProductCatalogue::NoAdsPopup) {  // the ads stop at once, even where the rest must wait
        Preferences::SetInt(NoAdsRetroFixedKey, 1);
        Preferences::Save();
        if (IsStillBooting()) return false;
        const std::optional<ProductReward> promised = PromisedReward(productId);
        bringsMore = promised && promised->IsAnything();
        if (bringsMore && !CanGrant(promised, productId)) return false;
    }
    ReportItem(ItemIAP::NonConsumable, 1, 0, ReturnPlacement(productId));
    CountPurchase(false);
    return !bringsMore || GrantRewardProduct(productId);
}

bool IAPManager::GrantRestoredEntitlementsOnly(const std::string& productId) {
    if (productId == ProductCatalogue::SeasonPass) return GrantSeasonPass();
    if (productId == ProductCatalogue::ConveyorSpeed) Own(ConveyorSpeedOfferProduct::PlayerPrefsKey);
    else if (productId == ProductCatalogue::NoAds || productId == ProductCatalogue::NewNoAds ||
             productId == ProductCatalogue::NoAdsPopup)
        ApplyNoAdsFromIapOffer();
    else {
        LogInfo("IAPManager: Restore ignored for consumable or unknown product: {0}", productId);
        return false;
    }
    return true;
}

bool IAPManager::GrantRewardProduct(const std::string& productId) {
    const std::optional<ProductReward> reward = PromisedReward(productId);
    if (!CanGrant(reward, productId)) return false;
    GrantAmounts(*reward, ReturnPlacement(productId));
    OfferPopupStateStore::MarkPurchased(productId);
    if (productId != ProductCatalogue::NoAdsPopup) CountPurchase(true);
    if (productId == ProductCatalogue::OnceStarterPack) {
        Own(FirstPurchaseDoneKey);
        PlayerChanges::Tell(PlayerValue::StarterBundle);
    }
    return true;
}

bool IAPManager::GrantBuyAllMasterAggregatedRewards() {
    const std::optional<ProductReward> reward = PromisedReward(OfferIapIds::BuyAllMaster);
    if (!CanGrant(reward, OfferIapIds::BuyAllMaster)) return false;
    GrantAmounts(*reward, Placement::offer_buyall_master_zubrik);
    OfferPopupStateStore::MarkBuyAllMasterComplete();
    CountPurchase(true);
    return true;
}

void IAPManager::GrantAmounts(const ProductReward& reward, Placement placement) {
    Preferences::DeleteKey(PromiseKey(reward.productId));
    AddCoins(reward.coinAmount, placement);
    for (int slot = 0; slot < ProductReward::BoosterSlots; slot++) {
        const int amount = reward.BoosterAmount(slot);
        if (amount <= 0) continue;
        const BoosterTypes type = BoosterOfReward(BoosterRewardKind(slot));
        const int place = int(BoosterManager::Catalogue().ToSaveBoosterType(type));     // another one in a short bar
        AddBooster(type, amount);
        ReportItem(ItemIAP(int(ItemIAP::booster_1) + place), amount, 0, placement);
    }
    if (reward.lifeMinute > 0) LifeSystem::Instance->AddEndlessMinute(reward.lifeMinute);
    if (reward.grantsNoAds) ApplyNoAdsFromIapOffer();
    LogInfo("IAPManager: Granted {0}: {1} coins, boosters {2}, {3}, {4}", reward.productId, reward.coinAmount,
        reward.extraSlotAmount, reward.moveBlockedBucketAmount, reward.fillABucketAmount);
}

bool IAPManager::AddCoins(int amount, Placement placement) {
    if (amount <= 0) return true;
    if (GameManager::instance) GameManager::instance->AddMoney(amount, true);
    else if (DataManager* data = DataManager::instance) {
        data->SetMoney(AddCount(data->money, amount));
        BusSystem::CallCoinAdded();
    } else {
        LogWarning("[IAPManager] AddCoins failed: GameManager and DataManager are unavailable.");
        return false;
    }
    ReportItem(ItemIAP::Coins, amount, 1, placement);
    if (GamePanel* hud = UIManager::Hud()) BesideTheGrant([&] { hud->SyncCoinHudWithGameState(true); });
    return true;
}

void IAPManager::AddBooster(BoosterTypes type, int amount) {
    if (!BoosterManager::instance)
        return LogWarning(
            "IAPManager: BoosterManager instance not found, cannot add {0} {1} booster(s)", amount, EnumName(type));
    BoosterManager::instance->AddBooster(type, amount);
    LogInfo("IAPManager: Added {0} {1} booster(s)", amount, EnumName(type));
}

void IAPManager::ApplyNoAdsFromIapOffer() {
    Own(NO_ADS_KEY);
    Dravik::EnablePremium();
    if (MainMenu::instance) BesideTheGrant([] { MainMenu::instance->RefreshNoAdsOffer(); });
}

// ---- the season pass. Without a running season it stays pending: stored for another one, the payment would be lost. So
// does a second payment for one season, until the store pays it back or the next season takes it.

static int KnownSeason() {
    const GlimraPass::PassTimer* timer = GlimraPass::PassTimer::instance.Get();
    return timer && timer->IsSeasonKnown() ? timer->CurrentSeasonIndex() : -1;
}

bool IAPManager::GrantSeasonPass() {
    using GlimraPass::PassPurchaseManager;
    PassPurchaseManager* premium = PassPurchaseManager::instance;
    const int season = premium ? premium->LoadedSeasonIndex() : KnownSeason();
    if (PassPurchaseManager::GetPurchasedForSeason(season)) {
        LogWarning("[IAPManager] The season pass was paid for twice. The second payment stays with the store.");
        return false;
    }
    const bool isGranted = premium ? premium->TrySetPurchased("battle_pass")
                                   : PassPurchaseManager::PersistPurchasedForSeason(KnownSeason());
    if (isGranted) LogInfo("IAPManager: Glimra Pass premium satın alındı.");
    return isGranted;
}

bool IAPManager::IsSeasonPassLoaded() {
    const GlimraPass::PassPurchaseManager* premium = GlimraPass::PassPurchaseManager::instance.Get();
    return premium && KnownSeason() >= 0 && premium->LoadedSeasonIndex() == KnownSeason();
}
