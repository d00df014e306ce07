#pragma once
#include "backend/accounts/PresenceClient.h"
#include "backend/core/NakamaApi.h"
#include "engine/async/AsyncLock.h"
#include "sdk/util/Result.h"

namespace Nakama {

class IIdentityService;
using PresenceResult = Result<PresencePingResult, PresenceError>;

// Tells the server whether the player is there, and doing what. Best effort. Found in DravikServices.
class IPresenceService {
public:
    virtual ~IPresenceService() = default;
    virtual bool IsReady() const = 0;
    virtual void Ping(PresenceStatus status, PresenceMetadata metadata = {}) = 0;  // goes with the next heartbeat
    // Goes at once, and postpones the next heartbeat.
    virtual Task<PresenceResult> PingNowAsync(
        PresenceStatus status, PresenceMetadata metadata = {}, CancellationToken token = {}) = 0;
};

struct PresenceSnapshot {
    PresenceStatus status = PresenceStatus::Online;
    PresenceMetadata metadata;
};

// With enableAutoPresence it beats from each sign-in on, and says Offline before the logout. At most one ping
// is on the wire. The backend package makes one with make_shared, and disposes of it first.
class PresenceService final : public IPresenceService,
                              public IDisposable,
                              public std::enable_shared_from_this<PresenceService> {
public:
    static constexpr int64_t PingGraceSeconds = 2, MaxDelaySeconds = 60, FallbackDelaySeconds = 20;
    PresenceService(std::shared_ptr<IPresenceClient> client, std::shared_ptr<IIdentityService> identityService,
        const INakamaSettings& settings, std::shared_ptr<INakamaApiEvents> apiEvents);
    ~PresenceService() override { Dispose(); }
    void Dispose() override;

    bool IsReady() const override { return client->IsReady(); }
    void Ping(PresenceStatus status, PresenceMetadata metadata = {}) override;
    Task<PresenceResult> PingNowAsync(
        PresenceStatus status, PresenceMetadata metadata = {}, CancellationToken token = {}) override;

    std::string InstallationId() const;
    const PresenceSnapshot& CurrentSnapshot() const { return snapshot; }
    int64_t NextPingHintSeconds() const { return nextPingHintSeconds; }
    int64_t NextDelaySeconds() const;
    const Task<void>& HeartbeatLoopTask() const { return heartbeatLoopTask; }

    Callback<Task<void>(double seconds, CancellationToken token)> delayAsyncOverride;  // in place of the timer

private:
    void OnAuthenticationCompleted(const std::string& userId, bool recovered);
    Task<void> OnPreLogout(CancellationToken token);
    Task<void> OnLogout();
    Task<void> RunHeartbeatAfterAsync(Task<void> previous, CancellationToken token);
    Task<bool> WaitForNextTickAsync(CancellationToken token);
    Task<void> SendHeartbeatTickAsync(CancellationToken token);
    Task<PresenceResult> SendPresenceAsync(PresenceSnapshot presence, CancellationToken token);
    Task<PresenceResult> SendLockedAsync(PresenceSnapshot presence, CancellationToken token);

    std::shared_ptr<IPresenceClient> client;
    std::shared_ptr<IIdentityService> identityService;
    std::shared_ptr<INakamaApiEvents> apiEvents;
    bool autoPresenceEnabled = false;
    AsyncLock sendGate;
    PresenceSnapshot snapshot;  // what the heartbeat sends
    int64_t nextPingHintSeconds = 0;  // the server's last wish; 0: none
    CancellationSource heartbeat;  // ends the running loop
    std::optional<CancellationSource> tickReset;  // starts its present wait anew
    Task<void> heartbeatLoopTask = Task<void>::FromResult();
    bool isAuthenticated = false, disposed = false;
};

}
