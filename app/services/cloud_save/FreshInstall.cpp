#include "app/services/cloud_save/FreshInstall.h"

#include "app/services/cloud_save/StoredText.h"
#include "app/services/cloud_save/UnsentPurchases.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/DataManager.h"
#include "game/flow/SoundManager.h"
#include <algorithm>

namespace VroskTemplate::NakamaIntegration {

static constexpr const char* Key = "ZubrikEconomy.FreshInstall.v1";     // holds a snapshot of the starting gifts
static constexpr const char* EarlierKey = "ZubrikEconomy.BeforeCloudSave.v1";   // what an old game had already

static constexpr const char* GiftKey = "ZubrikEconomy.StartingCoins";  // in the second file, where the coins are too

static constexpr const char* LossKey = "ZubrikEconomy.AfterLoss.v1";    // holds a snapshot of what was left

EconomySnapshot FreshInstall::Gifts() {
    if (const auto gifts = ReadPreference<EconomySnapshot>(Key)) return *gifts;
    return {.coins = Preferences::Backup().GetInt(GiftKey)};
}

void FreshInstall::Detect() {
    if (LocalEconomy::HasEverHadOwner()) {
        if (IsRemembered()) Forget();  // the preferences have fallen back to before the first sign-in
        if (const auto backup = LocalEconomy::ReadLocalBackup())
            LocalEconomy::NoteOwner(backup->owner);  // which earlier games didn't
        return;
    }
    if (IsRemembered()) return;
    Preferences::SetText(Key, "{}");  // becomes durable with whatever is saved first
    if (!LocalEconomy::HasLegacyLocalInstallationState()) return;
    // From before the cloud save: nobody knows what was a gift, so that all it has counts as gained.
    EconomySnapshot earlier = LocalEconomy().CaptureLocalSnapshot(0, {});
    earlier.coins = std::max(earlier.coins, Preferences::Backup().GetInt(DataManager::MONEY_DATA));
    Preferences::SetText(EarlierKey, ToJson(earlier));
    // Unless the preferences were lost, and the coins of the gift weren't.
    const bool isGiftKnown = Preferences::Backup().HasKey(GiftKey);
    Preferences::SetText(Key, ToJson(EconomySnapshot{.coins = Preferences::Backup().GetInt(GiftKey),
                                  .hasReceivedStartingCoins = earlier.hasReceivedStartingCoins || isGiftKnown,
                                  .hasReceivedStartingBoosters = earlier.hasReceivedStartingBoosters}));
}
bool FreshInstall::IsRemembered() { return Preferences::HasKey(Key); }
void FreshInstall::Forget() {
    for (const char* key : {Key, EarlierKey, LossKey}) Preferences::DeleteKey(key);
}

static EconomySnapshot AllThatIsHere() {
    LocalEconomy all;
    all.boundFields = FreshInstall::FieldsInUse();
    return all.CaptureLocalSnapshot(0, {});
}

// Without what nobody's account has got yet, which counts as bought since.
static void RememberLeft(EconomySnapshot left) {
    if (const auto bought = UnsentPurchases::Of({})) left.TakeAway(*bought);
    Preferences::SetText(LossKey, ToJson(left));
}

void FreshInstall::NoteStartingGrants(EconomySnapshot now) {
    if (Preferences::HasKey(LossKey)) RememberLeft(AllThatIsHere());  // the account has had its own
    if (!IsRemembered()) return;
    if (const auto earlier = ReadPreference<EconomySnapshot>(EarlierKey)) now.TakeAway(*earlier);
    const EconomySnapshot before = Gifts();
    EconomySnapshot gifts = before.hasReceivedStartingBoosters ? before : now;
    gifts.coins = before.hasReceivedStartingCoins ? before.coins : now.coins;
    gifts.hasReceivedStartingCoins = before.hasReceivedStartingCoins || now.hasReceivedStartingCoins;
    Preferences::SetText(Key, ToJson(gifts));
    if (gifts.hasReceivedStartingCoins) Preferences::Backup().SetInt(GiftKey, gifts.coins);
    SaveOrLog();
    SaveOrLog(Preferences::Backup());
}

int FreshInstall::FieldsInUse() {
    LocalEconomy all;
    all.boundFields = StarterBundlePurchased | InfiniteLivesExpiry | ChosenLanguageCode;
    const RecoveryState state = all.CaptureLocalSnapshot(0, {}).recovery;
    return state.starterBundle.value * StarterBundlePurchased |
           (state.infiniteLivesExpiry.value > 0) * InfiniteLivesExpiry | state.language.isPresent * ChosenLanguageCode |
           Preferences::HasKey(SoundManager::SOUND_DATA) * SoundEnabled |  // stored once the player has touched them
           Preferences::HasKey(SoundManager::MUSIC_DATA) * MusicEnabled |
           Preferences::HasKey(DataManager::VIBRATION_DATA) * VibrationEnabled;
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

void FreshInstall::NoteOlderState() {
    if (Preferences::HasKey(LossKey)) RememberLeft(AllThatIsHere());
}

void FreshInstall::NoteLoss() {
    if (Preferences::HasKey(LossKey)) return;
    EconomySnapshot left = AllThatIsHere();
    if (Preferences::GetInt(DataManager::MONEY_DATA, -1) < 0)
        left.coins = std::max(Preferences::Backup().GetInt(DataManager::MONEY_DATA), 0);
    RememberLeft(left);
}

EconomySnapshot FreshInstall::AddChangesSinceLoss(
    EconomySnapshot account, const Identity& identity, const std::optional<EconomySnapshot>& bought) {
    auto left = ReadPreference<EconomySnapshot>(LossKey);
    if (!left) return account;
    EconomySnapshot now = AllThatIsHere();
    if (bought) left->AddGains({}, *bought);
    if (LocalEconomy::WasLastOwner(identity)) account.AddChanges(*left, now);
    else {                                      // what was spent, and chosen, was another player's
        left->recovery = now.recovery = {};
        account.AddGains(*left, now);
    }
    return account;
}

}
