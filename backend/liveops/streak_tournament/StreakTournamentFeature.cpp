/*
 * Holds the package's shared parts: the stored form of its settings and cache, the log category,
 * the default settings, and the mapping of a failed call to an error. The cache keeps a race and
 * its sync anchor in two maps by container, which are cleared together. TakeOver merges a stored
 * cache into the one in use.
 */
#include "backend/liveops/streak_tournament/StreakTournamentFeature.h"

#include "engine/base/TypeTable.h"
#include "sdk/DravikLog.h"

RECORD_TABLE(Nakama::StreakTournament::StreakTournamentSettingsAsset, FIELD_AS(enabled, "_enabled"),
    FIELD_AS(autoInitializeOnAuth, "_autoInitializeOnAuth"), FIELD_AS(botPortraits, "_botPortraits"));
TYPE_TABLE(Nakama::StreakTournament::StreakTournamentDataCache, Nakama::StorageObject,
    FIELD_AS(schemaVersion, "SchemaVersion"), FIELD_AS(dataByContainerId, "DataByContainerId"),
    FIELD_AS(lastSyncTrustedAtUtcByContainerId, "LastSyncTrustedAtUtcByContainerId"));

namespace Nakama::StreakTournament {

LogCategory& StreakTournamentLogger::Service() { return PackageLog("StreakTournamentLogger", "Service"); }

Error<StreakTournamentError> StreakTournamentResultMapping::MapException(
    const std::exception_ptr& exception, const CancellationToken& token, const std::string& operation) {
    using enum StreakTournamentError;
    // RequestFailed stands unless the helper below overwrites it with Cancelled.
    Error<StreakTournamentError> error(RequestFailed, exception);
    LiveOpsCallerCancellation::TryMapCancelledAfterAttemptFailure(
        exception, token, operation + " was cancelled.", Cancelled, error);
    return error;
}

const IStreakTournamentSettings& StreakTournamentSettingsFallback::Instance() {
    static const IStreakTournamentSettings defaults;
    return defaults;
}

void StreakTournamentDataCache::Remove(const std::string& containerId) {
    dataByContainerId.erase(containerId);
    // An anchor left behind would keep HasStorageData true with no race stored.
    lastSyncTrustedAtUtcByContainerId.erase(containerId);
}

void StreakTournamentDataCache::Clear() {
    dataByContainerId.clear();
    lastSyncTrustedAtUtcByContainerId.clear();
}

// A container that was synced meanwhile still gets the gains that its server never heard of.
void StreakTournamentDataCache::TakeOver(const StreakTournamentDataCache& stored) {
    for (const auto& [id, data] : stored.dataByContainerId) {
        if (!data) continue;
        StreakTournamentDataPtr& noted = dataByContainerId[id];
        // The anchor comes along only with a race that was missing here; a merged race keeps its
        // own. Noted progress 30 and stored 50 of one cycle give 50, while a stored race of
        // another cycle is passed over.
        if (!noted) {
            noted = data;
            if (const auto anchor = EntryOf(stored.lastSyncTrustedAtUtcByContainerId, id))
                lastSyncTrustedAtUtcByContainerId[id] = *anchor;
        } else if (noted->IsSameRaceAs(*data)) noted->race->RaiseTo(*data->race);
    }
}

}
