/*
 * Keeps played levels in one stored JSON journal and hands them to the weekly event and the pass.
 * A verified instance pairs a server time with this session's monotonic clock, and a level is
 * bound to it when recorded or, if it came first, when the instance arrives with relative timing.
 * GetPending then returns the bound levels whose computed server time lies within the event, and
 * Acknowledge marks one as counted for one consumer. Each change loads a copy of the journal,
 * alters it and saves it whole, so a change without Save is lost.
 */
#include "liveops/foundation/LiveOpsLevelReceiptStore.h"
#include "backend/core/NakamaApi.h"
#include "backend/identity/IdentityService.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Time.h"
#include "sdk/DravikServices.h"
#include <algorithm>

namespace VroskTemplate::LiveOpsReceipts {
namespace {
// The whole journal under one key. Load sets isUnreadable on the empty journal it returns in place
// of text it can't use, and Save refuses such a journal, so the stored text survives.
struct StoreData {
    int schemaVersion = 1;
    std::vector<LiveOpsLevelReceipt> receipts;
    VerifiedInstance weekly, pass;
    bool isUnreadable = false;
};
}
}
using namespace VroskTemplate::LiveOpsReceipts;

#define OWNER_FIELDS(owner)                                                             \
    FIELD_AS(owner.accountId, "accountId"), FIELD_AS(owner.environment, "environment"), \
        FIELD_AS(owner.deviceFingerprint, "deviceFingerprint")
// Flattens a receipt's binding into the receipt's own fields, with the member's name in front:
// weekly gives "weeklyInstanceId", pass gives "passInstanceId". Renaming either member therefore
// changes the stored format.
#define BINDING_FIELDS(of)                                                                              \
    FIELD_AS(of.instanceId, #of "InstanceId"), FIELD_AS(of.startsUtcTicks, #of "StartsUtcTicks"),       \
        FIELD_AS(of.endsUtcTicks, #of "EndsUtcTicks"),                                                  \
        FIELD_AS(of.verifiedServerUtcTicks, #of "VerifiedServerUtcTicks"),                              \
        FIELD_AS(of.verifiedMonotonicMilliseconds, #of "VerifiedMonotonicMilliseconds"),                \
        FIELD_AS(of.sessionId, #of "VerifiedSessionId"), FIELD_AS(of.owner.accountId, #of "AccountId"), \
        FIELD_AS(of.owner.environment, #of "Environment"),                                              \
        FIELD_AS(of.owner.deviceFingerprint, #of "DeviceFingerprint")
RECORD_TABLE(VerifiedInstance, FIELD(instanceId), OWNER_FIELDS(owner), FIELD(startsUtcTicks), FIELD(endsUtcTicks),
    FIELD(verifiedServerUtcTicks), FIELD(verifiedMonotonicMilliseconds), FIELD(sessionId));
RECORD_TABLE(LiveOpsLevelReceipt, FIELD(attemptId), FIELD(won), FIELD(completedLevel), FIELD(difficulty),
    OWNER_FIELDS(player), FIELD(occurredUtcTicks), FIELD(trustedOccurredUtcTicks), FIELD(sessionId),
    FIELD(sessionElapsedMilliseconds), FIELD(timeTrust), BINDING_FIELDS(weekly), BINDING_FIELDS(pass),
    FIELD(weeklyAcknowledged), FIELD(passAcknowledged));
RECORD_TABLE(StoreData, FIELD(schemaVersion), FIELD(receipts), FIELD(weekly), FIELD(pass), FIELD(isUnreadable));

namespace VroskTemplate::LiveOpsReceipts {
namespace {

using Consumer = LiveOpsReceiptConsumer;
using Identity = LiveOpsReceiptIdentity;
using Store = LiveOpsLevelReceiptStore;

constexpr int64_t MaximumMonotonicBindingAgeMilliseconds = 5184000000;          // 60 days
constexpr int64_t LateCountingTicks = 7 * TimeSpan::TicksPerDay;                // after an event's end
constexpr int64_t RetroactiveBoundaryMarginMilliseconds = 10000;
constexpr int64_t MaximumTimingDeltaSeconds = 5184000, MaximumUnixTimeSeconds = 253402300799;
constexpr int64_t Millisecond = TimeSpan::TicksPerMillisecond, Second = TimeSpan::TicksPerSecond;
// The last tick of the last permitted second: the start of the second after it, less one tick.
constexpr int64_t LastTicks = DateTime::UnixEpochTicks + (MaximumUnixTimeSeconds + 1) * Second - 1;

// Elapsed milliseconds count from origin, so two of them can be compared only if they carry the
// same session id. A new session makes a new id and origin together.
struct Session {
    std::string id = Replace(Crypto::NewGuid(), "-", "");
    int64_t origin = Time::MonotonicTicks();
    bool reportedUnreadableJournal = false;
    std::string readText;                       // the journal as it was stored, and what it says
    StoreData read;
};
PerRun<Session> session;

// Of the journal, or of a receipt.
template <class Record> auto& InstanceOf(Record& record, Consumer consumer) {
    // The reference is const or not as the record is, so the same helper serves for reading and
    // for assigning a binding.
    return consumer == Consumer::Weekly ? record.weekly : record.pass;
}
template <class Receipt> auto& Acknowledged(Receipt& receipt, Consumer consumer) {
    return consumer == Consumer::Weekly ? receipt.weeklyAcknowledged : receipt.passAcknowledged;
}
bool IsOfThisSession(const VerifiedInstance& instance) { return instance.sessionId == session->id; }

StoreData Load() {
    if (!Preferences::HasKey(Store::StorageKey)) return {};
    const std::string text = Preferences::GetText(Store::StorageKey);
    // Parsing is skipped while the stored text is the one last read or written. The caller gets a
    // copy and may change it freely.
    if (text == session->readText) return session->read;
    const char* error = "InvalidOperationException";
    try {
        std::optional<StoreData> journal = FromJson<StoreData>(text);
        // A journal of another schema version counts as unreadable too, and is reported under the
        // error name set above.
        if (journal && journal->schemaVersion == 1) {
            session->readText = text;
            return session->read = std::move(*journal);
        }
    } catch (const FormatException&) {
        error = "FormatException";
    }
    // The exchange lets the error be logged once per session, though each later Load fails again
    // because a failed read isn't cached.
    if (!std::exchange(session->reportedUnreadableJournal, true))
        LogError("[LiveOpsLevelReceiptStore] Saved receipt data could not be read and was preserved: {0}.", error);
    StoreData unreadable;
    unreadable.isUnreadable = true;
    return unreadable;
}

void Save(const StoreData& journal) {
    if (journal.isUnreadable)
        throw InvalidOperationException("Unreadable LiveOps receipt journal must not be overwritten.");
    // Text and parsed journal are cached together, so the next Load finds them equal and needs no
    // parsing.
    session->readText = ToJson(journal);
    session->read = journal;
    Preferences::SetText(Store::StorageKey, session->readText);
    SaveOrLog();                                // who plays on needs it in memory only
}

void FillEmpty(Identity& identity, const Identity& from) {
    for (std::string Identity::* part : {&Identity::accountId, &Identity::environment, &Identity::deviceFingerprint})
        if ((identity.*part).empty()) identity.*part = from.*part;
}

bool Matches(const VerifiedInstance& instance, const Identity& identity) {
    // Elapsed times of another session mean nothing here, so an instance from an earlier run
    // doesn't match even for the same player.
    if (!IsOfThisSession(instance) || instance.owner.environment != identity.environment) return false;
    // A known account decides alone: another account on the same device doesn't match. The device
    // counts only while the account is unknown.
    if (!identity.accountId.empty()) return instance.owner.accountId == identity.accountId;
    return !identity.deviceFingerprint.empty() && instance.owner.deviceFingerprint == identity.deviceFingerprint;
}

// When the level was played by the server's clock, where that can be told.
std::optional<int64_t> ProvenTicks(const LiveOpsLevelReceipt& receipt, const VerifiedInstance& binding) {
    if (!binding.Exists() || receipt.sessionId != binding.sessionId || receipt.sessionElapsedMilliseconds < 0 ||
        binding.verifiedMonotonicMilliseconds < 0)
        return std::nullopt;
    // Example: the server time was verified at 60,000 ms and the level ended at 90,000 ms, so the
    // level's time is the server time plus 30 s. Neither value is negative here, so the difference
    // can't overflow.
    const int64_t later = receipt.sessionElapsedMilliseconds - binding.verifiedMonotonicMilliseconds;
    // A negative difference means that the level ended before the verification. That is accepted
    // only while the session of both still runs. The age limit also keeps the product below from
    // overflowing.
    if (std::abs(later) > MaximumMonotonicBindingAgeMilliseconds || (later < 0 && !IsOfThisSession(binding)))
        return std::nullopt;
    int64_t ticks = 0;
    if (__builtin_add_overflow(binding.verifiedServerUtcTicks, later * Millisecond, &ticks) || ticks < 0)
        return std::nullopt;
    return ticks;
}

void Trust(LiveOpsLevelReceipt& receipt, int64_t ticks) {
    receipt.trustedOccurredUtcTicks = ticks;
    receipt.timeTrust = LiveOpsReceiptTimeTrust::Monotonic;
}

// Nothing that the receipt knows of its player speaks against the owner.
bool MayBelongTo(const Identity& player, const Identity& owner) {
    // Without a fingerprint the player passes only if nothing else is known of them either.
    // Otherwise the gaps are filled from the owner and the whole is compared, so one differing
    // known part is enough to refuse.
    if (player.deviceFingerprint.empty()) return player == Identity();
    Identity filled = player;
    FillEmpty(filled, owner);
    return filled == owner;
}

// Whether the event may still count the level. One of an earlier run that has no binding never gets any.
bool IsOpen(const LiveOpsLevelReceipt& receipt, Consumer consumer, int64_t latestServerTicks) {
    const VerifiedInstance& binding = InstanceOf(receipt, consumer);
    const std::optional<int64_t> ticks = ProvenTicks(receipt, binding);
    // An event that ended on day 10 stays open for its levels until the latest server time reaches
    // day 17.
    return !Acknowledged(receipt, consumer) && ticks && binding.Covers(*ticks) &&
           binding.endsUtcTicks + LateCountingTicks > latestServerTicks;
}

void DropSettledLevels(StoreData& journal) {
    // The newer of the two verified server times serves as the present, so a changed device clock
    // can't make levels expire. With no verification it is 0 and the late limit closes nothing.
    const int64_t latest = std::max(journal.weekly.verifiedServerUtcTicks, journal.pass.verifiedServerUtcTicks);
    std::erase_if(journal.receipts, [&](const LiveOpsLevelReceipt& receipt) {
        // Levels of this session stay even when acknowledged or unbound: their attempt ids still
        // stop duplicates, and a binding may yet come. Older ones go once neither event can count
        // them.
        return receipt.sessionId != session->id && !IsOpen(receipt, Consumer::Weekly, latest) &&
               !IsOpen(receipt, Consumer::Pass, latest);
    });
}

void BindEarlierLevel(LiveOpsLevelReceipt& receipt, Consumer consumer, const VerifiedInstance& instance) {
    const VerifiedInstance& other =
        InstanceOf(receipt, consumer == Consumer::Weekly ? Consumer::Pass : Consumer::Weekly);
    // An existing binding is kept, and a level that ended at or after the verification isn't an
    // earlier one. Receipts of other sessions may get past this test, but ProvenTicks refuses them
    // below.
    if (Acknowledged(receipt, consumer) || InstanceOf(receipt, consumer).Exists() ||
        receipt.sessionElapsedMilliseconds >= instance.verifiedMonotonicMilliseconds ||
        !MayBelongTo(receipt.player, instance.owner))
        return;
    // Both bindings of a level must share session and owner, or one level could be counted for two
    // players.
    if (other.Exists() && (other.sessionId != instance.sessionId || other.owner != instance.owner)) return;
    constexpr int64_t margin = RetroactiveBoundaryMarginMilliseconds * Millisecond;
    const std::optional<int64_t> ticks = ProvenTicks(receipt, instance);
    // The margin leaves out levels close to either boundary: an event from 12:00:00 to 13:00:00
    // takes those from 12:00:10 until just before 12:59:50.
    if (!ticks || *ticks < instance.startsUtcTicks + margin || *ticks >= instance.endsUtcTicks - margin) return;
    InstanceOf(receipt, consumer) = instance;
    Trust(receipt, *ticks);
    // GetPending compares the player as a whole, so a receipt with gaps would not be found there
    // even though it is bound.
    FillEmpty(receipt.player, instance.owner);
}

}

// ---- who plays, and when

void LiveOpsLevelReceiptStore::ResetSession() { session = Session(); }

int64_t LiveOpsLevelReceiptStore::GetCurrentSessionMonotonicMilliseconds() {
    // The session is created on first use, so its origin is read before the clock. The other way
    // round, the first result could be negative.
    const int64_t origin = session->origin;
    return (Time::MonotonicTicks() - origin) / Millisecond;
}

std::string LiveOpsLevelReceiptStore::GetCurrentDeviceFingerprint() {
    const auto identity = DravikServices::TryGet<Nakama::IIdentityService>();
    const std::string id = identity && identity->IsStickyIdReady() ? identity->GetStickyId() : "";
    // The journal holds a shortened hash in place of the sticky id. It is empty until that id is
    // ready.
    return id.empty() ? "" : Crypto::Hex(Crypto::Sha256(id).substr(0, 8));
}

bool LiveOpsLevelReceiptStore::TryGetCurrentIdentity(Identity& identity) {
    identity = {"", "", GetCurrentDeviceFingerprint()};
    if (const auto api = DravikServices::TryGet<Nakama::INakamaApiService>()) {
        if (api->IsUserAuthenticated()) identity.accountId = api->UserId();
        if (const auto result = api->LastInitResult()) identity.environment = EnumName(result->environment);
    }
    // Until the service names an environment, one verified in this session on the same device
    // stands in for it. If both events have one, the weekly's wins.
    if (identity.environment.empty() && !identity.deviceFingerprint.empty()) {
        const StoreData journal = Load();
        for (const VerifiedInstance* instance : {&journal.pass, &journal.weekly})       // the last one counts
            if (IsOfThisSession(*instance) && instance->owner.deviceFingerprint == identity.deviceFingerprint)
                identity.environment = instance->owner.environment;
    }
    // True doesn't mean whole: the account or the environment may still be empty.
    return !identity.deviceFingerprint.empty() || !identity.accountId.empty();
}

// ---- levels

std::optional<LiveOpsLevelReceipt> LiveOpsLevelReceiptStore::RecordLevelOutcome(
    const std::string& attemptId, bool won, int completedLevel, const std::string& difficulty) {
    if (completedLevel < 1 || attemptId.empty()) return std::nullopt;
    StoreData journal = Load();
    if (journal.isUnreadable) return std::nullopt;
    const auto known = std::ranges::find(journal.receipts, attemptId, &LiveOpsLevelReceipt::attemptId);
    // A repeated attempt id returns the first receipt unchanged, whatever outcome is passed this
    // time.
    if (known != journal.receipts.end()) return *known;

    // This must come before the new receipt is added, since erasing moves elements and would leave
    // the reference below pointing at the wrong one.
    DropSettledLevels(journal);
    LiveOpsLevelReceipt& receipt = journal.receipts.emplace_back();
    receipt.attemptId = attemptId;
    receipt.won = won;
    receipt.completedLevel = completedLevel;
    receipt.difficulty = difficulty;
    receipt.occurredUtcTicks = DateTime::UtcNow().Ticks();
    receipt.sessionId = session->id;
    receipt.sessionElapsedMilliseconds = GetCurrentSessionMonotonicMilliseconds();
    // The device's clock is the fallback. Trust raises this to Monotonic when a binding gives a
    // server time.
    receipt.timeTrust = LiveOpsReceiptTimeTrust::LocalClock;
    TryGetCurrentIdentity(receipt.player);
    const VerifiedInstance& latest = IsOfThisSession(journal.weekly) ? journal.weekly : journal.pass;
    // What this session's verification knows of the player fills the gaps, so a level played
    // before the login is ready can still match.
    if (IsOfThisSession(latest)) FillEmpty(receipt.player, latest.owner);
    for (Consumer consumer : {Consumer::Pass, Consumer::Weekly}) {                      // the last one's time counts
        // The receipt gets its own copy, so a later instance in the journal doesn't change it.
        // Whether the event covers the level isn't asked here but in GetPending.
        if (Matches(InstanceOf(journal, consumer), receipt.player))
            InstanceOf(receipt, consumer) = InstanceOf(journal, consumer);
        if (const auto ticks = ProvenTicks(receipt, InstanceOf(receipt, consumer))) Trust(receipt, *ticks);
    }
    Save(journal);
    return receipt;
}

bool LiveOpsLevelReceiptStore::HasUnboundCurrentSessionReceipts(Consumer consumer) {
    const StoreData journal = Load();
    // Lost levels count as well as won ones. An unreadable journal has no receipts and gives
    // false.
    return std::ranges::any_of(journal.receipts, [&](const LiveOpsLevelReceipt& receipt) {
        return receipt.sessionId == session->id && !Acknowledged(receipt, consumer) &&
               !InstanceOf(receipt, consumer).Exists();
    });
}

std::vector<LiveOpsLevelReceipt> LiveOpsLevelReceiptStore::GetPending(Consumer consumer, const std::string& accountId,
    const std::string& environment, const std::string& deviceFingerprint, const std::string& instanceId) {
    const Identity asker{accountId, environment, deviceFingerprint};
    // An incomplete asker gets nothing, as empty parts could otherwise equal the empty parts of a
    // receipt.
    if (!asker.IsWhole() || instanceId.empty()) return {};
    std::vector<LiveOpsLevelReceipt> pending;
    for (const LiveOpsLevelReceipt& receipt : Load().receipts) {
        const VerifiedInstance& binding = InstanceOf(receipt, consumer);
        if (Acknowledged(receipt, consumer) || binding.instanceId != instanceId || binding.owner != asker ||
            receipt.player != asker)
            continue;
        const std::optional<int64_t> ticks = ProvenTicks(receipt, binding);
        // The time is computed anew and written into the returned copy; the journal stays as it
        // is. Levels stay pending until Acknowledge is called.
        if (ticks && binding.Covers(*ticks)) Trust(pending.emplace_back(receipt), *ticks);
    }
    return pending;
}

bool LiveOpsLevelReceiptStore::Acknowledge(const std::string& attemptId, Consumer consumer) {
    StoreData journal = Load();
    const auto receipt = std::ranges::find(journal.receipts, attemptId, &LiveOpsLevelReceipt::attemptId);
    // The order matters: the end is ruled out before the receipt is touched. The exchange sets the
    // mark and yields the old one, so a second call returns false and saves nothing.
    if (attemptId.empty() || receipt == journal.receipts.end() || std::exchange(Acknowledged(*receipt, consumer), true))
        return false;
    Save(journal);
    return true;
}

// ---- what the server has confirmed

void LiveOpsLevelReceiptStore::SetVerifiedInstance(Consumer consumer, const Identity& identity,
    const std::string& instanceId, int64_t starts, int64_t ends, int64_t verifiedServerUtcTicks) {
    if (!identity.IsWhole() || instanceId.empty() || verifiedServerUtcTicks < 1 || starts < 1 || starts >= ends) return;
    StoreData journal = Load();
    if (journal.isUnreadable) return;
    // The server time is paired with the session clock as read now, so it has to be fresh when
    // passed in: any delay shifts the computed times of later levels. Earlier levels stay unbound.
    InstanceOf(journal, consumer) = {instanceId, identity, starts, ends, verifiedServerUtcTicks,
        GetCurrentSessionMonotonicMilliseconds(), session->id};
    Save(journal);
}

bool LiveOpsLevelReceiptStore::SetVerifiedInstanceFromServerRelativeTiming(Consumer consumer, const Identity& identity,
    const std::string& instanceId, bool isRunning, int startDeltaSeconds, int endDeltaSeconds,
    int64_t responseMilliseconds, int64_t trustedUnixNowSeconds) {
    // Read once at the start, so that the trusted time and the answer's age refer to the same
    // moment.
    const int64_t now = GetCurrentSessionMonotonicMilliseconds();
    if (!identity.IsWhole() || !isRunning || instanceId.empty() || trustedUnixNowSeconds < 1 ||
        trustedUnixNowSeconds > MaximumUnixTimeSeconds)
        return false;
    // Widening comes before abs, because the lowest int has no positive counterpart. The response
    // time is on this session's clock, so it can't lie ahead of now.
    if (std::max(std::abs(int64_t(startDeltaSeconds)), std::abs(int64_t(endDeltaSeconds))) >
            MaximumTimingDeltaSeconds ||
        responseMilliseconds < 0 || responseMilliseconds > now ||
        now - responseMilliseconds > MaximumMonotonicBindingAgeMilliseconds)
        return false;
    // Example in seconds: now is 1,000,000 and the answer came 5 s ago, at 999,995. A start delta
    // of 3,600 gives a start at 996,395, and an end delta of -7,200 an end at 1,007,195.
    const int64_t trusted = DateTime::UnixEpochTicks + trustedUnixNowSeconds * Second,
                  answered = trusted - (now - responseMilliseconds) * Millisecond;
    const VerifiedInstance instance{instanceId, identity, answered - startDeltaSeconds * Second,
        answered - endDeltaSeconds * Second, trusted, now, session->id};
    // An event that ended between the answer and now is refused here, though it was running when
    // the server answered.
    if (!instance.Covers(trusted) || instance.endsUtcTicks > LastTicks) return false;

    StoreData journal = Load();
    if (journal.isUnreadable) return false;
    InstanceOf(journal, consumer) = instance;
    // The new instance and the levels it binds go into one Save, so neither is stored without the
    // other.
    for (LiveOpsLevelReceipt& receipt : journal.receipts) BindEarlierLevel(receipt, consumer, instance);
    Save(journal);
    return true;
}

bool LiveOpsLevelReceiptStore::TryGetCachedVerifiedInstance(
    Consumer consumer, VerifiedInstance& instance, int64_t& trustedNowUtcTicks) {
    Identity identity;
    const StoreData journal = Load();
    // The instance is filled in even when the result is false, so callers have to go by the
    // result.
    instance = InstanceOf(journal, consumer);
    // The device is compared separately because Matches ignores it once the account is known.
    if (!TryGetCurrentIdentity(identity) || instance.owner.deviceFingerprint != identity.deviceFingerprint ||
        !Matches(instance, identity))
        return false;
    const int64_t age = GetCurrentSessionMonotonicMilliseconds() - instance.verifiedMonotonicMilliseconds;
    // The age limit comes before the multiplication and the sum before Covers, which reads it. An
    // instance verified 10 minutes ago gives its server time plus 10 minutes, and fails if the
    // event has ended by then.
    return age >= 0 && age <= MaximumMonotonicBindingAgeMilliseconds &&
           !__builtin_add_overflow(instance.verifiedServerUtcTicks, age * Millisecond, &trustedNowUtcTicks) &&
           instance.Covers(trustedNowUtcTicks);
}

}
