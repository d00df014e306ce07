#include "app/services/shop_ui/ProductItemUI.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/flow/BusSystem.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/offers/OfferBoosterIconResolver.h"
#include "liveops/offers/OfferPopupLocalization.h"

TYPE_TABLE(ProductItemUI, Component, FIELD(productID), FIELD(coinText), FIELD(lifeText), FIELD(extraText),
    FIELD(moveText), FIELD(fillText), FIELD(extraImg), FIELD(moveImg), FIELD(fillImg), FIELD(useSpaceInCoin),
    FIELD(sendsAllHome), FIELD(hidesWhatIsLacking), METHOD(BuyProduct));

void ProductItemUI::OnWake() {
    if (!IAPManager::Instance) return;
    IAPManager::Instance->OnPurchaseStarted.Add(this, &ProductItemUI::OnPurchaseStarted);
    IAPManager::Instance->OnProductPurchaseResult.Add(this, &ProductItemUI::OnPurchaseResult);
}

void ProductItemUI::OnEnable() {
    BusSystem::OnLocalizationChange->Add(this, &ProductItemUI::OnLocalizationChanged);
    RefreshProductTexts();
}

void ProductItemUI::OnDisable() {
    BusSystem::OnLocalizationChange->Remove(this, &ProductItemUI::OnLocalizationChanged);
}

std::string ProductItemUI::ReturnMinuteLife(int minutes) {
    return minutes < 60 ? OfferPopupLocalization::FormatInfiniteLifeMinutes(minutes, "m")
                        : std::to_string(minutes / 60) + Texts::Find("UIs", "h (Hour)", "h");
}

void ProductItemUI::Write(Label* label, const std::string& text) const {
    if (!label) return;
    label->SetText(text);
    if (hidesWhatIsLacking) label->object->Parent()->SetActive(!text.empty());
}

void ProductItemUI::RefreshProductTexts() {
    const IAPManager* store = IAPManager::Instance;
    if (!store || productID.empty()) return;
    if (!store->BringsAnything(productID)) return object->SetActive(false);     // it isn't for sale
    const ProductReward* row = store->FindRowOrOldRow(productID);
    const ProductReward product = row ? *row : ProductReward();         // without one it brings no ads alone
    const int coins = product.coinAmount;
    Write(coinText, coins < 1        ? ""
                    : useSpaceInCoin ? Replace(Format("{0:N0}", coins), ",", " ")
                                     : std::to_string(coins));
    Write(lifeText, ReturnMinuteLife(product.lifeMinute));
    Label* const amounts[] = {extraText, moveText, fillText};
    Image* const icons[] = {extraImg, moveImg, fillImg};
    for (int slot = 0; slot < ProductReward::BoosterSlots; slot++) {
        const int amount = product.BoosterAmount(slot);
        Write(amounts[slot], amount < 1 ? "" : Format("{0}x", amount));
        if (Image* icon = icons[slot]) icon->sprite = OfferBoosterIconResolver::Resolve(slot, icon->sprite);
    }
    ApplyAddSlotIconOverride();
}

void ProductItemUI::ApplyAddSlotIconOverride() { ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(object); }

void ProductItemUI::BuyProduct() {
    LogInfo("ProductItemUI: Buying product {0}", productID);
    if (IAPManager::Instance) IAPManager::Instance->BuyProduct(productID);
}

// The card may be gone by the time of the result: a starter bundle is sold once.
void ProductItemUI::OnPurchaseStarted(const std::string& startedId) {
    const float x = object->Position().x;
    isAwaited = startedId == productID && object->IsActive() && x > 0 && x < Display::Size().x;
}

void ProductItemUI::OnPurchaseResult(const std::string& endedId, bool isBought) {
    if (endedId != productID || !std::exchange(isAwaited, false) || !isBought) return;
    const std::optional<ProductReward> bought = IAPManager::Instance->GetProductReward(productID);
    if (!bought) return;
    const Ref<Image> icons[] = {extraImg, moveImg, fillImg};
    for (int slot = 0; slot < ProductReward::BoosterSlots; slot++)
        RewardFlight::Fly(
            BoosterRewardKind(slot), bought->BoosterAmount(slot), icons[slot] ? icons[slot]->object : object);
    if (!sendsAllHome) return;
    RewardFlight::Fly(EventRewardKind::Coins, bought->coinAmount, coinText ? coinText->object : object);
    RewardFlight::Fly(EventRewardKind::EndlessLives, bought->lifeMinute, lifeText ? lifeText->object : object);
    PaidCoins(bought->coinAmount).CountAsTheyLand();
}
