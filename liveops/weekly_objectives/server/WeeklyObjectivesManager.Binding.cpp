// The server's week becomes the manager's, and its progress goes back to the server.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/weekly_objectives/server/SorvanBinding.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"

namespace WeeklyObjectives {

using Manager = WeeklyObjectivesManager;
using ProgressRecord = WeeklyObjectivesProgressStorage;
using JournalRecord = WeeklyObjectivesRewardStorage;

static constexpr const char* CloudConfirmed = "Cloud confirmed / Bulutta doğrulandı";

// Comes before each write: the storage's own records know their sequence, and must be this player's.
Task<Nakama::StorageObjects> Manager::LoadSharedRecordsAsync(
    StorageService storage, std::string userId, CancellationToken token) {
    auto loading = storage->LoadsAsync(WeeklyRecordTypes(), token);
    co_await loading;
    // Checked after the wait, during which another player may have signed in; the loaded records
    // would then be written for the wrong one.
    if (!IsCurrentSorvanUser(userId)) throw OperationCanceledException("The player has changed.");
    co_return loading.Result();
}

// ---- binding

// False: refused, or overtaken by another player or a change on this device. A later refresh binds.
Task<bool> Manager::BindSorvanStateAsync(
    SorvanAssignment week, Task<Nakama::StorageObjects> preloaded, CancellationToken token) {
    constexpr const char* busy = "Waiting for previous weekly progress write";
    const StorageService storage = SyncedStorage();
    // A write or a delivery in progress works on the state that a binding would replace. Unsent
    // progress has to leave first too, so that the merge starts from what the server knows.
    if (sorvanProgressFlushRunning || sorvanProgressDirty || sorvanRewardDeliveryRunning) {
        SorvanConfigStatus = busy;
        co_return false;
    }
    if (!storage) {
        SorvanConfigStatus = "Waiting for cloud storage sync / Bulut senkronizasyonu bekleniyor";
        co_return false;
    }
    if (week.scope.environment.empty())
        throw InvalidOperationException("Weekly Missions Nakama environment is unavailable.");
    // Taken before the first wait, so that any change on this device during the loading or saving
    // shows in the comparison before Install.
    const std::pair revisions(sorvanProgressRevision, sorvanRewardJournalRevision);
    // A caller that has already started the loading passes it in, which saves a second request.
    if (!preloaded.IsSet()) preloaded = storage->LoadsAsync(WeeklyRecordTypes(), token);
    const Nakama::StorageObjects loaded = co_await preloaded;
    SorvanConfigStatus = "Reconciling weekly progress";
    if (!IsCurrentSorvanUser(week.scope.userId)) co_return false;

    const SorvanBinding binding(week, *loaded.Get<ProgressRecord>(), *loaded.Get<JournalRecord>());
    // Stored before the server is asked: rewards reserved from an earlier week survive if the app
    // ends during the write, as the next binding merges this journal in.
    Preferences::SetText(binding.journalKey, JournalText(binding.journal));
    SaveOrLog();                                // a full disk keeps nobody from the week: the server has it all
    auto saving = SaveBindingAsync(storage, binding, token);
    // Waiting through WhenAny leaves a failure inside the task until Result is called. A change of
    // player thus ends quietly with false, and only the same player's binding reports the error.
    auto ended = WhenAny(saving);
    co_await ended;
    if (!IsCurrentSorvanUser(week.scope.userId)) co_return false;
    saving.Result();
    // The merged week lacks whatever happened since the start. If a level ended during the save
    // and took the progress revision from 4 to 5, Install would put older data over it; the next
    // refresh merges it instead.
    if (revisions != std::pair(sorvanProgressRevision, sorvanRewardJournalRevision)) {
        SorvanConfigStatus = busy;
        co_return false;
    }
    Install(week, binding);
    co_return true;
}

Task<void> Manager::SaveBindingAsync(StorageService storage, SorvanBinding binding, CancellationToken token) {
    // Nothing new to store, so a look at the server may be enough. If it doesn't hold this state
    // after all, the full write below follows.
    if (binding.isUnchanged) {
        SorvanConfigStatus = "Checking weekly cloud state";
        auto checking = IsSorvanStateSavedAsync(storage, binding.progress, binding.journal, token);
        if (const bool isSaved = co_await checking; isSaved) co_return;
    }
    SorvanConfigStatus = "Saving weekly progress and rewards";
    auto loading = LoadSharedRecordsAsync(storage, binding.progress.userId, token);
    const Nakama::StorageObjects shared = co_await loading;
    const auto progress = shared.Get<ProgressRecord>();
    const auto journal = shared.Get<JournalRecord>();
    // Only the journal part is assigned. The record keeps its own storage data, such as the
    // sequence, which the server needs to accept the write.
    static_cast<WeeklyJournal&>(*journal) = binding.journal;
    if (binding.hasPreviousWeekToReserve) {     // what that week owes is safe before its progress is replaced
        auto reserving = storage->Flush(journal, token);
        co_await reserving;
        RequireCloudWrite(reserving.Result(), "Weekly reward journal cloud write failed: ");
        // The journal is read back before the progress goes out. Once the progress is replaced,
        // the server has no other source for what the earlier week owes.
        auto confirming = VerifySorvanRewardJournalAsync(storage, binding.journal, token);
        co_await confirming;
    }
    static_cast<WeeklyProgress&>(*progress) = binding.progress;
    // With an earlier week the journal is already stored and only the progress is left; otherwise
    // both records go in one call.
    auto writing = binding.hasPreviousWeekToReserve ? storage->Flush(progress, token)
                                                    : storage->FlushMany({journal, progress}, token);
    co_await writing;
    RequireCloudWrite(writing.Result(), binding.hasPreviousWeekToReserve ? "Weekly progress cloud write failed: "
                                                                         : "Weekly state cloud write failed: ");
    SorvanConfigStatus = "Verifying weekly cloud state";
    auto verifying = VerifySorvanWritesAsync(storage, binding.progress, binding.journal, token);
    co_await verifying;
}

// Puts the confirmed state in place without any wait, so no other coroutine sees half of it. The
// new shared pointers also serve as a sign: work that kept the old pointer across a wait finds it
// different and drops its result.
void Manager::Install(const SorvanAssignment& week, const SorvanBinding& binding) {
    sorvanCloudProgress = std::make_shared<WeeklyProgress>(binding.progress);
    sorvanRewardJournal = std::make_shared<WeeklyJournal>(binding.journal);
    sorvanCloudUserId = week.scope.userId;
    sorvanLocalSaveKey = binding.progressKey;
    sorvanLocalRewardsKey = binding.journalKey;
    sorvanInstanceId = week.instanceId;
    cycleStartUtc = week.timing.startUtc;
    sorvanEndUtc = week.timing.endUtc;
    currentData = binding.merged;
    pendingLocalRewardCount = 0;
    // The server has just confirmed exactly this state, so nothing is left to send.
    sorvanProgressDirty = sorvanRewardReservationDirty = false;
    binding.SaveLocalCopies();
    legacyMigrationDeferred = binding.isLegacyConfigUnavailable;
    SorvanProgressStatus =
        binding.legacyNeedsReview ? "Legacy progress needs review / Eski ilerleme incelenmeli" : CloudConfirmed;
    SorvanRewardStatus = "Journal confirmed / Ödül kaydı doğrulandı";
    UpdateSorvanRewardStatus();
}

// Work still under way notices the null pointers after its next wait and stops. The revisions
// aren't reset: they only grow, so a number taken earlier can't match a later state by chance.
void Manager::DisposeSorvanState() {
    sorvanCloudProgress = nullptr;
    sorvanRewardJournal = nullptr;
    sorvanCloudUserId = sorvanInstanceId = sorvanLocalSaveKey = sorvanLocalRewardsKey = "";
    legacyMigrationDeferred = sorvanProgressDirty = sorvanRewardReservationDirty = false;
    SorvanProgressStatus = SorvanRewardStatus = NotLoaded;
}

// ---- progress

void Manager::QueueSorvanProgressFlush() {
    if (!sorvanCloudProgress || !IsCurrentSorvanUser(sorvanCloudUserId)) return;
    SorvanProgressStatus = "Pending cloud write / Bulut kaydı bekliyor";
    sorvanProgressDirty = true;
    // Tells a write in progress that its snapshot is out of date. The flush started below may
    // return at once because another one runs; the dirty flag then keeps the change for a later
    // one.
    sorvanProgressRevision++;
    FlushSorvanProgressAsync().Forget();
}

// Each early return leaves the dirty flag set, so progress is put off and not lost. Binding,
// delivery and flush exclude each other, since all of them work on the same records.
Task<void> Manager::FlushSorvanProgressAsync() {
    if (sorvanProgressFlushRunning || !sorvanProgressDirty || sorvanRewardDeliveryRunning || sorvanStateBinding)
        co_return;
    const RaisedFlag running(sorvanProgressFlushRunning);
    co_await Yield();                           // all that one event changes goes in one write
    const StorageService storage = SyncedStorage();
    if (!storage || !IsCurrentSorvanUser(sorvanCloudUserId)) co_return;
    // Taken after the yield, so that changes made during it belong to this write and don't count
    // as newer ones.
    const std::shared_ptr<WeeklyProgress> bound = sorvanCloudProgress;
    const int revision = sorvanProgressRevision;
    const CancellationSource limit(SorvanTimeoutSeconds);
    try {
        auto writing = WriteProgressAsync(storage, currentData, limit.Token());
        co_await writing;
        // The server may hold the snapshot, but the device has moved on. If revision 7 was sent
        // and a level has since made it 8, taking the result would undo that level; the flag stays
        // set and 8 goes with a later flush.
        if (bound != sorvanCloudProgress || !IsCurrentSorvanUser(bound->userId) || revision != sorvanProgressRevision)
            co_return;
        // The result can hold more than was sent, because progress from other devices has been
        // merged in.
        currentData = writing.Result();
        sorvanProgressDirty = false;
        SorvanProgressStatus = CloudConfirmed;
        const SavesTogether save;
        // SorvanBinding compares the device's copy with this text when it closes the week, so it
        // may only be written after the server's confirmation.
        Preferences::SetText(ConfirmedKeyOf(sorvanLocalSaveKey), ToJson(currentData));
        PersistLocalRewardJournal();
        onDataUpdate(currentData);
    } catch (const std::exception& error) {
        // The dirty flag is still set in most of these cases, so the next flush tries again. The
        // status of a newly bound week isn't touched by an old write.
        if (bound == sorvanCloudProgress) SorvanProgressStatus = std::string("Write pending: ") + error.what();
        LogWarning("[WeeklyObjectivesManager] Cloud progress retained locally: {0}", error.what());
    }
}

// Gives the snapshot merged with what other devices wrote, once the server holds it. Owed rewards go first.
Task<WeeklyObjectivesData> Manager::WriteProgressAsync(
    StorageService storage, WeeklyObjectivesData snapshot, CancellationToken token) {
    WeeklyProgress written = *sorvanCloudProgress;
    // If progress that shows a mission as claimed arrived before its journal entry, other devices
    // would see the claim but not the reward that is owed for it.
    if (sorvanRewardReservationDirty) {
        auto intents = FlushRewardJournalAsync(storage, token);
        co_await intents;
        if (!SorvanCloudWriteSucceeded(intents.Result().status))
            throw InvalidOperationException("Weekly reward intent was not saved to cloud.");
    }
    // Reads what the server holds at this moment, so that progress from another device is merged
    // and not overwritten.
    auto fetching = FetchProgressAsync(storage, token);
    const WeeklyProgress remote = co_await fetching;
    ValidateSorvanScope(remote, written);
    if (remote.instanceId != written.instanceId) {
        sorvanProgressDirty = false;            // or no other week could be bound; that finds the device's copy
        sorvanInstanceId.clear();
        throw InvalidOperationException("Server weekly instance changed; waiting for a new assignment.");
    }

    auto loading = LoadSharedRecordsAsync(storage, written.userId, token);
    const Nakama::StorageObjects shared = co_await loading;
    const std::optional<WeeklyObjectivesData> cloud = FromJson<WeeklyObjectivesData>(remote.dataJson);
    snapshot = WeeklyObjectivesSorvanState::Merge(
        cloud ? &*cloud : nullptr, &snapshot, written.instanceId, cycleStartUtc, config.get());
    WeeklyObjectivesSorvanState::ReconcileTokens(snapshot, *config);
    written.dataJson = ToJson(snapshot);
    // Replaces the progress part only; the loaded record keeps its own sequence.
    static_cast<WeeklyProgress&>(*shared.Get<ProgressRecord>()) = written;
    auto flushing = storage->Flush(shared.Get<ProgressRecord>(), token);
    co_await flushing;
    RequireCloudWrite(flushing.Result(), "Weekly progress write failed: ");

    auto readingBack = FetchProgressAsync(storage, token);
    const WeeklyProgress saved = co_await readingBack;
    // The texts must match exactly. Another device that wrote in between leaves a different one,
    // and the exception keeps the progress dirty, so the next flush merges both.
    if (saved.instanceId != written.instanceId || saved.dataJson != written.dataJson)
        throw InvalidOperationException("Weekly progress cloud conflict; will retry.");
    co_return snapshot;
}

// ---- levels and purchases

bool Manager::TryGetVerifiedPurchaseScope(
    std::string& environment, std::string& userId, std::string& instanceId) const {
    environment = userId = instanceId = "";
    return false;
}

bool Manager::TrySaveSorvanReceiptState() {
    // Taken before the save and compared with what is stored after it: true means that this very
    // state is found under the key, not just that no error came.
    const std::string json = ToJson(currentData);
    try {
        SaveData();
    } catch (const std::exception& error) {
        LogWarning("[WeeklyObjectivesManager] Local receipt progress save reported an error: {0}", error.what());
        return false;                           // the preferences hold it in memory only
    }
    return Preferences::GetText(SorvanLocalSaveKey()) == json;
}

void Manager::NotifyLevelOutcomeMissionsChanged(bool won, std::string_view difficulty) {
    for (const WeeklyDayConfigData& day : config->days)
        for (const WeeklyMissionConfigData& mission : day.missions)
            if (IsOneOf(mission.type, MissionKinds::Row) ||
                WeeklyObjectivesSorvanState::IsAdvancedBy(mission.type, won, difficulty))
                OnMissionProgressChanged->Raise(day.dayIndex, mission.missionIndex);
}

void Manager::LogSorvanLevel(bool won, const std::string& difficulty) {
    if (!IsCounting()) return;
    int64_t ticks = OfferPopupTime::UtcNow().Ticks();  // of whole seconds
    // Keeps receipts in strict order when the clock stands still or was set back. With an earlier
    // receipt at 5000 and the clock at 5000 or less, this one gets 5001 and the next 5002.
    for (const LevelOutcomeReceiptData& earlier : currentData.levelOutcomeReceipts)
        ticks = std::max(ticks, earlier.occurredUtcTicks + 1);
    WeeklyObjectivesSorvanState::ApplyLevelOutcome(currentData, *config, won, difficulty, Crypto::NewGuid(), ticks);
    const SavesTogether save;
    SaveData();
    NotifyLevelOutcomeMissionsChanged(won, difficulty);
}

void Manager::LogSorvanPurchase(const std::string& transactionKey) {
    // A transaction that isn't applied ends here, before anything is saved or announced.
    if (!IsCounting() || !WeeklyObjectivesSorvanState::ApplyPurchaseTransaction(currentData, *config, transactionKey))
        return;
    const SavesTogether save;
    SaveData();
    // Announced after the save, so that listeners find the new progress already stored.
    for (const WeeklyDayConfigData& day : config->days)
        for (const WeeklyMissionConfigData& mission : day.missions)
            if (IsOneOf(mission.type, MissionKinds::Purchase))
                OnMissionProgressChanged->Raise(day.dayIndex, mission.missionIndex);
}

}
