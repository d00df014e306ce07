/*
 * Settles a refused link by merging the two accounts, one merge at a time. MergeAccountsAsync
 * keeps out overlapping calls, Merge gets the decision, and CarryOut signs in to the other
 * account, refreshes the current session and has KeepCurrent or KeepOther call the server. User
 * and conflict are checked after the decision and again before the server's step, as both can
 * change during an await. Until that step a cancellation is an ordinary result; during it, the
 * outcome is unknown and an exception is thrown. RaiseMergeCompleted tells waiters and listeners,
 * and attempt numbers show whether an attempt has done so.
 */
#include "backend/accounts/NakamaAccountMergeHandler.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "engine/base/EnumName.h"

namespace Nakama {

using Option = AccountMergeOption;
using Reason = MergeFailureReason;

static constexpr TaggedLog Log{&NakamaLogger::Accounts, "NakamaAccountMergeHandler"};

// Logs and builds the result but raises no completion, so MergeAccountsAsync cancels the wait
// afterwards.
static AccountMergeResult Abort(const char* message, Reason reason, Option decision = Option::Cancel) {
    Log.Error("Merge aborted: {0}", message);
    return AccountMergeResult::Failed(message, reason, nullptr, decision);
}

NakamaAccountMergeHandler::NakamaAccountMergeHandler(std::shared_ptr<INakamaServer> newServer,
    std::shared_ptr<NakamaAuthenticationHandler> auth, std::shared_ptr<NakamaLinkingHandler> linking)
    : server(std::move(newServer)), authHandler(std::move(auth)), linkingHandler(std::move(linking)) {
    // The members are tested because the parameters have been moved from.
    if (!server) throw ArgumentNullException("server");
    if (!authHandler) throw ArgumentNullException("authHandler");
    if (!linkingHandler) throw ArgumentNullException("linkingHandler");
}

// ---- One merge

Task<AccountMergeResult> NakamaAccountMergeHandler::MergeAccountsAsync(
    std::shared_ptr<INakamaAccountMergeHandler> mergeHandler, std::string oldToken, CancellationToken token,
    LinkInfoPtr expectedLinkInfo) {
    // The depth alone would also turn away a merge that a listener of onAccountMerged begins,
    // since its predecessor is still being counted. Once an attempt has published its end, the two
    // numbers are equal: with attempt 1 published and depth 1, the next call goes in as attempt 2
    // at depth 2.
    if (mergeInFlightDepth > 0 && mergeAttemptId != mergePublishedAttemptId) {
        Log.Warn("Overlapping MergeAccountsAsync rejected: a merge is already in progress. Serialize your calls.");
        co_return AccountMergeResult::Failed(
            "A merge is already in progress; overlapping MergeAccountsAsync calls are not supported. Await the first call before starting another.",
            Reason::MergeInProgress);
    }
    const int attempt = ++mergeAttemptId;
    mergeInFlightDepth++;
    auto merge = Merge(mergeHandler, oldToken, token, expectedLinkInfo);
    // Waits for the end without taking the result, so that the steps below also run for a merge
    // that throws. Result() passes the exception on after them.
    auto end = WhenAny(merge);
    co_await end;
    if (attempt == mergeAttemptId) inFlightAttemptExpectedLinkInfo = nullptr;  // a listener may have begun the next one
    mergeInFlightDepth--;
    // If attempt 3 ends while 2 is the last published number, nobody was told, and the wait is
    // cancelled so that it doesn't stay open.
    if (mergePublishedAttemptId < attempt) CancelArmedWait();
    co_return merge.Result();
}

Task<AccountMergeResult> NakamaAccountMergeHandler::Merge(std::shared_ptr<INakamaAccountMergeHandler> mergeHandler,
    std::string oldToken, CancellationToken token, LinkInfoPtr expectedLinkInfo) {
    if (!mergeHandler) {
        Log.Error("Merge aborted: a merge handler is required.");
        co_return AccountMergeResult::Failed("Merge handler is required", Reason::HandlerMissing);
    }
    if (!linkingHandler->lastLinkInfo) {
        ClearPreviewMergeSession();
        co_return Abort(
            "No pending link conflict. MergeAccountsAsync must be called immediately after a Link*Async call returns LinkResult.AnotherAccountAlreadyExists. Prefer LinkOrMerge*Async, which handles this automatically and does not require calling MergeAccountsAsync yourself.",
            Reason::NoPendingConflict);
    }
    // A caller can name the conflict that the player sees. The decision is later checked against
    // that one, which also catches a replacement that came before this call.
    const LinkInfoPtr shown = expectedLinkInfo ? expectedLinkInfo : linkingHandler->lastLinkInfo;
    // Lets a preview that names no conflict be checked against this merge's one.
    inFlightAttemptExpectedLinkInfo = shown;
    Log.Info("Merge started (loginType: {0}, oldToken present: {1}).",
        EnumName(linkingHandler->lastLinkInfo->loginType), !oldToken.empty());

    const std::string userId = authHandler->UserId();
    Option decision = Option::Cancel;
    try {
        // Nobody knows the other account's token yet.
        auto asked = mergeHandler->MergeAccounts({userId, oldToken}, {});
        decision = co_await asked;
    } catch (...) {
        co_return EndWithError("Account merge failed while resolving the merge decision", Reason::Unknown);
    }
    Log.Info("Merge decision returned by handler: {0}.", EnumName(decision));
    if (decision == Option::Cancel) {
        Log.Info("Merge cancelled by handler (re-auth skipped / preview cache cleared).");
        co_return EndCancelled();
    }
    // The answer was given for this user and this conflict; a logout or another link in the
    // meantime makes it void.
    if (!IsStillAbout(userId, shown)) co_return EndChanged(decision);
    // The pending object is handed on, not the one shown: both stand for the same conflict, but a
    // repeated link may have left newer credentials in it.
    auto carryOut = CarryOut(decision, linkingHandler->lastLinkInfo, oldToken, token);
    co_return co_await carryOut;
}

Task<AccountMergeResult> NakamaAccountMergeHandler::CarryOut(
    Option decision, LinkInfoPtr conflict, std::string oldToken, CancellationToken token) {
    const std::string userId = authHandler->UserId();
    SessionPtr other;
    try {
        auto signIn = ResolveMergeSessionAsync(conflict, token);
        other = co_await signIn;
    } catch (...) {
        co_return EndWithError("Account merge failed at the re-auth step", Reason::ReAuthFailed);
    }
    // The merge now holds the session itself, so the preview's copy goes, whatever happens next.
    ClearPreviewMergeSession();
    if (!other) {
        Log.Error("Merge failed at re-auth step: no platform session (could not obtain a fresh platform token).");
        co_return AccountMergeResult::Failed(
            "Merge re-authentication failed: no platform session (could not obtain a fresh platform token). See logs for the platform token refresh failure.",
            Reason::ReAuthFailed);
    }
    std::string currentToken;
    try {
        auto refresh = EnsureCurrentSessionFreshAsync(oldToken, token);
        currentToken = co_await refresh;
    } catch (...) {
        co_return EndWithError("Account merge failed while refreshing the current session", Reason::ReAuthFailed);
    }
    // Signing in and refreshing took time, so user and conflict are checked a last time before the
    // server's step.
    if (!IsStillAbout(userId, conflict)) co_return EndChanged(decision);
    // Without this, a value outside the known options would be carried out as KeepOther by the
    // conditional below.
    if (decision != Option::KeepCurrent && decision != Option::KeepOther) {
        Log.Error("Unknown merge option: {0}.", decision);
        co_return AccountMergeResult::Failed("Unknown merge option");
    }

    Log.Info("Merge re-auth succeeded (other-account userId: {0}); executing merge RPC.", other->userId);
    try {
        auto execution = decision == Option::KeepCurrent ? KeepCurrent(other, conflict, token)
                                                         : KeepOther(other, currentToken, conflict, token);
        const AccountMergeResult& result = co_await execution;
        Log.Info("Merge finished (success: {0}, option: {1}).", result.success, EnumName(result.option));
        co_return result;
    } catch (const OperationCanceledException&) {
        throw;
    } catch (...) {
        // The server may have merged already, so a cancellation isn't reported as an ordinary
        // Cancel. A call that ended with a cancelled status is turned into the same exception as a
        // cancelled token, and no completion is raised.
        if (CaughtCancellation())
            throw OperationCanceledException(
                "Account merge cancelled during or after the merge RPC.", std::current_exception());
        co_return EndWithError("Account merge failed while executing the merge RPC", Reason::MergeRpcFailed);
    }
}

// A logout drops the conflict, but whoever signs in next may meet the same one: the decision wasn't about that account.
bool NakamaAccountMergeHandler::IsStillAbout(const std::string& userId, const LinkInfoPtr& conflict) const {
    return authHandler->UserId() == userId && !HasLinkConflictChanged(conflict, linkingHandler->lastLinkInfo);
}

// The player may have thought for long, and the server won't merge with a token that has run out.
Task<std::string> NakamaAccountMergeHandler::EnsureCurrentSessionFreshAsync(
    std::string fallbackToken, CancellationToken token) {
    // Held across the await, so that the answer is compared with the session it was requested for
    // and not with whichever is in use by then.
    const SessionPtr ambient = authHandler->Session();
    const std::string ambientToken = ambient && !ambient->token.empty() ? ambient->token : fallbackToken;
    // Without a refresh token the merge goes on with the token at hand: the session's own or, if
    // that is missing, the one the caller passed.
    if (!ambient || ambient->refreshToken.empty()) co_return ambientToken;
    try {
        auto refresh = Refresh(ambient, token);
        const SessionPtr& fresh = co_await refresh;
        if (!fresh)
            Log.Warn("Current-session SessionRefreshAsync returned an unusable session; using ambient AuthToken.");
        else if (fresh->userId != ambient->userId)
            Log.Warn(
                "Current-session refresh returned a different userId ({0} vs {1}); ignoring refresh and using ambient AuthToken.",
                fresh->userId, ambient->userId);
        else if (authHandler->UserId() == ambient->userId) {
            // Reached only if the same user is still signed in; putting the session back after a
            // logout would undo the logout.
            authHandler->ReplaceSession(fresh);
            Log.Info("Current session tokens refreshed before merge RPC (userId: {0}).", fresh->userId);
            co_return fresh->token;
        }
    } catch (...) {
        if (CaughtCancellation()) throw;
        // A failed refresh doesn't end the merge, since the old token may still be good; the
        // server decides.
        Log.Warn("Current-session SessionRefreshAsync failed ({0}); using ambient AuthToken.", CaughtMessage());
    }
    co_return ambientToken;
}

Task<AccountMergeResult> NakamaAccountMergeHandler::KeepCurrent(
    SessionPtr other, LinkInfoPtr conflict, CancellationToken token) {
    Log.Info("Executing KeepCurrent merge (merge other account into the current session).");
    const std::string userId = authHandler->UserId();
    // The first token is that of the account to be absorbed. No second one is given, so the
    // account that is signed in survives.
    auto merge = ReadyClient<IAccountClient>(*server)->MergeAccountAsync(other->token, std::nullopt, token);
    co_await merge;
    // A different conflict that came up during the call is still open and stays pending.
    if (!HasLinkConflictChanged(conflict, linkingHandler->lastLinkInfo)) linkingHandler->ClearLastLinkInfo();
    Log.Info("KeepCurrent merge RPC succeeded; current session retained.");
    // If the user has changed during the call, the provider would go into the wrong account's
    // record.
    if (authHandler->UserId() == userId) {
        auto record = linkingHandler->RecordLinkedProviderAsync(conflict->loginType, token);
        co_await record;
    }
    RaiseMergeCompleted(Option::KeepCurrent);
    co_return AccountMergeResult::Succeeded(Option::KeepCurrent, nullptr);
}

// Once the server has merged there is no way back, so the caller's token no longer counts.
Task<AccountMergeResult> NakamaAccountMergeHandler::KeepOther(
    SessionPtr other, std::string currentToken, LinkInfoPtr conflict, CancellationToken token) {
    Log.Info("Executing KeepOther merge (switch session to other account userId: {0}).", other->userId);
    const std::string userId = authHandler->UserId();
    // The roles are reversed here: the current account is absorbed, and the second token makes the
    // other one the survivor.
    auto merge = ReadyClient<IAccountClient>(*server)->MergeAccountAsync(currentToken, other->token, token);
    co_await merge;
    // Cleared without a comparison, because a conflict that came up meanwhile was met by the
    // account that has just been absorbed.
    linkingHandler->ClearLastLinkInfo();
    Log.Info(
        "KeepOther merge RPC succeeded; re-firing auth completion (OnPostAuthentication / OnAuthenticationCompleted) so downstream modules (e.g. Storage) re-sync to the merged account.");
    AccountMergeResult result = AccountMergeResult::Succeeded(Option::KeepOther, other);
    try {
        auto switching = SwitchTo(other, userId, conflict->loginType);
        co_await switching;
    } catch (...) {
        if (CaughtCancellation())
            Log.Warn(
                "KeepOther merge RPC succeeded but post-merge processing was cancelled; session is already switched to the merged account.");
        else
            Log.Exception(std::current_exception(),
                "KeepOther merge RPC succeeded but post-merge processing failed; session is already switched to the merged account.");
        // The merge itself stands, so the failure still carries the option and the surviving
        // account's session.
        result = AccountMergeResult::Failed(CaughtMessage(), Reason::PostMergeAuthFailed, other, Option::KeepOther);
    }
    // Raised after a failed switch as well, because the accounts are merged all the same.
    RaiseMergeCompleted(Option::KeepOther);
    co_return result;
}

// The provider is recorded last, so that it goes into the new account's record. A player who has logged out
// meanwhile stays logged out.
Task<void> NakamaAccountMergeHandler::SwitchTo(SessionPtr other, std::string mergedUserId, NakamaLoginType loginType) {
    // The other account is accepted too, as it may have been signed in meanwhile and is the one to
    // be installed. With any other id, or none, the player has left.
    if (authHandler->UserId() != mergedUserId && authHandler->UserId() != other->userId)
        throw InvalidOperationException("The session ended during the merge; the merged account was not signed in.");
    auto installation = authHandler->ProcessAuthenticationResult(other, false);
    co_await installation;
    // The user can change while the installation is awaited, and the provider must not go into
    // somebody else's record.
    if (authHandler->UserId() != other->userId) co_return;
    auto record = linkingHandler->RecordLinkedProviderAsync(loginType);
    co_await record;
}

// ---- Endings before the server has merged

AccountMergeResult NakamaAccountMergeHandler::EndCancelled() {
    ClearPreviewMergeSession();
    // Cancel is published like the other options, so a waiter gets it as a result and not as a
    // cancelled task.
    RaiseMergeCompleted(Option::Cancel);
    return AccountMergeResult::Cancelled("Merge cancelled");
}

// Raises no completion. The decision is put into the result, so the caller can see which choice
// was not carried out.
AccountMergeResult NakamaAccountMergeHandler::EndChanged(Option decision) {
    ClearPreviewMergeSession();
    return Abort(
        "The pending link conflict changed while the merge decision was pending (a concurrent Link*Async replaced it). Aborting to avoid merging the wrong account. The replacement conflict is real and mergeable, but is a DIFFERENT identity than the one shown to the resolver: prefer retrying via LinkOrMerge*Async (re-links and shows the real conflict) rather than calling MergeAccountsAsync directly with UI built for the original one.",
        Reason::ConflictChanged, decision);
}

// To be called from a catch block, because it reads the exception being handled. A cancellation
// takes precedence over the given reason: a token cancelled during the sign-in ends as Cancel, not
// as ReAuthFailed.
AccountMergeResult NakamaAccountMergeHandler::EndWithError(const char* line, Reason reason) {
    if (CaughtCancellation()) return EndCancelled();
    ClearPreviewMergeSession();
    Log.Exception(std::current_exception(), line);
    return AccountMergeResult::Failed(CaughtMessage(), reason);
}

// ---- Who waits for the end

void NakamaAccountMergeHandler::RaiseMergeCompleted(Option option) {
    // Noted before anybody is told, because a listener may begin the next merge from within
    // onAccountMerged, and MergeAccountsAsync lets it in by this number. The listeners come last,
    // when the current wait is settled, so a wait that they arm belongs to what follows.
    mergePublishedAttemptId = mergeAttemptId;
    if (mergeCompletionSource) mergeCompletionSource->TrySetResult(option);
    armedWaitCancellation.Remove();
    onAccountMerged(option);
}

Task<Option> NakamaAccountMergeHandler::WaitForMergeCompletedAsync(CancellationToken token) {
    // There is room for one waiter, so an earlier one is cancelled and not left open.
    CancelArmedWait();
    const TaskSource<Option> wait = mergeCompletionSource.emplace();
    // The callback has its own copy of the source, which shares the same task, so it can only
    // cancel this wait and not one armed later.
    armedWaitCancellation = token.OnCancel([wait] { wait.TrySetCancelled(); });
    return wait.Task();
}

void NakamaAccountMergeHandler::SignalMergeCompleted(Option option) {
    // Publishing from outside during a merge would also mark the running attempt as ended and so
    // let a second one in beside it.
    if (mergeInFlightDepth == 0) RaiseMergeCompleted(option);
    else Log.Warn("SignalMergeCompleted ignored: a merge is in flight and drives its own completion.");
}

void NakamaAccountMergeHandler::CancelArmedWaitOnUserChange() {
    // A switch changes the user in the middle of its own merge, and cancelling then would rob the
    // waiter of the answer about to come. While a merge runs, its end settles the wait.
    if (mergeInFlightDepth == 0) CancelArmedWait();
}

void NakamaAccountMergeHandler::CancelArmedWait() {
    // Does nothing to a wait that has already been answered, so this can be called after a
    // completion or twice in a row.
    if (mergeCompletionSource) mergeCompletionSource->TrySetCancelled();
    armedWaitCancellation.Remove();
}

}
