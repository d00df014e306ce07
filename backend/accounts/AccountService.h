/*
 * Splits the account operations into an interface for callers and an implementation that passes
 * them to an IAccountClient. The implementation keeps no account data, just the shared client and
 * a way to ask for the user id. The client must be ready before a request is made, which IsReady
 * tells without throwing.
 */
#pragma once
#include "backend/core/Records.h"
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"
#include <memory>

namespace Nakama {

// Declared, not included: a shared_ptr member and a reference need no complete type.
class IAccountClient;

// The signed-in account itself. Found in DravikServices. Failures of the server arrive as they are; before
// it is ready every call throws InvalidOperationException, the deletion through its task.
class IAccountService {
public:
    virtual ~IAccountService() = default;
    virtual bool IsReady() const = 0;
    virtual Task<Account> GetCurrentAccountAsync(CancellationToken token = {}) = 0;
    virtual Task<void> UpdateDisplayNameAsync(std::string displayName, CancellationToken token = {}) = 0;
    virtual Task<void> UpdateAvatarAsync(std::string avatarUrl, CancellationToken token = {}) = 0;
    virtual Task<DeleteAccountResult> DeleteCurrentAccountAsync(CancellationToken token = {}) = 0;  // doesn't sign out
    // sourceSessionToken is a session of the other account, not of the signed-in one.
    virtual Task<MergeAccountResult> MergeFromAccountAsync(std::string sourceSessionToken,
        std::optional<std::string> overrideToken = {}, CancellationToken token = {}) = 0;
};

// Made by the backend package.
class AccountService final : public IAccountService, public std::enable_shared_from_this<AccountService> {
public:
    explicit AccountService(std::shared_ptr<IAccountClient> client, Callback<std::string()> currentUserId = nullptr);
    bool IsReady() const override;
    Task<Account> GetCurrentAccountAsync(CancellationToken token = {}) override;
    Task<void> UpdateDisplayNameAsync(std::string displayName, CancellationToken token = {}) override;
    Task<void> UpdateAvatarAsync(std::string avatarUrl, CancellationToken token = {}) override;
    Task<DeleteAccountResult> DeleteCurrentAccountAsync(CancellationToken token = {}) override;
    Task<MergeAccountResult> MergeFromAccountAsync(std::string sourceSessionToken,
        std::optional<std::string> overrideToken = {}, CancellationToken token = {}) override;

private:
    // Requests go through here rather than through client, or the readiness check would be
    // skipped.
    IAccountClient& Client() const;

    std::shared_ptr<IAccountClient> client;
    // May be null; only the deletion asks it.
    Callback<std::string()> currentUserId;
};

}
