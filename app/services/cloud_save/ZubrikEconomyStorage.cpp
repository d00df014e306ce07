#include "app/services/cloud_save/ZubrikEconomyStorage.h"

#include "app/services/cloud_save/LocalEconomy.h"
#include "engine/base/AddCount.h"
#include "engine/base/DateTime.h"
#include "engine/base/TypeTable.h"
#include <algorithm>
#include <climits>
#include <limits>

RECORD_TABLE(VroskTemplate::NakamaIntegration::EconomySnapshot, FIELD(schemaVersion), FIELD(initialized), FIELD(coins),
    FIELD_AS(ledger.schemaVersion, "coinAccountingSchemaVersion"), FIELD_AS(ledger.hasAccounting, "hasCoinAccounting"),
    FIELD_AS(ledger.openingBalance, "coinOpeningBalance"), FIELD_AS(ledger.earned, "coinsEarned"),
    FIELD_AS(ledger.used, "coinsUsed"), FIELD(extraSlot), FIELD(moveBlockedBucket), FIELD(fillABucket), FIELD(shuffle),
    FIELD(stash), FIELD(mania), FIELD(hasReceivedStartingCoins), FIELD(hasReceivedStartingBoosters), FIELD(checkpoint),
    FIELD_AS(recovery.schemaVersion, "recoverySchemaVersion"),
    FIELD_AS(recovery.starterBundle.isPresent, "hasStarterBundlePurchased"),
    FIELD_AS(recovery.starterBundle.value, "starterBundlePurchased"),
    FIELD_AS(recovery.infiniteLivesExpiry.isPresent, "hasInfiniteLivesExpiry"),
    FIELD_AS(recovery.infiniteLivesExpiry.value, "infiniteLivesExpiryUnixSeconds"),
    FIELD_AS(recovery.language.isPresent, "hasChosenLanguageCode"),
    FIELD_AS(recovery.language.value, "chosenLanguageCode"), FIELD_AS(recovery.sound.isPresent, "hasSoundEnabled"),
    FIELD_AS(recovery.sound.value, "soundEnabled"), FIELD_AS(recovery.music.isPresent, "hasMusicEnabled"),
    FIELD_AS(recovery.music.value, "musicEnabled"), FIELD_AS(recovery.vibration.isPresent, "hasVibrationEnabled"),
    FIELD_AS(recovery.vibration.value, "vibrationEnabled"));
TYPE_TABLE(VroskTemplate::NakamaIntegration::ZubrikEconomyStorage, Nakama::StorageObject,
    FIELD_AS(economy.schemaVersion, "SchemaVersion"), FIELD_AS(economy.initialized, "Initialized"),
    FIELD_AS(ownerEnvironment, "OwnerEnvironment"), FIELD_AS(ownerUserId, "OwnerUserId"),
    FIELD_AS(economy.coins, "Coins"), FIELD_AS(economy.ledger.schemaVersion, "CoinAccountingSchemaVersion"),
    FIELD_AS(economy.ledger.hasAccounting, "HasCoinAccounting"),
    FIELD_AS(economy.ledger.openingBalance, "CoinOpeningBalance"), FIELD_AS(economy.ledger.earned, "CoinsEarned"),
    FIELD_AS(economy.ledger.used, "CoinsUsed"), FIELD_AS(economy.extraSlot, "ExtraSlot"),
    FIELD_AS(economy.moveBlockedBucket, "MoveBlockedBucket"), FIELD_AS(economy.fillABucket, "FillABucket"),
    FIELD_AS(economy.shuffle, "Shuffle"), FIELD_AS(economy.stash, "Stash"), FIELD_AS(economy.mania, "Mania"),
    FIELD_AS(economy.hasReceivedStartingCoins, "HasReceivedStartingCoins"),
    FIELD_AS(economy.hasReceivedStartingBoosters, "HasReceivedStartingBoosters"),
    FIELD_AS(economy.checkpoint, "Checkpoint"), FIELD_AS(economy.recovery.schemaVersion, "RecoverySchemaVersion"),
    FIELD_AS(economy.recovery.starterBundle.isPresent, "HasStarterBundlePurchased"),
    FIELD_AS(economy.recovery.starterBundle.value, "StarterBundlePurchased"),
    FIELD_AS(economy.recovery.infiniteLivesExpiry.isPresent, "HasInfiniteLivesExpiry"),
    FIELD_AS(economy.recovery.infiniteLivesExpiry.value, "InfiniteLivesExpiryUnixSeconds"),
    FIELD_AS(economy.recovery.language.isPresent, "HasChosenLanguageCode"),
    FIELD_AS(economy.recovery.language.value, "ChosenLanguageCode"),
    FIELD_AS(economy.recovery.sound.isPresent, "HasSoundEnabled"),
    FIELD_AS(economy.recovery.sound.value, "SoundEnabled"),
    FIELD_AS(economy.recovery.music.isPresent, "HasMusicEnabled"),
    FIELD_AS(economy.recovery.music.value, "MusicEnabled"),
    FIELD_AS(economy.recovery.vibration.isPresent, "HasVibrationEnabled"),
    FIELD_AS(economy.recovery.vibration.value, "VibrationEnabled"), FIELD_AS(lastWrites, "LastWrites"),
    COMPUTED(IsValid, "IsValid"), COMPUTED(CoinAccountingState, "CoinAccountingState"));

namespace VroskTemplate::NakamaIntegration {

void CoinLedger::Add(int64_t difference) {
    if (!hasAccounting || IsUnsupported()) return;
    int64_t& sum = difference > 0 ? earned : used;
    if (__builtin_add_overflow(sum, std::abs(difference), &sum)) *this = Unavailable();
}

CoinAccountingStatus CoinLedger::State(int balance) const {
    using enum CoinAccountingStatus;
    if (schemaVersion <= 0) return *this == CoinLedger() ? Legacy : Invalid;
    if (IsUnsupported()) return Unsupported;
    if (!hasAccounting) return *this == CoinLedger::Unavailable() ? CoinAccountingStatus::Unavailable : Invalid;
    if (openingBalance < 0 || earned < 0 || used < 0 || earned > std::numeric_limits<int64_t>::max() - openingBalance)
        return Invalid;
    return openingBalance + earned >= used && openingBalance + earned - used == balance ? Available : Invalid;
}

bool RecoveryState::HasAny() const {
    return starterBundle.isPresent || infiniteLivesExpiry.isPresent || language.isPresent || sound.isPresent ||
           music.isPresent || vibration.isPresent;
}

bool RecoveryState::IsValid() const {
    if (schemaVersion != ZubrikEconomyStorage::RecoverySchemaVersionValue) return schemaVersion == 0 && !HasAny();
    return (!infiniteLivesExpiry.isPresent || infiniteLivesExpiry.value >= 0) &&
           (!language.isPresent || !language.value.value_or("").empty());
}

bool EconomySnapshot::IsValid() const {
    return schemaVersion == ZubrikEconomyStorage::SchemaVersionValue && initialized && checkpoint >= 0 &&
           std::min({coins, extraSlot, moveBlockedBucket, fillABucket, shuffle, stash, mania}) >= 0 &&
           recovery.IsValid();
}

void EconomySnapshot::AddCounts(const EconomySnapshot& before, const EconomySnapshot& after, int lowest) {
    using Snapshot = EconomySnapshot;
    const int coinsBefore = coins;
    for (const auto count : {&Snapshot::coins, &Snapshot::extraSlot, &Snapshot::moveBlockedBucket,
             &Snapshot::fillABucket, &Snapshot::shuffle, &Snapshot::stash, &Snapshot::mania}) {
        const int64_t difference = std::max(after.*count - before.*count, lowest);
        this->*count = AddCount(this->*count, difference);
    }
    ledger.Add(int64_t(coins) - coinsBefore);
}

static int64_t EndlessSecondsLeft(const RecoveryState& state) {
    const int64_t now = DateTime::UtcNow().UnixSeconds();
    const RecoveryField<int64_t>& expiry = state.infiniteLivesExpiry;
    return expiry.isPresent ? std::clamp<int64_t>(expiry.value, now, now + INT_MAX) - now : 0;
}

// The time that was given between two snapshots comes on top of the account's, as far as it isn't over yet.
static RecoveryField<int64_t> AddEndlessLives(
    const RecoveryState& account, const RecoveryState& before, const RecoveryState& after) {
    const int64_t given = EndlessSecondsLeft(after) - EndlessSecondsLeft(before);
    if (given > 0) return {true, DateTime::UtcNow().UnixSeconds() + EndlessSecondsLeft(account) + given};
    const bool isUnchanged = after.infiniteLivesExpiry == before.infiniteLivesExpiry;
    return account.infiniteLivesExpiry.isPresent || isUnchanged ? account.infiniteLivesExpiry
                                                                : after.infiniteLivesExpiry;
}

// What was bought comes on top of what the account has; a setting takes the place of the account's.
static void AddRecovery(RecoveryState& account, const RecoveryState& before, RecoveryState after) {
    if (after.starterBundle == before.starterBundle) after.starterBundle = {};
    after.starterBundle.value |= account.starterBundle.value;
    after.infiniteLivesExpiry = AddEndlessLives(account, before, after);
    if (after.HasAny()) account = LocalEconomy::MergeRecoveryState(after, account);
}

void EconomySnapshot::AddGains(const EconomySnapshot& before, const EconomySnapshot& after) {
    AddCounts(before, after, 0);
    AddRecovery(recovery, before.recovery, after.recovery);
}

void EconomySnapshot::AddChanges(const EconomySnapshot& before, const EconomySnapshot& after) {
    AddCounts(before, after, INT_MIN);
    RecoveryState changed = after.recovery;
    const auto dropIfUnchanged = [&](auto field) {
        if (changed.*field == before.recovery.*field) changed.*field = {};
    };
    dropIfUnchanged(&RecoveryState::language);
    dropIfUnchanged(&RecoveryState::sound);
    dropIfUnchanged(&RecoveryState::music);
    dropIfUnchanged(&RecoveryState::vibration);
    AddRecovery(recovery, before.recovery, changed);
}

void EconomySnapshot::TakeAway(const EconomySnapshot& gains) {
    AddCounts(gains, {}, INT_MIN);
    recovery.starterBundle.value &= !gains.recovery.starterBundle.value;
    int64_t& expiry = recovery.infiniteLivesExpiry.value;
    expiry = std::max<int64_t>(expiry - EndlessSecondsLeft(gains.recovery), 0);
}

bool ZubrikEconomyStorage::IsValidFor(std::string_view environment, std::string_view userId) const {
    return IsValid() && !environment.empty() && !userId.empty() && ownerEnvironment == environment &&
           ownerUserId == userId;
}

bool ZubrikEconomyStorage::IsUninitializedPlaceholder() const {
    const RecoveryState& recovery = economy.recovery;
    const bool hasValue = recovery.starterBundle.value || recovery.infiniteLivesExpiry.value || recovery.sound.value ||
                          recovery.music.value || recovery.vibration.value ||
                          !recovery.language.value.value_or("").empty();
    return economy == EconomySnapshot{.initialized = false} && !hasValue && ownerEnvironment.value_or("").empty() &&
           ownerUserId.value_or("").empty();
}

bool ZubrikEconomyStorage::RequiresAccountingNormalization() const {
    const CoinAccountingStatus state = CoinAccountingState();
    return state == CoinAccountingStatus::Legacy || state == CoinAccountingStatus::Invalid;
}

EconomySnapshot ZubrikEconomyStorage::ToSnapshot() const {
    EconomySnapshot snapshot = economy;
    const CoinAccountingStatus state = CoinAccountingState();
    if (state == CoinAccountingStatus::Legacy) snapshot.ledger = CoinLedger::OpenedAt(economy.coins);
    if (state == CoinAccountingStatus::Invalid) snapshot.ledger = CoinLedger::Unavailable();
    return snapshot;
}

ZubrikEconomyStorage ZubrikEconomyStorage::FromSnapshot(
    const EconomySnapshot& snapshot, const std::string& environment, const std::string& userId) {
    ZubrikEconomyStorage record;
    record.ownerEnvironment = environment;
    record.ownerUserId = userId;
    record.economy = snapshot;
    return record;
}

void ZubrikEconomyStorage::CopyEconomyFields(const ZubrikEconomyStorage& source) {
    ownerEnvironment = source.ownerEnvironment;
    ownerUserId = source.ownerUserId;
    economy = source.economy;
}

bool ZubrikEconomyStorage::Matches(const ZubrikEconomyStorage& other) const {
    return ownerEnvironment == other.ownerEnvironment && ownerUserId == other.ownerUserId && economy == other.economy;
}

}
