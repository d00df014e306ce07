#include "app/services/purchases/IAPManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/purchases/GlimraPurchaseValidator.h"
#include "engine/base/AddCount.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferIapRemoteRewardRegistry.h"
#include "sdk/Dravik.h"

namespace {
struct ProductShop {
    std::vector<ProductReward> productRewards;
};
}

RECORD_TABLE(ProductShop, FIELD(productRewards));
TYPE_TABLE(IAPManager, Component, FIELD(successObject), FIELD(showDuration), FIELD(maxRetryAttempts), FIELD(retryDelay),
    FIELD(priceUpdateDelay), FIELD(productRewards));

using Registry = OfferIapRemoteRewardRegistry;

PerRun<Ref<IAPManager>> IAPManager::Instance;

PurchaseQaStatus& IAPManager::Qa() {
    static PerRun<PurchaseQaStatus> status;
    return *status;
}

// ---- life

void IAPManager::OnWake() {
    if (Instance) {
        LogInfo("IAPManager: Another instance already exists, destroying this one");
        return object->Destroy();
    }
    Instance = this;
    _purchaseValidator = std::make_shared<GlimraPurchaseValidator>();
    object->KeepAcrossScenes();
    TakeBackWhatIsOwned();
    Scenes::activeSceneChanged->Add(this, &IAPManager::OnActiveSceneChanged);
}

void IAPManager::OnStart() {
    if (Instance != this) return;
    try {
        Dravik::RegisterIAPListener(this);
    } catch (const std::exception&) {
        LogCaughtException(this, "******** Error IAP ********");
    }
    if (NoAds()) Dravik::EnablePremium();
}

void IAPManager::OnDestroy() {
    if (!_purchaseValidator) return;  // a second one
    _purchaseValidator->Dispose();
    LogInfo("Unregistering IAPManager instance");
    Dravik::UnregisterIAPListener(this);
    Instance = nullptr;
}

// What waited for the remote settings can be delivered now; an offer's popup that went with the old scene can't
// claim its reward any more, nor hear the answer to a payment that is still open: that one ends like any other.
void IAPManager::OnActiveSceneChanged(Scene*) {
    OfferIapContext::ClearAttempt();
    if (OfferIapContext::HasPendingGrant()) GrantPendingOfferProductIfAny();
    if (!_verifiedUndelivered.empty()) ScheduleVerifiedPurchaseReplay();
}

bool IAPManager::NoAds() { return Preferences::GetInt(NO_ADS_KEY) == 1; }

bool IAPManager::IsInitialized() {
    return IsInitializingDravik = Dravik::GetIAPStatus().iapInitializationState == IAPInitializationState::Initialized;
}

void IAPManager::OnInitializationStateChanged(const IdentifiedIAPStatus& identified) {
    if (identified.identifier != StoreIdentifier::Default) return;
    const IAPInitializationState state = identified.status.iapInitializationState;
    LogInfo("[IAPManager] The store is {0}", EnumName(state));
    if (state == IAPInitializationState::Initialized) return OnInitializeSuccess();
    _isStoreReadyHandled = false;
    if (state == IAPInitializationState::Disabled || state == IAPInitializationState::InitializationFailed)
        IsInitializingDravik = false;
}

void IAPManager::OnInitializeSuccess() {
    IsInitializingDravik = true;
    RetryPendingPurchasesAfterEconomyHydration();
    if (!std::exchange(_isStoreReadyHandled, true)) AnnouncePrices();  // the SDK says it twice
}

// ---- what products bring

void IAPManager::SetNewProducts(const std::string& shopJson) {
    try {
        std::optional<ProductShop> shop = FromJson<ProductShop>(shopJson);
        if (shop && !shop->productRewards.empty()) {
            productRewards = std::move(shop->productRewards);
            return;
        }
    } catch (const std::exception&) {
    }
    LogError("Error Json");
}

const ProductReward* IAPManager::GetProductByID(const std::string& productId) const {
    const auto row = std::ranges::find(productRewards, productId, &ProductReward::productId);
    return productId.empty() || row == productRewards.end() ? nullptr : &*row;
}

// A product of the new shop without a row of its own brings what its forerunner did.
const ProductReward* IAPManager::FindRowOrOldRow(const std::string& productId) const {
    const ProductReward* row = GetProductByID(productId);
    if (row || !productId.starts_with("new_")) return row;
    return GetProductByID(
        productId == ProductCatalogue::OnceStarterPack ? ProductCatalogue::StarterPack : productId.substr(4));
}

static void EnsureOfferRemoteRegistryFallbackIfEmpty() {
    if (Registry::IsLoaded()) return;
    const std::string json = Registry::LoadDefaultJsonFromResources();
    if (json.empty()) return;
    Registry::SetSourceAsRuntimeResourcesFallback();
    Registry::ApplyFromJson(json);
}

static std::optional<ProductReward> BuildProductRewardFromRemote(const OfferIapRemoteRewardRow* row) {
    if (!row) return std::nullopt;
    const ProductReward reward{row->productId, row->coinAmount, row->extraSlotAmount, row->moveBlockedBucketAmount,
        row->fillABucketAmount, row->lifeMinute, row->grantsNoAds};
    return reward.IsAnything() ? std::optional(reward) : std::nullopt;
}

std::optional<ProductReward> IAPManager::GetProductReward(const std::string& productId) const {
    if (const ProductReward* row = FindRowOrOldRow(productId)) {
        if (row->productId != productId) LogInfo("[IAPManager] {0} takes the reward of {1}", productId, row->productId);
        return *row;
    }
    if (!OfferIapIds::IsManagedOfferProduct(productId)) return std::nullopt;
    EnsureOfferRemoteRegistryFallbackIfEmpty();
    return BuildProductRewardFromRemote(Registry::TryGet(productId));
}

// The master's own row counts only where the tiers have no amounts.
std::optional<ProductReward> IAPManager::BuildBuyAllMasterVisualSnapshot() const {
    ProductReward sum{.productId = OfferIapIds::BuyAllMaster};
    for (const char* tierId : {OfferIapIds::BuyAll1, OfferIapIds::BuyAll2, OfferIapIds::BuyAll3}) {
        const ProductReward tier = GetProductReward(tierId).value_or(ProductReward());
        for (int ProductReward::* amount :
            {&ProductReward::coinAmount, &ProductReward::extraSlotAmount, &ProductReward::moveBlockedBucketAmount,
                &ProductReward::fillABucketAmount, &ProductReward::lifeMinute})
            sum.*amount = AddCount(sum.*amount, tier.*amount);
        sum.grantsNoAds |= tier.grantsNoAds;
    }
    if (sum.HasAmounts()) return sum;
    std::optional<ProductReward> master = GetProductReward(OfferIapIds::BuyAllMaster);
    if (sum.grantsNoAds) (master ? *master : master.emplace(sum)).grantsNoAds = true;
    return master;
}

std::optional<ProductReward> IAPManager::GetOfferVisualSnapshot(const std::string& productId) const {
    return productId == OfferIapIds::BuyAllMaster ? BuildBuyAllMasterVisualSnapshot() : GetProductReward(productId);
}

bool IAPManager::BringsAnything(const std::string& productId) const {
    if (OfferIapIds::IsEndlessProduct(productId) || ProductCatalogue::IsBoughtForGood(productId)) return true;
    const std::optional<ProductReward> reward = GetOfferVisualSnapshot(productId);
    return reward && reward->IsAnything();
}

bool IAPManager::ShopProductGrantsLifeMinutes(const std::string& productId) const {
    const std::optional<ProductReward> reward = GetProductReward(productId);
    return reward && reward->lifeMinute > 0;
}

bool IAPManager::IsPureCoinReward(const ProductReward& reward) {
    return reward.coinAmount > 0 && !reward.HasBoosters() && reward.lifeMinute <= 0 && !reward.grantsNoAds;
}

std::vector<std::string> IAPManager::ProductIds() {
    std::vector<std::string> ids;
    for (const ProductCatalogue::Entry& product : ProductCatalogue::All()) ids.push_back(product.id);
    return ids;
}

std::string IAPManager::GetProductMaster(const std::string& productId) {
    const ProductCatalogue::Entry* product = ProductCatalogue::Find(productId);
    return product ? product->master : "";
}

Placement IAPManager::ReturnPlacement(const std::string& productId) {
    const ProductCatalogue::Entry* product = ProductCatalogue::Find(productId);
    return product ? product->placement : Placement::shop_coin1;
}

void IAPManager::ValidateCoinPackProductType(const Purchase& purchase) {
    if (IsCoinPackProductId(purchase.productId) && !IsConsumableProduct(purchase))
        LogError(
            "[IAPManager] Coin pack '{0}' is registered as {1} but must be Consumable. Check IAPSettings / store catalog.",
            purchase.productId, EnumName(purchase.productType));
}

// ---- for testers

bool IAPManager::TryGetQaCoinReward(const std::string& productId, int& coinAmount) const {
    // Looking must not load the built-in table.
    const bool isKnown = FindRowOrOldRow(productId) || Registry::IsLoaded();
    const std::optional<ProductReward> reward = isKnown ? GetProductReward(productId) : std::nullopt;
    coinAmount = reward ? reward->coinAmount : 0;
    return reward.has_value();
}

std::string IAPManager::DebugDescribeOfferProductRewardProvenance(const std::string& productId) const {
    if (GetProductByID(productId)) return productId + ": the shop's table";
    if (Registry::TryGet(productId))
        return productId + ": the offers' table (" + Registry::GetLastJsonLoadSourceSummary() + ")";
    return productId + ": no reward";
}
