/*
 * Keeps two answers to what time it is. Trusted time is the last server sample plus what the
 * monotonic clock has run since; UtcNow is the device's clock plus the difference measured against
 * the server and the testers' offset. Samples come from a caller or from the Date header of a web
 * request, go through one function that renews both answers, and are then announced by
 * OnServerTimeResynced. The testers' offset is kept in the preferences and read when first needed.
 */
#include "liveops/foundation/OfferPopupTime.h"

#include "app/startup/InitializeManager.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Http.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/season_pass/PassTimer.h"
#include <algorithm>
#include <limits>
#include <optional>

RECORD_TABLE(ServerTimeSettings, FIELD(address));
TYPE_TABLE(ServerTimeAppLifecycle, Component);

PerRun<Event<>> OfferPopupTime::OnServerTimeResynced;
PerRun<Event<>> OfferPopupTime::OnDebugTimeChanged;

namespace {

constexpr const char* PrefDebugOffsetSeconds = "OfferPopup_DebugOffsetSeconds";
constexpr int64_t DefaultHttpSyncCooldownSeconds = 6 * 3600;
constexpr int64_t TrustedRetryCooldownSeconds = 30;
constexpr double RequestTimeoutSeconds = 5;

struct Clock {
    struct Sample {
        int64_t unixSeconds, monotonicTicks;
    };
    std::optional<Sample> trusted;
    TimeSpan serverOffset;                      // server's time minus the device's
    DateTime lastAttemptUtc;                    // of the device clock
    std::optional<int64_t> lastAttemptTicks;    // monotonic
    bool isSyncing = false;
    std::optional<int64_t> debugOffsetSeconds;  // none until read
};
PerRun<Clock> liveClock;

DateTime WithinYears(int64_t ticks) {
    static const int64_t last = DateTime(9999, 12, 31, 23, 59, 59).Ticks();
    return DateTime(std::clamp<int64_t>(ticks, 0, last), DateKind::Utc);
}

void TakeSample(DateTime serverUtc) {
    liveClock->trusted = {serverUtc.UnixSeconds(), Time::MonotonicTicks()};
    liveClock->serverOffset = serverUtc - DateTime::UtcNow();
}

Task<void> SyncOffsetFromHttpDateAsync(std::string address) {
    HttpRequest request{.method = "HEAD", .address = address, .timeout = RequestTimeoutSeconds};
    const double sentAt = Time::RealSinceStart();
    bool hasSample = false, hasSlept = false;
    try {
        auto task = Http::Send(request);
        const HttpResponse response = co_await task;
        // The phone went to sleep meanwhile, and the answer may be as old as that.
        hasSlept = Time::RealSinceStart() - sentAt > 2 * RequestTimeoutSeconds;
        // With a timeout of 5 seconds, more than 10 between sending and answer counts as sleep.
        // This is asked first, so that a late date is never taken, however good the answer looks
        // otherwise.
        if (hasSlept) LogInfo("[OfferPopupTime] The server's time came too late and is asked for again.");
        else if (!response.status) LogWarning("[OfferPopupTime] Server time sync failed: {0}", response.error);
        else if (response.IsSuccess() && StartsWithIgnoringCase(response.address, "https://") &&
                 !response.Header("Date").empty()) {
            // The address checked is that of the answer, so a page reached over plain HTTP sets
            // nothing. An exception here ends in the catch with hasSample still false.
            TakeSample(DateTime::Parse(response.Header("Date")).ToUtc());
            hasSample = true;
        }
    } catch (const std::exception& error) {
        LogWarning("[OfferPopupTime] Server time sync failed: {0}", error.what());
    }
    // Cleared before the lines below, and after a failure too: RequestServerTimeSync turns even a
    // forced request away while this is set, and the repeat after a sleep would be lost.
    liveClock->isSyncing = false;
    if (hasSample) OfferPopupTime::OnServerTimeResynced->Raise();
    if (hasSlept) OfferPopupTime::RequestServerTimeSync(true);
}

// The new offset is in place and saved before anyone is told, so listeners already read the moved
// time. At zero the key is deleted rather than stored, as a missing one reads as 0.
void ChangeDebugOffset(int64_t seconds) {
    liveClock->debugOffsetSeconds = seconds;
    if (seconds) Preferences::SetText(PrefDebugOffsetSeconds, std::to_string(seconds));
    else Preferences::DeleteKey(PrefDebugOffsetSeconds);
    Preferences::Save();
    LiveOpsScheduleManager::TryResetJourneyRacePresentationOffset();
    OfferPopupTime::OnDebugTimeChanged->Raise();
    OfferPopupTime::OnServerTimeResynced->Raise();
}

}

int64_t OfferPopupTime::AddSaturated(int64_t a, int64_t b) {
    int64_t sum;
    if (!__builtin_add_overflow(a, b, &sum)) return sum;
    // A sum overflows only if both have the same sign, so that of a tells the direction: the
    // largest value plus 1 stays the largest, the smallest minus 1 the smallest.
    return a > 0 ? std::numeric_limits<int64_t>::max() : std::numeric_limits<int64_t>::min();
}

int64_t OfferPopupTime::CalculateTrustedUnixSeconds(
    int64_t sampleUnixSeconds, int64_t elapsedTicks, int64_t ticksPerSecond) {
    // Only whole seconds are added: from 2'000'000'000, 29 ticks at 10 a second give
    // 2'000'000'002. Without progress, or with a tick rate below 1, the sample is returned as it
    // is, which also avoids a division by zero.
    return elapsedTicks < 1 || ticksPerSecond < 1 ? sampleUnixSeconds
                                                  : sampleUnixSeconds + elapsedTicks / ticksPerSecond;
}

int64_t OfferPopupTime::CalculateQaAdjustedUnixSeconds(int64_t unixSeconds, int64_t offsetSeconds) {
    constexpr int64_t year1 = -62'135'596'800, endOfYear9999 = 253'402'300'799;
    return std::clamp(AddSaturated(unixSeconds, offsetSeconds), year1, endOfYear9999);
}

// ---- reading

DateTime OfferPopupTime::UtcNow() {
    // This is 316'224'000'000 seconds. An offset saturated at the limit of int64_t would overflow
    // when multiplied by TicksPerSecond, so it is cut down first, and WithinYears does the exact
    // clamping.
    const int64_t secondsMost = 10'000 * int64_t(366) * 86400;  // more would leave the calendar anyway
    const int64_t debugSeconds = std::clamp(DebugOffsetSecondsTotal(), -secondsMost, secondsMost);
    return WithinYears(
        DateTime::UtcNow().Ticks() + liveClock->serverOffset.Ticks() + debugSeconds * TimeSpan::TicksPerSecond);
}

bool OfferPopupTime::TryGetTrustedUnixNowSeconds(int64_t& unixSeconds) {
    const auto& sample = liveClock->trusted;
    unixSeconds = sample ? CalculateTrustedUnixSeconds(sample->unixSeconds,
                               Time::MonotonicTicks() - sample->monotonicTicks, TimeSpan::TicksPerSecond)
                         : 0;
    return sample.has_value();
}

bool OfferPopupTime::TryGetLiveOpsUnixNowSeconds(int64_t& unixSeconds) {
    const bool isTrusted = TryGetTrustedUnixNowSeconds(unixSeconds);
    if (!CanUseLiveOpsQaTime() || !DebugOffsetSecondsTotal()) return isTrusted;
    // With a testers' offset in force there is an answer even without a sample: trusted time plus
    // the offset, or else UnixNowSeconds, which already contains the offset and must not get it
    // twice.
    unixSeconds = isTrusted ? CalculateQaAdjustedUnixSeconds(unixSeconds, DebugOffsetSecondsTotal()) : UnixNowSeconds();
    return true;
}

DateTime OfferPopupTime::OfferUtcNow() {
    int64_t now;
    return TryGetLiveOpsUnixNowSeconds(now) ? DateTime::FromUnixSeconds(now) : UtcNow();
}

bool OfferPopupTime::HasServerOffset() { return liveClock->serverOffset != TimeSpan(); }
bool OfferPopupTime::IsTrustedTimeOnItsWay() { return liveClock->isSyncing && !liveClock->trusted; }

// ---- asking for the time

void OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(int64_t serverUnixSeconds, std::string_view) {
    if (serverUnixSeconds < 1) return;
    try {
        TakeSample(DateTime::FromUnixSeconds(serverUnixSeconds));
        OnServerTimeResynced->Raise();
    } catch (const std::exception& error) {
        LogWarning("[OfferPopupTime] ApplyAuthoritativeServerUnixSeconds: {0}", error.what());
    }
}

void OfferPopupTime::RequestServerTimeSync(bool force) {
    Clock& state = liveClock.Get();
    const DateTime now = DateTime::UtcNow();
    if (state.isSyncing || (!force && (now - state.lastAttemptUtc).TotalSeconds() < DefaultHttpSyncCooldownSeconds))
        return;
    // The attempt is noted before the address is looked up, so a game without one also waits out
    // the cooldowns.
    state.lastAttemptUtc = now;
    state.lastAttemptTicks = Time::MonotonicTicks();
    const ServerTimeSettings* settings = LoadAsset<ServerTimeSettings>("ServerTime");
    if (!settings || settings->address.empty()) return;
    // Set before the task starts, since the task clears it at its end; set afterwards, it could
    // stay on and block every later sync.
    state.isSyncing = true;
    SyncOffsetFromHttpDateAsync(settings->address).Forget("server time");
}

void OfferPopupTime::EnsureTrustedServerSyncStarted() {
    const Clock& state = liveClock.Get();
    if (state.trusted || state.isSyncing) return;
    // An attempt 29 seconds ago stops this, one 30 seconds ago doesn't. The request is forced
    // because the six-hour limit would otherwise turn it away.
    if (state.lastAttemptTicks &&
        Time::MonotonicTicks() - *state.lastAttemptTicks < TrustedRetryCooldownSeconds * TimeSpan::TicksPerSecond)
        return;
    RequestServerTimeSync(true);
}

// The player may have changed the device's clock while away, and there may be no network now.
void ServerTimeAppLifecycle::OnFocus(bool focused) {
    if (int64_t now; focused && OfferPopupTime::TryGetTrustedUnixNowSeconds(now))
        liveClock->serverOffset = DateTime::FromUnixSeconds(now) - DateTime::UtcNow();
}
void ServerTimeAppLifecycle::OnPause(bool paused) {
    if (paused) return;
    // The sample at hand corrects the offset at once; the request after it may fail or take its
    // time.
    OnFocus(true);
    OfferPopupTime::RequestServerTimeSync(true);
}

// ---- testers

bool OfferPopupTime::CanUseLiveOpsQaTime() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub && hub->isDebuggerActive;
}

int64_t OfferPopupTime::DebugOffsetSecondsTotal() {
    auto& offset = liveClock->debugOffsetSeconds;
    if (!offset) {
        int64_t saved = 0;
        TryParseInt(Preferences::GetText(PrefDebugOffsetSeconds, "0"), saved);
        offset = saved;
    }
    return *offset;
}

void OfferPopupTime::DebugAddOffsetSeconds(int64_t seconds) {
    // Adding 0 does nothing and raises no event, whereas a reset raises them even when the offset
    // is 0 already.
    if (seconds) ChangeDebugOffset(AddSaturated(DebugOffsetSecondsTotal(), seconds));
}
void OfferPopupTime::DebugResetTimeOffset() { ChangeDebugOffset(0); }

std::string OfferPopupTimerFormatting::FormatRemainingSeconds(int64_t seconds, std::string_view fallback) {
    if (seconds < 1) return std::string(fallback.empty() ? DefaultFallback : fallback);
    return GlimraPass::PassTimer::FormatTime(TimeSpan::FromSeconds(double(seconds)));
}
