#pragma once
#include "backend/core/NakamaApi.h"
#include "backend/core/NakamaServer.h"

namespace Nakama {

// Hides an expired session from the typed clients. A call that carried the installed session's token and is
// refused as Unauthenticated waits for the shared recovery and goes out once more if the player is still the same. Where
// the session was renewed since it was sent, it first tries that one. The caller sees one call: the last replay's end, or
// else the first call's own error.
class SessionRecoveryInterceptor final : public IInterceptor,
                                         public std::enable_shared_from_this<SessionRecoveryInterceptor> {
public:
    using ReplayStart = Callback<void(const std::string& token)>;
    using TryStartReplay = Callback<bool(const SessionPtr& recovered, const ReplayStart& start)>;
    using Report = Callback<void(SessionReplayDebugResult result, const std::string& failure)>;
    using BeginReport = Callback<Report(const std::string& method)>;

    static constexpr const char *AuthorizationKey = "authorization", *BearerPrefix = "Bearer ", *SentAtKey = "sentat",
                                *NakamaService = "nakama.api.Nakama";

    // It doesn't keep the session layer alive, which holds the server, which holds this. A time-out below 1 is none.
    SessionRecoveryInterceptor(const std::shared_ptr<ISessionRecovery>& sessionRecovery,
        const std::shared_ptr<ISessionProvider>& sessionProvider, TryStartReplay tryStartReplay,
        Callback<std::string()> getSentAt, int recoveryWaitTimeoutMs, BeginReport beginReplayReport = nullptr);

    AsyncUnaryCall AsyncUnary(UnaryCall call, const CallStage& next) override;

    static bool ShouldRecover(
        const std::string& method, const NakamaMetadata& headers, const std::string& ambientToken);
    static bool IsExcluded(std::string_view service, std::string_view method);
    static bool HasAmbientBearer(const NakamaMetadata& headers, const std::string& token);
    static NakamaMetadata ReplaceReplayHeaders(
        const NakamaMetadata& source, const std::string& token, const std::string& sentAt);

private:
    struct CallState;
    using Call = std::shared_ptr<CallState>;
    Task<std::shared_ptr<const Message>> ExecuteAsync(Call call);
    Task<bool> RecoverAndReplayAsync(Call call);
    CancellationSource CreateRecoveryWaitCancellation(const CallState& call) const;
    bool StartReplay(CallState& call, const SessionPtr& recovered) const;
    Report BeginReplayReport(const std::string& method) const;

    std::weak_ptr<ISessionRecovery> sessionRecovery;
    std::weak_ptr<ISessionProvider> sessionProvider;
    TryStartReplay tryStartReplay;
    Callback<std::string()> getSentAt;
    int recoveryWaitTimeoutMs;
    BeginReport beginReplayReport;
};

}
