#pragma once
#include "backend/core/NakamaApi.h"
#include "backend/session/UpdateCheck.h"
#include "backend/session/UpdateCheckCache.h"

namespace Nakama {

class INakamaServer;

// Decides before the sign-in whether this version of the app may go on: each task gives the result
// UpdateRequired, or none when it may. The session layer owns it.
class UpdateCheckGate : public std::enable_shared_from_this<UpdateCheckGate> {
public:
    using Verdict = std::shared_ptr<const NakamaInitEventArgs>;
    using Resolver = std::shared_ptr<IUpdateCheckResolver>;
    UpdateCheckGate(std::shared_ptr<INakamaServer> server, INakamaSettings settings)
        : server(std::move(server)), settings(std::move(settings)) {}

    std::optional<UpdateCheckCacheEntry> CachedDecision() const;  // however old; none when the settings keep none
    Task<Verdict> RunUpdateCheckAsync(Resolver resolver, CancellationToken token);
    Task<Verdict> ConsumeCachedUpdateCheckAsync(Resolver resolver, UpdateCheckCacheEntry entry);
    void Reset();  // forgets a wall that stands

private:
    Task<Verdict> ApplyAsync(
        Resolver resolver, UpdateCheckResponse response, const char* whenResolverThrows, CancellationToken token);
    Verdict BuildUpdateRequiredArgs(UpdateCheckAction action, const std::string& updateUrl) const;
    std::string StartForcedUpdateResolver(const Resolver& resolver, const UpdateCheckResponse& response);
    Task<void> ResolveForcedUpdateInBackgroundAsync(Resolver resolver, UpdateCheckResponse response, int generation);

    const std::shared_ptr<INakamaServer> server;
    const INakamaSettings settings;
    std::optional<std::string> wallUrl;  // while the resolver presents a forced update
    int wallGeneration = 0;
};

}
