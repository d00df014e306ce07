/*
 * Names the stored fields of the settings, the analytics marks and the cache, and keeps the
 * cache's maps in step with each other. What is known of one container is spread over several maps
 * under the same id, so dropping or taking over a container goes through ForEachMap and touches
 * them all. TakeOver merges an earlier stored cache into this one, using the order of progress
 * defined by Advance to pick between two states of the same run.
 */
#include "backend/liveops/lava_quest/LavaQuestFeature.h"

#include "engine/base/TypeTable.h"
#include "sdk/DravikLog.h"

RECORD_TABLE(Nakama::LavaQuest::LavaQuestSettingsAsset, FIELD_AS(enabled, "_enabled"),
    FIELD_AS(autoInitializeOnAuth, "_autoInitializeOnAuth"));
RECORD_TABLE(Nakama::LavaQuest::LavaQuestAnalyticsEmitState, FIELD_AS(stepReachedRunId, "StepReachedRunId"),
    FIELD_AS(stepReachedLiveOpsStep, "StepReachedLiveOpsStep"),
    FIELD_AS(streakResurrectedRunId, "StreakResurrectedRunId"),
    FIELD_AS(streakResurrectedResurrectCount, "StreakResurrectedResurrectCount"),
    FIELD_AS(streakBrokenRunId, "StreakBrokenRunId"),
    FIELD_AS(streakBrokenResurrectCount, "StreakBrokenResurrectCount"),
    FIELD_AS(streakBrokenFailedAtStep, "StreakBrokenFailedAtStep"));
TYPE_TABLE(Nakama::LavaQuest::LavaQuestDataCache, Nakama::StorageObject, FIELD_AS(schemaVersion, "SchemaVersion"),
    FIELD_AS(dataByContainerId, "DataByContainerId"), FIELD_AS(lostAtUtcByContainerId, "LostAtUtcByContainerId"),
    FIELD_AS(trueLossAtUtcByContainerId, "TrueLossAtUtcByContainerId"),
    FIELD_AS(cooldownSecondsByContainerId, "CooldownSecondsByContainerId"),
    FIELD_AS(lastSyncTrustedAtUtcByContainerId, "LastSyncTrustedAtUtcByContainerId"),
    FIELD_AS(analyticsEmitStateByContainerId, "AnalyticsEmitStateByContainerId"));

namespace Nakama::LavaQuest {

using Cache = LavaQuestDataCache;

LogCategory& LavaQuestLogger::Service() { return PackageLog("LavaQuestLogger", "Service"); }

// visit(pointer to the member)
template <class Visit> static void ForEachMap(Visit visit) {
    // A new map by container belongs here too, or HasStorageData, KeepOnly and TakeOver would pass
    // it by. Pointers to members let one visit address the same map in two caches.
    visit(&Cache::dataByContainerId);
    visit(&Cache::lostAtUtcByContainerId);
    visit(&Cache::trueLossAtUtcByContainerId);
    visit(&Cache::cooldownSecondsByContainerId);
    visit(&Cache::lastSyncTrustedAtUtcByContainerId);
    visit(&Cache::analyticsEmitStateByContainerId);
}

// An entry in any map counts, even a loss time whose container has no data.
bool Cache::HasStorageData() const {
    size_t entries = 0;
    ForEachMap([&](auto map) { entries += (this->*map).size(); });
    return entries > 0;
}

// Erases from every map but counts only the data entries: with data for a, b and c, keeping a
// gives 2. A result of 0 can still mean that other maps lost entries. An empty list erases
// everything, which Clear builds on.
int Cache::KeepOnly(const std::vector<std::string>& containerIds) {
    const size_t before = dataByContainerId.size();
    ForEachMap([&](auto map) {
        std::erase_if(this->*map, [&](const auto& entry) { return !std::ranges::count(containerIds, entry.first); });
    });
    return int(before - dataByContainerId.size());
}

// Within one run, what happened later compares as larger.
static auto Advance(const LavaQuestRun& run) {
    // Tuples compare from the left, so the order of the fields matters. A resurrection follows a
    // loss, so its count stands before the lost flag: active at step 2 after one resurrection
    // beats lost at step 2 with none. At equal counts and steps, lost beats active.
    return std::tuple(
        run.claimed, run.HasWon(), run.resurrectCount, run.currentStep, run.state == LavaQuestRunState::Lost);
}

static bool IsAheadInSameRun(const LavaQuestData& one, const LavaQuestData& other) {
    // Runs with different ids, a missing run and equal progress all give false.
    return one.run && other.run && one.run->runId == other.run->runId && Advance(*one.run) > Advance(*other.run);
}

// Also of a container that was synced meanwhile, when the stored run went further than its server knew.
void Cache::TakeOver(const Cache& stored) {
    for (const auto& [key, data] : stored.dataByContainerId) {
        // A plain reference for the lambda below, since some compilers can't capture a structured
        // binding.
        const std::string& id = key;
        const LavaQuestDataPtr noted = EntryOf(dataByContainerId, id).value_or(nullptr);
        // Stored data is taken when nothing is noted here, or when it is ahead in the same run. If
        // run 7 is noted at step 2, a stored run 7 at step 4 replaces it, but a stored run 6
        // doesn't.
        if (!data || (noted && !IsAheadInSameRun(*data, *noted))) continue;
        ForEachMap([&](auto map) {
            // The container moves as a whole. Where the stored cache has no entry, the one here is
            // erased, so that a loss time or cooldown of the replaced state doesn't end up beside
            // the stored run.
            if (const auto entry = EntryOf(stored.*map, id)) (this->*map)[id] = *entry;
            else (this->*map).erase(id);
        });
    }
}

}
