#include "backend/liveops/battle_pass/BattlePassRecords.h"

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
TYPE_TABLE(Nakama::BattlePass::BattlePassPendingUnlockCache, Nakama::StorageObject, FIELD_AS(unlocks, "Unlocks"),
    FIELD_AS(discarded, "Discarded"));

namespace Nakama::BattlePass {

int BattlePassDataCache::DropSnapshots(Callback<bool(const std::string&)> goes) {
    const auto drop = [&](auto& map) {
        return int(std::erase_if(map, [&](const auto& entry) { return goes(entry.first); }));
    };
    return drop(dataByContainerId) + drop(hasSyncedOnceByContainerId) + drop(lastSyncTrustedAtUtcByContainerId) +
           drop(lastStepReachedEmittedByContainerAndTrack);
}

std::vector<BattlePassDiscardedUnlock> BattlePassPendingUnlockCache::Quarantine(
    Callback<bool(const PendingTrackUnlock&)> goes) {
    std::vector<BattlePassDiscardedUnlock> moved;
    for (const PendingTrackUnlock& unlock : unlocks)
        if (goes(unlock)) moved.push_back({unlock.containerId, unlock.trackId, unlock.instanceId});
    std::erase_if(unlocks, goes);
    discarded.insert(discarded.end(), moved.begin(), moved.end());
    return moved;
}

void BattlePassPendingUnlockCache::Merge(const StorageObject& stored, StorageObject& noted) {
    const auto& older = static_cast<const BattlePassPendingUnlockCache&>(stored);
    auto& journal = static_cast<BattlePassPendingUnlockCache&>(noted);
    journal.unlocks.insert(journal.unlocks.begin(), older.unlocks.begin(), older.unlocks.end());
    journal.discarded.insert(journal.discarded.begin(), older.discarded.begin(), older.discarded.end());
}

}
