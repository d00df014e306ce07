#pragma once
#include "engine/base/DateTime.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// The clock of everything that is timed or paid: event windows, offers, seasons, days. It trusts a server's
// time, moved on by the monotonic clock, so that a changed device clock changes nothing. Main thread only.
class OfferPopupTime {
public:
    // Live-ops time: trusted, and moved by the testers' offset while testers are let in. False until it is trusted.
    static bool TryGetLiveOpsUnixNowSeconds(int64_t& unixSeconds);
    static DateTime OfferUtcNow();  // the same, else UtcNow
    static int64_t OfferUnixNowSeconds() { return OfferUtcNow().UnixSeconds(); }

    static bool TryGetTrustedUnixNowSeconds(int64_t& unixSeconds);  // never with the testers' offset
    static DateTime UtcNow();  // device clock, corrected by the last sample; always with the testers' offset
    static int64_t UnixNowSeconds() { return UtcNow().UnixSeconds(); }
    static bool HasServerOffset();
    // A server has been asked, and there is no trusted time yet: for a moment nothing need end by the device's clock.
    static bool IsTrustedTimeOnItsWay();

    // Where the time comes from. A sync asks a web server for it and is never waited for.
    static void ApplyAuthoritativeServerUnixSeconds(int64_t serverUnixSeconds, std::string_view source);
    static void RequestServerTimeSync(bool force);  // without force only every six hours
    static void EnsureServerSyncStarted() { RequestServerTimeSync(false); }
    static void EnsureTrustedServerSyncStarted();  // until there is a trusted time; tries every half minute
    static PerRun<Event<>> OnServerTimeResynced;  // also after every change of the testers' offset

    // For testers; kept over restarts.
    static bool CanUseLiveOpsQaTime();
    static int64_t DebugOffsetSecondsTotal();
    static void DebugAddOffsetSeconds(int64_t seconds);
    static void DebugSkipDays(int days) { DebugAddOffsetSeconds(days * int64_t(86400)); }
    static void DebugSkipHours(int hours) { DebugAddOffsetSeconds(hours * int64_t(3600)); }
    static void DebugSkipMinutes(int minutes) { DebugAddOffsetSeconds(minutes * int64_t(60)); }
    static void DebugResetTimeOffset();
    static PerRun<Event<>> OnDebugTimeChanged;

    static int64_t CalculateTrustedUnixSeconds(int64_t sampleUnixSeconds, int64_t elapsedTicks, int64_t ticksPerSecond);
    // Stays within years 1 to 9999.
    static int64_t CalculateQaAdjustedUnixSeconds(int64_t unixSeconds, int64_t offsetSeconds);
    static int64_t AddSaturated(int64_t a, int64_t b);
};

// Where the clock asks for the time: any HTTPS page whose answer has a date. From content/settings.
struct ServerTimeSettings {
    std::string address;  // none: the device never asks
};

// Countdown texts of offers.
struct OfferPopupTimerFormatting {
    static constexpr const char* DefaultFallback = "--";
    // The fallback when nothing remains.
    static std::string FormatRemainingSeconds(int64_t seconds, std::string_view fallback = "");
};

// Holds the device's clock against the trusted time whenever the player comes back to the game, and asks for that anew.
// On the object of InitializeManager.
class ServerTimeAppLifecycle : public Component {
protected:
    void OnFocus(bool focused) override;
    void OnPause(bool paused) override;
};
