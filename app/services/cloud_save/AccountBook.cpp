/*
 * Counts what changes in an account's economy on this device and keeps it as JSON until the
 * account's record has taken it in. Count compares a new snapshot with the held one, and
 * CountAmounts notes the difference under a name. See and SeeSaved take in the record as it was
 * read, and the latter also drops changes that are settled. The first preference file has a book
 * for each account, the second a single copy of the one remembered last. Changes stay in memory
 * until PutAside or Remember writes them.
 */
#include "app/services/cloud_save/AccountBook.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "game/flow/GivenOnce.h"

using VroskTemplate::NakamaIntegration::EconomySnapshot;

namespace {
// The form in which the earlier game stored its last seen record; FromEarlierGame reads it to find
// out what has changed since.
struct EarlierRecord {
    EconomySnapshot seen;
};
}
RECORD_TABLE(EarlierRecord, FIELD(seen));
RECORD_TABLE(VroskTemplate::NakamaIntegration::CountedEconomy, FIELD(economy), FIELD(changes));
RECORD_TABLE(VroskTemplate::NakamaIntegration::AccountBook, FIELD_AS(owner.environment, "environment"),
    FIELD_AS(owner.userId, "userId"), FIELD(held), FIELD(seen), FIELD(sequence));

namespace VroskTemplate::NakamaIntegration {

// ---- where they are kept

static constexpr const char* Key = "ZubrikEconomy.Book.v1";     // in the second file; in the first one by account
// The hash gives each account a key of its own without writing the user's id into the key.
static std::string KeyOf(const Identity& owner) { return std::string(Key) + "." + owner.AccountHash(); }

// This run's name in each book that it has written to.
static PerRun<std::map<std::string, std::string>> names;

static std::optional<AccountBook> Read(PreferenceFile& file, const std::string& key) {
    auto book = file.HasKey(key) ? ParseOrNone<AccountBook>(file.GetText(key)) : std::nullopt;
    // A missing, unreadable or invalid book all look the same to the caller: there is none.
    return book && book->held.economy.IsValid() ? book : std::nullopt;
}

std::optional<AccountBook> AccountBook::Of(const Identity& owner) { return Read(Preferences::File(), KeyOf(owner)); }
std::optional<AccountBook> AccountBook::InSecondFile() { return Read(Preferences::Backup(), Key); }

AccountBook AccountBook::Open(const Identity& owner) {
    if (auto book = Of(owner)) return *book;
    AccountBook book;
    book.owner = owner;
    return book;
}

// Which remembered no changes, but the record that it had seen last.
AccountBook AccountBook::FromEarlierGame(const Identity& owner, const EconomySnapshot& now) {
    AccountBook book = Open(owner);
    const auto known = ReadPreference<EarlierRecord>("ZubrikEconomy.KnownRecord.v1." + owner.AccountHash());
    // Held and seen start from the same point, so that Count notes just what came after it.
    // Without a valid earlier record that point is now, and no difference is left to note.
    book.seen.economy = book.held.economy = known && known->seen.IsValid() ? known->seen : now;
    book.Count(now);
    return book;
}

void AccountBook::PutAside() const { Preferences::SetText(KeyOf(owner), ToJson(*this)); }

void AccountBook::Remember() const {
    const std::string json = ToJson(*this);
    Preferences::SetText(KeyOf(owner), json);
    Preferences::Backup().SetText(Key, json);
}

void AccountBook::Close(const Identity& owner) {
    // Changes counted for this account later in the run get a new name, so they can't be mistaken
    // for those of the closed book.
    names->erase(owner.Scope());
    Preferences::DeleteKey(KeyOf(owner));
    // The second file has one key for all accounts, so its copy goes only if it belongs to this
    // owner.
    if (const auto copy = InSecondFile(); copy && copy->owner == owner) Preferences::Backup().DeleteKey(Key);
}

// ---- counting

void AccountBook::CountAmounts(const std::vector<int64_t>& amounts, int64_t checkpoint) {
    // The first change in a run draws a name of 8 characters, and later ones without a reason
    // share it. It is kept by account, so each book has its own.
    std::string& run = (*names)[owner.Scope()];
    if (run.empty()) run = Crypto::NewGuid().substr(0, 8);
    const std::string reason = GivenOnce::Reason().value_or("");
    held.Note(reason.empty() ? run : NameOf(reason), amounts, checkpoint);
    // From four times MostChanges on, a call moves at most one old entry, by adding its amounts to
    // this run's. If the oldest is this run's own, there is nothing to move.
    if (held.changes.size() < 4 * CountedEconomy::MostChanges) return;
    // A phone that is never online is played for years.
    if (const std::string oldest = held.OldestChange(seen, false); !oldest.empty() && oldest != run)
        held.Note(run, held.changes.extract(oldest).mapped().amounts, checkpoint);
}

std::string AccountBook::NameOf(const std::string& reason) {
    const bool isGift = reason == GivenOnce::StartingCoins || reason == GivenOnce::StartingBoosters;
    // The same reason gives the same name on every device, so a thing given once can be recognised
    // as the same change. 16 hex digits keep the name short.
    return isGift ? reason : Hash(reason).substr(0, 16);
}

void AccountBook::Count(const EconomySnapshot& now) {
    // The difference must be taken before held.economy is replaced, or it would be nothing.
    CountAmounts(now.CountSince(held.economy), now.checkpoint);
    held.economy = now;
}

void AccountBook::TakeOver(const AccountBook& past) {
    // Copied before Join changes it: where it was higher than the joined economy, the difference
    // is added back and also noted as a change, so that sum and changes agree.
    const EconomySnapshot before = held.economy;
    CountedEconomy unsent = past.held;
    unsent.changes = past.held.ChangesSince(past.seen);
    held.Join(unsent, {.economy = past.seen.economy});
    const std::vector<int64_t> spent = before.CountsAbove(held.economy);
    held.economy.Add(spent);
    // One above both checkpoints: 7 and 9 give 10.
    CountAmounts(spent, std::max(before.checkpoint, past.held.economy.checkpoint) + 1);
}

// ---- the record

void AccountBook::See(const ZubrikEconomyStorage& record) {
    seen = record;
    sequence = record.sequence;
}

void AccountBook::SeeSaved(const ZubrikEconomyStorage& record, const CountedEconomy& sent) {
    // With a and b sent and only b in the record, a is dropped, while b and a c noted in the
    // meantime stay.
    std::erase_if(held.changes, [&](const auto& change) {       // those that it forgets are in its sum
        return sent.changes.contains(change.first) && !record.changes.contains(change.first);
    });
    See(record);
}

// One that has no higher number than the last one brings nothing new, and may be damaged.
bool AccountBook::IsOldAnswer(const ZubrikEconomyStorage& record) const {
    // Reading the same record again isn't old. After number 5, another record with number 5 or 4
    // is.
    return record.sequence <= sequence && seen != record;
}

}
