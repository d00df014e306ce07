#include "backend/accounts/PlayerProfileClient.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "playerprofile.pb.h"

namespace Nakama {

template <class Answer> static std::optional<PlayerData> ProfileOf(const Answer& answer) {
    return answer.has_player_profile() ? std::optional(FromWire(answer.player_profile())) : std::nullopt;
}

static PlayerProfiles MapPlayerProfiles(const wire::GetPlayerProfilesResp& answer) {
    PlayerProfiles profiles;
    for (const auto& [userId, profile] : answer.player_profiles()) profiles[userId] = FromWire(profile);
    return profiles;
}

static UpdatePlayerProfileResponse MapUpdate(const wire::UpdatePlayerProfileResp& answer) {
    return {ProfileOf(answer), KnownOrFirst(answer.result(), UpdatePlayerProfileResult::InvalidCountryCode)};
}

namespace {
class GrpcPlayerProfileClient final : public GrpcClient<IPlayerProfileClient> {
public:
    GrpcPlayerProfileClient() : GrpcClient("nakama.api.PlayerProfile") {}

    Task<std::optional<PlayerData>> GetPlayerProfileAsync(CancellationToken token) override {
        return SendAsUser<wire::GetPlayerProfileResp>(
            "GetPlayerProfile", wire::GetPlayerProfileReq(), std::move(token), &ProfileOf<wire::GetPlayerProfileResp>);
    }
    Task<PlayerProfiles> GetPlayerProfilesAsync(std::vector<std::string> userIds, CancellationToken token) override {
        return GetProfiles("GetPlayerProfiles", userIds, std::move(token));
    }
    Task<PlayerProfiles> GetPlayerProfilesWithFallbackAsync(
        std::vector<std::string> userIds, CancellationToken token) override {
        return GetProfiles("GetPlayerProfilesWithFallback", userIds, std::move(token));
    }
    Task<UpdatePlayerProfileResponse> UpdatePlayerProfileAsync(
        PlayerProfileChange change, CancellationToken token) override {
        wire::UpdatePlayerProfileReq request;
        if (change.displayName) request.mutable_display_name()->set_value(*change.displayName);
        if (change.avatarId) request.mutable_avatar_id()->set_value(*change.avatarId);
        if (change.avatarUrl) request.mutable_avatar_url()->set_value(*change.avatarUrl);
        if (change.countryCode) request.mutable_country_code()->set_value(*change.countryCode);
        if (change.frameId) request.mutable_frame_id()->set_value(*change.frameId);
        for (const std::string& badgeId : change.badgeIds) request.add_badge_ids(badgeId);
        return SendAsUser<wire::UpdatePlayerProfileResp>("UpdatePlayerProfile", request, std::move(token), &MapUpdate);
    }
    Task<void> DebugUpdateBadgeAsync(std::string userId, int bestPosition, std::string campaignId, int tier,
        int counter, CancellationToken token) override {
        wire::UpdatePlayerProfileBadgeReq request;
        request.set_user_id(userId);
        request.set_best_position(bestPosition);
        request.set_campaign_id(campaignId);
        request.set_tier(tier);
        request.set_counter(counter);
        return SendAsUser<wire::UpdatePlayerProfileBadgeResp>("DebugUpdateBadge", request, std::move(token));
    }

private:
    Task<PlayerProfiles> GetProfiles(
        const char* method, const std::vector<std::string>& userIds, CancellationToken token) const {
        wire::GetPlayerProfilesReq request;
        for (const std::string& userId : userIds) request.add_user_ids(userId);
        return SendAsUser<wire::GetPlayerProfilesResp>(method, request, std::move(token), &MapPlayerProfiles);
    }
};
}

std::shared_ptr<IPlayerProfileClient> MakePlayerProfileClient() { return std::make_shared<GrpcPlayerProfileClient>(); }

}
