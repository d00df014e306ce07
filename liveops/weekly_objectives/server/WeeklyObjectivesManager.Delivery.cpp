// The journal of a server's week. A claim is paid by the device that made it; all else by the device whose
// reservation the server holds. What may have been paid is never paid again.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/weekly_objectives/server/WeeklyStorage.h"

namespace WeeklyObjectives {

using enum Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
using Manager = WeeklyObjectivesManager;
using JournalRecord = WeeklyObjectivesRewardStorage;

static constexpr const char* CloudSyncPending =
    "Wallet granted; cloud sync pending / Ödül verildi, bulut kaydı bekliyor";

// ---- the journal

int Manager::SorvanPendingRewardCount() const { return sorvanRewardJournal ? sorvanRewardJournal->Count(Pending) : 0; }

// Delivering counts as well: the payment was begun and its end isn't recorded, so it may or may
// not have reached the wallet.
int Manager::SorvanRewardReviewCount() const {
    return sorvanRewardJournal ? sorvanRewardJournal->Count(Delivering) + sorvanRewardJournal->Count(NeedsReview) : 0;
}

// The most serious state wins. When rewards are pending and nothing else applies, the text stays
// as it is, because the step that held them up has set it.
void Manager::UpdateSorvanRewardStatus() {
    if (SorvanRewardReviewCount() > 0) SorvanRewardStatus = "Needs review / Teslim incelemesi gerekli";
    else if (sorvanRewardReservationDirty) SorvanRewardStatus = CloudSyncPending;
    else if (SorvanPendingRewardCount() == 0) SorvanRewardStatus = "Journal confirmed / Ödül kaydı doğrulandı";
}

void Manager::MarkSorvanRewardJournalDirty() {
    sorvanRewardReservationDirty = true;
    // FlushRewardJournalAsync compares this number to see whether the journal changed while it was
    // being written.
    sorvanRewardJournalRevision++;
}

// Doesn't catch a failed save. ReserveAndGrantAsync relies on the exception to take its
// reservation back.
void Manager::PersistSorvanRewardsLocally() {
    if (!sorvanRewardJournal) return;
    Preferences::SetText(sorvanLocalRewardsKey, JournalText(*sorvanRewardJournal));
    Preferences::Save();
}

// What a synchronisation has brought from other devices since the binding must not be written over.
void Manager::AdoptRewards(const WeeklyJournal& shared) {
    for (const WeeklyPendingReward& reward : shared.rewards) {
        const WeeklyPendingReward* own = sorvanRewardJournal->Find(reward.id);
        // An entry with the same delivery and token brings nothing new. Those that differ or are
        // missing here go through AddPendingReward, which also joins copies during a binding.
        if (!own || own->delivery != reward.delivery || own->deliveryToken != reward.deliveryToken)
            AddPendingReward(*sorvanRewardJournal, reward);
    }
    PersistSorvanRewardsLocally();
}

// The record that carries the journal to the server; none when another journal was bound meanwhile.
Task<std::shared_ptr<JournalRecord>> Manager::LoadJournalRecordAsync(StorageService storage, CancellationToken token) {
    const std::shared_ptr<WeeklyJournal> bound = sorvanRewardJournal;
    auto loading = LoadSharedRecordsAsync(storage, bound->userId, token);
    co_await loading;
    if (bound != sorvanRewardJournal) co_return nullptr;
    const auto shared = loading.Result().Get<JournalRecord>();
    // Must come before the caller copies the journal into the record, or entries that another
    // device has added would be overwritten on the server.
    AdoptRewards(*shared);
    co_return shared;
}

Task<Nakama::FlushResult> Manager::FlushRewardJournalAsync(StorageService storage, CancellationToken token) {
    const std::shared_ptr<WeeklyJournal> bound = sorvanRewardJournal;
    auto loading = LoadJournalRecordAsync(storage, token);
    const std::shared_ptr<JournalRecord> shared = co_await loading;
    // Another journal was bound during the loading; an empty result goes back and nothing is sent.
    if (!shared) co_return Nakama::FlushResult();
    const int revision = sorvanRewardJournalRevision;
    // The record and the snapshot get the same journal, with no wait since the revision was taken.
    // The snapshot is what the read-back is checked against, even if the journal changes
    // meanwhile.
    const WeeklyJournal snapshot = static_cast<WeeklyJournal&>(*shared) = *bound;
    auto flushing = storage->Flush(shared, token);
    const Nakama::FlushResult result = co_await flushing;
    if (!SorvanCloudWriteSucceeded(result.status)) co_return result;
    auto verifying = VerifySorvanRewardJournalAsync(storage, snapshot, token);
    co_await verifying;
    // A claim made during the write raises the revision, say from 3 to 4. The flag then stays set,
    // because the server has only the journal of revision 3.
    if (bound == sorvanRewardJournal && revision == sorvanRewardJournalRevision) sorvanRewardReservationDirty = false;
    co_return result;
}

// ---- claims

WeeklyPendingReward Manager::NewSorvanClaimReward(const std::string& id) const {
    // Has no amounts yet; TryAddSorvanRewardAmount sets them one kind at a time. An entry that
    // gets none is empty and is dropped by QueueSorvanClaimReward.
    WeeklyPendingReward entry;
    entry.id = id;
    entry.cycleStartUtc = cycleStartUtc;
    entry.participationCount = currentData.participationCount;
    entry.totalTokens = currentData.totalTokens;
    return entry;
}

bool Manager::TryAddSorvanRewardAmount(WeeklyPendingReward& entry, std::string_view rewardType, int amount) {
    const std::optional<EventRewardKind> kind = RewardKindOf(rewardType);
    // "None" is a valid type that adds nothing and gives true. An unknown type or a negative
    // amount gives false and leaves the entry unchanged.
    if (amount < 0 || (!kind && rewardType != "None")) return false;
    if (kind) entry.Of(*kind) = amount;
    return true;
}

void Manager::QueueSorvanClaimReward(const WeeklyPendingReward& entry) {
    // The id stands for one claim, so claiming the same thing twice adds no second entry.
    if (!sorvanRewardJournal || entry.IsEmpty() || sorvanRewardJournal->Find(entry.id)) return;
    const SavesTogether save;
    // Marks this device as the one that pays the claim. It outlasts a restart, after which
    // DeliverEachAsync still finds it and pays without asking the server for a reservation.
    Preferences::SetInt(SorvanLocalGrantIntentKey(entry.id), 1);
    AddPendingReward(*sorvanRewardJournal, entry);
    MarkSorvanRewardJournalDirty();
    PersistSorvanRewardsLocally();
    // Pays at once if possible. Otherwise the entry stays Pending and
    // DeliverPendingSorvanRewardsAsync comes back to it.
    TryGrantSorvanRewardLocally(sorvanRewardJournal->Find(entry.id));
}

bool Manager::TryGrantSorvanRewardLocally(WeeklyPendingReward* entry) {
    if (!entry || entry->delivery != Pending) return false;
    const std::string intentKey = SorvanLocalGrantIntentKey(entry->id);
    // Without the mark the entry came from another device or an earlier week, and may be paid only
    // after a reservation.
    if (Preferences::GetInt(intentKey) != 1) return false;
    if (!EventPayment::CanPay(*entry)) {
        SorvanRewardStatus = "Waiting for reward wallet / Ödül cüzdanı bekleniyor";
        return false;
    }
    // Set before the attempt, since even a failed one may change the entry's state, which the
    // server has to learn.
    MarkSorvanRewardJournalDirty();
    try {
        if (!Zubrik::LiveOpsRewards::LiveOpsRewardDelivery::TryGrant(
                entry, true, [this] { PersistSorvanRewardsLocally(); }, [&] { GrantAll(*entry, entry); }))
            return false;
        SorvanRewardStatus = CloudSyncPending;
        Preferences::DeleteKey(intentKey);
        Preferences::Save();
    } catch (const std::exception& error) {
        SorvanRewardStatus = std::string("Delivery needs review: ") + error.what();
        LogWarning("[WeeklyObjectivesManager] Local reward delivery paused: {0}", error.what());
        // The mark is left in place, but only an entry that is still Pending can be tried again.
        return false;
    }
    OnSorvanRewardDeliveryChanged->Raise();
    return true;
}

// ---- what else is owed

Task<void> Manager::DeliverPendingSorvanRewardsAsync() {
    if (sorvanRewardDeliveryRunning || sorvanProgressFlushRunning || sorvanStateBinding) co_return;
    if (!sorvanRewardJournal || !IsCurrentSorvanUser(sorvanCloudUserId)) co_return;
    const int progressBefore = sorvanProgressRevision;
    try {
        // Lives inside the try block, so it is lowered before the flush at the end, which would
        // return at once while a delivery runs.
        const RaisedFlag running(sorvanRewardDeliveryRunning);
        const CancellationSource limit(SorvanTimeoutSeconds);
        auto delivering = DeliverEachAsync(limit.Token());
        co_await delivering;
    } catch (const std::exception& error) {
        if (sorvanRewardJournal) SorvanRewardStatus = std::string("Delivery needs review: ") + error.what();
        LogWarning("[WeeklyObjectivesManager] Reward delivery paused: {0}", error.what());
    }
    // Progress made during the delivery queued a flush that was turned away by the flag.
    if (sorvanProgressRevision != progressBefore) FlushSorvanProgressAsync().Forget();  // it had to wait for this
}

Task<void> Manager::DeliverEachAsync(CancellationToken token) {
    const std::shared_ptr<WeeklyJournal> bound = sorvanRewardJournal;
    const auto isStillBound = [&] { return bound == sorvanRewardJournal && IsCurrentSorvanUser(bound->userId); };
    // The count is fixed at the start: entries adopted during a wait are left for the next
    // delivery. They may also move the list in memory, so the reference is taken anew on each turn
    // and not used after the wait.
    for (size_t i = 0, count = bound->rewards.size(); i < count; i++) {
        WeeklyPendingReward& entry = bound->rewards[i];
        if (entry.delivery != Pending) continue;
        if (Preferences::GetInt(SorvanLocalGrantIntentKey(entry.id)) == 1) {
            TryGrantSorvanRewardLocally(&entry);
        } else if (EventPayment::CanPay(entry) && SyncedStorage()) {
            auto granting = ReserveAndGrantAsync(SyncedStorage(), entry.id, token);
            co_await granting;
            // The remaining entries belong to a journal that is no longer in use.
            if (!isStillBound()) co_return;
        }
    }
    // Sends what the loop has changed: claims paid here and reservations that are now Delivered.
    if (sorvanRewardReservationDirty && SyncedStorage()) {
        auto flushing = FlushRewardJournalAsync(SyncedStorage(), token);
        co_await flushing;
        RequireCloudWrite(flushing.Result(), "Weekly reward journal cloud write failed: ");
    }
    if (isStillBound()) UpdateSorvanRewardStatus();
}

Task<void> Manager::ReserveAndGrantAsync(StorageService storage, std::string id, CancellationToken token) {
    const std::shared_ptr<WeeklyJournal> bound = sorvanRewardJournal;
    auto loading = LoadJournalRecordAsync(storage, token);
    const std::shared_ptr<JournalRecord> shared = co_await loading;
    // Comes after the loading, so that it judges the entry as other devices left it. The new token
    // tells this device's reservation from any other.
    if (!shared || !Zubrik::LiveOpsRewards::LiveOpsRewardDelivery::TryBegin(
                       bound->Find(id), Replace(Crypto::NewGuid(), "-", ""), true))
        co_return;
    // A copy, because the journal's entries can change or move during the waits below.
    const WeeklyPendingReward reserved = *bound->Find(id);
    MarkSorvanRewardJournalDirty();
    try {
        // The reservation is on the disk before the server hears of it. If the app ends from here
        // on, the entry isn't Pending at the next start and can't be paid twice.
        PersistSorvanRewardsLocally();
    } catch (...) {                             // the server wasn't asked, so it may begin again
        bound->Find(id)->delivery = Pending;
        bound->Find(id)->deliveryToken.clear();
        const SavesTogether save;
        PersistSorvanRewardsLocally();
        throw;
    }

    static_cast<WeeklyJournal&>(*shared) = *bound;
    auto flushing = storage->Flush(shared, token);
    co_await flushing;
    // Not taken back, unlike above: the server may have stored the reservation although no
    // confirmation came. The entry waits for a review instead.
    if (!SorvanCloudWriteSucceeded(flushing.Result().status))
        throw InvalidOperationException("Weekly reward reservation was not confirmed.");
    // When two devices reserve the same entry, only the one whose reservation is read back goes on
    // to pay.
    auto verifying = VerifySorvanRewardAsync(storage, *bound, reserved, token);
    co_await verifying;
    while (!EventPayment::CanPay(reserved)) {   // as between two scenes
        auto pause = Delay(0.1, token);
        co_await pause;
    }
    // Last check before the payment, as the waits may have brought another player or another
    // journal.
    if (bound != sorvanRewardJournal || !IsCurrentSorvanUser(bound->userId)) co_return;

    // The payment and the Delivered state are meant to be stored in one save. If they were stored
    // apart, the app could end between them with the wallet filled and the entry still open.
    SavesTogether save;
    GrantAll(reserved, &reserved);
    bound->Find(id)->delivery = Delivered;
    MarkSorvanRewardJournalDirty();
    PersistSorvanRewardsLocally();
    save.Commit();
    OnSorvanRewardDeliveryChanged->Raise();
}

}
