/*
 * Keeps a timestamp as an anchor in whole seconds plus the frame seconds counted since. A reset,
 * made at the start and when the network returns, takes the anchor from the device and fills the
 * counter to its limit; the next frame then starts GetServerTime, which tries two date headers and
 * at last the publisher's server. The first readable answer becomes the new anchor through
 * SetSyncedTime. The calendar time of UtcNow is separate: the device's clock plus an optional
 * tester's offset kept in the preferences.
 */
#include "sdk/TrustedTimeService.h"

#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "sdk/AppServices.h"
#include "sdk/LogCategory.h"
#include <cmath>

RECORD_TABLE(TrustedTimeSettings, FIELD(firstAddress), FIELD(secondAddress), FIELD(serverAddress));

// Also the mark of a reset: a counter filled to this value makes the next frame ask, and
// SetSyncedTime knows a pending reset by it.
static constexpr double serverRefreshInSec = 14400;
static constexpr const char* overrideKey = "TrustedTime_overrideDateTime";
static constexpr const char* offsetKey = "TrustedTime_offset";
static constexpr const char* serverTimePath = ":7350/v2/server_time";

std::string ITrustedTimeService::ToString(int64_t timestamp, std::string_view format) {
    return DateTime::FromUnixSeconds(timestamp).ToText(format);
}

std::string ITrustedTimeService::GetRemainingTimeFormatted(int64_t futureTimestamp, std::string_view format) const {
    // The seconds left are formatted as a date just after the Unix epoch, so 3725 become 01:02:05
    // on its first day. HH:mm:ss therefore suits spans under a day; a time already past gives
    // zero.
    return ToString(std::max<int64_t>(0, futureTimestamp - Timestamp()), format);
}

static TimeSpan StoredOffset() {
    double seconds = 0;
    if (!TryParseNumber(Preferences::GetText(offsetKey), seconds)) return {};
    try {
        return TimeSpan::FromSeconds(seconds);
    } catch (const std::exception&) {           // longer than time itself
        return {};
    }
}

TrustedTimeService::TrustedTimeService(std::shared_ptr<IAppLifecycleService> newLifecycle,
    std::shared_ptr<IConnectivityService> newConnectivityService, std::shared_ptr<ITrustedTimeProvider> newProvider,
    TrustedTimeSettings newSources)
    : lifecycle(std::move(newLifecycle)),
      connectivityService(std::move(newConnectivityService)),
      provider(std::move(newProvider)),
      sources(std::move(newSources)) {
    debugOverrideDateTime = Preferences::GetInt(overrideKey) == 1;
    debugCheatOffset = StoredOffset();
    // Called by hand to take the local offset, as LocalNow may be asked before any focus event.
    OnFocusChanged(true);
    ResetTime();
    lifecycle->updated.Add(this, &TrustedTimeService::OnUpdate);
    lifecycle->focusChanged.Add(this, &TrustedTimeService::OnFocusChanged);
    connectivityService->onConnectivityChanged.Add(this, &TrustedTimeService::OnConnectivityChanged);
}

TrustedTimeService::~TrustedTimeService() {
    lifecycle->updated.Remove(this, &TrustedTimeService::OnUpdate);
    lifecycle->focusChanged.Remove(this, &TrustedTimeService::OnFocusChanged);
    connectivityService->onConnectivityChanged.Remove(this, &TrustedTimeService::OnConnectivityChanged);
}

DateTime TrustedTimeService::UtcNow() const {
    const DateTime now = DateTime::UtcNow();
    if (!debugOverrideDateTime) return now;
    const double days = debugCheatOffset.TotalDays();
    // Checked on use, not in SetOffset: 4000 days are stored, then dropped here together with the
    // preference, and the plain time is returned.
    if (std::abs(days) > 3650) {
        CoreLogger::Core().ErrorFormat(
            "[TrustedTime] Time debug offset is too large ({0} years). Resetting to 0.", days / 365);
        const_cast<TrustedTimeService*>(this)->ResetOffset();
    }
    return now + debugCheatOffset;
}

DateTime TrustedTimeService::UtcToLocal(DateTime time) const {
    if (time.Kind() == DateKind::Local) return time;
    // Within these years the offset measured at the last gain of focus applies, whatever the date;
    // outside them DateTime converts.
    if (time < DateTime(2000, 1, 1) || time > DateTime(2200, 1, 1)) return time.ToLocal();
    return (time + localUtcOffset).As(DateKind::Local);
}

void TrustedTimeService::SetSyncedTime(int64_t unixSeconds) {
    // The counter normally stays, as it has run since the request: an answer of 1000 that arrives
    // after 2 s gives 1002. A reset's 14400 would put the timestamp four hours ahead, so that is
    // cleared.
    epochSecs = unixSeconds;
    if (localSecs >= serverRefreshInSec) localSecs = 0;     // a reset's, which the next frame hasn't taken up yet
    trusted = true;
    onServerTimeSynced(unixSeconds);
}

void TrustedTimeService::ResetTime() {
    trusted = false;
    // Anchor and counter cancel out, so Timestamp gives the device's time at once, while the full
    // counter brings on the request.
    epochSecs = DateTime::UtcNow().UnixSeconds() - int64_t(serverRefreshInSec);
    localSecs = serverRefreshInSec;             // the next frame asks for the time
}

void TrustedTimeService::OnUpdate(float seconds) {
    localSecs += seconds;
    // After a reset, a frame of 0.5 s takes the counter to 14400.5; the anchor moves on by 14400
    // and lands on the device's time.
    if (localSecs <= serverRefreshInSec) return;
    epochSecs += int64_t(localSecs);
    // Cleared before the request, so a failed round isn't repeated each frame but after another
    // four hours or a reset.
    localSecs = 0;
    GetServerTime(shared_from_this()).Forget("Trusted time");
}

void TrustedTimeService::OnFocusChanged(bool focused) {
    if (!focused) return;
    const DateTime now = DateTime::UtcNow();
    localUtcOffset = now.ToLocal() - now;       // the player may have travelled
}

void TrustedTimeService::OnConnectivityChanged(NetworkState state) {
    if (state == NetworkState::Connected) ResetTime();
}

static int64_t ReadEpochSeconds(const std::string& body) {
    int64_t seconds = 0;
    try {
        seconds = JsonValue::Parse(body)["epoch_seconds"].AsInt64();
    } catch (const std::exception& error) {
        throw FormatException("ERROR parsing Mavrin response: " + body + ". Exception: " + error.what());
    }
    if (seconds < 1) throw FormatException("ERROR invalid epoch settings in Mavrin response: " + body);
    return seconds;
}

// The seconds that pass until the answer arrives count on top of it.
Task<void> TrustedTimeService::GetServerTime(std::shared_ptr<TrustedTimeService> self) {
    // The coroutine holds self, which keeps the service alive until the last answer even if its
    // owner has let go.
    const std::string addresses[] = {self->sources.firstAddress, self->sources.secondAddress};
    for (const std::string& address : addresses) {
        if (address.empty()) continue;
        std::string problem;
        auto header = self->provider->GetDateHeader(address);
        try {
            const std::string text = co_await header;
            if (auto date = DateTime::TryParse(text)) {
                self->SetSyncedTime(date->ToUtc().UnixSeconds());
                co_return;
            }
            problem = "ERROR parsing date header from " + address + ": " + text;
        } catch (const std::exception& error) {
            problem = "ERROR in Trusted Time from " + address + ": " + error.what();
        }
        // The anchor is left alone: the timestamp runs on from it, only no longer trusted, until a
        // later source answers.
        self->trusted = false;
        CoreLogger::Core().Warn("[TrustedTime] " + problem + ". Falling back.");
    }
    if (self->sources.serverAddress.empty()) co_return;
    auto body = self->provider->GetServerTime(self->sources.serverAddress + serverTimePath);
    std::string problem;
    try {
        const std::string text = co_await body;
        self->SetSyncedTime(ReadEpochSeconds(text));
        co_return;
    } catch (const FormatException& error) {
        // This text is complete already, so it is taken before the general handler adds its
        // prefix.
        problem = error.Message();
    } catch (const std::exception& error) {
        problem = std::string("ERROR in Mavrin Trusted Time: ") + error.what();
    }
    CoreLogger::Core().Error("[TrustedTime] " + problem);
}

void TrustedTimeService::SetOffset(TimeSpan offset) {
    debugCheatOffset = offset;
    // Zero removes the key, so StoredOffset reads a missing key as no offset.
    if (offset == TimeSpan()) Preferences::DeleteKey(offsetKey);
    else Preferences::SetText(offsetKey, NumberText(offset.TotalSeconds()));
}

void TrustedTimeService::SetDebugOverrideDateTime(bool on) {
    debugOverrideDateTime = on;
    Preferences::SetInt(overrideKey, on);
}

void TrustedTimeService::DebugAddTime(TimeSpan span) {
    debugUsed = true;
    // Lasts only until the next answer or reset replaces the anchor.
    epochSecs += int64_t(span.TotalSeconds());
}

void TrustedTimeService::DebugResetTime() {
    debugUsed = true;
    ResetTime();
}
