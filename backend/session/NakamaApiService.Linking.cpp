// The account's sign-in methods: what the three handlers answer, and what they forget when the user changes.
#include "backend/session/NakamaApiService.h"

#include "backend/accounts/NakamaLinkOrMergeCoordinator.h"
#include "backend/accounts/PlayerProfileService.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/session/NakamaAuthenticationHandler.h"
#include "engine/base/EnumName.h"

namespace Nakama {

void NakamaApiService::CreateAccountHandlers() {
    linkingHandler = std::make_shared<NakamaLinkingHandler>(
        parts.server, [handler = parts.authHandler] { return handler->TryGetProviderManager(); },
        parts.trackerRegistry);
    mergeHandler = std::make_shared<NakamaAccountMergeHandler>(parts.server, parts.authHandler, linkingHandler);
    linkOrMergeCoordinator =
        std::make_shared<NakamaLinkOrMergeCoordinator>(parts.server, parts.settings, linkingHandler, mergeHandler);
    linkingHandler->onAccountLinked.Add(shared_from_this(), &NakamaApiService::RelayLinked);
    linkingHandler->onAccountUnlinked.Add(shared_from_this(), &NakamaApiService::RelayUnlinked);
    mergeHandler->onAccountMerged.Add(shared_from_this(), &NakamaApiService::RelayMerged);
}

// ---- When the user changes

void NakamaApiService::OnAuthenticationCompleted(const std::string& userId, bool) {
    if (!lastAuthenticatedUserIdForCache.empty() && lastAuthenticatedUserIdForCache != userId)
        ResetSessionScopedState();
    lastAuthenticatedUserIdForCache = userId;
    MoveGoogleLinkAsync(userId, googleMoves.Token()).Forget("Move of the Google link");
}

void NakamaApiService::OnSessionEnded() {
    settledGoogleMove.reset();
    lastAuthenticatedUserIdForCache.clear();
    ResetSessionScopedState();
}

void NakamaApiService::ResetSessionScopedState() {
    std::exchange(googleMoves, {}).Cancel();
    linkingHandler->ResetSessionState();
    mergeHandler->ResetSessionState();
    try {
        if (parts.playerProfileService) parts.playerProfileService->ClearCache();
    } catch (...) {  // it was disposed while a logout ran
        NakamaLogger::Auth().Exception(std::current_exception(), "Clearing player profile cache failed");
    }
    mergeHandler->CancelArmedWaitOnUserChange();
}

// ---- The Google link follows the provider of this build

static void LogGoogleMove(const GoogleMigrationResult& result) {
    const std::string from = result.from ? EnumName(*result.from) : "", to = EnumName(result.to);
    if (result.DidMigrate())
        NakamaLogger::Auth().InfoTag("NakamaApiService",
            Format("Google link converged onto {0} (from {1}, accountChanged={2}).", to, from, result.accountChanged));
    else if (result.status == GoogleMigrationStatus::Deferred)
        NakamaLogger::Auth().InfoTag("NakamaApiService",
            Format("Google link migration deferred ({0} -> {1}); call MigrateGoogleProviderAsync() when ready.", from,
                to));
}

// Once for each user; only one that failed is tried again at the next sign-in.
Task<void> NakamaApiService::MoveGoogleLinkAsync(std::string expectedUserId, CancellationToken token) {
    NakamaLoginType target = {};
    if (!NakamaGoogleProviderConfig::TryGetActiveGoogleProvider(target)) co_return;
    const std::pair move(expectedUserId, target);
    const auto isStillWanted = [&] {
        return !token.IsCancelled() && IsUserAuthenticated() && !expectedUserId.empty() && UserId() == expectedUserId;
    };
    if (settledGoogleMove == move || !isStillWanted()) co_return;
    try {
        auto asked = linkingHandler->ShouldSkipAutoGoogleMigrationAsync(target, token);
        const bool isSkipped = co_await asked;
        if (!isStillWanted()) co_return;
        if (!isSkipped) {
            auto moved = linkingHandler->MigrateGoogleProviderAsync(target, token, GoogleMigrationTrigger::Automatic);
            const GoogleMigrationResult result = co_await moved;
            if (!isStillWanted() || result.status == GoogleMigrationStatus::Failed) co_return;
            LogGoogleMove(result);
        }
        settledGoogleMove = move;
    } catch (const OperationCanceledException&) {
    } catch (...) {
        NakamaLogger::Auth().Exception(
            std::current_exception(), "Automatic Google provider migration failed (non-fatal).");
    }
}

NakamaLoginType NakamaApiService::GetConfiguredGoogleProvider() const {
    return NakamaGoogleProviderConfig::ActiveGoogleProvider();
}

Task<GoogleMigrationResult> NakamaApiService::MigrateGoogleProviderAsync(CancellationToken token) {
    NakamaLoginType target = {};
    if (NakamaGoogleProviderConfig::TryGetActiveGoogleProvider(target))
        return linkingHandler->MigrateGoogleProviderAsync(target, std::move(token), GoogleMigrationTrigger::Manual);
    return Task<GoogleMigrationResult>::FromResult(GoogleMigrationResult::NotNeeded({}, NakamaLoginType::Device));
}

// ---- Linking

Task<LinkResult> NakamaApiService::LinkAccountAsync(NakamaLoginType loginType, CancellationToken token) {
    return linkingHandler->LinkAccountAsync(loginType, std::move(token));
}
Task<bool> NakamaApiService::UnlinkAccountAsync(NakamaLoginType loginType, CancellationToken token) {
    return linkingHandler->UnlinkAccountAsync(loginType, std::move(token));
}
Task<bool> NakamaApiService::IsLinkedAsync(NakamaLoginType loginType, CancellationToken token) {
    return linkingHandler->IsLinkedAsync(loginType, std::move(token));
}
bool NakamaApiService::IsLinked(NakamaLoginType loginType) const { return linkingHandler->IsLinked(loginType); }
Task<LinkedProvidersSnapshot> NakamaApiService::GetLinkedProvidersAsync(
    bool reconcileWithServer, CancellationToken token) {
    return linkingHandler->GetLinkedProvidersAsync(reconcileWithServer, std::move(token));
}
LinkedProvidersSnapshot NakamaApiService::GetCachedLinkedProviders() const {
    return linkingHandler->GetCachedLinkedProviders();
}
ProviderTransitionInfo NakamaApiService::GetProviderTransition(NakamaLoginType intendedProvider) const {
    return linkingHandler->GetProviderTransition(intendedProvider);
}
Task<ProviderTransitionInfo> NakamaApiService::RefreshProviderTransitionAsync(
    NakamaLoginType intendedProvider, CancellationToken token) {
    return linkingHandler->RefreshProviderTransitionAsync(intendedProvider, std::move(token));
}
Task<LinkResult> NakamaApiService::LinkEmailAccountAsync(
    std::string email, std::string password, CancellationToken token) {
    return linkingHandler->LinkEmailAccountAsync(std::move(email), std::move(password), std::move(token));
}
Task<bool> NakamaApiService::UnlinkEmailAccountAsync(std::optional<std::string> email, CancellationToken token) {
    return linkingHandler->UnlinkEmailAccountAsync(std::move(email), std::move(token));
}
Task<void> NakamaApiService::RequestEmailLinkCodeAsync(std::string email, CancellationToken token) {
    return linkingHandler->RequestEmailLinkCodeAsync(std::move(email), std::move(token));
}
Task<LinkResult> NakamaApiService::LinkEmailAccountWithCodeAsync(
    std::string email, std::optional<std::string> code, CancellationToken token) {
    return linkingHandler->LinkEmailAccountWithCodeAsync(std::move(email), std::move(code), std::move(token));
}

// ---- Merging

Task<LinkOrMergeResult> NakamaApiService::LinkOrMergeAccountAsync(
    NakamaLoginType loginType, Resolver resolver, CancellationToken token) {
    return linkOrMergeCoordinator->LinkOrMergeAccountAsync(loginType, std::move(resolver), std::move(token));
}
Task<LinkOrMergeResult> NakamaApiService::LinkOrMergeEmailAccountAsync(
    std::string email, std::string password, Resolver resolver, CancellationToken token) {
    return linkOrMergeCoordinator->LinkOrMergeEmailAccountAsync(
        std::move(email), std::move(password), std::move(resolver), std::move(token));
}
Task<LinkOrMergeResult> NakamaApiService::LinkOrMergeEmailAccountWithCodeAsync(
    std::string email, Resolver resolver, std::optional<std::string> code, CancellationToken token) {
    return linkOrMergeCoordinator->LinkOrMergeEmailAccountWithCodeAsync(
        std::move(email), std::move(resolver), std::move(code), std::move(token));
}
Task<AccountConflictIncomingPreview> NakamaApiService::PreviewConflictingAccountAsync(CancellationToken token) {
    return mergeHandler->PreviewConflictingAccountAsync(std::move(token));
}
Task<AccountMergeResult> NakamaApiService::MergeAccountsAsync(
    std::shared_ptr<INakamaAccountMergeHandler> decisionMaker, std::string oldToken, CancellationToken token) {
    return mergeHandler->MergeAccountsAsync(std::move(decisionMaker), std::move(oldToken), std::move(token));
}
Task<AccountMergeOption> NakamaApiService::WaitForMergeCompletedAsync(CancellationToken token) {
    return mergeHandler->WaitForMergeCompletedAsync(std::move(token));
}
void NakamaApiService::SignalMergeCompleted(AccountMergeOption option) { mergeHandler->SignalMergeCompleted(option); }

}
