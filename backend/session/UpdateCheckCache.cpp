/*
 * Stores the server's last wish for an update in the preferences and reads it back for the same
 * app version. An entry is spread over five keys, with the version deciding whether the rest
 * applies. Writing and clearing both end with a save.
 */
#include "backend/session/UpdateCheckCache.h"

#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include <algorithm>

namespace Nakama {

bool UpdateCheckCacheEntry::IsFresh(int ttlMinutes) const {
    if (!ttlMinutesAtWrite) return false;
    // An entry written under 60 minutes is not fresh when the limit is now 0; one written under 0
    // is.
    if (ttlMinutes <= 0) return *ttlMinutesAtWrite <= 0;
    // The shorter limit wins: 60 at writing and 30 now gives 30. An entry written under 0 takes
    // the current limit.
    return AgeMinutes() < (*ttlMinutesAtWrite > 0 ? std::min(*ttlMinutesAtWrite, ttlMinutes) : ttlMinutes);
}

// What can't be read counts as very old.
static DateTime ParseTicks(const std::string& text) {
    int64_t ticks = 0;
    // Ticks outside the range of DateTime become 0, the earliest date.
    if (!TryParseInt(text, ticks) || ticks < 0 || ticks > DateTime(9999, 12, 31, 23, 59, 59).Ticks()) ticks = 0;
    return DateTime(ticks, DateKind::Utc);
}

std::optional<UpdateCheckCacheEntry> UpdateCheckCache::TryRead(const std::string& currentVersion) {
    if (currentVersion.empty() || Preferences::GetText(UpdateCheckCachedVersionKey) != currentVersion)
        return std::nullopt;
    const auto action = UpdateCheckAction(Preferences::GetInt(UpdateCheckCachedActionKey));
    if (action == UpdateCheckAction::None) return std::nullopt;

    UpdateCheckCacheEntry entry{.version = currentVersion};
    entry.response.updateUrl = Preferences::GetText(UpdateCheckCachedUrlKey);
    // An unknown stored number counts as Force, the stricter reading.
    entry.response.action = action == UpdateCheckAction::Recommend ? action : UpdateCheckAction::Force;
    entry.cachedAtUtc = ParseTicks(Preferences::GetText(UpdateCheckCachedAtKey));
    if (Preferences::HasKey(UpdateCheckCachedTtlKey))
        entry.ttlMinutesAtWrite = Preferences::GetInt(UpdateCheckCachedTtlKey);
    return entry;
}

void UpdateCheckCache::Persist(const std::string& version, const UpdateCheckResponse& response, int ttlMinutes) {
    // Nothing is erased here, so an older entry survives an answer of None until Clear is called.
    if (response.action == UpdateCheckAction::None || version.empty()) return;
    Preferences::SetText(UpdateCheckCachedVersionKey, version);
    Preferences::SetText(UpdateCheckCachedUrlKey, response.updateUrl);
    Preferences::SetInt(UpdateCheckCachedActionKey, int(response.action));
    Preferences::SetText(UpdateCheckCachedAtKey, std::to_string(DateTime::UtcNow().Ticks()));
    Preferences::SetInt(UpdateCheckCachedTtlKey, std::max(0, ttlMinutes));
    SaveOrLog();
}

void UpdateCheckCache::Clear() {
    if (std::ranges::none_of(UpdateCheckCacheKeys, &Preferences::HasKey)) return;
    for (const char* key : UpdateCheckCacheKeys) Preferences::DeleteKey(key);
    SaveOrLog();
}

}
