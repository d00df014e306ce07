#include "app/services/ads/AdsManager.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include "game/flow/SoundManager.h"
#include "sdk/AppServices.h"
#include "sdk/Dravik.h"
#include "sdk/DravikServices.h"
#include <algorithm>

TYPE_TABLE(AdsManager, Component);

PerRun<Ref<AdsManager>> AdsManager::Instance;
PerRun<bool> AdsManager::debugOverrideAvailabilityCheck, AdsManager::debugMockedAvailabilityResult;

namespace {
constexpr int mostStoredInterstitials = 15;

// Whoever waits for the ad's end must hear of it, also without sound.
void ResumeSound() try {
    if (SoundManager::instance) SoundManager::instance->ResumeSoundAfterDelay(0.2f);
} catch (...) {
    LogCaughtException(nullptr, "AdsManager");
}

bool Refuse() {
    BusSystem::CallInterstitialDone(false);
    return false;
}

bool IsOffline() {
    const auto network = DravikServices::TryGet<IConnectivityService>();
    return network && network->CurrentState() != NetworkState::Connected;
}
}

void AdsManager::OnWake() {
    if (Instance) return;
    Instance = this;
    LoadInstallTime();
    totalShownInterstitial = std::clamp(Preferences::GetInt(SHOWN_INTERS_KEY), 0, mostStoredInterstitials);
    ListenToSdk();
    LoadRVCounts();
}

void AdsManager::LoadInstallTime() {
    const auto store = [](DateTime time) {
        Preferences::SetText(INSTALL_TIME_KEY, PersistentDateTimeUtility::FormatUtc(time));
    };
    const DateTime now = DateTime::UtcNow();
    if (!Preferences::HasKey(INSTALL_TIME_KEY)) store(now);
    DateTime installed;
    bool wasLegacyFormat = false;
    if (!PersistentDateTimeUtility::TryLoadUtc(Preferences::GetText(INSTALL_TIME_KEY), installed, wasLegacyFormat))
        installed = now;
    else if (installed > now) store(installed = now);  // by a clock that was ahead: no ad would come for as long
    else if (wasLegacyFormat) store(installed);
    installTime = installed.As(DateKind::Utc).UnixSeconds();
}

// ---- whether an ad may come

bool AdsManager::NoAds() { return Preferences::GetInt(NO_ADS_KEY) == 1; }
bool AdsManager::IsInterstitialSuppressedByEntitlement() {
    return NoAds() || Dravik::IsPremiumOrHasOngoingSubscriptions();
}

bool AdsManager::IsInterstitialReadyForShow() {
    if (*debugOverrideAvailabilityCheck) return *debugMockedAvailabilityResult;
    return Dravik::IsInterstitialAvailable() && Dravik::AreInterstitialDisplayConditionsMet();
}

bool AdsManager::QueryRewardedVideoAvailability() {
    return *debugOverrideAvailabilityCheck ? *debugMockedAvailabilityResult : Dravik::IsRewardedVideoAvailable();
}

bool AdsManager::IsDayZero() {
    defBetweenTimes = int32_t(DateTime::UtcNow().UnixSeconds() - installTime);
    const InitializeManager* hub = InitializeManager::instance;
    return defBetweenTimes < (hub ? hub->remoteValues.MaxSecondsToStartInter : RemoteValues().MaxSecondsToStartInter);
}

bool AdsManager::IsInterstitialDue() {
    const bool isSuppressed = IsInterstitialSuppressedByEntitlement();
    LogInfo("- TryShowInterstitial suppressed = {0}", isSuppressed);
    if (isSuppressed) return false;

    const bool isDayZero = IsDayZero();
    LogInfo("- TryShowInterstitial IsDayZero = {0} def = {1}", isDayZero, defBetweenTimes);
    const InitializeManager* hub = InitializeManager::instance;
    const GameManager* game = GameManager::instance;
    if (isDayZero || !hub || !game || game->level < hub->remoteValues.MaxLevelToStartInter) return false;

    LogInfo("- TryShowInterstitial Second > 60");
    const double now = Time::RealSinceStart();
    if (now - lastInterstitialTime < hub->remoteValues.InterstitialIntervalSeconds) return false;

    const int cooldown = hub->adFrequencyConfiguration.delayInSecondsBetweenRewardedVideoAndInterstitial;
    LogInfo("- TryShowInterstitial Cooldown > {0}", cooldown);
    if (now - lastRVTime < cooldown) return false;

    if (IsOffline()) {
        LogInfo("- TryShowInterstitial blocked — No Internet Connection.");
        return false;
    }
    if (!IsInterstitialReadyForShow()) {
        LogInfo("- TryShowInterstitial blocked — Interstitial not ready/cached.");
        return false;
    }
    return true;
}

// ---- interstitials

bool AdsManager::TryShowInterstitial(const std::string& type) {
    if (IsPending(PendingAdKind::Interstitial)) return false;       // the event would end the wait for that one
    if (IsAdPending()) return Refuse();
    if (GaveWayToFailsafe("TryShowInterstitial")) return false;
    if (!IsInterstitialDue()) return Refuse();
    LogInfo("- TryShowInterstitial scheduling pre-check / load poll");
    try {
        BeginInterstitialDisplay(type);
        return true;
    } catch (...) {
        LogInfo("AdsManager TryShowInterstitial Exception");
        AbortPendingInterstitialForFailsafe();
        ResumeSound();
        return Refuse();
    }
}

bool AdsManager::GaveWayToFailsafe(const char* step) {
    if (!InterstitialFailsafeRunner::IsBypassedByTimeout()) return false;
    LogWarning("[AdsManager] {0} blocked — failsafe timeout already consumed this flow.", step);
    AbortPendingInterstitialForFailsafe();
    return true;
}

void AdsManager::BeginInterstitialDisplay(const std::string& type) {
    if (GaveWayToFailsafe("BeginInterstitialDisplay")) return;
    lastFSType = type;
    ArmAdSession([this](bool success) { OnInterstitialEnded(success); }, PendingAdKind::Interstitial);
    LaunchOrPoll();
}

void AdsManager::LaunchNativeInterstitialShow() {
    if (!IsAdPending() || adNativeShowInitiated) return;
    if (GaveWayToFailsafe("LaunchNativeInterstitialShow") || TrySuppressPendingInterstitialForEntitlement()) return;
    HideAdLoadingOverlay();
    adNativeShowInitiated = true;
    if (TryBeginQaMockAdShow()) return;
    if (adBreakCanvas) adBreakRoutine = ShowAdBreak();
    else InvokeNativeInterstitialShow();
}

Routine AdsManager::ShowAdBreak() {
    OpenAdBreak(true);
    co_await UnscaledSeconds(1);
    InvokeNativeInterstitialShow();
    co_await UnscaledSeconds(0.1);
    CloseAdBreak();
}

void AdsManager::InvokeNativeInterstitialShow() {
    if (!IsAdPending() || !adNativeShowInitiated) return;
    if (GaveWayToFailsafe("InvokeNativeInterstitialShow")) return;
    if (TrySuppressPendingInterstitialForEntitlement() || TryBeginQaMockAdShow()) return;
    try {
        Dravik::ShowInterstitial(CloseReporter(), false, lastFSType);
    } catch (const std::exception& error) {
        LogError("[AdsManager] ShowInterstitial exception: {0}", error.what());
        QueueAdCloseOnMainThread(false, false);
    }
}

void AdsManager::OnInterstitialEnded(bool success) {
    if (success) {
        Preferences::SetInt(SHOWN_INTERS_KEY, std::min(++totalShownInterstitial, mostStoredInterstitials));
        lastInterstitialTime = Time::RealSinceStart();
    }
    ResumeSound();
    BusSystem::CallInterstitialDone(success);
}

// ---- rewarded videos

void AdsManager::ShowRewardedVideo(Callback<void(bool)> onComplete, const std::string& type) {
    if (IsAdPending()) {
        if (onComplete) onComplete(false);
        return;
    }
    pendingRewardedType = type;
    const auto finish = [this, onComplete](bool success) {
        ResumeSound();
        lastRVTime = Time::RealSinceStart();
        if (onComplete) onComplete(success);
    };
    ArmAdSession(finish, PendingAdKind::RewardedVideo);
    try {
        LaunchOrPoll();
    } catch (const std::exception& error) {
        LogInfo("AdsManager ShowRewardedVideo Exception: {0}", error.what());
        QueueAdCloseOnMainThread(false, true);
    }
}

// It takes a moment to appear. A press meanwhile could answer what it was asked for, and it would bring nothing.
void AdsManager::LaunchNativeRewardedShow(const std::string& type) {
    if (!IsAdPending() || adNativeShowInitiated) return;
    HideAdLoadingOverlay();
    OpenAdBreak(false);
    adNativeShowInitiated = true;
    if (TryBeginQaMockAdShow()) return;
    silentVideoRoutine = GiveUpSilentVideo();
    Dravik::ShowRewardedVideo(CloseReporter(), type);
}
