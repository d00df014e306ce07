// Installing a session, and telling everybody.
#include "backend/session/NakamaAuthenticationHandler.h"

#include "backend/accounts/PlayerProfileService.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "backend/session/NakamaApiClient.h"
#include "backend/session/NakamaAutoAuthSuppress.h"
#include "backend/session/NakamaTrackerRegistry.h"
#include "backend/session/Waits.h"
#include "sdk/AppServices.h"

namespace Nakama {

// ---- Stored tokens

// The refresh token first: it alone gets the session back.
void NakamaAuthenticationHandler::SaveTokens(const std::string& accessToken, const std::string& refreshToken) {
    // The block is a weak pointer that counts as set while somebody holds what
    // BlockRecoveryDeviceAuthFallback returned. Without this test, a refresh that ends during a
    // logout would write fresh tokens back to the keychain.
    if (!recoveryDeviceAuthBlock.expired()) return;  // the logout that is under way clears them
    // If the process dies between the two writes, the new refresh token is stored beside the old
    // access token, and RecoverSessionCoreAsync can still read it from the keychain. The other
    // order could leave a refresh token that is already out of date.
    keychainService->SetString(RefreshTokenKey, refreshToken);
    keychainService->SetString(TokenKey, accessToken);
}

// Doesn't look at the logout block, unlike SaveTokens, so it also works while a logout runs. It
// leaves the session in memory alone.
void NakamaAuthenticationHandler::ClearStoredTokens() {
    for (const char* key : {TokenKey, RefreshTokenKey, TokenCreatedAtKey}) keychainService->DeleteKey(key);
}

// ---- Changes of the session

void NakamaAuthenticationHandler::Install(SessionPtr newSession, bool ownsAnnouncement) {
    // Has to come before SaveTokens below, which reads the tokens through the accessors; the
    // parameter is empty after the move. Install doesn't touch the recovery generation, so each
    // caller sees to that itself.
    session = std::move(newSession);
    // With no owner, a later ProcessAuthenticationResultCoreAsync may still claim the announcement
    // of this session. With an owner, one that expected another session gives way.
    announcementOwnerSession = ownsAnnouncement ? session : nullptr;
    diagnostics.SetAccessTokenInvalidated(false);
    // A missing token is stored as an empty string, which recovery treats like no token.
    SaveTokens(AuthToken().value_or(""), RefreshToken().value_or(""));
}

// The same session with other tokens: nothing is stored, and a recovery goes on.
void NakamaAuthenticationHandler::SwapForCopy(Nakama::Session copy) {
    // Asked before session changes, so that the ownership moves to the copy. A new object is made
    // instead of editing the old one: whoever still holds the old pointer keeps its tokens, and
    // pointer comparisons show that the session was replaced.
    const bool isOwned = announcementOwnerSession == session;
    session = std::make_shared<Nakama::Session>(std::move(copy));
    if (isOwned) announcementOwnerSession = session;
}

// Only clears memory. A caller that wants the tokens gone from the keychain as well must also call
// ClearStoredTokens, as ClearProvisionalMigrationSession does.
void NakamaAuthenticationHandler::DropSession() {
    session = announcementOwnerSession = nullptr;
    AbandonRecovery();
    diagnostics.Clear();
}

void NakamaAuthenticationHandler::SaveSessionInfo(SessionPtr newSession) {
    SaveSessionInfoCore(std::move(newSession), false);
}

void NakamaAuthenticationHandler::SaveSessionInfoCore(SessionPtr newSession, bool ownsAnnouncement) {
    // Only a real session lifts the suppression of automatic sign-in; a null one leaves it as it
    // was.
    if (newSession) NakamaAutoAuthSuppress::SetSuppressed(false);
    // A flight still under way becomes stale here and can't put its own session over the one
    // installed next.
    AbandonRecovery();
    Install(std::move(newSession), ownsAnnouncement);
    InitSessionAsync().Forget("Session init");
}

void NakamaAuthenticationHandler::ReplaceSession(SessionPtr newSession) {
    if (!newSession) return NakamaLogger::Auth().Warn("ReplaceSession ignored: null session (ambient session kept).");
    // Worked out before Install overwrites session. With no session before, this is false and the
    // post-authentication scope stays.
    const bool userChanged = session && session->userId != newSession->userId;
    AbandonRecovery();
    Install(std::move(newSession), false);
    if (userChanged) CancelPostAuthScope();
}

void NakamaAuthenticationHandler::ClearProvisionalMigrationSession(const SessionPtr& expectedSession) {
    // Compares pointers, not users: a newer session of the same user is kept, with its stored
    // tokens.
    if (session != expectedSession) return;
    DropSession();
    ClearStoredTokens();
}

Task<void> NakamaAuthenticationHandler::InitSessionAsync() {
    try {
        auto reported = GetApiClient()->OnSessionInitAsync();
        co_await reported;
    } catch (...) {
        // While the handler closes, a failure of this call is expected and dropped. Otherwise it
        // goes on to whoever started the task.
        if (!closing.IsCancelled()) throw;
    }
}

// ---- The announcement

Task<void> NakamaAuthenticationHandler::ProcessAuthenticationResultCoreAsync(
    SessionPtr newSession, bool recovered, std::string previousUserIdOverride, SessionPtr expectedCurrentSession) {
    if (!newSession) throw ArgumentNullException("session");
    // Read before anything is installed, or it would be the new user already and the comparison
    // below would never find a change. The override serves a caller whose previous user is no
    // longer the ambient one.
    const std::string previousUserId = previousUserIdOverride.empty() ? UserId() : previousUserIdOverride;
    if (!expectedCurrentSession) {
        SaveSessionInfoCore(newSession, true);
    } else {
        // On this path a session is installed already, so the one passed in is not installed; the
        // current one is announced instead, which may hold newer tokens.
        if (!ClaimAnnouncement(expectedCurrentSession)) co_return;
        // If user A was expected but B is installed by now, this is a new sign-in and not a
        // recovery, so the trackers get true as their last argument.
        if (session->userId != expectedCurrentSession->userId) recovered = false;
        newSession = session;
        InitSessionAsync().Forget("Session init");
    }

    // The reference stays valid across the co_await, because newSession is a parameter kept in the
    // coroutine's frame.
    const std::string& userId = newSession->userId;
    trackerRegistry->NotifyAuthSuccess(PlatformLoginType(), authDurationMs, userId, !recovered);
    trackerRegistry->NotifyNakamaUserIdReceived(userId, PlatformLoginType(), !recovered);
    // From A to B the installation id and profile cache are cleared; from no user to B there is
    // nothing of another user to clear.
    if (!previousUserId.empty() && previousUserId != userId) {
        NakamaLogger::Auth().Info(
            "UserId changed from " + previousUserId + " to " + userId + ", clearing installation id");
        identityService->ClearInstallationId();
        if (playerProfileService) playerProfileService->ClearCache();
    }
    // Set before the hooks are awaited, so that a slow one doesn't hold back the end of
    // initialization.
    SetInitFinished();
    auto notified = NotifyPostAuthenticationAsync(recovered, userId);
    co_await notified;
}

// Takes on announcing the installed session, which need no longer be the expected one.
bool NakamaAuthenticationHandler::ClaimAnnouncement(const SessionPtr& expectedSession) {
    if (!session) {
        NakamaLogger::Auth().Info(
            "Authentication result was superseded by logout; skipping stale install and announce.");
        return false;
    }
    if (session != expectedSession) {
        // The owner is only looked at when the session is not the expected one. A recovery that
        // installed another user owns its announcement, and a second one would start the hooks
        // twice.
        if (announcementOwnerSession == session) {
            NakamaLogger::Auth().Info(
                "Authentication result was superseded by a session whose announcement is "
                "already owned; skipping stale install and duplicate announce.");
            return false;
        }
        NakamaLogger::Auth().Info(
            "Authentication result kept the newer recovered tokens installed while migration completed.");
    }
    announcementOwnerSession = session;
    return true;
}

CancellationToken NakamaAuthenticationHandler::StartPostAuthScope(const std::string& userId) {
    // Announcing the same user again keeps the scope, so hooks already running for them aren't
    // cancelled. For another user the old scope is cancelled and a new one made.
    if (postAuthScope && postAuthScopeUserId == userId) return postAuthScope->Token();
    const CancellationSource scope;
    postAuthScopeUserId = userId;
    // The new scope is in place before the old one is cancelled, so code that runs on the
    // cancellation finds the new one.
    if (const std::optional<CancellationSource> old = std::exchange(postAuthScope, scope)) old->Cancel();
    return scope.Token();
}

void NakamaAuthenticationHandler::CancelPostAuthScope() {
    postAuthScopeUserId.clear();
    if (const std::optional<CancellationSource> old = std::exchange(postAuthScope, std::nullopt)) old->Cancel();
}

// Only logs: a slow hook is never cancelled.
static Task<void> ObservePostAuthenticationTask(
    std::string userId, PostAuthenticationEvent::StartedHook hook, int watchdogMs) {
    // A watchdog time of 0 or less turns the warning off. The time is given in milliseconds and
    // the source takes seconds: 2500 becomes 2.5.
    if (IsRunning(hook.task) && watchdogMs > 0) {
        const CancellationSource watchdog(watchdogMs / 1000.0);
        auto inTime = WhenEnded(hook.task, watchdog.Token());
        co_await inTime;
        // The wait ends either with the hook or with the watchdog, so the task has to be asked
        // again.
        if (IsRunning(hook.task))
            NakamaLogger::Auth().WarnFormat(
                "OnPostAuthentication subscriber still running after {0}ms (subscriber: {1}, userId: {2})", watchdogMs,
                hook.subscriber, userId);
    }
    auto ended = WhenEnded(hook.task);
    co_await ended;
    if (hook.task.IsFailed())
        NakamaLogger::Auth().Exception(hook.task.Error(), "Failed to invoke OnPostAuthentication");
}

Task<void> NakamaAuthenticationHandler::NotifyPostAuthenticationAsync(bool recovered, std::string userId) {
    // The session may have changed since the caller looked; hooks are then not started for a user
    // who is gone.
    if (!IsAmbientUser(userId)) co_return;
    const CancellationToken scope = StartPostAuthScope(userId);
    std::vector<AnyTask> hooks;
    for (const auto& hook : Events()->onPostAuthentication.StartAll(userId, recovered, scope)) {
        hooks.push_back(hook.task);
        ObservePostAuthenticationTask(userId, hook, postAuthWatchdogMs).Forget();
    }
    // Waits for all the hooks, and a failed one makes this throw, which AnnounceRecoveredUserAsync
    // relies on. The observers above log each failure on their own.
    auto all = WhenAll(std::move(hooks));
    co_await all;
    // Asked again because the hooks can take long. If the user changed meanwhile, the completed
    // event is not raised for the former one.
    if (!IsAmbientUser(userId)) co_return;
    NakamaLogger::Auth().InfoFormat("Auth completed for user: {0}, recovered: {1})", userId, recovered);
    Events()->onAuthenticationCompleted(userId, recovered);
}

}
