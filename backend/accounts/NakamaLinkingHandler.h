#pragma once
#include "backend/core/NakamaApi.h"
#include "engine/async/AsyncLock.h"

namespace Nakama {

class INakamaServer;
class NakamaAuthProviderManager;
class NakamaTrackerRegistry;
struct LinkedAuthProvidersCache;
struct TaggedLog;
using LinkInfoPtr = std::shared_ptr<const NakamaAuthenticatorInfo>;

// Links sign-in methods to the account and unlinks them, and remembers which are linked. The facade makes
// one with make_shared and forwards to it. Outcomes are results, not errors, where nothing else is said.
class NakamaLinkingHandler : public std::enable_shared_from_this<NakamaLinkingHandler> {
public:
    using GetProviderManager = Callback<std::shared_ptr<NakamaAuthProviderManager>()>;  // may answer none
    NakamaLinkingHandler(std::shared_ptr<INakamaServer> server, GetProviderManager getProviderManager,
        std::shared_ptr<NakamaTrackerRegistry> trackerRegistry);

    Task<LinkResult> LinkAccountAsync(NakamaLoginType loginType, CancellationToken token = {});
    Task<LinkResult> LinkPlatformAccountAsync(CancellationToken token = {});
    Task<LinkResult> LinkEmailAccountAsync(std::string email, std::string password, CancellationToken token = {});
    Task<LinkResult> LinkEmailAccountWithCodeAsync(
        std::string email, std::optional<std::string> code = {}, CancellationToken token = {});
    Task<void> RequestEmailLinkCodeAsync(std::string email, CancellationToken token = {});  // may fail

    Task<bool> UnlinkAccountAsync(NakamaLoginType loginType, CancellationToken token = {});
    Task<bool> UnlinkPlatformAccountAsync(CancellationToken token = {});
    Task<bool> UnlinkEmailAccountAsync(std::optional<std::string> email = {}, CancellationToken token = {});

    Task<bool> IsLinkedAsync(NakamaLoginType loginType, CancellationToken token = {});  // asks the server
    Task<bool> IsPlatformLinkedAsync(CancellationToken token = {});
    bool IsLinked(NakamaLoginType loginType) const;  // as last known
    bool IsPlatformLinked() const;
    Task<LinkedProvidersSnapshot> GetLinkedProvidersAsync(bool reconcileWithServer, CancellationToken token = {});
    LinkedProvidersSnapshot GetCachedLinkedProviders() const;  // empty until something has loaded the record
    Task<void> RecordLinkedProviderAsync(NakamaLoginType loginType, CancellationToken token = {});  // never fails
    void ResetSessionState();                   // at a change of user and at logout

    // Moving the account's Google identity to the provider that this build signs in with.
    ProviderTransitionInfo GetProviderTransition(NakamaLoginType intendedProvider) const;
    Task<ProviderTransitionInfo> RefreshProviderTransitionAsync(
        NakamaLoginType intendedProvider, CancellationToken token = {});
    Task<bool> ShouldSkipAutoGoogleMigrationAsync(NakamaLoginType target, CancellationToken token = {});
    Task<GoogleMigrationResult> MigrateGoogleProviderAsync(
        NakamaLoginType target, CancellationToken token, GoogleMigrationTrigger trigger);

    // The pending conflict: what the last link that met another account was tried with, or the one under way.
    LinkInfoPtr lastLinkInfo;
    void ClearLastLinkInfo() { lastLinkInfo = nullptr; }

    Event<LinkResult> onAccountLinked;
    Event<bool> onAccountUnlinked;

private:
    using Authenticator = std::shared_ptr<INakamaAuthenticator>;
    static const TaggedLog& Log();
    struct LinkInfoFetchResult {
        NakamaAuthenticatorInfo info;
        std::optional<LinkResult> earlyResult;  // in place of the info
    };
    struct Reconciled {
        LinkedProvidersSnapshot snapshot;
        bool googleAccountChanged = false;
    };

    Authenticator GetAuthenticator(NakamaLoginType loginType) const;  // or none
    Authenticator GetAuthenticatorOrComplain(NakamaLoginType loginType) const;
    Task<LinkInfoFetchResult> GetLinkInfoAsync(NakamaLoginType loginType, CancellationToken token);
    Task<LinkResult> Link(Authenticator authenticator, NakamaAuthenticatorInfo info, CancellationToken token);
    void Announce(NakamaLoginType loginType, LinkResult result);
    LinkResult EndWithError(NakamaLoginType loginType, const std::exception_ptr& error, bool clearedConflict);
    Task<bool> Unlink(Authenticator authenticator, NakamaAuthenticatorInfo info, CancellationToken token);
    void ThrowIfSessionChanged(int generation) const;  // as a cancellation

    // Both take their turn, so that no one reads the record while another's change is on its way to the disk.
    Task<void> LoadCacheAsync(CancellationToken token);  // into providersCache
    // The edit says whether it changed anything.
    Task<void> EditCacheAsync(Callback<bool(LinkedAuthProvidersCache&)> edit, CancellationToken token);
    Task<bool> ReadCacheAsync(CancellationToken token);  // false when providersCache isn't the stored one
    Task<void> RemoveLinkedGroupAsync(NakamaLoginType loginType, CancellationToken token);
    Task<Reconciled> ReconcileCoreAsync(CancellationToken token);
    void SeedAuthenticatorLinked(NakamaLoginType loginType) const;
    static bool TrackGoogleId(LinkedAuthProvidersCache& cache, const Account& account, bool& accountChanged);

    Task<GoogleMigrationResult> Migrate(
        NakamaLoginType target, CancellationToken token, GoogleMigrationTrigger trigger);
    Task<GoogleMigrationResult> Relink(NakamaLoginType from, NakamaLoginType target, CancellationToken token);
    Task<bool> LinkAfterUnlink(Authenticator authenticator, NakamaAuthenticatorInfo info, CancellationToken token);
    Task<bool> FinalizeMigrationCacheAsync(NakamaLoginType target, CancellationToken token);

    std::shared_ptr<INakamaServer> server;
    GetProviderManager getProviderManager;
    std::shared_ptr<NakamaTrackerRegistry> trackerRegistry;
    std::shared_ptr<LinkedAuthProvidersCache> providersCache;                 // none until it is loaded
    bool hasUnstoredLinks = false;              // noted there while the stored record couldn't be read
    int sessionGeneration = 0;  // counts the resets: what began for one user isn't noted for the next
    int cacheEdits = 0;  // that changed the record
    AsyncLock migrationGate, cacheGate;
};

}
