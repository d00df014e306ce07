// A player's week and owed rewards in the synced storage, shared by all of their devices.
#pragma once
#include "backend/storage/IStorageService.h"
#include "liveops/weekly_objectives/WeeklyRewards.h"

namespace WeeklyObjectives {

// Whose record it is; both are empty until it was bound for the first time.
struct WeeklyScope {
    std::string environment, userId;
    bool operator==(const WeeklyScope&) const = default;
};

struct WeeklyProgress : WeeklyScope {
    int schemaVersion = 1;
    std::string instanceId;
    std::string dataJson;                       // a WeeklyObjectivesData
    std::string configJson;                     // the table as it came
    bool operator==(const WeeklyProgress&) const = default;
};

// No entry ever leaves it, and none changes its amounts.
struct WeeklyJournal : WeeklyScope {
    int schemaVersion = 1;
    std::vector<WeeklyPendingReward> rewards;

    WeeklyPendingReward* Find(const std::string& id);
    int Count(WeeklyRewardDeliveryState state) const;
};

// The storage shares one of each, and a synchronisation may put another device's content into it at any wait.
// So the game works on copies of the content, and checks a write against what it meant to write.
struct WeeklyObjectivesProgressStorage final : Nakama::StorageObject, WeeklyProgress {};
struct WeeklyObjectivesRewardStorage final : Nakama::StorageObject, WeeklyJournal {};

using Storage = std::shared_ptr<Nakama::IStorageService>;
Storage SyncedStorage();                        // none until it is synced
Nakama::StorageTypes WeeklyRecordTypes();

void ValidateSorvanScope(const WeeklyScope& stored, const WeeklyScope& expected);       // throws
void AddPendingReward(WeeklyJournal& journal, const WeeklyPendingReward& reward);  // one with the same id is merged
std::string JournalText(const WeeklyJournal& journal);  // as the device keeps it
WeeklyJournal ReadJournal(std::string_view text);

bool SorvanCloudWriteSucceeded(Nakama::FlushStatus status);
void RequireCloudWrite(const Nakama::FlushResult& result, const char* failure);  // throws it with the status

// What the server holds.
Task<WeeklyProgress> FetchProgressAsync(Storage storage, CancellationToken token);
Task<WeeklyJournal> FetchJournalAsync(Storage storage, CancellationToken token);
Task<bool> IsSorvanStateSavedAsync(
    Storage storage, WeeklyProgress progress, WeeklyJournal journal, CancellationToken token);

// These fail unless the server holds just that.
Task<void> VerifySorvanWritesAsync(
    Storage storage, WeeklyProgress progress, WeeklyJournal journal, CancellationToken token);
Task<void> VerifySorvanRewardJournalAsync(Storage storage, WeeklyJournal journal, CancellationToken token);
Task<void> VerifySorvanRewardAsync(
    Storage storage, WeeklyScope scope, WeeklyPendingReward entry, CancellationToken token);

}
