/*
 * Hands account requests on to an IAccountClient and refuses them while it isn't ready. Fetch,
 * profile and merge are plain functions that return the client's task, so Client() throws straight
 * at their caller. The deletion is a coroutine, so the same exception lands in its task.
 */
#include "backend/accounts/AccountService.h"

#include "backend/core/NakamaLogger.h"
#include "backend/identity/DeviceMigrators.h"
#include "backend/session/AccountClient.h"

namespace Nakama {

AccountService::AccountService(std::shared_ptr<IAccountClient> newClient, Callback<std::string()> currentUserId)
    : client(std::move(newClient)), currentUserId(std::move(currentUserId)) {
    // Looks at the member, which newClient has already been moved into. A null currentUserId is
    // accepted.
    if (!client) throw ArgumentNullException("client");
}

bool AccountService::IsReady() const { return client->IsReady(); }

IAccountClient& AccountService::Client() const {
    if (!IsReady())
        throw InvalidOperationException(
            "IAccountClient is not initialized. Call NakamaPackage.InitializeServerAsync() first.");
    return *client;
}

Task<Account> AccountService::GetCurrentAccountAsync(CancellationToken token) {
    return Client().GetAccountAsync(std::move(token));
}

Task<void> AccountService::UpdateDisplayNameAsync(std::string displayName, CancellationToken token) {
    // The avatar goes as nullopt, not as an empty string, so that the stored one stays.
    return Client().UpdateAccountAsync(std::move(displayName), std::nullopt, std::move(token));
}

Task<void> AccountService::UpdateAvatarAsync(std::string avatarUrl, CancellationToken token) {
    return Client().UpdateAccountAsync(std::nullopt, std::move(avatarUrl), std::move(token));
}

Task<DeleteAccountResult> AccountService::DeleteCurrentAccountAsync(CancellationToken token) {
    // Taken before the request, since the user may have changed by the time it is answered.
    const std::string userId = currentUserId ? currentUserId() : "";
    auto deletion = Client().DeleteAccountAsync(token);
    const DeleteAccountResult result = co_await deletion;
    // After a refused deletion the account still exists and its pending unlink must stay, so
    // success is tested first.
    if (result.success && StickyIdDeviceMigrator::ClearPendingUnlinkForDeletedAccount(userId))
        NakamaLogger::Auth().Info(
            "Account deleted: the pending legacy sticky-id unlink scoped to it was dropped (the account no longer exists).");
    co_return result;
}

Task<MergeAccountResult> AccountService::MergeFromAccountAsync(
    std::string sourceSessionToken, std::optional<std::string> overrideToken, CancellationToken token) {
    return Client().MergeAccountAsync(std::move(sourceSessionToken), std::move(overrideToken), std::move(token));
}

}
