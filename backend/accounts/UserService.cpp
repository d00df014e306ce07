#include "backend/accounts/UserService.h"

#include "backend/session/ServerClients.h"

namespace Nakama {

UserService::UserService(std::shared_ptr<INakamaServer> newServer) : server(std::move(newServer)) {
    if (!server) throw ArgumentNullException("server");
}

std::shared_ptr<IUserClient> UserService::ClientFor(const std::string& userId) const {
    if (userId.empty()) throw ArgumentException("User ID cannot be null or empty", "userId");
    auto client = server->GetClient<IUserClient>();
    if (!client->IsReady())
        throw InvalidOperationException(
            "IUserClient is not initialized. Call NakamaPackage.InitializeServerAsync() first.");
    return client;
}

Task<UserClientAttributes> UserService::GetClientAttributesAsync(std::string userId, CancellationToken token) {
    return ClientFor(userId)->GetUserClientAttributesAsync(userId, std::move(token));
}

Task<UserLastActiveTime> UserService::GetLastActiveTimeAsync(std::string userId, CancellationToken token) {
    return ClientFor(userId)->GetUserLastActiveTimeAsync(userId, std::move(token));
}

Task<UserClientAttributes> UserService::GetCurrentUserAttributesAsync(CancellationToken token) {
    if (UserId().empty()) throw InvalidOperationException("No user is currently authenticated.");
    return GetClientAttributesAsync(UserId(), std::move(token));
}

}
