// The ads on the way out of the end panel. None may hold the player: an ad may never appear, or never report back.
#include "game/end_of_level/EndPanel.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/services/shop_ui/NoAdsPanel.h"
#include "engine/base/Log.h"
#include "game/flow/GameManager.h"

// ---- interstitials

void EndPanel::TryShowInterstitial(Callback<void(bool)> done, const std::string& type) {
    StopInterstitialFailsafe();
    interstitialGuard = InterstitialFailsafeRunner::ShowRoutine(
        this, type,
        [this, done](bool wasShown) {
            interstitialGuard = {};
            done(wasShown);
        },
        InterstitialFailsafeRunner::DefaultTimeoutSeconds,
        [] { LogWarning("[EndPanel] Interstitial failsafe: forcing progression after ad timeout."); });
}

void EndPanel::StopInterstitialFailsafe() { InterstitialFailsafeRunner::Abandon(interstitialGuard); }

void EndPanel::OnInterstitialDone(bool isComplete) {
    OfferNoAdsThen(isComplete, [this] { WaitDelayThenRestart(); });
}

// The offer follows the first, third and tenth interstitial that a player ever sees.
void EndPanel::OfferNoAdsThen(bool wasAdShown, Callback<void()> next) {
    const int shown = AdsManager::Instance ? AdsManager::Instance->totalShownInterstitial : 0;
    if (!wasAdShown || !noAdsPanel || AdsManager::NoAds() || (shown != 1 && shown != 3 && shown != 10)) return next();
    afterNoAdsPanel = next;
    noAdsPanel->OnPanelClose.Add(this, &EndPanel::OnNoAdsPanelClosed);
    noAdsPanel->OpenPanel();
}

void EndPanel::OnNoAdsPanelClosed() {
    noAdsPanel->OnPanelClose.Remove(this, &EndPanel::OnNoAdsPanelClosed);
    if (const Callback<void()> next = std::exchange(afterNoAdsPanel, nullptr)) next();
}

Routine EndPanel::WaitDelayThenRestart() {
    co_await NextFrame();
    if (IsSuccessResultScreenActive()) FlyCoinsThenGoOn();
    else
        SpawnCoinAndAnimate([] {
            if (GameManager::instance) GameManager::instance->RestartScene(false);
        });
}

// ---- videos

static bool IsAdPending() { return AdsManager::Instance && AdsManager::Instance->IsAdPending(); }

void EndPanel::ShowRewardedVideoWithFailsafe(Callback<void(bool)> completion, const std::string& placement) {
    StopRewardedFailsafe();
    if (!AdsManager::Instance) return completion(false);
    rewardedCompletion = completion;
    rewardedGuard = WatchRewardedVideo();
    AdsManager::Instance->ShowRewardedVideo(
        [panel = Ref(this), video = ++lastVideo](bool wasSeen) {
            if (panel && panel->lastVideo == video && (wasSeen || !IsAdPending()))
                panel->DeliverRewardedResult(wasSeen);
        },
        placement);
}

// It also frees the screen when the ad has ended without a word for this panel. One that is seen may take its time.
Routine EndPanel::WatchRewardedVideo() {
    const float timeout = *AdsManager::debugOverrideAvailabilityCheck ? 20 : 120;
    float elapsed = 0;
    do {
        co_await UnscaledSeconds(0.5f);
        if (AdsManager::Instance && !AdsManager::Instance->IsAdSeen()) elapsed += 0.5f;
    } while (IsAdPending() && elapsed < timeout);
    if (IsAdPending()) LogWarning("[EndPanel] Rewarded failsafe: forcing callback after ad timeout.");
    DeliverRewardedResult(false);
}

void EndPanel::DeliverRewardedResult(bool rewardGranted) {
    const Callback<void(bool)> completion = rewardedCompletion;
    StopRewardedFailsafe();
    if (completion) completion(rewardGranted);
}

void EndPanel::StopRewardedFailsafe() {
    rewardedGuard.Stop();
    rewardedCompletion = nullptr;
}
