#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Callback.h"
#include <string>

struct RemoteValues;

// Shows an interstitial for a screen that waits for it, and lets the screen go on even when the ad never appears
// or never reports back. After such a time-out the AdsManager shows none until the next run begins here.
class InterstitialFailsafeRunner {
public:
    static constexpr float DefaultTimeoutSeconds = 3;                       // until the ad must be seen
    static constexpr float ActiveInterstitialCallbackTimeoutSeconds = 95;  // from its leaving the screen to its report
    static constexpr float ActiveInterstitialMaximumForegroundSeconds = 600;
    static constexpr float MaxTimeoutDeltaSeconds = 0.1f;  // of one frame: a stall isn't the ad's fault

    // A routine of the owner that lasts as long as the ad. onComplete runs once, with false when the ad was refused,
    // cancelled or given up; an owner whose routine was stopped hears nothing more.
    static Routine ShowRoutine(Component* owner, std::string fsType, Callback<void(bool)> onComplete = nullptr,
        float timeoutSeconds = DefaultTimeoutSeconds, Callback<void()> onForcedTimeout = nullptr);
    static void Abandon(Routine& waiting);  // the owner goes: it hears nothing more, and the ad is dropped
    static void CancelActive(bool dueToTimeout);
    static void EnterTimeoutBypass();
    static bool IsBypassedByTimeout();
};

// Whether an interstitial is tried at all after a lost level.
class LoseInterstitialPolicy {
public:
    static bool ShouldAttemptLoseFs(int levelLoseCount, const RemoteValues* remoteValues);
    static bool ShouldAttemptFromCurrentGameState();
};
