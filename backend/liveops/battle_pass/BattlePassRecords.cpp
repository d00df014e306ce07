/*
 * Names the stored fields of the battle pass records and joins two states of a record, keeping
 * payments and the claims of the same season. MergeNeverRevoke carries older claims into newer
 * data. The two Merge functions join a stored record into the one noted since: the cache goes
 * container by container and compares seasons, while the journal puts its lists one after the
 * other. DropSnapshots and Quarantine change memory alone and leave storing to their callers.
 */
#include "backend/liveops/battle_pass/BattlePassRecords.h"

#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(Nakama::BattlePass::BattlePassMilestoneData, FIELD_AS(status, "Status"), FIELD_AS(tags, "Tags"),
    FIELD_AS(requirements, "Requirements"), FIELD_AS(rewards, "Rewards"));
RECORD_TABLE(Nakama::BattlePass::BattlePassTrackData, FIELD_AS(locked, "Locked"), FIELD_AS(milestones, "Milestones"));
RECORD_TABLE(Nakama::BattlePass::BattlePassInfiniteRewardConfig, FIELD_AS(enabled, "Enabled"),
    FIELD_AS(requirements, "Requirements"), FIELD_AS(rewards, "Rewards"), FIELD_AS(maxClaims, "MaxClaims"));
RECORD_TABLE(Nakama::BattlePass::BattlePassData, FIELD_AS(balance, "Balance"), FIELD_AS(tracks, "Tracks"),
    FIELD_AS(infiniteClaimCount, "InfiniteClaimCount"), FIELD_AS(tags, "Tags"),
    FIELD_AS(infiniteReward, "InfiniteReward"));
TYPE_TABLE(Nakama::BattlePass::BattlePassDataCache, Nakama::StorageObject, FIELD_AS(schemaVersion, "SchemaVersion"),
    FIELD_AS(dataByContainerId, "DataByContainerId"), FIELD_AS(instanceIdByContainerId, "InstanceIdByContainerId"),
    FIELD_AS(hasSyncedOnceByContainerId, "HasSyncedOnceByContainerId"),
    FIELD_AS(lastSyncTrustedAtUtcByContainerId, "LastSyncTrustedAtUtcByContainerId"),
    FIELD_AS(lastStepReachedEmittedByContainerAndTrack, "LastStepReachedEmittedByContainerAndTrack"));

RECORD_TABLE(Nakama::BattlePass::PendingTrackUnlock, FIELD_AS(containerId, "ContainerId"), FIELD_AS(trackId, "TrackId"),
    FIELD_AS(instanceId, "InstanceId"));
RECORD_TABLE(Nakama::BattlePass::BattlePassDiscardedUnlock, FIELD_AS(containerId, "ContainerId"),
    FIELD_AS(trackId, "TrackId"), FIELD_AS(instanceId, "InstanceId"));
// underWay has no field here, as it holds running tasks, which mean nothing after a restart.
TYPE_TABLE(Nakama::BattlePass::BattlePassPendingUnlockCache, Nakama::StorageObject, FIELD_AS(unlocks, "Unlocks"),
    FIELD_AS(discarded, "Discarded"));

namespace Nakama::BattlePass {

static LogCategory& Log() { return BattlePassLogger::Service(); }

// Changes the server's data in place and only ever raises it: a count of 2 against 5 on the device
// becomes 5, while 7 against 5 stays. The flag decides about the warnings alone, as a lower value
// is no surprise before the claims were reported.
void MergeNeverRevoke(const BattlePassData& local, BattlePassData& server, bool claimsWereReported) {
    if (server.infiniteClaimCount < local.infiniteClaimCount) {
        if (claimsWereReported)
            Log().WarnFormat(
                "Never-revoke: server reported InfiniteClaimCount={0} below local {1}; keeping local. Persistent divergence means the server is not applying the reported count.",
                server.infiniteClaimCount, local.infiniteClaimCount);
        server.infiniteClaimCount = local.infiniteClaimCount;
    }
    for (auto& [trackId, track] : server.tracks)
        for (auto& [number, milestone] : track.milestones) {
            const BattlePassMilestoneData* known = local.FindMilestone(trackId, number);
            if (!known || !known->IsClaimed() || milestone.IsClaimed()) continue;
            if (claimsWereReported)
                Log().WarnFormat(
                    "Never-revoke: server still reports track='{0}' milestone={1} as Unclaimed after it was reported Claimed; keeping local Claimed.",
                    trackId, number);
            milestone.status = BattlePassMilestoneStatus::Claimed;
        }
}

int BattlePassDataCache::DropSnapshots(Callback<bool(const std::string&)> goes) {
    // Each map is asked on its own, so the test has to give the same answer for a container each
    // time. A container that is in all four maps counts as 4.
    const auto drop = [&](auto& map) {
        return int(std::erase_if(map, [&](const auto& entry) { return goes(entry.first); }));
    };
    return drop(dataByContainerId) + drop(hasSyncedOnceByContainerId) + drop(lastSyncTrustedAtUtcByContainerId) +
           drop(lastStepReachedEmittedByContainerAndTrack);
}

void BattlePassDataCache::Merge(const StorageObject& stored, StorageObject& noted) {
    const auto& older = static_cast<const BattlePassDataCache&>(stored);
    auto& cache = static_cast<BattlePassDataCache&>(noted);
    for (const auto& [id, data] : older.dataByContainerId) {
        // The insert leaves an id that is already noted and returns it, so one expression both
        // fills in a missing id and compares a known one. With s1 stored and s2 noted, s2 stays
        // and the container is skipped, since claims of s1 mean nothing in s2.
        const auto season = older.instanceIdByContainerId.find(id);
        if (!data || season == older.instanceIdByContainerId.end() ||
            cache.instanceIdByContainerId.insert(*season).first->second != season->second)
            continue;
        // A stored entry only fills a gap. For the steps reached, that goes for the container's
        // whole map and not track by track.
        const auto fill = [&](auto map) {
            if (const auto entry = (older.*map).find(id); entry != (older.*map).end()) (cache.*map).insert(*entry);
        };
        // The index operator leaves an empty pointer for a container without data, which the other
        // branch then replaces.
        if (const BattlePassSnapshot& known = cache.dataByContainerId[id]) MergeNeverRevoke(*data, *known, false);
        else cache.dataByContainerId[id] = data;
        fill(&BattlePassDataCache::hasSyncedOnceByContainerId);
        fill(&BattlePassDataCache::lastSyncTrustedAtUtcByContainerId);
        fill(&BattlePassDataCache::lastStepReachedEmittedByContainerAndTrack);
    }
}

std::vector<BattlePassDiscardedUnlock> BattlePassPendingUnlockCache::Quarantine(
    Callback<bool(const PendingTrackUnlock&)> goes) {
    std::vector<BattlePassDiscardedUnlock> moved;
    for (const PendingTrackUnlock& unlock : unlocks)
        if (goes(unlock)) moved.push_back({unlock.containerId, unlock.trackId, unlock.instanceId});
    // The test runs a second time here and has to answer as it did above, or an unlock would be
    // lost or kept twice.
    std::erase_if(unlocks, goes);
    discarded.insert(discarded.end(), moved.begin(), moved.end());
    return moved;
}

void BattlePassPendingUnlockCache::Merge(const StorageObject& stored, StorageObject& noted) {
    const auto& older = static_cast<const BattlePassPendingUnlockCache&>(stored);
    auto& journal = static_cast<BattlePassPendingUnlockCache&>(noted);
    // Stored payments are older, so they go in front: [A, B] stored and [C] noted give [A, B, C].
    journal.unlocks.insert(journal.unlocks.begin(), older.unlocks.begin(), older.unlocks.end());
    journal.discarded.insert(journal.discarded.begin(), older.discarded.begin(), older.discarded.end());
}

}
