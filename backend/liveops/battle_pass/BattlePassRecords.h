// What the battle pass keeps on the device: one record of each kind for all containers of a player.
#pragma once
#include "backend/liveops/battle_pass/BattlePassData.h"
#include "backend/storage/StorageObject.h"
#include "engine/async/Task.h"
#include "engine/base/DateTime.h"

namespace Nakama::BattlePass {

// Takes the device's claims and its count of repeated ones over into the server's data; all else is as the server says.
void MergeNeverRevoke(const BattlePassData& local, BattlePassData& server, bool claimsWereReported);

// The last known state, with the claims that the server hasn't heard of yet.
struct BattlePassDataCache : StorageObject {
    int schemaVersion = 3;
    std::map<std::string, BattlePassSnapshot> dataByContainerId;
    std::map<std::string, std::string> instanceIdByContainerId;  // that it was last bound with
    std::map<std::string, bool> hasSyncedOnceByContainerId;
    std::map<std::string, DateTime> lastSyncTrustedAtUtcByContainerId;
    std::map<std::string, std::map<std::string, int>> lastStepReachedEmittedByContainerAndTrack;

    // A container's snapshot is all of it but the instance id. Gives the number of entries that went.
    int DropSnapshots(Callback<bool(const std::string& containerId)> goes);
    // The stored claims of a season that still runs join what was noted since.
    static void Merge(const StorageObject& stored, StorageObject& noted);
};

// A track that was paid for and that the server hasn't opened yet.
struct PendingTrackUnlock {
    std::string containerId, trackId, instanceId;
    auto operator<=>(const PendingTrackUnlock&) const = default;
};

// The journal of payments.
struct BattlePassPendingUnlockCache : StorageObject {
    std::vector<PendingTrackUnlock> unlocks;  // in the order of their payments
    std::vector<BattlePassDiscardedUnlock> discarded;  // until the game acknowledges them
    std::map<PendingTrackUnlock, Task<Outcome<BattlePassUnlockResult>>> underWay;  // not stored

    std::vector<BattlePassDiscardedUnlock> Quarantine(Callback<bool(const PendingTrackUnlock&)> goes);  // gives those
    static void Merge(const StorageObject& stored, StorageObject& noted);
};

}
