#pragma once
#include "backend/storage/StorageObject.h"
#include <map>
#include <string_view>

namespace VroskTemplate::NakamaIntegration {

enum class CoinAccountingStatus { Legacy, Available, Unavailable, Unsupported, Invalid };

// Explains a balance: opening + earned − used. Version 0 has no ledger; one above 1 comes from a newer game.
struct CoinLedger {
    int schemaVersion = 0;
    bool hasAccounting = false;
    int openingBalance = 0;
    int64_t earned = 0, used = 0;

    static CoinLedger OpenedAt(int balance) { return {1, true, balance}; }
    static CoinLedger Unavailable() { return {1}; }
    bool IsUnsupported() const { return schemaVersion > 1; }
    void Add(int64_t difference);               // of the balance
    CoinAccountingStatus State(int balance) const;      // figures without accounting make it invalid
    bool operator==(const CoinLedger&) const = default;
};

// A setting or entitlement that belongs to the account once it has been changed under it.
template <class T> struct RecoveryField {
    bool isPresent = false;
    T value{};
    bool operator==(const RecoveryField& other) const {
        return isPresent == other.isPresent && (!isPresent || value == other.value);
    }
};

struct RecoveryState {
    int schemaVersion = 0;                      // 0: none of the fields may be present
    RecoveryField<bool> starterBundle;
    RecoveryField<int64_t> infiniteLivesExpiry;         // unix seconds
    RecoveryField<std::optional<std::string>> language;
    RecoveryField<bool> sound, music, vibration;

    bool HasAny() const;
    bool IsValid() const;
    bool operator==(const RecoveryState&) const = default;
};

// All that the cloud save keeps of a player, as it is in memory and in the local backup.
struct EconomySnapshot {
    int schemaVersion = 1;
    bool initialized = true;
    int coins = 0;
    CoinLedger ledger;
    int extraSlot = 0, moveBlockedBucket = 0, fillABucket = 0, shuffle = 0, stash = 0, mania = 0;
    bool hasReceivedStartingCoins = false, hasReceivedStartingBoosters = false;
    int64_t checkpoint = 0;                     // counts the changes: of two snapshots the higher one is newer
    RecoveryState recovery;

    bool IsValid() const;
    // Coins, boosters, seconds of endless lives and starter bundles, in this order: by how much they have changed.
    std::vector<int64_t> CountSince(const EconomySnapshot& before) const;
    std::vector<int64_t> CountsAbove(const EconomySnapshot& other) const;  // the coins and boosters that it has more
    void Add(std::vector<int64_t> amounts);
    void TakeAway(std::vector<int64_t> amounts);
    // The settings that have changed from the one to the other.
    void TakeSettings(const EconomySnapshot& before, const EconomySnapshot& after);
    bool operator==(const EconomySnapshot&) const = default;
};

struct EconomyChange {
    int64_t checkpoint = 0;  // of its latest part
    std::vector<int64_t> amounts;  // as EconomySnapshot counts them
    bool operator==(const EconomyChange&) const = default;
};

// An economy with what has led to it. Each run of the game counts under a name of its own, for copies of a phone go on
// apart; what is given once for an account counts under its reason (see GivenOnce). So whatever records, phones and
// files meet, in any order, the latest count of each name holds, and nothing is lost or there twice.
struct CountedEconomy {
    static constexpr size_t MostChanges = 60;  // in a record

    EconomySnapshot economy;
    std::map<std::string, EconomyChange> changes;  // the latest ones; the economy holds all

    void Note(const std::string& name, const std::vector<int64_t>& amounts, int64_t checkpoint);
    void Join(const CountedEconomy& other, const CountedEconomy& seenByOther);
    std::map<std::string, EconomyChange> ChangesSince(const CountedEconomy& before) const;
    void ForgetOldest(const CountedEconomy& before);  // of those that were there, where there are too many
    std::string OldestChange(const CountedEconomy& other, bool isThere) const;  // that the other has, or lacks; or none
    bool operator==(const CountedEconomy&) const = default;
};

// An account's economy in the synced storage. As its constructor leaves it, it stands for "none yet".
class ZubrikEconomyStorage : public Nakama::StorageObject, public CountedEconomy {
public:
    static constexpr const char* Key = "zubrikeconomy";
    static constexpr int SchemaVersionValue = 1, RecoverySchemaVersionValue = 1, CoinAccountingSchemaVersionValue = 1;

    std::optional<std::string> ownerEnvironment, ownerUserId;

    ZubrikEconomyStorage() { economy.initialized = false; }
    bool IsValid() const { return economy.IsValid(); }
    bool IsValidFor(std::string_view environment, std::string_view userId) const;
    bool IsUninitializedPlaceholder() const;
    CoinAccountingStatus CoinAccountingState() const { return economy.ledger.State(economy.coins); }
    bool RequiresAccountingNormalization() const;
    EconomySnapshot ToSnapshot() const;  // with a ledger that can be carried on
    static ZubrikEconomyStorage FromSnapshot(
        const EconomySnapshot& snapshot, const std::string& environment, const std::string& userId);
    void CopyEconomyFields(const ZubrikEconomyStorage& source);
    bool Matches(const ZubrikEconomyStorage& other) const;
};

}
