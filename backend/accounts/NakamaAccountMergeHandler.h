#pragma once
#include "backend/accounts/NakamaLinkingHandler.h"

namespace Nakama {

class NakamaAuthenticationHandler;

// Shows who the other account of the pending link conflict is, and merges the two as a decision maker
// chooses, one merge at a time. The facade makes one with make_shared and forwards to it.
class NakamaAccountMergeHandler : public std::enable_shared_from_this<NakamaAccountMergeHandler> {
public:
    NakamaAccountMergeHandler(std::shared_ptr<INakamaServer> server,
        std::shared_ptr<NakamaAuthenticationHandler> authHandler, std::shared_ptr<NakamaLinkingHandler> linkingHandler);

    // Signs in to the other account beside the present session, and keeps that session for the merge. With an
    // expected conflict it refuses when another one is pending by now. Failures are thrown.
    Task<AccountConflictIncomingPreview> PreviewConflictingAccountAsync(CancellationToken token = {});
    Task<AccountConflictIncomingPreview> PreviewConflictingAccountAsync(
        LinkInfoPtr expectedLinkInfo, CancellationToken token);

    // Failures are results. Only a cancellation during the server's merge, which may have happened, is thrown.
    Task<AccountMergeResult> MergeAccountsAsync(std::shared_ptr<INakamaAccountMergeHandler> mergeHandler,
        std::string oldToken, CancellationToken token = {}, LinkInfoPtr expectedLinkInfo = nullptr);

    Task<AccountMergeOption> WaitForMergeCompletedAsync(CancellationToken token = {});  // cancels the wait before it
    void SignalMergeCompleted(AccountMergeOption option);  // for who merged by other means
    void CancelArmedWaitOnUserChange();
    void ResetSessionState() { ClearPreviewMergeSession(); }
    void ClearPreviewMergeSession();

    Event<AccountMergeOption> onAccountMerged;

private:
    // .Preview.cpp
    LinkInfoPtr PendingConflictForPreview(const LinkInfoPtr& expected);  // throws when it isn't the expected one
    Task<AccountConflictIncomingPreview> Preview(LinkInfoPtr conflict, CancellationToken token);
    Task<AccountConflictIncomingPreview> BuildIncomingPreviewAsync(
        SessionPtr session, bool invalidateOnAuthFailure, CancellationToken token);
    SessionPtr TryGetCachedPreviewSession(const std::string& fingerprint);
    static bool HasLinkConflictChanged(const LinkInfoPtr& before, const LinkInfoPtr& after);
    // These four answer none in place of a session without token or user.
    Task<SessionPtr> Refresh(SessionPtr session, CancellationToken token);
    Task<SessionPtr> TryRefreshPreviewSessionAsync(SessionPtr cached, CancellationToken token);
    Task<SessionPtr> AuthenticateWithPlatformForMergeAsync(LinkInfoPtr conflict, CancellationToken token);
    Task<SessionPtr> ResolveMergeSessionAsync(LinkInfoPtr conflict, CancellationToken token);

    Task<AccountMergeResult> Merge(std::shared_ptr<INakamaAccountMergeHandler> mergeHandler, std::string oldToken,
        CancellationToken token, LinkInfoPtr expectedLinkInfo);
    Task<AccountMergeResult> CarryOut(
        AccountMergeOption decision, LinkInfoPtr conflict, std::string oldToken, CancellationToken token);
    bool IsStillAbout(const std::string& userId, const LinkInfoPtr& conflict) const;
    Task<std::string> EnsureCurrentSessionFreshAsync(std::string fallbackToken, CancellationToken token);
    Task<AccountMergeResult> KeepCurrent(SessionPtr other, LinkInfoPtr conflict, CancellationToken token);
    Task<AccountMergeResult> KeepOther(
        SessionPtr other, std::string currentToken, LinkInfoPtr conflict, CancellationToken token);
    Task<void> SwitchTo(SessionPtr other, std::string mergedUserId, NakamaLoginType loginType);
    AccountMergeResult EndCancelled();
    AccountMergeResult EndChanged(AccountMergeOption decision);
    AccountMergeResult EndWithError(const char* line, MergeFailureReason reason);  // within a catch block
    void RaiseMergeCompleted(AccountMergeOption option);
    void CancelArmedWait();

    std::shared_ptr<INakamaServer> server;
    std::shared_ptr<NakamaAuthenticationHandler> authHandler;
    std::shared_ptr<NakamaLinkingHandler> linkingHandler;
    std::optional<TaskSource<AccountMergeOption>> mergeCompletionSource;  // the armed wait
    CancellationCallback armedWaitCancellation;
    int mergeAttemptId = 0, mergePublishedAttemptId = 0, mergeInFlightDepth = 0;
    LinkInfoPtr inFlightAttemptExpectedLinkInfo;  // the conflict that the running decision is about
    SessionPtr previewMergeSession;
    std::string previewLinkFingerprint;         // of the conflict that this session belongs to
};

}
