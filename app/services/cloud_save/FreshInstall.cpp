#include "app/services/cloud_save/FreshInstall.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/DataManager.h"
#include <algorithm>

namespace VroskTemplate::NakamaIntegration {

static constexpr const char* Key = "ZubrikEconomy.FreshInstall.v1";     // holds a snapshot of the starting gifts
static constexpr const char* EarlierKey = "ZubrikEconomy.BeforeCloudSave.v1";   // what an old game had already

EconomySnapshot FreshInstall::Gifts() { return ReadPreference<EconomySnapshot>(Key).value_or(EconomySnapshot()); }

void FreshInstall::Detect() {
    if (LocalEconomy::HasEverHadOwner()) return LocalEconomy::NoteOwner();      // which earlier games didn't
    if (IsRemembered()) return;
    Preferences::SetText(Key, "{}");            // becomes durable with whatever is saved first
    if (!LocalEconomy::HasLegacyLocalInstallationState()) return;
    // From before the cloud save: nobody knows what was a gift, so that all it has counts as gained.
    EconomySnapshot earlier = LocalEconomy().CaptureLocalSnapshot(0, {});
    earlier.coins = std::max(earlier.coins, Preferences::Backup().GetInt(DataManager::MONEY_DATA));
    Preferences::SetText(EarlierKey, ToJson(earlier));
    Preferences::SetText(Key, ToJson(EconomySnapshot{.hasReceivedStartingCoins = earlier.hasReceivedStartingCoins,
                                  .hasReceivedStartingBoosters = earlier.hasReceivedStartingBoosters}));
}
bool FreshInstall::IsRemembered() { return Preferences::HasKey(Key); }
void FreshInstall::Forget() {
    for (const char* key : {Key, EarlierKey}) Preferences::DeleteKey(key);
}

void FreshInstall::NoteStartingGrants(EconomySnapshot now) {
    if (const auto earlier = ReadPreference<EconomySnapshot>(EarlierKey)) now.TakeAway(*earlier);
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
