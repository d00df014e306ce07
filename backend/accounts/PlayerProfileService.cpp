#include "backend/accounts/PlayerProfileService.h"

#include "backend/accounts/AccountCalls.h"
#include "engine/base/Text.h"
#include <algorithm>

namespace Nakama {

using ProfileError = Error<PlayerProfileError>;

static ProfileError NotReady() {
    return {PlayerProfileError::NotReady,
        "IPlayerProfileClient is not initialized. Call INakamaApiService.InitializeAsync() first."};
}
static ProfileError Cancelled() {
    return {PlayerProfileError::Cancelled,
        std::make_exception_ptr(OperationCanceledException("The operation was canceled."))};
}
static ProfileError Blank(const char* name) {
    return {PlayerProfileError::InvalidArgument, Format("{0} is null, empty, or whitespace.", name)};
}

static std::optional<ProfileError> FindBlankEntry(const std::vector<std::string>& list, const char* name) {
    const auto blank = std::ranges::find_if(list, &IsBlank);
    if (blank == list.end()) return std::nullopt;
    return ProfileError(PlayerProfileError::InvalidArgument,
        Format("{0} contains a null, empty, or whitespace entry at index {1}.", name, blank - list.begin()));
}

// Within a catch block.
static ProfileError MapFailure(const CancellationToken& token, const std::string& line) {
    if (token.IsCancelled() && CaughtCancellation()) return {PlayerProfileError::Cancelled, std::current_exception()};
    NakamaLogger::PlayerProfile().Exception(std::current_exception(), line);
    return {PlayerProfileError::RequestFailed, std::current_exception()};
}

// Joins the request that runs, or starts a new one. Its fetch is cancelled once all its callers have cancelled.
template <class T, class Fetch>
static Task<T> Join(
    std::shared_ptr<CancellationConsentRequest<T>>& request, const CancellationToken& caller, Fetch fetch) {
    if (!request || request->Task().IsCompleted() || !request->TryRegisterCaller(caller)) {
        request = std::make_shared<CancellationConsentRequest<T>>(fetch, CancellationPolicy::CancelWhenAll);
        request->TryRegisterCaller(caller);
    }
    return request->Task();
}

template <class Requests> static void DropFinished(Requests& requests) {
    std::erase_if(requests, [](const auto& entry) { return entry.second->Task().IsCompleted(); });
}

PlayerProfileService::PlayerProfileService(
    std::shared_ptr<IPlayerProfileClient> newClient, const INakamaSettings& settings)
    : client(std::move(newClient)) {
    if (!client) throw ArgumentNullException("client");
    if (!settings) throw ArgumentNullException("settings");
    if (settings->CacheTtl() == TimeSpan()) return;
    if (settings->CacheCapacity() < 1) throw ArgumentOutOfRangeException("settings", "CacheCapacity must be > 0");
    cache.emplace(settings->CacheCapacity(), settings->CacheTtl());
}

void PlayerProfileService::ThrowIfDisposed() const {
    if (disposed) throw ObjectDisposedException("PlayerProfileService");
}

// ---- The own profile

Task<ProfileResult> PlayerProfileService::GetPlayerProfileAsync(CancellationToken token) {
    ThrowIfDisposed();
    if (!IsReady()) return Task<ProfileResult>::FromResult(NotReady());
    if (ownProfileFetched) return Task<ProfileResult>::FromResult(ownProfile);
    if (token.IsCancelled()) return Task<ProfileResult>::FromResult(Cancelled());
    return Join(ownProfileInFlight, token, [this](CancellationToken shared) { return FetchOwn(std::move(shared)); });
}

// A fetch that a clear or an update has overtaken finds its token cancelled, and stores nothing.
Task<ProfileResult> PlayerProfileService::FetchOwn(CancellationToken token) {
    try {
        auto fetch = client->GetPlayerProfileAsync(token);
        const std::optional<PlayerData>& profile = co_await fetch;
        if (token.IsCancelled()) co_return ownProfileFetched ? ownProfile : profile;
        ownProfile = profile;
        ownProfileFetched = true;
    } catch (...) {
        if (!ownProfileFetched) co_return MapFailure(token, "Failed to fetch own player profile");
    }
    co_return ownProfile;
}

Task<ProfileUpdateResult> PlayerProfileService::UpdatePlayerProfileAsync(
    PlayerProfileChange change, CancellationToken token) {
    ThrowIfDisposed();
    if (const auto error = FindBlankEntry(change.badgeIds, "badgeIds")) co_return *error;
    if (!IsReady()) co_return NotReady();
    const int generation = ownProfileGeneration, number = ++updatesSent;
    try {
        auto update = client->UpdatePlayerProfileAsync(change, token);
        const UpdatePlayerProfileResponse& response = co_await update;
        if (response.result == UpdatePlayerProfileResult::Success && generation == ownProfileGeneration &&
            number > lastUpdateKept) {
            lastUpdateKept = number;
            ownProfile = response.playerProfile;
            ownProfileFetched = true;
            ownProfileInFlight = nullptr;
        }
        co_return response;
    } catch (...) {
        co_return MapFailure(token, "Failed to update player profile");
    }
}

// ---- Other players

void PlayerProfileService::Remember(const std::string& userId, std::optional<PlayerData> profile) {
    if (cache && !disposed) cache->Set(userId, std::move(profile));
}

static std::optional<PlayerData> Find(const PlayerProfiles& profiles, const std::string& userId) {
    const auto found = profiles.find(userId);
    return found == profiles.end() ? std::nullopt : std::optional(found->second);
}

Task<ProfileResult> PlayerProfileService::GetPlayerProfileForUserAsync(std::string userId, CancellationToken token) {
    ThrowIfDisposed();
    if (IsBlank(userId)) return Task<ProfileResult>::FromResult(Blank("userId"));
    if (!IsReady()) return Task<ProfileResult>::FromResult(NotReady());
    if (std::optional<PlayerData> known; cache && cache->TryGet(userId, known))
        return Task<ProfileResult>::FromResult(known);
    if (token.IsCancelled()) return Task<ProfileResult>::FromResult(Cancelled());
    DropFinished(inFlightRequests);
    return Join(
        inFlightRequests[userId], token, [&](CancellationToken shared) { return FetchOne(userId, std::move(shared)); });
}

Task<ProfileResult> PlayerProfileService::FetchOne(std::string userId, CancellationToken token) {
    try {
        auto fetch = client->GetPlayerProfilesWithFallbackAsync({userId}, token);
        const PlayerProfiles& profiles = co_await fetch;
        const std::optional<PlayerData> profile = Find(profiles, userId);
        Remember(userId, profile);
        co_return profile;
    } catch (...) {
        co_return MapFailure(token, "Failed to fetch player profile for user '" + userId + "'");
    }
}

Task<ProfilesResult> PlayerProfileService::GetPlayerProfilesForUsersAsync(
    std::vector<std::string> userIds, CancellationToken token) {
    ThrowIfDisposed();
    PlayerProfiles profiles;
    if (userIds.empty()) co_return profiles;
    if (const auto error = FindBlankEntry(userIds, "userIds")) co_return *error;
    if (!IsReady()) co_return NotReady();

    std::vector<std::string> missing;
    for (const std::string& userId : userIds) {
        std::optional<PlayerData> known;
        if (!cache || !cache->TryGet(userId, known)) missing.push_back(userId);
        else if (known) profiles[userId] = *known;
    }
    if (missing.empty()) co_return profiles;
    if (token.IsCancelled()) co_return Cancelled();

    std::ranges::sort(missing);
    DropFinished(inFlightBatchRequests);
    auto fetch = Join(inFlightBatchRequests[missing], token,
        [&](CancellationToken shared) { return FetchBatch(missing, std::move(shared)); });
    const ProfilesResult& fetched = co_await fetch;
    if (fetched.IsFailure()) co_return fetched;
    for (const auto& [userId, profile] : fetched.Value()) profiles[userId] = profile;
    co_return profiles;
}

Task<ProfilesResult> PlayerProfileService::FetchBatch(std::vector<std::string> userIds, CancellationToken token) {
    try {
        auto fetch = client->GetPlayerProfilesWithFallbackAsync(userIds, token);
        const PlayerProfiles& profiles = co_await fetch;
        for (const auto& [userId, profile] : profiles) Remember(userId, profile);
        for (const std::string& userId : userIds)
            if (!profiles.contains(userId)) Remember(userId, std::nullopt);
        co_return profiles;
    } catch (...) {
        co_return MapFailure(token, "Failed to fetch player profiles in batch");
    }
}

Task<Result<PlayerProfileError>> PlayerProfileService::DebugUpdateBadgeAsync(
    std::string userId, int bestPosition, std::string campaignId, int tier, int counter, CancellationToken token) {
    ThrowIfDisposed();
    if (IsBlank(userId)) co_return Blank("userId");
    if (IsBlank(campaignId)) co_return Blank("campaignId");
    if (!IsReady()) co_return NotReady();
    try {
        auto update = client->DebugUpdateBadgeAsync(userId, bestPosition, campaignId, tier, counter, token);
        co_await update;
        co_return Result<PlayerProfileError>::Success();
    } catch (...) {
        co_return MapFailure(token, "Failed to debug-update badge");
    }
}

// ---- Forgetting

void PlayerProfileService::EvictFromCache(const std::string& userId) {
    ThrowIfDisposed();
    if (IsBlank(userId)) throw ArgumentException("User ID cannot be null, empty, or whitespace", "userId");
    if (cache) cache->Evict(userId);
}

void PlayerProfileService::ClearCache() {
    ThrowIfDisposed();
    ForgetAll();
}

void PlayerProfileService::ForgetAll() {
    if (cache) cache->Clear();
    ownProfile.reset();
    ownProfileFetched = false;
    ownProfileGeneration++;
    ownProfileInFlight = nullptr;
}

void PlayerProfileService::Dispose() {
    if (std::exchange(disposed, true)) return;
    inFlightRequests.clear();
    inFlightBatchRequests.clear();
    ForgetAll();
}

}
