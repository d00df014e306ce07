#include "backend/accounts/NakamaLinkOrMergeCoordinator.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/identity/NakamaAuthProviderManager.h"
#include "backend/session/AccountClient.h"
#include "engine/base/EnumName.h"

namespace Nakama {

using Code = LinkOrMergeErrorCode;

static constexpr TaggedLog Log{&NakamaLogger::Accounts, "NakamaLinkOrMergeCoordinator"};

namespace {
// Puts the merge's question to the game's resolver.
class AccountConflictResolverAdapter final : public INakamaAccountMergeHandler,
                                             public std::enable_shared_from_this<AccountConflictResolverAdapter> {
public:
    AccountConflictResolverAdapter(
        std::shared_ptr<IAccountConflictResolver> resolver, AccountConflict conflict, CancellationToken token)
        : resolver(std::move(resolver)), conflict(std::move(conflict)), token(std::move(token)) {}

    Task<AccountMergeOption> MergeAccounts(MergeClientData oldClient, MergeClientData newClient) override {
        if (conflict.current.userId != oldClient.userId) {
            Log.Warn(
                "Account conflict current-side UserId mismatch (enriched={0}, mergeHandler={1}); falling back to a bare AccountSide without DisplayName/CreatedAt.",
                conflict.current.userId, oldClient.userId);
            conflict.current = DescribeSide(oldClient.userId, true, std::nullopt);
        }
        conflict.incoming = DescribeSide(newClient.userId, false, std::nullopt);
        auto asked = resolver->ResolveAsync(conflict, token);
        const AccountConflictChoice choice = co_await asked;
        if (choice == AccountConflictChoice::KeepCurrentAccount) co_return AccountMergeOption::KeepCurrent;
        if (choice == AccountConflictChoice::SwitchToIncomingAccount) co_return AccountMergeOption::KeepOther;
        co_return AccountMergeOption::Cancel;
    }

private:
    std::shared_ptr<IAccountConflictResolver> resolver;
    AccountConflict conflict;
    CancellationToken token;
};
}

AccountConflictResolverLookup AccountConflictResolverProvider::TryGet(
    INakamaSettings settings, std::shared_ptr<IAccountConflictResolver>& resolver, std::string& errorMessage) {
    errorMessage.clear();
    resolver = AccountConflictResolverRegistry::Resolver();
    if (resolver) return AccountConflictResolverLookup::Found;
    if (!settings) settings = NakamaSettings::Load();
    if (!settings || settings->accountConflictResolverClass.empty())
        return AccountConflictResolverLookup::NotConfigured;
    errorMessage =
        "AccountConflictResolverClass '" + settings->accountConflictResolverClass +
        "' is set but no resolver was registered for the player build. Register it with AccountConflictResolverRegistry::Register early during start-up.";
    return AccountConflictResolverLookup::LoadFailed;
}

static LinkOrMergeResult WithoutResolver(AccountConflictResolverLookup lookup, const std::string& errorMessage) {
    if (lookup == AccountConflictResolverLookup::LoadFailed) {
        Log.Error("LinkOrMerge aborted: {0}", errorMessage);
        return LinkOrMergeResult::Failed(Code::ResolverLoadFailed, errorMessage);
    }
    Log.Error(
        "LinkOrMerge aborted: an IAccountConflictResolver is required (pass one, or set AccountConflictResolverClass in Nakama Settings).");
    return LinkOrMergeResult::Failed(Code::ResolverRequired,
        "An IAccountConflictResolver is required (pass one, or set AccountConflictResolverClass in Nakama Settings).");
}

static LinkOrMergeResult FromMerge(const AccountMergeResult& merge) {
    using enum MergeFailureReason;
    const auto choice = merge.option == AccountMergeOption::KeepOther ? AccountConflictChoice::SwitchToIncomingAccount
                                                                      : AccountConflictChoice::KeepCurrentAccount;
    if (merge.success) return LinkOrMergeResult::Merged(choice, merge.resultSession);
    const auto failed = [&](Code code) {
        return LinkOrMergeResult::Failed(code, merge.errorMessage, merge.resultSession);
    };
    switch (merge.failureReason) {
        case Cancelled: return LinkOrMergeResult::Aborted();
        case NoPendingConflict: return failed(Code::NoPendingConflict);
        case ReAuthFailed: return failed(Code::ReAuthFailed);
        case MergeRpcFailed: return failed(Code::MergeRpcFailed);
        case MergeInProgress: return failed(Code::MergeInProgress);
        case ConflictChanged: return failed(Code::ConflictChanged);
        case PostMergeAuthFailed:
            return LinkOrMergeResult::Failed(
                Code::PostMergeAuthFailed, merge.errorMessage, merge.resultSession, choice);
        default: return failed(Code::Unknown);
    }
}

NakamaLinkOrMergeCoordinator::NakamaLinkOrMergeCoordinator(std::shared_ptr<INakamaServer> newServer,
    INakamaSettings newSettings, std::shared_ptr<NakamaLinkingHandler> linking,
    std::shared_ptr<NakamaAccountMergeHandler> merging)
    : server(std::move(newServer)),
      settings(std::move(newSettings)),
      linkingHandler(std::move(linking)),
      mergeHandler(std::move(merging)) {
    if (!server) throw ArgumentNullException("server");
    if (!settings) throw ArgumentNullException("settings");
    if (!linkingHandler) throw ArgumentNullException("linkingHandler");
    if (!mergeHandler) throw ArgumentNullException("mergeHandler");
}

Task<LinkOrMergeResult> NakamaLinkOrMergeCoordinator::LinkOrMergePlatformAccountAsync(
    Resolver resolver, CancellationToken token) {
    return LinkOrMergeAccountAsync(
        NakamaAuthenticatorBuilder::GetPlatformLoginType(), std::move(resolver), std::move(token));
}

Task<LinkOrMergeResult> NakamaLinkOrMergeCoordinator::LinkOrMergeAccountAsync(
    NakamaLoginType loginType, Resolver resolver, CancellationToken token) {
    return LinkOrMergeAsync([=, this] { return linkingHandler->LinkAccountAsync(loginType, token); },
        {.loginType = loginType}, std::move(resolver), token);
}

Task<LinkOrMergeResult> NakamaLinkOrMergeCoordinator::LinkOrMergeEmailAccountAsync(
    std::string email, std::string password, Resolver resolver, CancellationToken token) {
    return LinkOrMergeAsync([=, this] { return linkingHandler->LinkEmailAccountAsync(email, password, token); },
        NakamaAuthenticatorInfo::ForEmailPassword(email, ""), std::move(resolver), token);
}

Task<LinkOrMergeResult> NakamaLinkOrMergeCoordinator::LinkOrMergeEmailAccountWithCodeAsync(
    std::string email, Resolver resolver, std::optional<std::string> code, CancellationToken token) {
    return LinkOrMergeAsync([=, this] { return linkingHandler->LinkEmailAccountWithCodeAsync(email, code, token); },
        NakamaAuthenticatorInfo::ForEmailCode(email, ""), std::move(resolver), token);
}

Task<LinkOrMergeResult> NakamaLinkOrMergeCoordinator::LinkOrMergeAsync(
    Callback<Task<LinkResult>()> linkCall, NakamaAuthenticatorInfo asked, Resolver resolver, CancellationToken token) {
    if (!resolver) {
        std::string errorMessage;
        const AccountConflictResolverLookup lookup =
            AccountConflictResolverProvider::TryGet(settings, resolver, errorMessage);
        if (!resolver) co_return WithoutResolver(lookup, errorMessage);
    }
    LinkResult result = LinkResult::Fail;
    try {
        auto link = linkCall();
        result = co_await link;
    } catch (...) {
        Log.Exception(std::current_exception(), "LinkOrMerge failed during the link step.");
        co_return LinkOrMergeResult::Failed(Code::LinkFailed, CaughtMessage());
    }
    if (result == LinkResult::Success) co_return LinkOrMergeResult::Linked();
    if (result == LinkResult::Cancel) co_return LinkOrMergeResult::Aborted();
    if (result == LinkResult::Fail)
        co_return LinkOrMergeResult::Failed(Code::LinkFailed, "Link failed; see logs for the underlying reason.");
    if (result != LinkResult::AnotherAccountAlreadyExists)
        co_return LinkOrMergeResult::Failed(Code::Unknown, Format("Unknown link result: {0}.", result));

    // When a later link has taken this one's place, its conflict isn't passed off as this one: the merge refuses.
    LinkInfoPtr conflict = linkingHandler->lastLinkInfo;
    if (!conflict || conflict->loginType != asked.loginType || conflict->email != asked.email)
        conflict = std::make_shared<NakamaAuthenticatorInfo>(asked);
    auto resolution = ResolveConflictAsync(resolver, conflict, token);
    co_return co_await resolution;
}

Task<LinkOrMergeResult> NakamaLinkOrMergeCoordinator::ResolveConflictAsync(
    Resolver resolver, LinkInfoPtr conflictLinkInfo, CancellationToken token) {
    AccountConflict conflict;
    try {
        auto side = BuildCurrentSideAsync(server->UserId(), token);
        conflict.current = co_await side;
    } catch (...) {
        co_return LinkOrMergeResult::Aborted();
    }
    conflict.provider = EnumName(conflictLinkInfo->loginType);
    conflict.reason = Format("This {0} account is already linked to another player.", conflict.provider);
    conflict.requiresFreshEmailCode = conflictLinkInfo->loginType == NakamaLoginType::EmailCode;
    conflict.previewIncomingHook = [merging = mergeHandler, conflictLinkInfo](CancellationToken previewToken) {
        return merging->PreviewConflictingAccountAsync(conflictLinkInfo, std::move(previewToken));
    };
    auto merge =
        mergeHandler->MergeAccountsAsync(std::make_shared<AccountConflictResolverAdapter>(resolver, conflict, token),
            server->AuthToken().value_or(""), token, conflictLinkInfo);
    const AccountMergeResult& merged = co_await merge;
    co_return FromMerge(merged);
}

// Fails only as cancelled.
Task<AccountSide> NakamaLinkOrMergeCoordinator::BuildCurrentSideAsync(std::string userId, CancellationToken token) {
    std::optional<Account> account;
    try {
        auto fetch = ReadyClient<IAccountClient>(*server)->GetAccountAsync(token);
        account = co_await fetch;
    } catch (...) {
        if (CaughtCancellation()) throw;
        Log.Warn("Could not fetch current-account metadata for conflict UI (non-fatal): {0}", CaughtMessage());
    }
    co_return DescribeSide(userId, true, account);
}

}
