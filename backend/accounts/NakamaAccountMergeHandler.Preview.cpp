// The other account's session: for a look at it, and for the merge that usually follows.
#include "backend/accounts/NakamaAccountMergeHandler.h"
#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "engine/base/EnumName.h"

namespace Nakama {

namespace {
// The server no longer accepts the session that was kept.
EXCEPTION_TYPE(PreviewSessionAuthException, Exception)

constexpr TaggedLog Log{&NakamaLogger::Accounts, "NakamaAccountMergeHandler"};
}

// Tells one conflict from another; empty when nothing does.
static std::string BuildLinkFingerprint(const LinkInfoPtr& info) {
    // With neither a user id nor an email there is nothing to compare by, and the empty string
    // says so. One of them is enough: type T without a user id and with email a@x gives "T||a@x".
    if (!info || (info->userId.empty() && info->email.empty())) return "";
    return Format("{0}|{1}|{2}", info->loginType, info->userId, info->email);
}

// Compares by content where both sides have a fingerprint, so a repeated link that meets the same
// account counts as unchanged although it made a new object. If either side has none, only the
// same object counts as unchanged: a conflict that has since been cleared has changed, null
// against null has not.
bool NakamaAccountMergeHandler::HasLinkConflictChanged(const LinkInfoPtr& before, const LinkInfoPtr& after) {
    const std::string first = BuildLinkFingerprint(before), second = BuildLinkFingerprint(after);
    return first.empty() || second.empty() ? before != after : first != second;
}

// A refresh token isn't required here; a session without one works until its access token runs
// out.
static bool IsUsable(const SessionPtr& session) {
    return session && !session->token.empty() && !session->userId.empty();
}

// Gives null if the answer lacks a token or a user id, and lets a failed call throw. Whether the
// user is still the same is left to the callers.
Task<SessionPtr> NakamaAccountMergeHandler::Refresh(SessionPtr session, CancellationToken token) {
    auto refresh = ReadyClient<INakamaApiClient>(*server)->SessionRefreshAsync(session->refreshToken, token);
    const SessionPtr& fresh = co_await refresh;
    if (!IsUsable(fresh)) co_return nullptr;
    // If the answer brings no new refresh token, the old one is carried over; without it the new
    // session couldn't be refreshed again.
    if (!fresh->refreshToken.empty()) co_return fresh;
    co_return std::make_shared<Session>(Session{fresh->token, session->refreshToken, fresh->userId});
}

// ---- The session that is kept

void NakamaAccountMergeHandler::ClearPreviewMergeSession() {
    // Session and fingerprint are cleared together, because the fingerprint says whose session it
    // is.
    previewMergeSession = nullptr;
    previewLinkFingerprint.clear();
}

// The lookup also tidies up: a session kept for another conflict is dropped, and so is any session
// when the fingerprint is empty. The result is thus null or belongs to the conflict that was asked
// about.
SessionPtr NakamaAccountMergeHandler::TryGetCachedPreviewSession(const std::string& fingerprint) {
    if (fingerprint.empty() || fingerprint != previewLinkFingerprint) ClearPreviewMergeSession();
    return previewMergeSession;
}

// Needs a session that isn't null. A null result tells the caller to sign in anew; a cancellation
// is thrown on instead, since no further sign-in is wanted after it.
Task<SessionPtr> NakamaAccountMergeHandler::TryRefreshPreviewSessionAsync(SessionPtr cached, CancellationToken token) {
    // There is nothing to refresh with, so the session is tried as it is, and the server decides.
    if (cached->refreshToken.empty()) co_return cached;
    try {
        auto refresh = Refresh(cached, token);
        const SessionPtr& fresh = co_await refresh;
        // A session of some other user would preview or merge an account that the conflict isn't
        // about.
        if (fresh && fresh->userId == cached->userId) co_return fresh;
        Log.Warn(
            "SessionRefreshAsync returned an unusable session for Incoming preview; will fall back to platform re-auth.");
    } catch (...) {
        if (CaughtCancellation()) throw;
        Log.Warn("SessionRefreshAsync failed for Incoming preview ({0}); will fall back to platform re-auth.",
            CaughtMessage());
    }
    co_return nullptr;
}

// With the credentials of the conflict that was asked about, whichever is pending by now. After a logout none is.
Task<SessionPtr> NakamaAccountMergeHandler::AuthenticateWithPlatformForMergeAsync(
    LinkInfoPtr conflict, CancellationToken token) {
    if (!linkingHandler->lastLinkInfo) {
        Log.Error("Cannot authenticate for merge: LastLinkInfo is null (no pending link conflict).");
        throw InvalidOperationException(
            "Cannot authenticate for merge: no pending link conflict (LastLinkInfo is null).");
    }
    const std::string name = EnumName(conflict->loginType);
    if (conflict->token.empty())
        Log.Info(
            "Token refresh required for merge re-auth ({0}); authenticator will fetch a fresh token from Identity.",
            name);
    else Log.Info("Merge re-auth with existing {0} token.", name);
    try {
        auto signIn = authHandler->AuthenticateWithPlatformAsyncFromAuthInfo(*conflict, token);
        const SessionPtr& session = co_await signIn;
        Log.Info("Merge re-auth platform authentication completed for {0} (session: {1}).", name,
            session ? "obtained" : "null");
        // A session without a token or user id is reported as none, so callers have to test for
        // null only.
        co_return IsUsable(session) ? session : nullptr;
    } catch (...) {
        if (CaughtCancellation()) Log.Warn("Merge re-auth cancelled for {0}.", name);
        else
            Log.Exception(std::current_exception(),
                "Merge re-auth failed for {0} (token refresh or platform authentication error).", name);
        throw;
    }
}

// Gives the other account's session for the merge. One left by a preview is refreshed first, as it
// may have aged while the player thought; if that yields nothing, it is dropped and the conflict's
// own credentials are used. Null means that the sign-in gave no usable session.
Task<SessionPtr> NakamaAccountMergeHandler::ResolveMergeSessionAsync(LinkInfoPtr conflict, CancellationToken token) {
    if (const SessionPtr cached = TryGetCachedPreviewSession(BuildLinkFingerprint(conflict))) {
        auto refresh = TryRefreshPreviewSessionAsync(cached, token);
        const SessionPtr& fresh = co_await refresh;
        if (fresh) {
            Log.Info("Reusing Incoming preview session for merge after Nakama refresh (userId: {0}).", fresh->userId);
            co_return fresh;
        }
        Log.Info("Preview session refresh unavailable or failed; falling back to platform re-auth for merge.");
        ClearPreviewMergeSession();
    }
    auto signIn = AuthenticateWithPlatformForMergeAsync(conflict, token);
    co_return co_await signIn;
}

// ---- The preview

Task<AccountConflictIncomingPreview> NakamaAccountMergeHandler::PreviewConflictingAccountAsync(
    CancellationToken token) {
    // No conflict is named here, so the pending one is checked against that of a running merge, if
    // there is one.
    return PreviewConflictingAccountAsync(nullptr, std::move(token));
}

Task<AccountConflictIncomingPreview> NakamaAccountMergeHandler::PreviewConflictingAccountAsync(
    LinkInfoPtr expectedLinkInfo, CancellationToken token) {
    try {
        // The conflict is checked and picked before the first await, and the rest works with that
        // object even if another link replaces it.
        auto preview = Preview(PendingConflictForPreview(expectedLinkInfo), token);
        co_return co_await preview;
    } catch (const RpcException& refusal) {
        // A cancelled call becomes the same exception as a cancelled token, so callers have one
        // kind to handle. Other refusals pass unchanged.
        if (refusal.Code() != StatusCode::Cancelled) throw;
        throw OperationCanceledException("Incoming account preview cancelled.", std::current_exception());
    }
}

LinkInfoPtr NakamaAccountMergeHandler::PendingConflictForPreview(const LinkInfoPtr& expected) {
    const LinkInfoPtr pending = linkingHandler->lastLinkInfo;
    if (!pending) {
        ClearPreviewMergeSession();
        throw InvalidOperationException(
            "No pending link conflict. PreviewConflictingAccountAsync requires a preceding Link*Async call that returned LinkResult.AnotherAccountAlreadyExists (or an in-progress LinkOrMerge*Async conflict).");
    }
    // A conflict named by the caller is decisive, and the one of the running merge isn't consulted
    // for it.
    if (expected && HasLinkConflictChanged(expected, pending))
        throw InvalidOperationException(
            "The pending link conflict has changed since this AccountConflict was built (a concurrent Link*Async replaced it, and the merge attempt this conflict belonged to has already finished). Refusing to preview a different account under this conflict's label.");
    // A caller who names none may still be asking on behalf of the running merge, so that merge's
    // conflict is the measure. Without a merge the pending one is taken as it is.
    if (!expected && inFlightAttemptExpectedLinkInfo &&
        HasLinkConflictChanged(inFlightAttemptExpectedLinkInfo, pending))
        throw InvalidOperationException(
            "The pending link conflict changed since the in-flight merge decision started (a concurrent Link*Async replaced it). Refusing to preview a different account under the original conflict's label; the merge attempt will abort with MergeFailureReason.ConflictChanged.");
    return pending;
}

Task<AccountConflictIncomingPreview> NakamaAccountMergeHandler::Preview(LinkInfoPtr conflict, CancellationToken token) {
    const std::string fingerprint = BuildLinkFingerprint(conflict);
    if (const SessionPtr cached = TryGetCachedPreviewSession(fingerprint)) {
        auto refresh = TryRefreshPreviewSessionAsync(cached, token);
        const SessionPtr& fresh = co_await refresh;
        // While the refresh was awaited, another call may have cleared or replaced the kept
        // session, so only the one this call started from is updated. After a failed refresh this
        // stores null.
        if (previewMergeSession == cached) previewMergeSession = fresh;
        try {
            if (fresh) {
                // With true, a refused session comes back as PreviewSessionAuthException, which is
                // swallowed below so that a new sign-in follows.
                auto preview = BuildIncomingPreviewAsync(fresh, true, token);
                co_return co_await preview;
            }
        } catch (const PreviewSessionAuthException&) {
        }
        ClearPreviewMergeSession();
    }

    auto signIn = AuthenticateWithPlatformForMergeAsync(conflict, token);
    const SessionPtr& session = co_await signIn;
    if (!session)
        throw InvalidOperationException(
            "Merge preview re-authentication failed: no usable platform session. See logs for the platform token refresh failure.");
    if (fingerprint.empty())
        Log.Warn("Incoming preview not cached: LastLinkInfo has empty UserId and Email (degenerate fingerprint).");
    else if (!HasLinkConflictChanged(conflict, linkingHandler->lastLinkInfo)) {
        // Kept only while its conflict is the pending one. After a logout or a newer link it would
        // be the session of an account that nobody is being asked about.
        previewMergeSession = session;
        previewLinkFingerprint = fingerprint;
        Log.Info("Incoming account preview cached (userId: {0}). Ambient session unchanged.", session->userId);
    }
    // With false, a refused fetch gives a preview without a name instead of another round, so one
    // preview signs in at most once.
    auto preview = BuildIncomingPreviewAsync(session, false, token);
    co_return co_await preview;
}

Task<AccountConflictIncomingPreview> NakamaAccountMergeHandler::BuildIncomingPreviewAsync(
    SessionPtr session, bool invalidateOnAuthFailure, CancellationToken token) {
    // Stays empty if the fetch fails; the preview then has just what the session tells.
    std::optional<Account> account;
    try {
        // The other account's token is passed explicitly, so the player's own session stays in
        // place.
        auto fetch = ReadyClient<IAccountClient>(*server)->GetAccountAsync(token, session->token);
        account = co_await fetch;
    } catch (...) {
        if (CaughtCancellation()) throw;
        const std::exception_ptr error = std::current_exception();
        const bool isAuthFailure =
            HasStatus(error, StatusCode::PermissionDenied) || HasStatus(error, StatusCode::Unauthenticated);
        // Only a kept session is given up for this. For one that was just signed in, the preview
        // goes on without the details.
        if (invalidateOnAuthFailure && isAuthFailure) {
            Log.Warn("Incoming preview metadata fetch failed with auth error (invalidating preview session): {0}",
                MessageOf(error));
            throw PreviewSessionAuthException(MessageOf(error), error);
        }
        Log.Warn("Incoming preview metadata fetch failed (continuing with UserId/Token only): {0}", MessageOf(error));
    }
    const AccountSide side = DescribeSide(session->userId, false, account);
    co_return AccountConflictIncomingPreview{session->userId, session->token, side.displayName, side.createdAt};
}

}
