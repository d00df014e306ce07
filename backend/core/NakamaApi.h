// The online account as the game and the live events see it. NakamaPackage registers one object under
// these interfaces in DravikServices; no call of them waits for the start unless it says so. Main thread.
#pragma once
#include "backend/core/AccountConflict.h"
#include "backend/core/AccountEvents.h"
#include "backend/core/NakamaSettings.h"
#include "backend/core/Records.h"
#include "backend/core/Session.h"
#include "engine/base/Exceptions.h"

namespace Nakama {

// Apple is 0, so a field that starts as {}, such as intendedProvider, to or loginType below, reads
// as Apple and not as unset. Google and Email are further names for the values 1 and 2, which
// leaves eight distinct methods.
enum class NakamaLoginType {
    Apple,
    GooglePlayGames,
    EmailPassword,
    Mock,
    GameCenter,
    EmailCode,
    GoogleSignIn,
    Device,
    // This is Play Games (1), not GoogleSignIn (6). A switch that has a case for both Google and
    // GooglePlayGames doesn't compile, since the two labels are the same value.
    Google = GooglePlayGames,
    Email = EmailPassword
};
// UpdateRequired stands apart from the failures: a user id comes with it, yet IsSuccess answers
// false for it.
enum class NakamaInitResult {
    Success,
    SettingsNotFound,
    ConnectionFailed,
    AuthenticationFailed,
    Cancelled,
    UpdateRequired
};
// Coarser than NakamaLoginType: one Google stands beside the two Google login types, and Mock and
// Device have no group here. ProviderTransitionInfo relies on the difference, because a group can
// be linked without being linked by the wanted provider.
enum class AuthIdentityGroup { Google, Apple, GameCenter, Email };
enum class GoogleMigrationStatus { NotNeeded, Migrated, Failed, Deferred };
enum class GoogleMigrationTrigger { Automatic, Manual };
// Linked is 0 and therefore what a default LinkOrMergeResult says; Linked() below builds on that,
// so another value must not move to the front.
enum class LinkOrMergeStatus { Linked, Merged, Aborted, Failed };
enum class LinkOrMergeErrorCode {
    None,
    ResolverRequired,
    ResolverLoadFailed,
    LinkFailed,
    NoPendingConflict,
    ReAuthFailed,
    MergeRpcFailed,
    Unknown,
    PostMergeAuthFailed,
    MergeInProgress,
    ConflictChanged
};
// Shares most of its names with LinkOrMergeErrorCode but not their numbers, so convert by name and
// never by cast. ReAuthFailed is 4 here, while 4 over there is NoPendingConflict.
enum class MergeFailureReason {
    None,
    HandlerMissing,
    NoPendingConflict,
    Cancelled,
    ReAuthFailed,
    MergeRpcFailed,
    Unknown,
    PostMergeAuthFailed,
    MergeInProgress,
    ConflictChanged
};
enum class SessionRecoveryDebugPath { None, Refresh, DeviceAuthentication, Superseded, Failed, Skipped };
// None is the starting value in SessionRecoveryDebugSnapshot and means that no replay has been
// noted, which is not the same as Skipped.
enum class SessionReplayDebugResult {
    None,
    WaitingForRecovery,
    Replaying,
    Succeeded,
    Failed,
    Skipped,
    Abandoned,
    RefusedIdentityMismatch
};

// Error codes of the account's services (see sdk/util/Result.h).
enum class FcmError { Success, Disabled, NotReady, TokenUnavailable, InvalidArgument, Cancelled, RequestFailed };
// In this enum and the next three NotReady is 1, cancelling is 2 and RequestFailed is 3. FcmError
// is numbered otherwise, with NotReady at 2, so a bare number can't be passed from one service to
// another. The spelling differs too: Canceled here and in InventoryError, Cancelled in the others.
enum class IapError { Success, NotReady, Canceled, RequestFailed, InvalidParameter, UnsupportedPlatform };
enum class InventoryError { Success, NotReady, Canceled, RequestFailed, InvalidParameter };
enum class PlayerProfileError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class PresenceError { Success, NotReady, Cancelled, RequestFailed };

// String keys for INakamaApiService::GetAuthenticator, where the enum above can't serve because a
// game may bring an authenticator with an id of its own.
struct NakamaAuthenticatorIds {
    // Google holds the same pointer as GooglePlayGames, so looking up either name asks for the
    // same id. It has to stand after GooglePlayGames in this declaration, as it is initialized
    // from it.
    static constexpr const char *Apple = "Apple", *GooglePlayGames = "GooglePlayGames", *GoogleSignIn = "GoogleSignIn",
                                *Google = GooglePlayGames;
    static constexpr const char *EmailPassword = "EmailPassword", *EmailCode = "EmailCode", *Email = EmailPassword;
    static constexpr const char *Mock = "Mock", *GameCenter = "GameCenter", *Device = "Device";
};

// ---- What calls answer

// How one start of the account ended.
struct NakamaInitEventArgs {
    // The arguments don't follow the order of the fields: userId comes before errorMessage here
    // and after it below. Both are strings, so swapping them compiles without complaint.
    NakamaInitEventArgs(NakamaInitResult result, NakamaEnvironment environment, std::string userId = "",
        std::string errorMessage = "", std::string updateUrl = "", std::string errorCode = "");
    // False for UpdateRequired as well, although the player may be signed in by then; look at
    // result itself where that matters.
    bool IsSuccess() const { return result == NakamaInitResult::Success; }

    NakamaInitResult result;
    std::string errorMessage;                   // a usual one for the result when none was given
    std::string userId;                         // after Success and UpdateRequired
    NakamaEnvironment environment;
    std::string updateUrl;                      // where to get the newer version
    std::string errorCode;                      // "ConnectionTimeout"
};

struct SessionRecoveryDebugSnapshot {
    bool recoveryInProgress = false;
    // Whole seconds since 1970, not milliseconds. An empty optional says that no expiry is known,
    // which a 0 would confuse with a time long past.
    std::optional<int64_t> accessTokenExpirationUnixTimeSeconds, refreshTokenExpirationUnixTimeSeconds;
    bool accessTokenInvalidated = false;
    SessionRecoveryDebugPath lastRecoveryPath = SessionRecoveryDebugPath::None;
    std::string lastRecoveryFailure, lastReplayMethod;
    SessionReplayDebugResult lastReplayResult = SessionReplayDebugResult::None;
    std::string lastReplayFailure;
};

// The sign-in methods of the account, each once.
class LinkedProvidersSnapshot {
public:
    LinkedProvidersSnapshot() = default;
    LinkedProvidersSnapshot(
        const std::vector<NakamaLoginType>& providers, const std::vector<AuthIdentityGroup>& linkedGroups);
    // The reference is good only as long as the snapshot lives. GetCachedLinkedProviders returns
    // its snapshot by value, so put that in a variable before looping over the lists.
    const std::vector<NakamaLoginType>& Providers() const { return providers; }
    const std::vector<AuthIdentityGroup>& LinkedGroups() const { return linkedGroups; }
    bool IsLinked(NakamaLoginType loginType) const;
    // Asks by group, so it can be true for Google where IsLinked is false for one of the two
    // Google login types.
    bool IsGroupLinked(AuthIdentityGroup group) const;

private:
    std::vector<NakamaLoginType> providers;
    std::vector<AuthIdentityGroup> linkedGroups;
};

// How the account's Google link stands against the Google sign-in that the settings want.
struct ProviderTransitionInfo {
    AuthIdentityGroup group = AuthIdentityGroup::Google;
    // Reads as Apple until it is set, although group starts as Google; fill both before showing
    // this to anyone.
    NakamaLoginType intendedProvider = {};
    std::vector<NakamaLoginType> linkedVia;
    bool groupLinked = false, linkedViaIntendedProvider = false, accountChanged = false;
    // Needs a link to exist: with groupLinked false there is nothing to disagree with and the
    // answer is false. A group linked by another method only gives true && !false, so true.
    bool IsProviderMismatch() const { return groupLinked && !linkedViaIntendedProvider; }
    // A changed account is enough by itself, even when the intended provider is the one that is
    // linked.
    bool RequiresAttention() const { return IsProviderMismatch() || accountChanged; }
};

struct GoogleMigrationResult {
    // The factories below fill the fields by position, so status, from, to and accountChanged must
    // keep this order. Exchanging from and to would still compile in Migrated and Deferred, where
    // both arguments have the same type.
    GoogleMigrationStatus status = GoogleMigrationStatus::NotNeeded;
    // May be empty for NotNeeded and Failed, whose factories accept that. Migrated and Deferred
    // demand a provider to come from.
    std::optional<NakamaLoginType> from;
    NakamaLoginType to = {};
    bool accountChanged = false;
    bool DidMigrate() const { return status == GoogleMigrationStatus::Migrated; }

    static GoogleMigrationResult NotNeeded(std::optional<NakamaLoginType> from, NakamaLoginType to) {
        // accountChanged is left out and keeps its default false, as in Failed and Deferred; only
        // Migrated can set it.
        return {GoogleMigrationStatus::NotNeeded, from, to};
    }
    static GoogleMigrationResult Migrated(NakamaLoginType from, NakamaLoginType to, bool accountChanged) {
        return {GoogleMigrationStatus::Migrated, from, to, accountChanged};
    }
    static GoogleMigrationResult Failed(std::optional<NakamaLoginType> from, NakamaLoginType to) {
        return {GoogleMigrationStatus::Failed, from, to};
    }
    static GoogleMigrationResult Deferred(NakamaLoginType from, NakamaLoginType to) {
        return {GoogleMigrationStatus::Deferred, from, to};
    }
};

struct LinkOrMergeResult {
    // A default result reports a successful link, so code that fails has to go through Failed or
    // Aborted and must not return {}.
    LinkOrMergeStatus status = LinkOrMergeStatus::Linked;
    std::optional<AccountConflictChoice> choice;
    LinkOrMergeErrorCode errorCode = LinkOrMergeErrorCode::None;
    std::string errorMessage;
    // Set only when a factory is handed one. Linked and Aborted leave it null, and for Merged and
    // Failed it is null unless the caller gives it.
    SessionPtr session;

    static LinkOrMergeResult Linked() { return {}; }
    static LinkOrMergeResult Merged(AccountConflictChoice choice, SessionPtr session = nullptr) {
        return {LinkOrMergeStatus::Merged, choice, {}, "", std::move(session)};
    }
    // Leaves errorCode at None, because stopping is the player's choice and no error. To learn
    // whether the account was linked, read status and not errorCode.
    static LinkOrMergeResult Aborted() {
        return {LinkOrMergeStatus::Aborted, AccountConflictChoice::Abort, {}, "", nullptr};
    }
    // Can carry a session despite the failure, and a choice when the player had already made one;
    // without an argument both stay empty.
    static LinkOrMergeResult Failed(LinkOrMergeErrorCode code, std::string message, SessionPtr session = nullptr,
        std::optional<AccountConflictChoice> choice = {}) {
        return {LinkOrMergeStatus::Failed, choice, code, std::move(message), std::move(session)};
    }
};

struct AccountMergeResult {
    bool success = false;
    // Cancel is also the default for failures, so this value alone doesn't tell a cancelled merge
    // from a failed one. failureReason does: Cancelled for the first, Unknown or something more
    // exact for the second.
    AccountMergeOption option = AccountMergeOption::Cancel;
    std::string errorMessage;
    MergeFailureReason failureReason = MergeFailureReason::None;
    SessionPtr resultSession;

    static AccountMergeResult Cancelled(std::string message) {
        return {false, AccountMergeOption::Cancel, std::move(message), MergeFailureReason::Cancelled, nullptr};
    }
    // With the message alone this gives Unknown, Cancel and no session. The session comes before
    // the option, so naming an option means giving a session or nullptr too.
    static AccountMergeResult Failed(std::string message, MergeFailureReason reason = MergeFailureReason::Unknown,
        SessionPtr session = nullptr, AccountMergeOption option = AccountMergeOption::Cancel) {
        return {false, option, std::move(message), reason, std::move(session)};
    }
    static AccountMergeResult Succeeded(AccountMergeOption option, SessionPtr session) {
        return {true, option, "", MergeFailureReason::None, std::move(session)};
    }
};

struct FcmStatus {
    bool isReady = false, hasToken = false, isTokenRegistered = false;
    std::string token;
    // hasToken isn't asked: a token that is there but not yet registered, {true, true, false},
    // gives false.
    bool CanReceivePush() const { return isReady && isTokenRegistered; }
    std::string ToText() const;                 // without the token
    // Compares the token as well as the three flags, so a replaced token makes two statuses
    // unequal even when each flag stayed as it was.
    bool operator==(const FcmStatus&) const = default;
};

// ---- Sign-in methods

// What a sign-in of the phone's platform gives.
struct UserAuthInfo {
    std::string userId, token;
};

// What an authenticator signs in with.
struct NakamaAuthenticatorInfo {
    // One form for all methods: each factory fills in what its method needs, and a field that
    // nobody set is an empty string.
    std::string userId, token, email, password, verificationCode;
    NakamaLoginType loginType = {};
    // Accepts an absent info, so the result of a platform sign-in can be handed on without a test
    // first.
    static NakamaAuthenticatorInfo FromUserAuthInfo(const std::optional<UserAuthInfo>& info, NakamaLoginType loginType);
    static NakamaAuthenticatorInfo ForEmailPassword(std::string email, std::string password);
    static NakamaAuthenticatorInfo ForEmailCode(std::string email, std::string code);
    // ForEmail means the password, just as NakamaLoginType::Email does; a code by mail needs
    // ForEmailCode.
    static NakamaAuthenticatorInfo ForEmail(std::string email, std::string password) {
        return ForEmailPassword(std::move(email), std::move(password));
    }
};

class MissingDeviceIdException : public ArgumentException {
public:
    static constexpr const char *StickyMessage = "Sticky Device Id is missing",
                                *NonStickyMessage = "Non-sticky Device Id is missing";
    // stickyId isn't stored. Both cases have the same type and TypeName, so the message is the
    // only thing here that tells them apart; compare it with the two constants.
    explicit MissingDeviceIdException(bool stickyId, std::string parameter = "")
        : ArgumentException(stickyId ? StickyMessage : NonStickyMessage, std::move(parameter)) {}
    const char* TypeName() const override { return "MissingDeviceIdException"; }
};

// Naming the two classes is enough here, since they appear only inside shared_ptr. A .cpp that
// calls them has to include their own headers.
class INakamaApiClient;
class IAccountClient;

// Signs in, links and unlinks by one method.
class INakamaAuthenticator {
public:
    virtual ~INakamaAuthenticator() = default;
    virtual std::string AuthenticatorId() const = 0;            // one of NakamaAuthenticatorIds, or the game's own
    // No device id is handed over, so the authenticator has to get it by itself.
    virtual Task<SessionPtr> AuthenticateAsyncWithDeviceId(
        std::shared_ptr<INakamaApiClient> client, CancellationToken token) = 0;
    // Client, info and token come by value, so that an implementation written as a coroutine owns
    // them after its first suspension, when the caller's own may be gone.
    virtual Task<SessionPtr> AuthenticateAsync(
        std::shared_ptr<INakamaApiClient> client, NakamaAuthenticatorInfo info, CancellationToken token) = 0;
    // The same as AuthenticatorId unless an authenticator overrides it.
    virtual std::string GetAuthIdentifier() const { return AuthenticatorId(); }
    virtual Task<LinkResult> LinkAsync(
        std::shared_ptr<IAccountClient> client, NakamaAuthenticatorInfo info, CancellationToken token) = 0;
    virtual Task<bool> UnlinkAsync(
        std::shared_ptr<IAccountClient> client, NakamaAuthenticatorInfo info, CancellationToken token) = 0;
    // Has a client to ask, so it can bring news; IsLinked below has neither client nor task and
    // can only repeat what is already known.
    virtual Task<bool> IsLinkedAsync(std::shared_ptr<IAccountClient> client, CancellationToken token) = 0;
    virtual bool IsLinked() const = 0;          // as last known
    // This and MarkLinked do nothing by default, so an authenticator that keeps a cache for
    // IsLinked has to override both, or its answer goes stale after a link or unlink.
    virtual void InvalidateLinkedCache() {}
    virtual void MarkLinked() {}
};

// ---- The account

class INakamaApiEvents {
public:
    virtual ~INakamaApiEvents() = default;
    // After each installation of a session; recovered tells a renewed one. The token ends with the session.
    // The start waits for these hooks, so none of them may wait for the start.
    PostAuthenticationEvent onPostAuthentication;
    Event<> onInitFinished;                     // once for each start or reset, perhaps before its result is known
    NamedEvent<const std::string& /*userId*/, bool /*recovered*/> onAuthenticationCompleted{
        "OnAuthenticationCompleted"};
    // After each failed attempt, and when they are used up.
    NamedEvent<const std::string& /*error*/> onAuthenticationFailed{"OnAuthenticationFailed"};
    NamedEvent<LinkResult> onAccountLinked{&LogLinkListenerFailure};
    NamedEvent<bool> onAccountUnlinked{&LogUnlinkListenerFailure};
    NamedEvent<AccountMergeOption> onAccountMerged{&LogMergeListenerFailure};
    NamedEvent<const LegacyMigrationDiagnostics&> onLegacyMigrationAttempted{"OnLegacyMigrationAttempted"};
    TaskEvent<CancellationToken> onPreLogout;  // has five seconds
    // These handlers get no token, unlike those of onPreLogout, so nothing handed to them tells
    // them to stop.
    TaskEvent<> onLogout, onClearLocalData;
};

class INakamaApiService : public INakamaApiEvents {
public:
    // As it stands now.
    virtual bool IsInitFinished() const = 0;  // a start came to an end, in whatever way
    virtual bool IsInitializing() const = 0;
    virtual bool IsUserAuthenticated() const = 0;
    virtual std::optional<std::string> AuthToken() const = 0;
    // The pointer is shared and const: whoever holds it can go on reading that outcome after a
    // newer start has produced another one.
    virtual std::shared_ptr<const NakamaInitEventArgs> LastInitResult() const = 0;  // or none
    virtual std::string UserId() const = 0;  // empty without a session
    // The calls with Platform in their name that take no login type go through this. Overriding it
    // turns them all to another method at once; without that they act on Device.
    virtual NakamaLoginType PlatformLoginType() const { return NakamaLoginType::Device; }
    virtual bool IsLoginTypeSupported(NakamaLoginType loginType) const = 0;
    virtual std::shared_ptr<INakamaAuthenticator> GetAuthenticator(const std::string& authenticatorId) const = 0;
    virtual std::vector<std::string> GetAvailableAuthenticatorIds() const = 0;
    virtual bool AreAuthenticatorsReady() const { return true; }

    // Signing in and out.
    virtual Task<void> StartAuthentificationForDevice(CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateWithPlatformAsync(
        NakamaLoginType loginType, std::string platformToken, CancellationToken token = {}) = 0;
    // Picked when the first argument is a string. A class that overrides the virtual one above
    // hides this one by name, so call it through INakamaApiService or bring it in with a using
    // declaration.
    Task<SessionPtr> AuthenticateWithPlatformAsync(std::string platformToken, CancellationToken token = {}) {
        return AuthenticateWithPlatformAsync(PlatformLoginType(), std::move(platformToken), std::move(token));
    }
    // The token comes first, so setting either flag means passing a token as well. By default
    // automatic sign-in isn't held back and the device keeps its identity.
    virtual Task<void> LogoutAsync(CancellationToken token = {}, bool suppressAutoAuthUntilExplicitLogin = false,
        bool resetDeviceIdentity = false) = 0;
    virtual Task<void> ClearAllLocalDataAsync(CancellationToken token = {}) = 0;
    virtual Task<UnlinkDeviceResult> ForceUnlinkDeviceAsync(CancellationToken token = {}) = 0;  // this device
    virtual Task<UnlinkDeviceResult> ForceUnlinkDeviceAsync(std::string deviceId, CancellationToken token = {}) = 0;
    virtual void Reset() = 0;  // forgets the start; the session stays
    // Starts, or joins a start.
    virtual Task<std::shared_ptr<const NakamaInitEventArgs>> InitializeAsync(CancellationToken token = {}) = 0;

    // Told each later outcome, and at once the one that is there.
    virtual Event<const NakamaInitEventArgs&>& InitCompleted() = 0;
    // Base is separate from T so that a method inherited from a base class of the owner can be
    // given too.
    template <class T, class Base>
    void SubscribeOnInitCompleted(T* owner, void (Base::*method)(const NakamaInitEventArgs&)) {
        // Added before the outcome at hand is delivered. A method that unsubscribes itself during
        // that first call is then really removed; the other way round it would be added afterwards
        // and stay.
        InitCompleted().Add(owner, method);
        // Calls the method before subscribing returns, so the owner has to be ready for it by
        // then. The local result keeps the outcome alive during the call, even if the method
        // starts or resets the account.
        if (const auto result = IsInitFinished() ? LastInitResult() : nullptr) (owner->*method)(*result);
    }
    template <class T, class Base>
    void UnsubscribeOnInitCompleted(T* owner, void (Base::*method)(const NakamaInitEventArgs&)) {
        // Needs the same owner and method that were subscribed.
        InitCompleted().Remove(owner, method);
    }

    // The server.
    virtual Task<bool> IsServerReachableAsync(CancellationToken token = {}) = 0;  // never fails
    virtual Task<std::string> GetServerVersionAsync(CancellationToken token = {}) = 0;
    virtual Task<ServerTime> GetServerTimeAsync(CancellationToken token = {}) = 0;
    virtual void SaveSessionInfo(SessionPtr session) = 0;
    virtual Task<UpdateCheckResponse> UpdateCheckAsync(
        MobilePlatform platform, std::string currentVersion, CancellationToken token = {}) = 0;

    // Sign-in methods of the account.
    virtual Task<LinkResult> LinkAccountAsync(NakamaLoginType loginType, CancellationToken token = {}) = 0;
    virtual Task<bool> UnlinkAccountAsync(NakamaLoginType loginType, CancellationToken token = {}) = 0;
    virtual Task<bool> IsLinkedAsync(NakamaLoginType loginType, CancellationToken token = {}) = 0;
    virtual bool IsLinked(NakamaLoginType loginType) const = 0;
    Task<LinkResult> LinkPlatformAccountAsync(CancellationToken token = {}) {
        return LinkAccountAsync(PlatformLoginType(), std::move(token));
    }
    Task<bool> UnlinkPlatformAccountAsync(CancellationToken token = {}) {
        return UnlinkAccountAsync(PlatformLoginType(), std::move(token));
    }
    Task<bool> IsPlatformLinkedAsync(CancellationToken token = {}) {
        return IsLinkedAsync(PlatformLoginType(), std::move(token));
    }
    bool IsPlatformLinked() const { return IsLinked(PlatformLoginType()); }
    // reconcileWithServer stands before the token, so a call that passes a token has to state it.
    // GetCachedLinkedProviders answers at once, without a task.
    virtual Task<LinkedProvidersSnapshot> GetLinkedProvidersAsync(
        bool reconcileWithServer = true, CancellationToken token = {}) = 0;
    virtual LinkedProvidersSnapshot GetCachedLinkedProviders() const = 0;
    // Answers at once, so it can't wait for the server; RefreshProviderTransitionAsync is the one
    // that can.
    virtual ProviderTransitionInfo GetProviderTransition(NakamaLoginType intendedProvider) const = 0;
    virtual Task<ProviderTransitionInfo> RefreshProviderTransitionAsync(
        NakamaLoginType intendedProvider, CancellationToken token = {}) = 0;
    virtual NakamaLoginType GetConfiguredGoogleProvider() const = 0;  // throws when none is configured
    virtual Task<GoogleMigrationResult> MigrateGoogleProviderAsync(CancellationToken token = {}) = 0;

    // E-mail; a code that isn't given is asked of the player.
    virtual Task<LinkResult> LinkEmailAccountAsync(
        std::string email, std::string password, CancellationToken token = {}) = 0;
    virtual Task<bool> UnlinkEmailAccountAsync(std::optional<std::string> email = {}, CancellationToken token = {}) = 0;
    virtual Task<void> RequestEmailAuthenticationCodeAsync(std::string email, CancellationToken token = {}) = 0;
    virtual Task<SessionPtr> AuthenticateWithEmailCodeAsync(
        std::string email, std::optional<std::string> code = {}, CancellationToken token = {}) = 0;
    virtual Task<void> RequestEmailLinkCodeAsync(std::string email, CancellationToken token = {}) = 0;
    virtual Task<LinkResult> LinkEmailAccountWithCodeAsync(
        std::string email, std::optional<std::string> code = {}, CancellationToken token = {}) = 0;

    // Linking that may find another account behind the method; the resolver says which one to keep.
    using Resolver = std::shared_ptr<IAccountConflictResolver>;
    Task<LinkOrMergeResult> LinkOrMergePlatformAccountAsync(Resolver resolver = nullptr, CancellationToken token = {}) {
        return LinkOrMergeAccountAsync(PlatformLoginType(), std::move(resolver), std::move(token));
    }
    // A task that ends without an exception isn't yet a linked account: the result can also say
    // Merged, Aborted or Failed, so read its status.
    virtual Task<LinkOrMergeResult> LinkOrMergeAccountAsync(
        NakamaLoginType loginType, Resolver resolver = nullptr, CancellationToken token = {}) = 0;
    virtual Task<LinkOrMergeResult> LinkOrMergeEmailAccountAsync(
        std::string email, std::string password, Resolver resolver = nullptr, CancellationToken token = {}) = 0;
    // Here the resolver comes before the code, while LinkEmailAccountWithCodeAsync has the code
    // right after the e-mail.
    virtual Task<LinkOrMergeResult> LinkOrMergeEmailAccountWithCodeAsync(std::string email, Resolver resolver = nullptr,
        std::optional<std::string> code = {}, CancellationToken token = {}) = 0;
    virtual Task<AccountConflictIncomingPreview> PreviewConflictingAccountAsync(CancellationToken token = {}) = 0;
    virtual Task<AccountMergeResult> MergeAccountsAsync(std::shared_ptr<INakamaAccountMergeHandler> mergeHandler,
        std::string oldToken, CancellationToken token = {}) = 0;
    virtual Task<AccountMergeOption> WaitForMergeCompletedAsync(CancellationToken token = {}) = 0;
    virtual void SignalMergeCompleted(AccountMergeOption option) = 0;
};

// Renews a session that the server no longer accepts, once for all who wait.
class ISessionRecovery {
public:
    virtual ~ISessionRecovery() = default;
    virtual Task<SessionPtr> EnsureFreshSessionAsync(CancellationToken token = {}) = 0;
    // The one that was installed since a refused token was sent; none while it is the same, or being renewed. Renewing
    // once more would end it, where a server drops the old token.
    virtual SessionPtr SessionAfter(const std::string& /*refusedToken*/) const { return nullptr; }
    NamedEvent<const std::string& /*reason*/> onSessionRecoveryFailed{"OnSessionRecoveryFailed"};

    // A beginning and not a whole message: the cause follows the colon, so test a reason with
    // starts_with. The three constants below are complete texts; compare them as strings, since ==
    // on two const char* compares addresses.
    static constexpr std::string_view CleanupFailedReason =
        "Recovered-session cleanup failed: ";  // nobody is signed in
    static constexpr const char* AutoAuthSuppressedFailureReason = "Auto-auth is suppressed until explicit login.";
    static constexpr const char* LegacyMigrationPendingFailureReason =
        "Legacy device migration is pending; recovery will not device-auth.";
    static constexpr const char* DeviceAuthStillRunningFailureReason =
        "A previous device authentication is still finishing; retry later.";
};

// ---- For testers

class ISessionRecoveryDebugService {
public:
    virtual ~ISessionRecoveryDebugService() = default;
    virtual SessionRecoveryDebugSnapshot Snapshot() const = 0;
    // The return value tells whether it was done; failureReason is where the cause goes if it was
    // not.
    virtual bool TryInvalidateAccessToken(std::string& failureReason) = 0;
    virtual bool TryInvalidateAccessAndRefreshTokens(std::string& failureReason) = 0;
};

class INakamaInitializationDebugState {
public:
    virtual ~INakamaInitializationDebugState() = default;
    virtual int InitializationGeneration() const = 0;  // of the newest start
    // When InitializationGeneration is 3 and this is 2, LastInitResult still speaks of the start
    // before the newest one.
    virtual int LastInitResultGeneration() const = 0;  // of the start that gave LastInitResult
};

class ILegacyMigrationDebugService {
public:
    virtual ~ILegacyMigrationDebugService() = default;
    virtual bool IsLegacyMigrationComplete() const = 0;
    virtual std::string ConfiguredLegacyMigratorClass() const = 0;
    virtual std::string CurrentDeviceId() const = 0;
    virtual std::string SeededLegacyDeviceId() const = 0;
    virtual std::optional<LegacyMigrationDiagnostics> LastAttempt() const = 0;
    virtual bool SetLegacyMigrationComplete(bool complete) = 0;
    virtual bool SetLegacyDeviceId(const std::string& deviceId) = 0;
    virtual Task<std::string> EnsureAccountForDeviceIdAsync(std::string deviceId, CancellationToken token = {}) = 0;
    virtual std::string StickyTransitionArmedFor() const = 0;
    virtual std::string StickyMigratedTo() const = 0;
    virtual std::string PendingUnlinkLegacyId() const = 0;
    // This and AbandonedUnlinkLegacyId answer with an empty string unless overridden, so a service
    // that doesn't track them need not implement them.
    virtual std::string PendingUnlinkUserId() const { return ""; }
    virtual std::string AbandonedUnlinkLegacyId() const { return ""; }
    virtual Task<std::vector<std::string>> GetLinkedDeviceIdsAsync(CancellationToken token = {}) = 0;
};

}
