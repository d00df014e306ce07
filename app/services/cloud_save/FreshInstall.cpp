#include "app/services/cloud_save/FreshInstall.h"

#include "app/services/cloud_save/StoredText.h"
#include <algorithm>
#include <climits>

namespace VroskTemplate::NakamaIntegration {

static constexpr const char* Key = "ZubrikEconomy.FreshInstall.v1";     // holds a snapshot of the starting gifts

static EconomySnapshot Gifts() { return ReadPreference<EconomySnapshot>(Key).value_or(EconomySnapshot()); }

void FreshInstall::Detect() {
    if (!Preferences::HasKey(LocalEconomy::LocalBackupKey) && !IsRemembered() &&
        !LocalEconomy::HasLegacyLocalInstallationState())
        Preferences::SetText(Key, "{}");        // becomes durable with whatever is saved first
}
bool FreshInstall::IsRemembered() { return Preferences::HasKey(Key); }
void FreshInstall::Forget() { Preferences::DeleteKey(Key); }

void FreshInstall::NoteStartingGrants(const EconomySnapshot& now) {
    const EconomySnapshot before = Gifts();
    EconomySnapshot gifts = before.hasReceivedStartingBoosters ? before : now;
    gifts.coins = before.hasReceivedStartingCoins ? before.coins : now.coins;
    gifts.hasReceivedStartingCoins = now.hasReceivedStartingCoins;
    Preferences::SetText(Key, ToJson(gifts));
    Preferences::Save();
}

int FreshInstall::FieldsInUse() {
    LocalEconomy all;
    all.boundFields = StarterBundlePurchased | InfiniteLivesExpiry | ChosenLanguageCode;
    const RecoveryState state = all.CaptureLocalSnapshot(0, {}).recovery;
    return state.starterBundle.value * StarterBundlePurchased |
           (state.infiniteLivesExpiry.value > 0) * InfiniteLivesExpiry | state.language.isPresent * ChosenLanguageCode;
}

EconomySnapshot FreshInstall::AddGains(EconomySnapshot account, const EconomySnapshot& local) {
    using Snapshot = EconomySnapshot;
    const Snapshot gifts = Gifts();
    const int coinsBefore = account.coins;
    for (const auto count : {&Snapshot::coins, &Snapshot::extraSlot, &Snapshot::moveBlockedBucket,
             &Snapshot::fillABucket, &Snapshot::shuffle, &Snapshot::stash, &Snapshot::mania})
        account.*count += std::clamp(local.*count - gifts.*count, 0, INT_MAX - account.*count);
    if (account.ledger.hasAccounting && !account.ledger.IsUnsupported() &&
        __builtin_add_overflow(account.ledger.earned, account.coins - coinsBefore, &account.ledger.earned))
        account.ledger = CoinLedger::Unavailable();

    RecoveryState& recovery = account.recovery;
    const RecoveryState& own = local.recovery;
    if (own.HasAny()) recovery = LocalEconomy::MergeRecoveryState(recovery, own);
    recovery.starterBundle.value |= own.starterBundle.value;
    recovery.infiniteLivesExpiry.value = std::max(recovery.infiniteLivesExpiry.value, own.infiniteLivesExpiry.value);
    return account;
}

}
