#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Event.h"
#include "engine/fwd.h"
#include "sdk/ads/AdEvents.h"
#include <exception>
#include <map>
#include <memory>
#include <optional>
#include <typeinfo>

enum class AnalyticsProvider;
struct GameStartedParameters;
struct GameFinishedParameters;
struct ItemTransactionParameters;
struct AnalyticsEvent;
struct IAPStatus;
struct ProductReceivedInfo;
class IIAPListener;
class IPurchaseListener;
class IPurchaseValidator;
namespace Dravik::IAP {
struct Bundle;
}

// What became of the SDK's start.
struct DravikInitCallbackResult {
    bool adsConsentGranted = false, analyticsConsentGranted = false;
    bool isEmbargoCountry = false, isAnalyticsEnforcementEnabled = false;
    std::string countryCode;
    bool analyticsProvidersInitializedSuccessfully = false, adsInitializedSuccessfully = false;
};

// The game's one door to the publisher's SDK: remote configuration, analytics, purchases, ads and
// privacy. Main thread only. Callbacks of ads may come back on another thread, all others don't.
// The SDK starts with the packages and lives as long as the run.
namespace Dravik {

// Handlers are an object and a method, or a free function. The init handler is called once: now, when
// the SDK has already started.
const DravikInitCallbackResult* InitResult();               // none until then
Event<const DravikInitCallbackResult&>& InitFinished();
template <class T, class Base>
void SubscribeOnInitFinishedEvent(T* owner, void (Base::*method)(const DravikInitCallbackResult&)) {
    if (const DravikInitCallbackResult* result = InitResult()) (owner->*method)(*result);
    else InitFinished().Add(owner, method);
}
template <class T, class Base>
void UnSubscribeOnInitFinishedEvent(T* owner, void (Base::*method)(const DravikInitCallbackResult&)) {
    InitFinished().Remove(owner, method);
}

// Remote configuration: the record that the service delivered under its class name, or none, or a new one. After a
// start without a network it is that of the last start.
bool ReadItem(const std::type_info& type, void* record);
template <class T> std::optional<T> GetItem() {
    std::optional<T> item(std::in_place);
    if (!ReadItem(typeid(T), &*item)) item.reset();
    return item;
}
template <class T> T GetItemOrDefault() {
    T item;
    ReadItem(typeid(T), &item);
    return item;
}

// Analytics never fail towards the game. Providers listen to AnalyticsEvents.
void OnGameStarted(const GameStartedParameters& parameters);
void OnGameFinished(const GameFinishedParameters& parameters);
void OnItemTransaction(const ItemTransactionParameters& parameters);
void TrackCustomEventWithContext(const std::string& eventName, const JsonValue& eventContextProperties,
    const std::string& type = "", const std::vector<AnalyticsProvider>& analyticsProviders = {});
void LogException(const std::exception_ptr& exception);
Event<const AnalyticsEvent&>& AnalyticsEvents();

// Purchases; see Purchases.h for their way.
IAPStatus GetIAPStatus();
void RegisterIAPListener(Ref<IIAPListener> listener);
void UnregisterIAPListener(Ref<IIAPListener> listener);
void Purchase(const IAP::Bundle& bundle, std::shared_ptr<IPurchaseValidator> customPurchaseValidator = nullptr);
void RestorePurchases(Callback<void(bool success, const std::string& error)> callback = nullptr);
std::vector<ProductReceivedInfo> GetProducts();
std::string GetLocalizedProductPrice(const std::string& productId);  // empty when the store has none
void SendPendingPurchases(IPurchaseListener& caller);  // offers every unconfirmed purchase again, before it returns
void EnablePremium();  // no ads from now on
bool IsPremiumOrHasOngoingSubscriptions();

// Full-screen ads. A callback runs once, with true when the ad was shown to its end or the reward was
// earned; a rewarded video's false may still be followed by a true within half a second.
bool IsInterstitialAvailable();
bool AreInterstitialDisplayConditionsMet();
void ShowInterstitial(Callback<void(bool)> callback, bool ignoreConditions, const std::string& interstitialType);
bool IsRewardedVideoAvailable();
void ShowRewardedVideo(Callback<void(bool)> callback, const std::string& rewardedType);
void OnRewardedVideoButtonShown(const std::string& rewardedType);
Event<bool>& RewardedVideoLoaded();
template <class... Handler> void SubscribeOnRewardedVideoLoaded(Handler... handler) {
    RewardedVideoLoaded().Add(handler...);
}
template <class... Handler> void UnSubscribeOnRewardedVideoLoaded(Handler... handler) {
    RewardedVideoLoaded().Remove(handler...);
}

// Privacy. The callback runs when the player closes the settings.
void ShowGDPRSettings(Callback<void()> onClosed = nullptr);
Event<>& PrivacyOpened();
Event<>& PrivacyClosed();
template <class... Handler> void SubscribeToOnPrivacyOpened(Handler... handler) { PrivacyOpened().Add(handler...); }
template <class... Handler> void UnsubscribeToOnPrivacyOpened(Handler... handler) {
    PrivacyOpened().Remove(handler...);
}
template <class... Handler> void SubscribeToOnPrivacyClosed(Handler... handler) { PrivacyClosed().Add(handler...); }
template <class... Handler> void UnsubscribeToOnPrivacyClosed(Handler... handler) {
    PrivacyClosed().Remove(handler...);
}
}

// The raw texts of the remote items, by name.
struct OmbrelManager {
    static const std::map<std::string, std::string>& GetItemsJson();
};

struct DravikBehaviour {
    static void OpenDebugger();
};
