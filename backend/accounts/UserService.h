#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"

namespace Nakama {

class IUserClient;

// What the server knows of a user's app, and when the user was last there. Nothing is cached. A wrong
// argument, and a call before the server is ready, throw at the call.
class IUserService {
public:
    virtual ~IUserService() = default;
    virtual std::string UserId() const = 0;     // empty when signed out
    virtual Task<UserClientAttributes> GetClientAttributesAsync(std::string userId, CancellationToken token = {}) = 0;
    virtual Task<UserLastActiveTime> GetLastActiveTimeAsync(std::string userId, CancellationToken token = {}) = 0;
    virtual Task<UserClientAttributes> GetCurrentUserAttributesAsync(CancellationToken token = {}) = 0;
};

// The game doesn't start one: whoever wants these answers makes it.
class UserService final : public IUserService {
public:
    explicit UserService(std::shared_ptr<INakamaServer> server);
    std::string UserId() const override { return server->UserId(); }
    Task<UserClientAttributes> GetClientAttributesAsync(std::string userId, CancellationToken token = {}) override;
    Task<UserLastActiveTime> GetLastActiveTimeAsync(std::string userId, CancellationToken token = {}) override;
    Task<UserClientAttributes> GetCurrentUserAttributesAsync(CancellationToken token = {}) override;

private:
    std::shared_ptr<IUserClient> ClientFor(const std::string& userId) const;

    std::shared_ptr<INakamaServer> server;
};

}
