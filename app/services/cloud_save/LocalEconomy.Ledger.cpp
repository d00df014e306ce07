// The coin ledger of this device. What doesn't add up marks it as unavailable; the balance is never touched.
#include "app/services/cloud_save/LocalEconomy.h"
#include "app/services/cloud_save/StoredText.h"
#include <algorithm>

using VroskTemplate::NakamaIntegration::CoinLedger;

namespace {
struct CoinAccountingRecord {
    CoinLedger ledger;
    std::string environment, userId;            // both empty without an account
};
}
RECORD_TABLE(CoinAccountingRecord, FIELD_AS(ledger.schemaVersion, "schemaVersion"),
    FIELD_AS(ledger.hasAccounting, "hasAccounting"), FIELD(environment), FIELD(userId),
    FIELD_AS(ledger.openingBalance, "openingBalance"), FIELD_AS(ledger.earned, "earned"),
    FIELD_AS(ledger.used, "used"));

namespace VroskTemplate::NakamaIntegration {

static constexpr const char* Key = LocalEconomy::CoinAccountingKey;
static constexpr CoinLedger Unreadable{.schemaVersion = -1};    // equals none that a snapshot holds

static std::optional<CoinLedger> TryLoadCoinAccounting(const Identity& owner) {
    const auto record = ReadPreference<CoinAccountingRecord>(Key);
    if (!record || record->environment != owner.environment || record->userId != owner.userId) return {};
    return record->ledger;
}

static void WriteCoinAccountingRecord(const Identity& owner, const CoinLedger& ledger) {
    Preferences::SetText(Key, ToJson(CoinAccountingRecord{ledger, owner.environment, owner.userId}));
}

// Unlike the stored record's, a local ledger without accounting isn't judged by its figures.
static CoinAccountingStatus GetCoinAccountingState(const CoinLedger& ledger, int balance) {
    return (ledger.hasAccounting ? ledger : CoinLedger{ledger.schemaVersion}).State(balance);
}

bool LocalEconomy::RecordBalanceChange(const Identity& owner, int previous, int current) {
    if (previous == current) return true;
    const bool isNew = !Preferences::HasKey(Key);
    CoinLedger ledger = isNew ? CoinLedger::OpenedAt(std::max(previous, 0))
                              : TryLoadCoinAccounting(owner).value_or(CoinLedger::Unavailable());
    if (ledger.IsUnsupported()) return false;
    const bool addsUp = isNew || ledger.State(previous) == CoinAccountingStatus::Available;
    if (addsUp) ledger.Add(int64_t(current) - previous);
    WriteCoinAccountingRecord(
        owner, addsUp && ledger.State(current) == CoinAccountingStatus::Available ? ledger : CoinLedger::Unavailable());
    return true;
}

CoinLedger LocalEconomy::LoadAccounting(int coins, const Identity& owner, bool preserveInvalidAccounting) {
    if (!Preferences::HasKey(Key)) return {};
    const auto ledger = TryLoadCoinAccounting(owner);
    if (!ledger) {
        const bool isMalformed = !ReadPreference<CoinAccountingRecord>(Key);
        return preserveInvalidAccounting && isMalformed ? Unreadable : CoinLedger::Unavailable();
    }
    const CoinAccountingStatus state = GetCoinAccountingState(*ledger, coins);
    const bool isDropped = state == CoinAccountingStatus::Unavailable ||
                           (state == CoinAccountingStatus::Invalid && !preserveInvalidAccounting);
    return isDropped ? CoinLedger::Unavailable() : *ledger;
}

CoinLedger LocalEconomy::ApplyCoinAccounting(CoinLedger ledger, int coins, const Identity& owner) {
    const CoinAccountingStatus state = GetCoinAccountingState(ledger, coins);
    if (state == CoinAccountingStatus::Legacy) ledger = CoinLedger::OpenedAt(coins);
    else if (state != CoinAccountingStatus::Available && !ledger.IsUnsupported()) ledger = CoinLedger::Unavailable();
    WriteCoinAccountingRecord(owner, ledger);
    return ledger;
}

CoinAccountingReport LocalEconomy::GetCoinAccountingReport(const Identity& owner) {
    const int balance = CurrentBalance();
    const CoinLedger ledger =
        TryLoadCoinAccounting(owner).value_or(Preferences::HasKey(Key) ? CoinLedger::Unavailable() : CoinLedger());
    const CoinAccountingStatus state = GetCoinAccountingState(ledger, balance);
    return {state == CoinAccountingStatus::Invalid ? CoinAccountingStatus::Unavailable : state, ledger.openingBalance,
        ledger.earned, ledger.used, balance};
}

}
