#pragma once
#include "backend/accounts/NakamaAccountMergeHandler.h"

namespace Nakama {

enum class AccountConflictResolverLookup { Found, NotConfigured, LoadFailed };

// Finds the resolver that the game has registered; LoadFailed when the settings name one that isn't there.
struct AccountConflictResolverProvider {
    static AccountConflictResolverLookup TryGet(
        INakamaSettings settings, std::shared_ptr<IAccountConflictResolver>& resolver, std::string& errorMessage);
};

// Linking in one call: when the method belongs to another account, a resolver says which of the two to keep,
// and they are merged. Without one from the caller, the registered one is asked. The facade makes one with make_shared.
class NakamaLinkOrMergeCoordinator : public std::enable_shared_from_this<NakamaLinkOrMergeCoordinator> {
public:
    using Resolver = std::shared_ptr<IAccountConflictResolver>;
    NakamaLinkOrMergeCoordinator(std::shared_ptr<INakamaServer> server, INakamaSettings settings,
        std::shared_ptr<NakamaLinkingHandler> linkingHandler, std::shared_ptr<NakamaAccountMergeHandler> mergeHandler);

    Task<LinkOrMergeResult> LinkOrMergePlatformAccountAsync(Resolver resolver = nullptr, CancellationToken token = {});
    Task<LinkOrMergeResult> LinkOrMergeAccountAsync(
        NakamaLoginType loginType, Resolver resolver = nullptr, CancellationToken token = {});
    Task<LinkOrMergeResult> LinkOrMergeEmailAccountAsync(
        std::string email, std::string password, Resolver resolver = nullptr, CancellationToken token = {});
    Task<LinkOrMergeResult> LinkOrMergeEmailAccountWithCodeAsync(std::string email, Resolver resolver = nullptr,
        std::optional<std::string> code = {}, CancellationToken token = {});

private:
    // What was asked for holds the method and, for e-mail, the address.
    Task<LinkOrMergeResult> LinkOrMergeAsync(Callback<Task<LinkResult>()> linkCall, NakamaAuthenticatorInfo asked,
        Resolver resolver, CancellationToken token);
    Task<LinkOrMergeResult> ResolveConflictAsync(
        Resolver resolver, LinkInfoPtr conflictLinkInfo, CancellationToken token);
    Task<AccountSide> BuildCurrentSideAsync(std::string userId, CancellationToken token);

    std::shared_ptr<INakamaServer> server;
    INakamaSettings settings;
    std::shared_ptr<NakamaLinkingHandler> linkingHandler;
    std::shared_ptr<NakamaAccountMergeHandler> mergeHandler;
};

}
