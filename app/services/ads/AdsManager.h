#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class AdCloseQueue;
struct AdEventAnalyticsInfo;
struct AdShownEventAnalyticsInfo;
struct AdClosedEventAnalyticsInfo;
struct AdShowFailedEventAnalyticsInfo;
struct AdIncident;

// The game's one way to full-screen ads: decides whether one may come, shows one at a time, and tells its end
// once, on the main thread. PuzzleAnalytics adds it at its start, so there is none in the run's first frame.
//
// Only the SDK ends an interstitial that is on the screen: who must not wait for ever uses InterstitialFailsafeRunner.
// A video that is never heard of again is given up here.
class AdsManager : public Component {
public:
    static PerRun<Ref<AdsManager>> Instance;
    static constexpr const char* INSTALL_TIME_KEY = "InstallTime";          // preferences
    static constexpr const char* NO_ADS_KEY = "NoAdsPurchased";
    static constexpr const char* SHOWN_INTERS_KEY = "TotalShownInterstitial";
    static constexpr const char* FS_TYPE_WIN = "winFS";                     // types of interstitials
    static constexpr const char* FS_TYPE_LOSE = "loseFS";
    static constexpr const char* FS_TYPE_EXIT = "exitFS";

    // BusSystem::OnInterstitialDone tells the end, and of most refusals; after false never wait for it.
    bool TryShowInterstitial(const std::string& type);
    // The callback runs once: whether the reward was earned. Who pays it also counts it, see below.
    void ShowRewardedVideo(Callback<void(bool)> onComplete, const std::string& type);

    static bool NoAds();                        // bought
    static bool IsInterstitialSuppressedByEntitlement();
    static bool IsInterstitialReadyForShow();
    static bool QueryRewardedVideoAvailability();
    bool IsDayZero();                           // too soon after the installation for interstitials
    int totalShownInterstitial = 0;

    // ---- today's videos: AdsManager.Caps.cpp. A screen that has paid for one raises its counter and saves.
    int shownBoosterRVCount = 0, shownExtraLifeRVCount = 0, shownExtraLifeRVInGameRVCount = 0;
    int shownFailBoosterRVCount = 0, shownDoubleRewardRVCount = 0;

    void SaveRVCounts();
    void ResetRVCounts();
    static bool ShouldResetRVCounts();
    static int64_t TimeStampToday();            // Unix seconds of the local midnight
    int TotalShownRVCount() const;
    bool CanShowAnyRV() const;
    bool CanShowBoosterRV();  // with its switch and start level; for the others MayOffer adds these
    bool CanShowExtraLifeRV();
    bool CanShowExtraLifeInGameRV();
    bool CanShowFailBoosterRV();
    bool CanShowDoubleRewardRV();
    static bool MayOffer(bool isOn, int startLevel, bool (AdsManager::*canShow)());

    // ---- the ad under way: AdsManager.Session.cpp
    bool IsAdPending() const;  // from the request to its end
    bool IsInterstitialPending() const;         // launched, and not yet over
    bool IsAdSeen() const { return sdkFullscreenAdShowing || appLostFocusDuringAd; }
    bool IsInterstitialActuallyShowing() const;
    bool ShouldSuppressLifeLossOnPause() const;  // the player left for an ad
    bool HasFocus() const { return hasFocus; }
    static bool IsSceneTapped();                // in this frame: no ad lies over it
    void AbortPendingInterstitialForFailsafe();  // nobody hears of its end
    void EnsureNoStaleAdOverlay();

    Ref<Object> adBreakCanvas;  // over the game while an ad loads and until it appears; clear before a video
    Event<> OnAdLoadingOverlayShow, OnAdLoadingOverlayHide;

    // For testers: the second says whether there are ads, and a wait of a second stands for each.
    static PerRun<bool> debugOverrideAvailabilityCheck, debugMockedAvailabilityResult;

    AdsManager();

protected:
    void OnWake() override;
    void OnFrame() override;
    void OnFocus(bool focused) override;
    void OnPause(bool paused) override;
    void OnQuit() override;

private:
    enum class PendingAdKind : int32_t { RewardedVideo, Interstitial };

    void LoadInstallTime();
    void LoadRVCounts();
    bool IsBelowCap(const int& counter, int cap);

    bool IsInterstitialDue();
    void BeginInterstitialDisplay(const std::string& type);
    void LaunchNativeInterstitialShow();
    Routine ShowAdBreak();
    void InvokeNativeInterstitialShow();
    bool GaveWayToFailsafe(const char* step);
    void OnInterstitialEnded(bool success);
    void LaunchNativeRewardedShow(const std::string& type);

    void ListenToSdk();
    void ArmAdSession(Callback<void(bool)> callback, PendingAdKind adKind);
    void LaunchOrPoll();
    bool IsAdLoaded() const;
    void Launch();
    Routine PollAdAvailabilityThenShow();
    bool TrySuppressPendingInterstitialForEntitlement();
    bool TryBeginQaMockAdShow();
    Routine WatchMockAd();
    Callback<void(bool)> CloseReporter() const;
    void QueueAdCloseOnMainThread(bool success, bool forced);
    void CompleteAdCloseOnMainThread(bool success, bool forced, bool rewardGraceExpired);
    Routine WaitForLateReward();
    Routine GiveUpSilentVideo();
    Callback<void(bool)> EndSession();
    void CleanUpForLeaving();
    static void RestoreGameplayAfterAdClose(bool rewardGranted, PendingAdKind adKind);
    void StopAllAdFlowRoutines();
    void ShowAdLoadingOverlay();
    void HideAdLoadingOverlay();
    void OpenAdBreak(bool isSeen);              // else it only takes the touches
    void CloseAdBreak();
    bool IsPending(PendingAdKind adKind) const { return IsAdPending() && pendingAdKind == adKind; }
    void SetOnScreen(const AdEventAnalyticsInfo& ad, bool isOnScreen);
    void OnAdShown(const AdShownEventAnalyticsInfo& ad);
    void OnAdClosed(const AdClosedEventAnalyticsInfo& ad);
    void OnAdShowFailed(const AdShowFailedEventAnalyticsInfo& ad);
    void OnAdBlocked(const AdIncident& incident);

    int64_t installTime = 0;  // Unix seconds
    int defBetweenTimes = 0;  // seconds since then, as IsDayZero last found them
    double lastInterstitialTime = -60, lastRVTime = -60, lastAdClosedTime = -10;  // real seconds of the run

    std::shared_ptr<AdCloseQueue> closeQueue;
    PendingAdKind pendingAdKind = PendingAdKind::RewardedVideo;
    std::string lastFSType, pendingRewardedType = "RewardAds";
    Callback<void(bool)> pendingAdCallback;
    bool adNativeShowInitiated = false;
    bool sdkFullscreenAdShowing = false, appLostFocusDuringAd = false;  // two signs that the ad is seen
    bool wasOnScreen = false;  // by the SDK's word
    bool isWaitingForRewardGrace = false;
    bool hasFocus = true;
    Routine adBreakRoutine, adAvailabilityPollRoutine, mockAdWatchingRoutine, rewardGraceRoutine, silentVideoRoutine;
};
