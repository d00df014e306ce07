/*
 * Lists the game's storage records and ties each key to a type that is looked up by name at run
 * time. GetTypes builds every row through Synced or DeviceCache, which set the flags and have
 * ResolveType find the type. A name that fails is logged at each call, and its row stays in the
 * list with a null type.
 */
#include "backend/storage/StorageTypeRegistry.h"

#include "backend/storage/StorageKeyValueStore.h"
#include "backend/storage/StorageTrackers.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

// By name, without namespaces: most of the types live in folders that the backend doesn't include.
static StorageType ResolveType(const char* name) {
    const StorageType type = FindType(name);
    if (IsStorageRecord(type)) return type;
    // Tells a type that exists but isn't a storage record from one that is absent, since the
    // remedies differ.
    if (type)
        CloudStorageLogger::Service().ErrorFormat("Storage type {0} doesn't name StorageObject in its table.", name);
    else CloudStorageLogger::Service().ErrorFormat("Storage type {0} is not in this build; its key is skipped.", name);
    return nullptr;
}

static StorageObjectDefinition Synced(const char* key, const char* type) { return {key, ResolveType(type)}; }
// Sets both flags together, so a record kept on the device alone is also encrypted there.
static StorageObjectDefinition DeviceCache(const char* key, const char* type) {
    return {.key = key, .type = ResolveType(type), .encryption = true, .localOnly = true};
}

// Records are stored under their key, so a changed key leaves saved data behind. Key and type name
// needn't resemble each other: glimraweeklyprogress holds a WeeklyObjectivesProgressStorage.
std::vector<StorageObjectDefinition> StorageTypeRegistry::GetTypes() const {
    return {
        DeviceCache("streaktournamentdatacache", "StreakTournamentDataCache"),
        Synced(StorageKeyValueStore::Key, "StorageKeyValueStore"),
        DeviceCache("lavaquestdatacache", "LavaQuestDataCache"),
        DeviceCache("linkedauthproviders", "LinkedAuthProvidersCache"),
        DeviceCache("pendingdailyrewardclaims", "PendingDailyRewardClaimsCache"),
        DeviceCache("dailyrewarddatacache", "DailyRewardDataCache"),
        DeviceCache("battlepassdatacache", "BattlePassDataCache"),
        DeviceCache("battlepasspendingunlock", "BattlePassPendingUnlockCache"),
        Synced("zubrikeconomy", "ZubrikEconomyStorage"),
        Synced("glimrarushrewards", "GlimraRushRewardStorage"),
        Synced("zubrikprogression", "ZubrikProgressionStorage"),
        Synced("glimraweeklyprogress", "WeeklyObjectivesProgressStorage"),
        Synced("glimraweeklyrewards", "WeeklyObjectivesRewardStorage"),
    };
}

}
