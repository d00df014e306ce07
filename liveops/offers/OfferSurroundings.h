#pragma once
#include "engine/base/Event.h"
#include "engine/fwd.h"
#include "liveops/offers/OfferPopupKind.h"
#include <string>

struct OfferPopupConfig;

// What the scheduler and the screens of the offers ask of the rest of the game; any service may be missing.
namespace Offers {
const OfferPopupConfig* Config();
bool IsMainMenu();
bool IsPurchaseOpen();                          // an offer is at the store, or paid and not yet claimed
bool OwnsNoAds();
std::string StorePrice(const std::string& productId);  // empty until the store has one
void AskForBattlePassChain();                   // the popups that waited for an offer may come now
void ApplyFont(Label* label);                   // of the player's language
void SetActive(Object* object, bool isActive);
void SetActive(Component* component, bool isActive);    // its object
std::string RemainingText(OfferCampaignTrack track, const std::string& fallback);
bool IsDue(double& nextAt, float seconds);      // once in so many unscaled seconds

// Subscribes once, or not at all.
template <class AnyEvent, class T, class Method> void Listen(bool isOn, AnyEvent& event, T* listener, Method method) {
    event.Remove(listener, method);
    if (isOn) event.Add(listener, method);
}
}
