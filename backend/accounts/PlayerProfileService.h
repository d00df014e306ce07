#pragma once
#include "backend/accounts/PlayerProfileClient.h"
#include "backend/core/NakamaApi.h"
#include "sdk/util/CancellationConsentRequest.h"
#include "sdk/util/LruCache.h"
#include "sdk/util/Result.h"

namespace Nakama {

using ProfileResult = Result<std::optional<PlayerData>, PlayerProfileError>;  // none: the player has no profile
using ProfilesResult = Result<PlayerProfiles, PlayerProfileError>;
using ProfileUpdateResult = Result<UpdatePlayerProfileResponse, PlayerProfileError>;

// Profiles of players. The own one is fetched once, those of others are kept for a while, and who asks for
// the same at the same time shares one call. Found in DravikServices. Once disposed, everything throws.
class IPlayerProfileService : public IDisposable {
public:
    virtual bool IsReady() const = 0;
    virtual Task<ProfileResult> GetPlayerProfileAsync(CancellationToken token = {}) = 0;
    virtual Task<ProfileResult> GetPlayerProfileForUserAsync(std::string userId, CancellationToken token = {}) = 0;
    virtual Task<ProfilesResult> GetPlayerProfilesForUsersAsync(
        std::vector<std::string> userIds, CancellationToken token = {}) = 0;
    // A refused name is a success that says so.
    virtual Task<ProfileUpdateResult> UpdatePlayerProfileAsync(
        PlayerProfileChange change, CancellationToken token = {}) = 0;
    virtual void EvictFromCache(const std::string& userId) = 0;
    virtual void ClearCache() = 0;              // at a change of user and at logout
};

class IPlayerProfileDebugService {
public:
    virtual ~IPlayerProfileDebugService() = default;
    virtual Task<Result<PlayerProfileError>> DebugUpdateBadgeAsync(std::string userId, int bestPosition,
        std::string campaignId, int tier, int counter, CancellationToken token = {}) = 0;
};

// The backend package makes one with make_shared.
class PlayerProfileService final : public IPlayerProfileService,
                                   public IPlayerProfileDebugService,
                                   public std::enable_shared_from_this<PlayerProfileService> {
public:
    PlayerProfileService(std::shared_ptr<IPlayerProfileClient> client, const INakamaSettings& settings);
    void Dispose() override;

    bool IsReady() const override { return client->IsReady(); }
    Task<ProfileResult> GetPlayerProfileAsync(CancellationToken token = {}) override;
    Task<ProfileResult> GetPlayerProfileForUserAsync(std::string userId, CancellationToken token = {}) override;
    Task<ProfilesResult> GetPlayerProfilesForUsersAsync(
        std::vector<std::string> userIds, CancellationToken token = {}) override;
    Task<ProfileUpdateResult> UpdatePlayerProfileAsync(
        PlayerProfileChange change, CancellationToken token = {}) override;
    void EvictFromCache(const std::string& userId) override;
    void ClearCache() override;
    Task<Result<PlayerProfileError>> DebugUpdateBadgeAsync(std::string userId, int bestPosition, std::string campaignId,
        int tier, int counter, CancellationToken token = {}) override;

private:
    template <class T> using SharedRequest = std::shared_ptr<CancellationConsentRequest<T>>;
    void ThrowIfDisposed() const;
    Task<ProfileResult> FetchOwn(CancellationToken token);
    Task<ProfileResult> FetchOne(std::string userId, CancellationToken token);
    Task<ProfilesResult> FetchBatch(std::vector<std::string> userIds, CancellationToken token);
    void Remember(const std::string& userId, std::optional<PlayerData> profile);
    void ForgetAll();

    std::shared_ptr<IPlayerProfileClient> client;
    // Of others, also of those without a profile.
    std::optional<LruCache<std::string, std::optional<PlayerData>>> cache;
    std::optional<PlayerData> ownProfile;
    bool ownProfileFetched = false;
    int updatesSent = 0, lastUpdateKept = 0;    // an answer that a later update's has overtaken stores nothing
    int ownProfileGeneration = 0;               // counts the clears: an update that overlaps one stores nothing

    // Dropping a request cancels its fetch.
    SharedRequest<ProfileResult> ownProfileInFlight;
    std::map<std::string, SharedRequest<ProfileResult>> inFlightRequests;
    std::map<std::vector<std::string>, SharedRequest<ProfilesResult>> inFlightBatchRequests;  // by sorted ids
    bool disposed = false;
};

}
