/*
 * Presents login, linking, logout and debug calls as one object behind five interfaces. Create
 * takes a Parts with everything the service works with, and this stays fixed in a const field. The
 * linking, merge and link-or-merge handlers are separate fields, set up by CreateAccountHandlers.
 * Small relay methods raise the service's own events for linking, unlinking, merging and failed
 * recovery. What can change during its life is little: the state of the current or last logout,
 * the last user noted for the cache, and the record and cancellation of Google moves.
 */
#pragma once
#include "backend/core/NakamaApi.h"

// Declared outside Nakama because the type lives in the global namespace. Moved into the block
// below, the same line would declare a different type, and shared_ptr<IConnectivityService> in
// Parts would then name that one.
class IConnectivityService;

namespace Nakama {

// Forward declarations are enough here, since the header only holds these types in shared_ptr,
// which accepts an incomplete type and keeps the deleter chosen where the object was made. A
// source that calls into one of them has to include its full header.
class IDeviceMigrator;
class IIdentityService;
class INakamaServer;
class IPlayerProfileService;
class IUpdateCheckClient;
class NakamaAccountMergeHandler;
class NakamaAuthenticationHandler;
class NakamaLinkOrMergeCoordinator;
class NakamaLinkingHandler;
class NakamaTrackerRegistry;

// The account as everybody else sees it. It holds no session: it forwards to the session layer and to the
// handlers for linking and merging, which it owns, and carries out the logout. NakamaPackage makes it.
class NakamaApiService final : public INakamaApiService,
                               public ISessionRecovery,
                               public ISessionRecoveryDebugService,
                               public ILegacyMigrationDebugService,
                               public INakamaInitializationDebugState,
                               public std::enable_shared_from_this<NakamaApiService> {
public:
    // An aggregate, so whoever fills it can name the members or rely on their order. The split at
    // trackerRegistry matters: code may use what stands before it without a check, while
    // trackerRegistry and the members after it need a null check before use.
    struct Parts {
        std::shared_ptr<INakamaServer> server;
        INakamaSettings settings;
        std::shared_ptr<IIdentityService> identityService;
        std::shared_ptr<INakamaApiClient> nakamaApiClient;
        std::shared_ptr<IAccountClient> accountClient;
        std::shared_ptr<IUpdateCheckClient> updateCheckClient;
        std::shared_ptr<NakamaAuthenticationHandler> authHandler;
        std::shared_ptr<NakamaTrackerRegistry> trackerRegistry;  // from here on each may be none
        std::shared_ptr<IConnectivityService> connectivityService;
        std::shared_ptr<IPlayerProfileService> playerProfileService;
    };
    // The only public way to get an instance, as the constructor is private. It returns a
    // shared_ptr because enable_shared_from_this works only on an object that a shared_ptr already
    // owns; on the stack or in a unique_ptr, weak_from_this would give an empty pointer.
    static std::shared_ptr<NakamaApiService> Create(Parts parts);
    // The two waits are counted separately: if the listeners and the unlink both use up their
    // time, they take 5 + 5 = 10 seconds together.
    static constexpr double PreLogoutTimeout = 5;  // seconds, for the listeners and again for the unlink

    bool IsInitFinished() const override;
    bool IsInitializing() const override;
    bool IsUserAuthenticated() const override;
    std::optional<std::string> AuthToken() const override;
    std::shared_ptr<const NakamaInitEventArgs> LastInitResult() const override;
    std::string UserId() const override;
    NakamaLoginType PlatformLoginType() const override;
    bool IsLoginTypeSupported(NakamaLoginType loginType) const override;
    std::shared_ptr<INakamaAuthenticator> GetAuthenticator(const std::string& authenticatorId) const override;
    std::vector<std::string> GetAvailableAuthenticatorIds() const override;
    bool AreAuthenticatorsReady() const override;

    Task<std::shared_ptr<const NakamaInitEventArgs>> InitializeAsync(CancellationToken token) override;
    Event<const NakamaInitEventArgs&>& InitCompleted() override;
    Task<void> StartAuthentificationForDevice(CancellationToken token) override;
    Task<SessionPtr> AuthenticateWithPlatformAsync(
        NakamaLoginType loginType, std::string platformToken, CancellationToken token) override;
    // The methods that return a Task take strings by value, here and below. A coroutine keeps its
    // own copy of such a parameter while it is suspended, whereas a reference could outlive the
    // caller's string.
    Task<void> RequestEmailAuthenticationCodeAsync(std::string email, CancellationToken token) override;
    Task<SessionPtr> AuthenticateWithEmailCodeAsync(
        std::string email, std::optional<std::string> code, CancellationToken token) override;
    void SaveSessionInfo(SessionPtr session) override;
    // A recovery that fails doesn't throw: the flight in the session layer always completes with a
    // result, and that result is null when there is no session to give. Check the session before
    // using it.
    Task<SessionPtr> EnsureFreshSessionAsync(CancellationToken token) override;

    Task<bool> IsServerReachableAsync(CancellationToken token) override;
    Task<std::string> GetServerVersionAsync(CancellationToken token) override;
    Task<ServerTime> GetServerTimeAsync(CancellationToken token) override;
    Task<UpdateCheckResponse> UpdateCheckAsync(
        MobilePlatform platform, std::string currentVersion, CancellationToken token) override;
    Task<UnlinkDeviceResult> ForceUnlinkDeviceAsync(CancellationToken token) override;
    Task<UnlinkDeviceResult> ForceUnlinkDeviceAsync(std::string deviceId, CancellationToken token) override;

    // ---- .Logout.cpp

    Task<void> LogoutAsync(
        CancellationToken token, bool suppressAutoAuthUntilExplicitLogin, bool resetDeviceIdentity) override;
    Task<void> ClearAllLocalDataAsync(CancellationToken token) override;
    void Reset() override;

    // ---- .Linking.cpp

    Task<LinkResult> LinkAccountAsync(NakamaLoginType loginType, CancellationToken token) override;
    Task<bool> UnlinkAccountAsync(NakamaLoginType loginType, CancellationToken token) override;
    Task<bool> IsLinkedAsync(NakamaLoginType loginType, CancellationToken token) override;
    bool IsLinked(NakamaLoginType loginType) const override;
    Task<LinkedProvidersSnapshot> GetLinkedProvidersAsync(bool reconcileWithServer, CancellationToken token) override;
    LinkedProvidersSnapshot GetCachedLinkedProviders() const override;
    ProviderTransitionInfo GetProviderTransition(NakamaLoginType intendedProvider) const override;
    Task<ProviderTransitionInfo> RefreshProviderTransitionAsync(
        NakamaLoginType intendedProvider, CancellationToken token) override;
    NakamaLoginType GetConfiguredGoogleProvider() const override;
    Task<GoogleMigrationResult> MigrateGoogleProviderAsync(CancellationToken token) override;
    Task<LinkResult> LinkEmailAccountAsync(std::string email, std::string password, CancellationToken token) override;
    Task<bool> UnlinkEmailAccountAsync(std::optional<std::string> email, CancellationToken token) override;
    Task<void> RequestEmailLinkCodeAsync(std::string email, CancellationToken token) override;
    Task<LinkResult> LinkEmailAccountWithCodeAsync(
        std::string email, std::optional<std::string> code, CancellationToken token) override;
    Task<LinkOrMergeResult> LinkOrMergeAccountAsync(
        NakamaLoginType loginType, Resolver resolver, CancellationToken token) override;
    Task<LinkOrMergeResult> LinkOrMergeEmailAccountAsync(
        std::string email, std::string password, Resolver resolver, CancellationToken token) override;
    Task<LinkOrMergeResult> LinkOrMergeEmailAccountWithCodeAsync(
        std::string email, Resolver resolver, std::optional<std::string> code, CancellationToken token) override;
    Task<AccountConflictIncomingPreview> PreviewConflictingAccountAsync(CancellationToken token) override;
    Task<AccountMergeResult> MergeAccountsAsync(std::shared_ptr<INakamaAccountMergeHandler> decisionMaker,
        std::string oldToken, CancellationToken token) override;
    Task<AccountMergeOption> WaitForMergeCompletedAsync(CancellationToken token) override;
    void SignalMergeCompleted(AccountMergeOption option) override;

    // ---- .Debug.cpp

    SessionRecoveryDebugSnapshot Snapshot() const override;
    bool TryInvalidateAccessToken(std::string& failureReason) override;
    bool TryInvalidateAccessAndRefreshTokens(std::string& failureReason) override;
    int InitializationGeneration() const override;
    int LastInitResultGeneration() const override;
    bool IsLegacyMigrationComplete() const override;
    // Reads settings without a null check, as it is one of the parts that must be there.
    std::string ConfiguredLegacyMigratorClass() const override { return parts.settings->legacyDeviceMigratorClass; }
    std::string CurrentDeviceId() const override;
    std::string SeededLegacyDeviceId() const override;
    std::optional<LegacyMigrationDiagnostics> LastAttempt() const override;
    bool SetLegacyMigrationComplete(bool complete) override;
    bool SetLegacyDeviceId(const std::string& deviceId) override;
    Task<std::string> EnsureAccountForDeviceIdAsync(std::string deviceId, CancellationToken token) override;
    std::string StickyTransitionArmedFor() const override;
    std::string StickyMigratedTo() const override;
    std::string PendingUnlinkLegacyId() const override;
    std::string PendingUnlinkUserId() const override;
    std::string AbandonedUnlinkLegacyId() const override;
    Task<std::vector<std::string>> GetLinkedDeviceIdsAsync(CancellationToken token) override;

private:
    explicit NakamaApiService(Parts parts);
    // Passes the reason on unchanged to this object's own listeners. The authentication handler
    // raises an event of the same name at the end of a failed flight; a recovery requested by a
    // listener during that event is put off until later, not run inside it.
    void RelayRecoveryFailure(const std::string& reason) { onSessionRecoveryFailed(reason); }

    Task<void> RunLogoutAfterStartAsync(Task<void> previousLogout, CancellationToken token);
    Task<void> InvokePreLogoutAsync(CancellationToken token);
    Task<void> RunPreLogoutSubscribersAsync(CancellationToken token);
    Task<void> UnlinkDeviceForLogoutAsync();

    // Separate from the constructor's signature and free of arguments, since all it can need is
    // already in parts. Callbacks that hold the service weakly can only be made once a shared_ptr
    // owns it, which is not yet so while the constructor runs.
    void CreateAccountHandlers();
    void RelayLinked(LinkResult result) { onAccountLinked(result); }
    void RelayUnlinked(bool isUnlinked) { onAccountUnlinked(isUnlinked); }
    void RelayMerged(AccountMergeOption option) { onAccountMerged(option); }
    void OnAuthenticationCompleted(const std::string& userId, bool recovered);
    void OnSessionEnded();
    void ResetSessionScopedState();
    // Carries the user the move was begun for, by value, so that after each wait it can still be
    // compared with the user who is signed in by then.
    Task<void> MoveGoogleLinkAsync(std::string expectedUserId, CancellationToken token);

    std::shared_ptr<IDeviceMigrator> LegacyMigratorForDebug(bool logWhenUnavailable) const;

    // Const, so no pointer is exchanged after construction: a part that is none stays none, and a
    // null check still holds after a co_await. The objects behind the pointers can change all the
    // same.
    const Parts parts;
    std::shared_ptr<NakamaLinkingHandler> linkingHandler;
    std::shared_ptr<NakamaAccountMergeHandler> mergeHandler;
    std::shared_ptr<NakamaLinkOrMergeCoordinator> linkOrMergeCoordinator;

    struct {
        Task<void> task;
        // Both flags gather the wishes of the callers that share a logout. If one asks for
        // suppression only and another for a new device identity only, both end up true.
        bool suppressesAutoAuth = false, resetsDeviceIdentity = false;  // as any of its callers asked
        bool isPastIdentityStep = false;
    } activeLogout;  // the one that runs, or ran last

    std::string lastAuthenticatedUserIdForCache;
    // Empty until a move is recorded. The user is kept beside the provider so that an entry left
    // by one account can be told from the account that is signed in now.
    std::optional<std::pair<std::string, NakamaLoginType>> settledGoogleMove;  // user and provider
    CancellationSource googleMoves;
};

}
