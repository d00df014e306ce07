#pragma once
#include "engine/base/DateTime.h"
#include "engine/base/Event.h"
#include "engine/fwd.h"
#include "sdk/SettingsAsset.h"

class IAppLifecycleService;
class IConnectivityService;
enum class NetworkState;

// The SDK's clock.
class ITrustedTimeService {
public:
    virtual ~ITrustedTimeService() = default;
    virtual DateTime UtcNow() const = 0;        // the device's, which a player can change
    virtual DateTime LocalNow() const = 0;
    virtual int64_t Timestamp() const = 0;      // Unix seconds, anchored to a server's time

    int64_t TimestampFromNow(double seconds) const { return Timestamp() + int64_t(seconds); }
    int64_t TimestampFromNow(TimeSpan span) const { return TimestampFromNow(span.TotalSeconds()); }
    bool IsExpired(int64_t timestamp) const { return Timestamp() > timestamp; }
    static std::string ToString(int64_t timestamp, std::string_view format);
    // "HH:mm:ss" counts down.
    std::string GetRemainingTimeFormatted(int64_t futureTimestamp, std::string_view format) const;
};

// Asks a server for the time. The task fails with the reason.
class ITrustedTimeProvider {
public:
    virtual ~ITrustedTimeProvider() = default;
    virtual Task<std::string> GetDateHeader(std::string address) = 0;  // the "date" header that answers a HEAD request
    // The body that answers a GET request: {"epoch_seconds": …}.
    virtual Task<std::string> GetServerTime(std::string address) = 0;
};

// Where the time comes from, first answer first; read from settings. One without an address is passed over.
struct TrustedTimeSettings : SettingsAsset<TrustedTimeSettings> {
    std::string firstAddress, secondAddress;  // any HTTPS page
    std::string serverAddress;  // the publisher's time server, without port and path: "https://time.example"
};

// Keeps the trusted time: asks the sources every four hours of running time and whenever the network
// returns, and counts the seconds of the frames in between. Made with make_shared by the SDK.
class TrustedTimeService final : public ITrustedTimeService, public std::enable_shared_from_this<TrustedTimeService> {
public:
    TrustedTimeService(std::shared_ptr<IAppLifecycleService> lifecycle,
        std::shared_ptr<IConnectivityService> connectivityService, std::shared_ptr<ITrustedTimeProvider> provider,
        TrustedTimeSettings sources);
    ~TrustedTimeService() override;

    DateTime UtcNow() const override;
    DateTime LocalNow() const override { return UtcToLocal(UtcNow()); }
    int64_t Timestamp() const override { return epochSecs + int64_t(localSecs); }
    DateTime UtcToLocal(DateTime time) const;
    void SetSyncedTime(int64_t unixSeconds);
    bool Trusted() const { return trusted; }  // a source gave the present anchor

    Event<int64_t> onServerTimeSynced;  // Unix seconds

    // For testers: an offset of the calendar time, kept over restarts, and jumps of the timestamp.
    TimeSpan Offset() const { return debugCheatOffset; }
    void SetOffset(TimeSpan offset);
    void IncreaseOffset(TimeSpan by) { SetOffset(debugCheatOffset + by); }
    void ResetOffset() { SetOffset(TimeSpan()); }
    bool DebugOverrideDateTime() const { return debugOverrideDateTime; }
    void SetDebugOverrideDateTime(bool on);
    void DebugAddTime(TimeSpan span);
    void DebugResetTime();
    bool DebugUsed() const { return debugUsed; }

private:
    void OnUpdate(float seconds);
    void OnFocusChanged(bool focused);
    void OnConnectivityChanged(NetworkState state);
    void ResetTime();
    static Task<void> GetServerTime(std::shared_ptr<TrustedTimeService> self);

    std::shared_ptr<IAppLifecycleService> lifecycle;
    std::shared_ptr<IConnectivityService> connectivityService;
    std::shared_ptr<ITrustedTimeProvider> provider;
    TrustedTimeSettings sources;
    double localSecs = 0;  // of frames since the last anchor
    int64_t epochSecs = 0;  // the last anchor
    bool trusted = false;
    bool debugOverrideDateTime = false, debugUsed = false;
    TimeSpan debugCheatOffset, localUtcOffset;
};
