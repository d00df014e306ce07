/*
 * Keeps the buttons for rewarded videos in step with the ads: a button can be pressed while a
 * video is ready, and its circle is shown while an ad is pending. AttachToAdButtons picks the
 * buttons by name and gives each a controller, which works from being enabled to being disabled.
 * In that time a poll once a second and the SDK's event for a loaded video keep it up to date.
 */
#include "app/services/ads/MavrinAdButtonController.h"
#include "app/services/ads/AdsManager.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "sdk/Dravik.h"
#include <algorithm>

TYPE_TABLE(MavrinAdButtonController, Component);

namespace {
bool NameHas(const Object* object, std::initializer_list<const char*> parts) {
    return std::ranges::any_of(parts, [&](const char* part) { return ContainsIgnoringCase(object->name, part); });
}

bool IsAdPending() { return AdsManager::Instance && AdsManager::Instance->IsAdPending(); }

// An exception from the SDK is logged and goes no further, so the poll in OnEnable starts, and the
// one in OnDisable stops, even when the SDK fails.
void CallSdk(const char* doing, const auto& call) try { call(); } catch (const std::exception& error) {
    LogError("[MavrinAdButtonController] Error {0}: {1}", doing, error.what());
}
}

// May be called again for the same owner, as a button that has a controller is passed over.
void MavrinAdButtonController::AttachToAdButtons(Component* owner) {
    if (!owner) return;
    for (Button* button : owner->object->GetAllInChildren<Button>(true))
        if (NameHas(button->object, {"watchrv", "buttonrv", "addbutton"}) && !button->Get<MavrinAdButtonController>())
            button->object->AddComponent<MavrinAdButtonController>();
}

void MavrinAdButtonController::OnWake() { button = Get<Button>(); }

void MavrinAdButtonController::OnEnable() {
    CallSdk("subscribing to ad loaded event",
        [this] { Dravik::SubscribeOnRewardedVideoLoaded(this, &MavrinAdButtonController::OnVideoLoaded); });
    pollRoutine = Poll();
    CallSdk("tracking button shown", [this] { Dravik::OnRewardedVideoButtonShown(GetRewardedType()); });
}

void MavrinAdButtonController::OnDisable() {
    CallSdk("unsubscribing from ad loaded event",
        [this] { Dravik::UnSubscribeOnRewardedVideoLoaded(this, &MavrinAdButtonController::OnVideoLoaded); });
    pollRoutine.Stop();
}

Routine MavrinAdButtonController::Poll() {
    for (;;) {
        UpdateState(CheckAdAvailability());
        // In unscaled time, so buttons are still updated while the game is paused by its time
        // scale.
        co_await UnscaledSeconds(1);
    }
}

bool MavrinAdButtonController::CheckAdAvailability() {
    // The override also skips the check for a pending ad, so a mocked result counts even during
    // one.
    return (*AdsManager::debugOverrideAvailabilityCheck || !IsAdPending()) &&
           AdsManager::QueryRewardedVideoAvailability();
}

void MavrinAdButtonController::UpdateState(bool isAdReady) {
    if (button) button->interactable = isAdReady;
    // Searched once, also when nothing is found: a circle that is added later isn't noticed.
    if (!std::exchange(hasAttemptedToFindLoadingCircle, true)) {
        loadingCircle = FindLoadingCircle(object);
        if (!loadingCircle && object->Parent()) loadingCircle = FindLoadingCircle(object->Parent());
    }
    if (loadingCircle) loadingCircle->SetActive(IsAdPending());
}

// Never that of another button.
Object* MavrinAdButtonController::FindLoadingCircle(const Object* below) const {
    for (Object* child : below->Children()) {
        if (EqualsIgnoringCase(child->name, "LoadingCircle")) return child;
        // The controller's own object is a button too, but it must be searched and not skipped.
        if (child != object && child->Get<Button>()) continue;
        if (Object* circle = FindLoadingCircle(child)) return circle;
    }
    return nullptr;
}

std::string MavrinAdButtonController::GetRewardedType() const {
    // The nearest name that fits decides, and within one name the order of the checks does:
    // "FailBooster" gives "FailBoosterReward", because "fail" is tried before "booster".
    for (const Object* named = object; named; named = named->Parent()) {
        if (NameHas(named, {"zerohealth", "lastlife", "life"}))
            return NameHas(named, {"egp"}) ? "WatchLifeRewardAds" : "OneMoreLifeRewardAds";
        if (NameHas(named, {"fail", "endpanel"})) return "FailBoosterReward";
        if (NameHas(named, {"booster"})) return "WatchBoosterAds";
    }
    return "RewardAds";
}
