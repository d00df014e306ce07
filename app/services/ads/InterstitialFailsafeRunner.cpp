/*
 * Guards one interstitial at a time, so that its screen gets an answer even if the ad stays
 * silent. The state of the ad is shared by two routines: the owner's, which waits for it to be
 * completed, and the manager's, which counts its time frame by frame. The event on the bus, the
 * time limit and a cancellation all end in Complete, and the first of them takes the ad out of
 * active, so the later ones find nothing to do. A time-out also sets a flag that stays until the
 * next ad begins.
 */
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/services/ads/AdsManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Time.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include <algorithm>

namespace {
using Runner = InterstitialFailsafeRunner;

constexpr float secondsToAppear = 2;            // for an ad that has been reported as seen

// One guarded interstitial.
struct GuardedAd {
    std::string fsType;
    float timeoutSeconds = 0;
    Callback<void(bool)> onComplete;
    Callback<void()> onForcedTimeout;
    // displayObserved stays set once the ad has been seen, which ends the short limit for
    // appearing and starts the long ones.
    bool completed = false, displayObserved = false, wasSceneTapped = false;
    float noDisplayElapsed = 0, callbackWaitElapsed = 0, activeForegroundElapsed = 0;       // seconds with the focus

    bool CountFrame(const AdsManager& ads);     // whether the time is up
};

// Forgets the callbacks when the routine of their owner ends.
struct Listening {
    GuardedAd& ad;
    ~Listening() {
        ad.onComplete = nullptr;
        ad.onForcedTimeout = nullptr;
    }
};

PerRun<std::shared_ptr<GuardedAd>> active;
PerRun<bool> isBypassedByTimeout;

bool GuardedAd::CountFrame(const AdsManager& ads) {
    const bool isShowing = ads.IsInterstitialActuallyShowing();
    displayObserved |= isShowing;
    // Without the focus the ad is probably in front, so no limit moves on; that it was seen has
    // already been noted above.
    if (!ads.HasFocus()) return false;
    const float seconds = std::min(Time::UnscaledDelta(), Runner::MaxTimeoutDeltaSeconds);
    if (!displayObserved) return (noDisplayElapsed += seconds) >= timeoutSeconds;
    activeForegroundElapsed += seconds;
    if (wasSceneTapped) return true;            // and no report has come with the tap that closed the ad
    // Looked at after the check above, so a tap takes effect one frame later and a report that
    // comes with it still wins.
    wasSceneTapped = activeForegroundElapsed > secondsToAppear && AdsManager::IsSceneTapped();
    if (!isShowing) callbackWaitElapsed += seconds;
    return callbackWaitElapsed >= Runner::ActiveInterstitialCallbackTimeoutSeconds ||
           activeForegroundElapsed >= Runner::ActiveInterstitialMaximumForegroundSeconds;
}

void OnInterstitialDone(bool result);

void Complete(bool result, bool dueToTimeout) {
    // Taken out before anything is called, so a callback may start the next ad, and a second end
    // of this one does nothing.
    const std::shared_ptr<GuardedAd> ad = std::exchange(*active, nullptr);
    if (!ad) return;
    ad->completed = true;
    // Removed before the manager is told to drop the ad, so nothing from that can come back here.
    BusSystem::OnInterstitialDone->Remove(&OnInterstitialDone);
    if (dueToTimeout) Runner::EnterTimeoutBypass();
    if (dueToTimeout && ad->onForcedTimeout) ad->onForcedTimeout();
    if (ad->onComplete) ad->onComplete(result);
}

void OnInterstitialDone(bool result) { Complete(result, false); }

// Belongs to the manager, so that a silent ad is still given up when the screen that asked for it is gone.
Routine Watch(AdsManager* ads, std::shared_ptr<GuardedAd> ad) {
    do {
        co_await NextFrame();
        // An ad refused during the call in Begin is already completed here and leaves without
        // being counted.
        if (ad->completed) co_return;
    } while (!ad->CountFrame(*ads));
    LogWarning(
        "[InterstitialFailsafeRunner] Forcing completion (displayObserved={0}, callbackWait={1:F1}s, "
        "activeForeground={2:F1}s, fsType={3}).",
        ad->displayObserved, ad->callbackWaitElapsed, ad->activeForegroundElapsed, ad->fsType);
    Complete(false, true);
}

void Begin(const std::shared_ptr<GuardedAd>& ad) {
    *active = ad;
    *isBypassedByTimeout = false;
    // Both the cleared flag and the listener must be in place before the show: a refusal is told
    // during that call, and under the flag it would be told to nobody.
    BusSystem::OnInterstitialDone->Add(&OnInterstitialDone);
    AdsManager* ads = AdsManager::Instance;
    if (!ads) return Complete(false, false);
    Watch(ads, ad);
    ads->TryShowInterstitial(ad->fsType);       // a refusal comes as the event
}
}

Routine InterstitialFailsafeRunner::ShowRoutine(Component*, std::string fsType, Callback<void(bool)> onComplete,
    float timeoutSeconds, Callback<void()> onForcedTimeout) {
    if (*active || (AdsManager::Instance && AdsManager::Instance->IsAdPending())) {
        // Answered without Begin, so the ad that is running and the flag of the time-out stay as
        // they are.
        if (onComplete) onComplete(false);
        co_return;
    }
    const auto ad = std::make_shared<GuardedAd>(fsType, timeoutSeconds, onComplete, onForcedTimeout);
    // Declared after ad so that it is destroyed first, while the object it refers to still exists.
    const Listening listening{*ad};
    Begin(ad);
    co_await Until([&] { return ad->completed; });
}

// The routine first: told of an end, its owner would lead on to the next scene.
void InterstitialFailsafeRunner::Abandon(Routine& waiting) {
    const Routine owners = std::exchange(waiting, {});
    // With no routine waiting nothing is cancelled, and the time-out flag isn't set either.
    if (!owners) return;
    owners.Stop();
    CancelActive(true);
}

void InterstitialFailsafeRunner::CancelActive(bool dueToTimeout) {
    if (dueToTimeout) EnterTimeoutBypass();
    // Passes false even for a time-out, because the flag is already set and onForcedTimeout is
    // kept for ads that ran out of time by themselves.
    Complete(false, false);
}

void InterstitialFailsafeRunner::EnterTimeoutBypass() {
    // Repeated calls do nothing until Begin clears the flag, so the manager is asked to abort once
    // for each time-out.
    if (std::exchange(*isBypassedByTimeout, true)) return;
    if (AdsManager::Instance) AdsManager::Instance->AbortPendingInterstitialForFailsafe();
}

bool InterstitialFailsafeRunner::IsBypassedByTimeout() { return *isBypassedByTimeout; }

bool LoseInterstitialPolicy::ShouldAttemptLoseFs(int levelLoseCount, const RemoteValues* remoteValues) {
    return remoteValues &&
           (remoteValues->loseFS || std::ranges::count(remoteValues->showLoseFSAtLose, levelLoseCount) > 0);
}

// Without a GameManager the losses count as 0, which loseFS still lets through.
bool LoseInterstitialPolicy::ShouldAttemptFromCurrentGameState() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub &&
           ShouldAttemptLoseFs(GameManager::instance ? GameManager::instance->levelLoseCount : 0, &hub->remoteValues);
}
