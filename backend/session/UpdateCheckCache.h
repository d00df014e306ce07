#pragma once
#include "backend/core/Records.h"

namespace Nakama {

// What the server last said about one version of the app; never the action None.
struct UpdateCheckCacheEntry {
    std::string version;
    UpdateCheckResponse response;
    DateTime cachedAtUtc;
    std::optional<int> ttlMinutesAtWrite;  // none: never fresh, but still good when the server can't be asked

    double AgeMinutes() const { return (DateTime::UtcNow() - cachedAtUtc).TotalMinutes(); }
    bool IsFresh(int ttlMinutes) const;  // 0 means for ever, if it was also written under 0
};

// Keeps that entry in the preferences. Neither a logout nor a reset touches it.
struct UpdateCheckCache {
    static constexpr const char *UpdateCheckCachedVersionKey = "nakama.update_check.cached_version",
                                *UpdateCheckCachedUrlKey = "nakama.update_check.cached_url",
                                *UpdateCheckCachedActionKey = "nakama.update_check.cached_action",
                                *UpdateCheckCachedAtKey = "nakama.update_check.cached_at",
                                *UpdateCheckCachedTtlKey = "nakama.update_check.cached_ttl_minutes";
    static constexpr const char* UpdateCheckCacheKeys[] = {UpdateCheckCachedVersionKey, UpdateCheckCachedUrlKey,
        UpdateCheckCachedActionKey, UpdateCheckCachedAtKey, UpdateCheckCachedTtlKey};

    static std::optional<UpdateCheckCacheEntry> TryRead(const std::string& currentVersion);
    static void Persist(const std::string& version, const UpdateCheckResponse& response, int ttlMinutes);
    static void Clear();
};

}
