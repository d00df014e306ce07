/*
 * Gives the offers short answers about the game around them, such as the scene, the store, the
 * menu, the font and the time left. Several helpers check for a missing manager or object first
 * and then do nothing or return a plain default, so callers needn't repeat those checks.
 */
#include "liveops/offers/OfferSurroundings.h"
#include "app/menu/MainMenu.h"
#include "app/services/purchases/IAPManager.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferPopupStateStore.h"

namespace Offers {
const OfferPopupConfig* Config() { return MainMenuPopupCollision::GetOfferCfg(); }
bool IsMainMenu() { return Scenes::ActiveName() == "MainMenu"; }
bool IsPurchaseOpen() {
    return OfferIapContext::HasPendingOfferAttempt() || OfferIapContext::HasUnclaimedPendingOffer();
}
bool OwnsNoAds() { return IAPManager::Instance && IAPManager::NoAds(); }

std::string StorePrice(const std::string& productId) {
    IAPManager* store = IAPManager::Instance;
    if (!store || !store->IsInitialized() || productId.empty()) return "";
    const std::string price = store->GetProductPriceString(productId);
    // The store's text for no price becomes empty too, so callers have one case to test for.
    return price == IAPManager::NoPriceText ? "" : price;
}

void AskForBattlePassChain() {
    const MainMenu* menu = MainMenu::instance;
    // A menu that is going away or already moving into play must not start the pass check.
    if (!menu || menu->object->IsBeingDestroyed() || menu->IsPlayTransitionInProgress()) return;
    if (IMainMenuFeature* pass = MainMenuPopupCollision::Find(MenuFeature::Pass)) pass->CheckOnMainMenu();
}

void ApplyFont(Label* label) {
    const LocalizationManager* languages = LocalizationManager::Instance;
    if (label && languages) languages->ApplyFontToTMP(label, languages->CurrentLanguage());
}

void SetActive(Object* object, bool isActive) {
    if (object) object->SetActive(isActive);
}
// Switches the whole object that holds the component, not just the component.
void SetActive(Component* component, bool isActive) {
    if (component) component->object->SetActive(isActive);
}

std::string RemainingText(OfferCampaignTrack track, const std::string& fallback) {
    return OfferPopupTimerFormatting::FormatRemainingSeconds(
        OfferPopupStateStore::GetRemainingSeconds(track), fallback);
}

bool IsDue(double& nextAt, float seconds) {
    if (Time::UnscaledNow() < nextAt) return false;
    // Counts from now, not from the old due time, so missed turns aren't made up: with 5 seconds,
    // a call at 12 that was due at 10 sets 17.
    nextAt = Time::UnscaledNow() + seconds;
    return true;
}
}
