#include "app/services/cloud_save/FreshInstall.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/platform/SaveOrLog.h"

namespace VroskTemplate::NakamaIntegration {

static constexpr const char* Key = "ZubrikEconomy.FreshInstall.v1";     // holds a snapshot of the starting gifts

EconomySnapshot FreshInstall::Gifts() { return ReadPreference<EconomySnapshot>(Key).value_or(EconomySnapshot()); }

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
    SaveOrLog();
}

int FreshInstall::FieldsInUse() {
    LocalEconomy all;
    all.boundFields = StarterBundlePurchased | InfiniteLivesExpiry | ChosenLanguageCode;
    const RecoveryState state = all.CaptureLocalSnapshot(0, {}).recovery;
    return state.starterBundle.value * StarterBundlePurchased |
           (state.infiniteLivesExpiry.value > 0) * InfiniteLivesExpiry | state.language.isPresent * ChosenLanguageCode;
}

EconomySnapshot FreshInstall::AddGains(EconomySnapshot account, const EconomySnapshot& local) {
    EconomySnapshot gifts = Gifts();
    // An account that has never had a gift keeps this installation's.
    if (!account.hasReceivedStartingBoosters) gifts = {.coins = gifts.coins};
    if (!account.hasReceivedStartingCoins) gifts.coins = 0;
    account.hasReceivedStartingBoosters |= local.hasReceivedStartingBoosters;
    account.hasReceivedStartingCoins |= local.hasReceivedStartingCoins;
    account.AddGains(gifts, local);
    return account;
}

}
