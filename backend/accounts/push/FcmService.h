// Push notifications as a game and its testers see them.
#pragma once
#include "backend/accounts/push/FcmTokenLifecycle.h"
#include "sdk/util/Result.h"

namespace Nakama {

template <class Value> using FcmTask = Task<Result<Value, FcmError>>;

class IFcmService {
public:
    virtual ~IFcmService() = default;
    virtual FcmStatus Status() const = 0;       // whether the player can be reached
    Event<const FcmStatus&> onStatusChanged;
};

class IFcmDebugService {
public:
    virtual ~IFcmDebugService() = default;
    virtual bool VerboseLogging() const = 0;
    virtual void SetVerboseLogging(bool isVerbose) = 0;  // kept over restarts
    virtual std::string GetDiagnostics() const = 0;  // one line, without the token
    virtual FcmTask<std::optional<FcmSendEvent>> SendPushDebug(
        std::string userId, std::string title, std::string body, FcmTexts data = {}, CancellationToken token = {}) = 0;
    virtual FcmTask<std::vector<FcmPushEvent>> GetUserEventsDebug(std::string userId, CancellationToken token = {}) = 0;
    virtual FcmTask<std::optional<FcmPush>> GetPushDebug(std::string pushId, CancellationToken token = {}) = 0;
};

// A build that gets tokens from the platform makes one with make_shared and hands it each token; the game doesn't.
class FcmService final : public IFcmService, public IFcmDebugService, public std::enable_shared_from_this<FcmService> {
public:
    FcmService(
        std::shared_ptr<IFcmClient> client, std::shared_ptr<INakamaApiEvents> apiEvents, MobilePlatform platform);
    ~FcmService() override;
    void TokenReceived(const std::string& token) { lifecycle->TokenReceived(token); }

    FcmStatus Status() const override;
    bool VerboseLogging() const override { return FcmVerboseLoggingPrefs::Enabled(); }
    void SetVerboseLogging(bool isVerbose) override { FcmVerboseLoggingPrefs::SetEnabled(isVerbose); }
    std::string GetDiagnostics() const override { return lifecycle->Describe(); }
    FcmTask<std::optional<FcmSendEvent>> SendPushDebug(std::string userId, std::string title, std::string body,
        FcmTexts data = {}, CancellationToken token = {}) override;
    FcmTask<std::vector<FcmPushEvent>> GetUserEventsDebug(std::string userId, CancellationToken token = {}) override;
    FcmTask<std::optional<FcmPush>> GetPushDebug(std::string pushId, CancellationToken token = {}) override;

private:
    void OnStateChanged();
    template <class T> FcmTask<T> AsResult(Task<T> call, CancellationToken token) const;

    std::shared_ptr<IFcmClient> client;
    std::shared_ptr<FcmTokenLifecycle> lifecycle;
    FcmStatus lastStatus;
};

}
