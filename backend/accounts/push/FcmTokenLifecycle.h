#pragma once
#include "backend/accounts/push/FcmClient.h"
#include "backend/core/NakamaApi.h"

namespace Nakama {

// A developer's switch, kept over restarts, that raises the lines about the push token to warnings.
struct FcmVerboseLoggingPrefs {
    static bool Enabled();
    static void SetEnabled(bool isEnabled);
};

// Keeps the server's copy of the device's push token in step with the session: sends it at each sign-in and
// when it changes, and deletes it before the logout. A send that fails waits for the next such occasion; no
// failure leaves it. A build that gets tokens from the platform makes one with make_shared; the game doesn't.
class FcmTokenLifecycle final : public IDisposable, public std::enable_shared_from_this<FcmTokenLifecycle> {
public:
    static constexpr TimeSpan SendTimeout{30 * TimeSpan::TicksPerSecond};
    FcmTokenLifecycle(
        std::shared_ptr<IFcmClient> client, std::shared_ptr<INakamaApiEvents> apiEvents, MobilePlatform platform);
    ~FcmTokenLifecycle() override { Dispose(); }
    void Dispose() override;

    void TokenReceived(const std::string& token);
    bool HasToken() const { return !lastToken.empty(); }
    bool IsTokenRegistered() const {
        return HasToken() && !serverFcmUnsupported && isAuthenticated && pendingToken.empty();
    }
    const std::string& LastToken() const { return lastToken; }
    std::string Describe() const;               // without the token

    Event<> stateChanged;

private:
    void OnClientReady();
    void OnAuthenticationCompleted(const std::string& userId, bool recovered);
    Task<void> OnPreLogout(CancellationToken token);
    Task<void> OnLogout();
    void NoteSignedOut();
    bool CanSend() const;
    void TrySend();
    Task<void> RunSendLoop();
    void OnSendFailed(const std::exception_ptr& error);

    std::shared_ptr<IFcmClient> client;
    std::shared_ptr<INakamaApiEvents> apiEvents;
    MobilePlatform platform;
    std::string lastToken, pendingToken;        // the latter is empty once the server has it
    bool sendRequested = false, isSending = false;
    Task<void> sending;                         // the last run of the loop; it never fails
    CancellationSource updating;                // of its last call
    bool isAuthenticated = false, disposed = false;
    bool serverFcmUnsupported = false;          // it has no push service: no further call in this run
};

}
