// The account, the questions, and the two copies of the journal.
#include "liveops/tournament/server/SorvanRushRewardLedger.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/RaisedFlag.h"
#include "engine/base/StoredJson.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include <algorithm>

namespace GlimraRush {

using Ledger = SorvanRushRewardLedger;
using Record = RushPendingReward;

// A run may outlast several ticks, since its budget is longer than the interval. Tick starts
// nothing while isBusy is up.
constexpr double SecondsBetweenTicks = 5, MostSecondsOfOperation = 15;

bool IsNetworkReachable() {
    const auto network = DravikServices::TryGet<IConnectivityService>();
    return network && network->CurrentState() == NetworkState::Connected;
}

// ---- life

bool Ledger::SameSession() const { return !lifetime.IsCancelled() && Cloud::SignedInIdentity() == account; }

// Called again after every wait in LoadAsync and SyncCloudAsync, because the player may sign out
// or change account meanwhile. Without it the answer for one account would be merged into the
// journal of another.
void Ledger::EnsureSession() const {
    if (!SameSession()) throw OperationCanceledException("Reward account/environment changed.");
}

// Cancels the budget of a running operation too, as that is linked to lifetime. From here on
// SameSession is false, so IsReady is false and nothing can be written down.
void Ledger::Dispose() { lifetime.Cancel(); }

void Ledger::Tick() {
    if (lifetime.IsCancelled() || isBusy || Time::RealSinceStart() < nextTick) return;
    nextTick = Time::RealSinceStart() + SecondsBetweenTicks;
    const std::optional<Cloud::Identity> signedIn = Cloud::SignedInIdentity();
    if (!signedIn) return;
    // Reached only while no operation runs, so the account never changes under one. The records go
    // with the old account: LocalKey is built from account, and leftovers would be saved under the
    // new player's key.
    if (account != *signedIn) {
        account = *signedIn;
        journal.clear();
        settled = {};
        isLoaded = isDirty = false;
    }
    TryLoadLocalJournal();
    if (IsNetworkReachable())
        return RunAsync([this](CancellationToken token) { return CatchUpAsync(false, token); }).Forget();
    // Offline there is no RunAsync around the capture to catch what it throws, so that is done
    // here.
    try {
        CaptureEarned();
    } catch (const std::exception& error) {
        lastError = std::string("Offline reward capture paused: ") + error.what();
    }
}

// A call that comes while another runs is refused, not queued: it answers false at once and leaves
// lastError alone. Otherwise every exception ends here as a text in lastError, and only an
// operation that ran to its end clears the text and answers true.
Task<bool> Ledger::RunAsync(Callback<Task<void>(CancellationToken)> operation) {
    if (lifetime.IsCancelled() || isBusy) co_return false;
    const auto self = shared_from_this();       // its owner may let go of it meanwhile
    const RaisedFlag busy(isBusy);
    const CancellationSource budget{lifetime.Token()};
    budget.CancelAfter(MostSecondsOfOperation);
    bool isDone = false;
    try {
        auto running = operation(budget.Token());
        co_await running;
        lastError = "None";
        isDone = true;
    } catch (const OperationCanceledException&) {
        lastError = "Cancelled/timed out; saved receipts retained / Kayıtlar korundu";
    } catch (const std::exception& error) {
        lastError = error.what();
    }
    co_return isDone;
}

Task<bool> Ledger::SynchronizeAsync() {
    return RunAsync([this](CancellationToken token) { return CatchUpAsync(true, token); });
}

// The order matters: the capture needs a loaded journal to add to, and the sync comes last so that
// it carries what was just captured.
Task<void> Ledger::CatchUpAsync(bool evenIfClean, CancellationToken token) {
    auto step = LoadAsync(token);
    co_await step;
    CaptureEarned();
    // A tick stops here when the cloud has confirmed everything. WriteDown raises isDirty, so a
    // newly written record lets the same run go on to the cloud.
    if (!evenIfClean && !isDirty) co_return;
    step = SyncCloudAsync(token);
    co_await step;
}

// ---- questions

const Record* Ledger::Find(const std::string& id) const {
    // An id that is settled but has no record in the journal gets the shared anySettled; nullptr
    // means that neither knows it. Whatever is written into that shared record would show for
    // every settled id.
    const auto found = std::ranges::find(journal, id, &Record::Id);
    return found != journal.end() ? &*found : settled.Has(id) ? &anySettled : nullptr;
}
// The cast is legal because this overload runs on a ledger that isn't const, so neither the
// journal nor anySettled is.
Record* Ledger::Find(const std::string& id) { return const_cast<Record*>(std::as_const(*this).Find(id)); }

// Hands out copies, which stay valid when a merge moves the journal but don't follow its changes.
// Before the ledger is ready the answer is empty, so callers needn't check for themselves.
RushRewards Ledger::Select(const Test& test) const {
    RushRewards chosen;
    if (IsReady())
        std::ranges::copy_if(journal, std::back_inserter(chosen), [&](const Record& one) { return test(one); });
    return chosen;
}

bool Ledger::HasDeliverablePersonalReward() const {
    return std::ranges::any_of(GetPersonalReceipts(), &Record::CanBeginDelivery);
}
int Ledger::PendingCount() const { return IsReady() ? int(std::ranges::count_if(journal, &Record::IsPending)) : 0; }
int Ledger::DeliveredCount() const { return IsReady() ? int(std::ranges::count_if(journal, &Record::IsDelivered)) : 0; }
// A delivered receipt whose server claim is in doubt is left out here and counted by ReviewCount
// instead.
int Ledger::ServerClaimPendingCount() const {
    return int(std::ranges::count_if(GetLeaderboardReceipts(),
        [](const Record& one) { return one.IsDelivered() && !one.sdkClaimed && !one.serverClaimNeedsReview; }));
}
// The counts can overlap: a delivered record with serverClaimNeedsReview is in DeliveredCount and
// here. A record that is neither pending nor delivered is counted here alone.
int Ledger::ReviewCount() const {
    const auto isInDoubt = [](const Record& one) {
        return one.serverClaimNeedsReview || (!one.IsPending() && !one.IsDelivered());
    };
    return int(Select(isInDoubt).size());
}

// Wider than IsPending: with two pending records and one that is neither pending nor delivered,
// GetPending(true) gives three while PendingCount says 2.
RushRewards Ledger::GetPending(bool includeLeaderboard) const {
    return Select(
        [=](const Record& one) { return !one.IsDelivered() && (includeLeaderboard || !one.IsLeaderboard()); });
}
RushRewards Ledger::GetPersonalReceipts() const {
    return Select([](const Record& one) { return !one.IsLeaderboard(); });
}
RushRewards Ledger::GetLeaderboardReceipts() const {
    return Select([](const Record& one) { return one.IsLeaderboard(); });
}

std::optional<Record> Ledger::GetLeaderboardForClaim(
    const std::string& containerId, bool includeDeliveredServerPending) const {
    const Record* found =
        RushRewardJournal::FindLeaderboardForClaim(journal, containerId, includeDeliveredServerPending);
    return found && IsReady() ? std::optional(*found) : std::nullopt;
}

// Doesn't ask IsReady, so false can also mean that nothing is loaded yet. After a sign-out it goes
// on answering for the last account until Tick sees another one.
bool Ledger::IsMilestoneDelivered(const std::string& containerId, int cycleId, int milestoneId) const {
    const Record* record = Find(Record::MilestoneIdOf(containerId, cycleId, milestoneId));
    return record && record->IsDelivered();
}
bool Ledger::IsLeaderboardDelivered(const std::string& containerId, int cycleId) const {
    const Record* record = Find(Record::LeaderboardIdOf(containerId, cycleId));
    return record && record->IsDelivered();
}
bool Ledger::IsLeaderboardServerClaimed(const std::string& containerId, int cycleId) const {
    const Record* record = Find(Record::LeaderboardIdOf(containerId, cycleId));
    return record && record->sdkClaimed;
}

std::string Ledger::Report() const {
    if (!SameSession()) return "Waiting for Sorvan account / Sorvan hesabı bekleniyor";
    std::string report = Format("{0}\nPending={1} Delivered={2} Server claim pending={3} Review={4}", status,
        PendingCount(), DeliveredCount(), ServerClaimPendingCount(), ReviewCount());
    for (const Record& record : journal)
        if (!record.IsDelivered() || !record.sdkClaimed)
            report += Format("\n{0} | {1} | SDK reserved={2} | Server review={3}", record.Id(),
                EnumName(record.delivery), record.sdkClaimed, record.serverClaimNeedsReview);
    return report + "\nLast error: " + lastError;
}

// ---- the copy in the preferences

std::string Ledger::LocalKey() const { return "SorvanRushRewards.v1." + account.environment + "." + account.userId; }

void Ledger::ValidateScope(const GlimraRushRewardStorage& copy) const {
    RushRewardJournal::ValidateScope(copy, account.environment, account.userId);
}

// Nothing saved gives nullopt, not an empty copy. TryLoadLocalJournal then leaves isLoaded down,
// and the first load has to come from the cloud.
std::optional<GlimraRushRewardStorage> Ledger::ReadLocalCopy() const {
    if (!Preferences::HasKey(LocalKey())) return std::nullopt;
    const auto copy = GlimraRushRewardStorage::FromLocalText(Preferences::GetText(LocalKey()));
    ValidateScope(copy);
    return copy;
}

// One that can't be read stays as it is, and nothing is loaded over it.
void Ledger::TryLoadLocalJournal() {
    try {
        const std::optional<GlimraRushRewardStorage> stored = isLoaded ? std::nullopt : ReadLocalCopy();
        if (!stored) return;
        MergeIn(stored->rewards, stored->settled);
        status = "Local receipts ready; cloud sync pending / Yerel ödül kayıtları hazır";
        // isDirty goes up as well because this copy may hold records the cloud has never seen.
        // LoadAsync returns at once when isLoaded is set, so without the flag a tick would not
        // send them.
        isLoaded = isDirty = true;
    } catch (const std::exception& error) {
        lastError = std::string("Local reward journal unavailable: ") + error.what();
    }
}

void Ledger::Persist() {
    WriteDown();
    Preferences::Save();
}

// Session and scope are checked before SetText, so a failed check leaves the saved text as it was.
void Ledger::WriteDown() {
    EnsureSession();
    GlimraRushRewardStorage copy;
    copy.environment = account.environment;
    copy.userId = account.userId;
    copy.rewards = journal;
    copy.settled = settled;
    ValidateScope(copy);
    // Raised even if nothing changed. SyncCloudAsync therefore works out the true value after its
    // last Absorb.
    isDirty = true;
    Preferences::SetText(LocalKey(), copy.ToLocalText());
}

// The union of settled ids is built aside and given to Merge first. If Merge throws, journal and
// settled both keep their old values and still match.
void Ledger::MergeIn(const std::optional<RushRewards>& records, const RushSettledRewards& others) {
    RushSettledRewards all = settled;
    all.Add(others);
    journal = RushRewardJournal::Merge(journal, records, all);
    settled = std::move(all);
}

void Ledger::Absorb(const std::optional<RushRewards>& records, const RushSettledRewards& others) {
    MergeIn(records, others);
    Persist();
}

// ---- the copy in the cloud

Cloud::Storage Ledger::GetStorage() {
    if (Cloud::Storage storage = Cloud::FindSyncedStorage()) return storage;
    throw InvalidOperationException("Waiting for cloud storage sync; reward delivery blocked.");
}

// Puts this account's name on an object that nobody has used: both names empty and a reward list
// that is present but empty. One that has either name, or any record, is left as it is for
// ValidateScope to judge.
void Ledger::InitializeEmptyScope(GlimraRushRewardStorage& copy) const {
    const bool isNobodys = copy.userId.value_or("").empty() && copy.environment.value_or("").empty();
    if (copy.schemaVersion != 1 || !isNobodys || !copy.rewards || !copy.rewards->empty()) return;
    copy.environment = account.environment;
    copy.userId = account.userId;
}

Task<void> Ledger::LoadAsync(CancellationToken token) {
    EnsureSession();
    if (isLoaded) co_return;
    const Cloud::Storage storage = GetStorage();
    // Read before the cloud is asked: if the saved copy throws, the load ends before Absorb could
    // write over it.
    const std::optional<GlimraRushRewardStorage> local = ReadLocalCopy();
    auto loading = storage->LoadAsync<GlimraRushRewardStorage>(token);
    const auto stored = co_await loading;
    EnsureSession();
    // Has to come before the check, since a new object carries no name yet.
    InitializeEmptyScope(*stored);
    ValidateScope(*stored);
    if (local) MergeIn(local->rewards, local->settled);
    // Saves the union of both copies and leaves isDirty up, so CatchUpAsync goes on to the sync.
    // isLoaded follows last: after a failure the next run loads again.
    Absorb(stored->rewards, stored->settled);
    isLoaded = true;
}

// Merges what the server has, writes, and believes only what it reads back: in a conflict the server's copy wins.
Task<void> Ledger::SyncCloudAsync(CancellationToken token) {
    EnsureSession();
    Preferences::Save();  // no cloud may call a reward paid that this phone could still forget
    const Cloud::Storage storage = GetStorage();
    auto loading = storage->LoadAsync<GlimraRushRewardStorage>(token);
    const auto stored = co_await loading;
    EnsureSession();
    InitializeEmptyScope(*stored);

    // Taken into the journal before anything is sent, so that records written by another device
    // are part of what gets flushed. An empty answer skips this step.
    auto reading = Cloud::ReadRemoteAsync<GlimraRushRewardStorage>(storage, token);
    const auto before = co_await reading;
    EnsureSession();
    if (before) {
        InitializeEmptyScope(*before);
        ValidateScope(*before);
        Absorb(before->rewards, before->settled);
    }

    ValidateScope(*stored);
    // The settled ids of both sides must be together before Merge is given them; otherwise it
    // would work from the stored ones alone.
    stored->settled.Add(settled);
    stored->rewards = RushRewardJournal::Merge(stored->rewards, journal, stored->settled);
    auto flushing = storage->Flush(stored, token);
    co_await flushing;
    EnsureSession();
    // An accepted flush isn't taken as proof. Only the copy read back below decides whether
    // isDirty comes down.
    if (!Cloud::IsAccepted(flushing.Result()))
        throw InvalidOperationException(
            "Reward journal saved locally; cloud not confirmed: " + EnumName(flushing.Result().status));

    auto readingBack =
        storage->GetObjectsAsync({Nakama::StorageTypeOf<GlimraRushRewardStorage>()}, false, false, token);
    co_await readingBack;
    EnsureSession();
    const auto after = readingBack.Result().Get<GlimraRushRewardStorage>();
    ValidateScope(*after);
    Absorb(after->rewards, after->settled);
    // The server's records go through the same Merge, with nothing added, so that both texts come
    // from the same treatment. If the journal holds A and B but the server returned only A, the
    // texts differ and isDirty stays up.
    isDirty = settled != after->settled || ToStoredJson(journal) != ToStoredJson(RushRewardJournal::Merge(
                                                                        after->rewards, RushRewards(), after->settled));
    // The throw makes RunAsync answer false. As isDirty is still up, a later tick syncs again
    // without being asked.
    if (isDirty)
        throw InvalidOperationException("Cloud conflict: local receipts retained; synchronization will retry.");
    status = "Journal synchronized / Ödül kayıtları senkronize";
}

}
