#include "liveops/weekly_objectives/server/WeeklyStorage.h"
#include "backend/storage/StorageModule.h"
#include "engine/base/StoredJson.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"

#define TEXT_FIELD(field, name) FIELD_WITH(field, name, WeeklyObjectives::NullWhenEmpty)
TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesProgressStorage, Nakama::StorageObject,
    FIELD_AS(schemaVersion, "SchemaVersion"), TEXT_FIELD(environment, "Environment"), TEXT_FIELD(userId, "UserId"),
    TEXT_FIELD(instanceId, "InstanceId"), TEXT_FIELD(dataJson, "DataJson"), TEXT_FIELD(configJson, "ConfigJson"));
TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesRewardStorage, Nakama::StorageObject,
    FIELD_AS(schemaVersion, "SchemaVersion"), TEXT_FIELD(environment, "Environment"), TEXT_FIELD(userId, "UserId"),
    FIELD_AS(rewards, "Rewards"));

namespace WeeklyObjectives {

using enum Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
using Nakama::FlushStatus;
using Nakama::StorageTypeOf;

// ---- the journal

WeeklyPendingReward* WeeklyJournal::Find(const std::string& id) {
    const auto found = std::ranges::find(rewards, id, &WeeklyPendingReward::id);
    return found == rewards.end() ? nullptr : &*found;
}

int WeeklyJournal::Count(WeeklyRewardDeliveryState state) const {
    return int(std::ranges::count(rewards, state, &WeeklyPendingReward::delivery));
}

void AddPendingReward(WeeklyJournal& journal, const WeeklyPendingReward& reward) {
    WeeklyPendingReward* known = journal.Find(reward.id);
    if (!known) return journal.rewards.push_back(reward);
    if (static_cast<const EventReward&>(*known) != reward) {
        known->delivery = NeedsReview;
        if (known->deliveryToken.empty()) known->deliveryToken = Replace(Crypto::NewGuid(), "-", "");
    } else if (reward.delivery == Delivered || (reward.delivery != Pending && known->delivery != Delivered)) {
        known->delivery = reward.delivery == Delivered ? Delivered : NeedsReview;
        known->deliveryToken = reward.deliveryToken;
    }
}

std::string JournalText(const WeeklyJournal& journal) {
    WeeklyObjectivesRewardStorage record;
    static_cast<WeeklyJournal&>(record) = journal;
    return ToStoredJson(record).ToText();
}

WeeklyJournal ReadJournal(std::string_view text) {
    const JsonValue json = IsBlank(text) ? JsonValue() : JsonValue::Parse(text);
    if (json.IsNull()) return {};
    return FromStoredJson<WeeklyObjectivesRewardStorage>(json);
}

void ValidateSorvanScope(const WeeklyScope& stored, const WeeklyScope& expected) {
    if ((!stored.environment.empty() && stored.environment != expected.environment) ||
        (!stored.userId.empty() && stored.userId != expected.userId))
        throw InvalidOperationException("Weekly Missions cloud data belongs to another environment or account.");
}

// ---- the server's copies

Storage SyncedStorage() {
    Storage storage;
    return Nakama::StorageModule::TryGetApi(storage) && storage->IsSynced() ? storage : nullptr;
}

Nakama::StorageTypes WeeklyRecordTypes() {
    return {StorageTypeOf<WeeklyObjectivesProgressStorage>(), StorageTypeOf<WeeklyObjectivesRewardStorage>()};
}

bool SorvanCloudWriteSucceeded(FlushStatus status) {
    return status == FlushStatus::Success || status == FlushStatus::SuccessAfterSync || status == FlushStatus::Skipped;
}

void RequireCloudWrite(const Nakama::FlushResult& result, const char* failure) {
    if (!SorvanCloudWriteSucceeded(result.status))
        throw InvalidOperationException(failure + std::string(EnumName(result.status)));
}

template <class Record, class Content> static Task<Content> Fetch(Storage storage, CancellationToken token) {
    auto fetching = storage->GetObjectsAsync({StorageTypeOf<Record>()}, false, false, token);
    const Nakama::StorageObjects found = co_await fetching;
    const std::shared_ptr<Record> record = found.Get<Record>();
    if (!record) throw KeyNotFoundException("The server has no such weekly record.");
    co_return Content(*record);
}

Task<WeeklyProgress> FetchProgressAsync(Storage storage, CancellationToken token) {
    return Fetch<WeeklyObjectivesProgressStorage, WeeklyProgress>(std::move(storage), std::move(token));
}
Task<WeeklyJournal> FetchJournalAsync(Storage storage, CancellationToken token) {
    return Fetch<WeeklyObjectivesRewardStorage, WeeklyJournal>(std::move(storage), std::move(token));
}

static bool IsSame(const WeeklyJournal& expected, const WeeklyJournal& actual) {
    return static_cast<const WeeklyScope&>(expected) == actual &&
           WeeklyObjectivesSorvanState::RewardsEquivalent(expected.rewards, actual.rewards);
}

// A record that the server lacks comes as a default, which is nobody's.
Task<bool> IsSorvanStateSavedAsync(
    Storage storage, WeeklyProgress progress, WeeklyJournal journal, CancellationToken token) {
    auto fetching = storage->GetObjectsAsync(WeeklyRecordTypes(), false, true, token);
    const Nakama::StorageObjects found = co_await fetching;
    const std::shared_ptr<WeeklyProgress> savedProgress = found.Get<WeeklyObjectivesProgressStorage>();
    const std::shared_ptr<WeeklyJournal> savedJournal = found.Get<WeeklyObjectivesRewardStorage>();
    if (!savedProgress || !savedJournal) co_return false;
    const bool isSame = *savedProgress == progress && IsSame(journal, *savedJournal);
    co_return isSame;
}

Task<void> VerifySorvanWritesAsync(
    Storage storage, WeeklyProgress progress, WeeklyJournal journal, CancellationToken token) {
    auto checking = IsSorvanStateSavedAsync(storage, progress, journal, token);
    const bool isSaved = co_await checking;
    if (!isSaved) throw InvalidOperationException("Weekly Missions cloud conflict; local data retained for retry.");
}

Task<void> VerifySorvanRewardJournalAsync(Storage storage, WeeklyJournal journal, CancellationToken token) {
    auto fetching = FetchJournalAsync(storage, token);
    const WeeklyJournal saved = co_await fetching;
    if (!IsSame(journal, saved))
        throw InvalidOperationException("Weekly reward journal conflict; progress not replaced.");
}

Task<void> VerifySorvanRewardAsync(
    Storage storage, WeeklyScope scope, WeeklyPendingReward entry, CancellationToken token) {
    auto fetching = FetchJournalAsync(storage, token);
    WeeklyJournal saved = co_await fetching;
    ValidateSorvanScope(saved, scope);
    const WeeklyPendingReward* found = saved.Find(entry.id);
    if (!found || found->delivery != entry.delivery || found->deliveryToken != entry.deliveryToken)
        throw InvalidOperationException("Weekly reward journal cloud conflict; grant not replayed.");
}

}
