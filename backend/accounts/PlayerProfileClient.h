#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"

namespace Nakama {

using PlayerProfiles = std::map<std::string, PlayerData>;  // by user id

// What to change in a profile; a text that is none stays as it is.
struct PlayerProfileChange {
    std::optional<std::string> displayName, avatarId, avatarUrl, countryCode, frameId;
    std::vector<std::string> badgeIds;
};

// The server's profile service. One call for each operation; failures arrive as they are.
class IPlayerProfileClient : public INakamaClient {
public:
    virtual Task<std::optional<PlayerData>> GetPlayerProfileAsync(CancellationToken token = {}) = 0;  // the own one
    virtual Task<PlayerProfiles> GetPlayerProfilesAsync(
        std::vector<std::string> userIds, CancellationToken token = {}) = 0;
    virtual Task<PlayerProfiles> GetPlayerProfilesWithFallbackAsync(
        std::vector<std::string> userIds, CancellationToken token = {}) = 0;
    virtual Task<UpdatePlayerProfileResponse> UpdatePlayerProfileAsync(
        PlayerProfileChange change, CancellationToken token = {}) = 0;
    virtual Task<void> DebugUpdateBadgeAsync(std::string userId, int bestPosition, std::string campaignId, int tier,
        int counter, CancellationToken token = {}) = 0;
};

std::shared_ptr<IPlayerProfileClient> MakePlayerProfileClient();

}
