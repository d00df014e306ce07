// The inventory: counts, prices, unlock levels and the gift for a new player.
#include "game/conveyor/boosters/BoosterManager.h"

#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/purchases/IAPManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/GivenOnce.h"
#include "game/flow/PlayerChanges.h"
#include <algorithm>

// Keeps the player's stock of boosters and decides what they cost, when they unlock and who gets
// the starting gift. The counts sit in one array by save key, and the catalogue in force
// translates a type into its key. OnWake loads them for the first manager only; OnStart then waits
// for the remote catalogue, loads again and gives the gift. Later changes go through ChangeCount,
// which writes the whole stock to the preferences each time.
TYPE_TABLE(BoosterManager, Component, FIELD(extraSlotCost), FIELD(moveBlockedBucketCost), FIELD(fillABucketCost),
    METHOD(OnFillABucketButtonClicked));

PerRun<Ref<BoosterManager>> BoosterManager::instance;

using enum BoosterTypes;

namespace {
// By save key. The names follow the classic bar, whatever stands at those places now.
constexpr const char* CountKeys[BoosterTypesCount] = {"ExtraSlotCount", "MoveBlockedBucketCount", "FillABucketCount",
    "ShuffleBoosterCount", "StashBoosterCount", "ManiaBoosterCount"};
constexpr const char* BOOSTER_SAVE_SCHEMA_KEY = "BoosterSaveSchemaVersion";
// HasSaveSchema accepts this version or a higher one.
constexpr int BOOSTER_SAVE_SCHEMA_VERSION = 1;
constexpr const char* FourthCountBeforeSchema = "BoosterCount4";
constexpr const char* GiftKey = "HasReceivedStartingBoosters";
// The first three places are special: saves without a schema hold them under the same keys, and
// they have prices and report items of their own.
constexpr int ClassicPlaces = 3;

// Guards each use of a key as an index. GetBoosterCost and IsBoosterUnlocked put the bare type
// number through it as well.
bool IsSaveKey(int key) { return key >= 0 && key < BoosterTypesCount; }
// The answer depends on the catalogue in force and may lie outside the array, so callers check it
// with IsSaveKey.
int SaveKeyOf(BoosterTypes type) { return int(BoosterManager::Catalogue().ToSaveBoosterType(type)); }

// Counts on enumerators that follow one another: place 2 from booster_1 is the second one after
// it.
template <class Code> Code AtPlace(Code first, int place) { return Code(int(first) + place); }
}

void BoosterManager::OnWake() {
    // A second manager stops here and leaves the first in charge; OnStart makes the same
    // distinction.
    if (instance) return;
    instance = this;
    GetFeatureValuesFromInitializer();
    LoadBoosterData();                          // at once: an early grant must not save zeros over the stock
    object->KeepAcrossScenes();
    if (GameManager::instance) GameManager::instance->boosterManager = this;
    object->AddComponent<FillABucketManager>();
}

void BoosterManager::OnStart() {
    if (instance == this) PrepareInventory();
}

// The gift follows the remote settings, which come a little after the first frame.
Routine BoosterManager::PrepareInventory() {
    // Without a hub there is nothing to wait for, and the classic catalogue serves.
    co_await Until([] { return !InitializeManager::instance || InitializeManager::instance->remoteBoosterConfig; });
    // Reading again loses no grant made during the wait, since ChangeCount has written each one to
    // the preferences.
    LoadBoosterData();
    CheckAndGiveStartingBoosters();
    // Set last, so whoever asks IsInventoryReady sees the gift already counted.
    isInventoryReady = true;
}

// Ask anew each time rather than keep the reference: one taken before the hub has its config goes
// on naming the classic catalogue.
RemoteBoosterConfig& BoosterManager::Catalogue() {
    static PerRun<RemoteBoosterConfig> classic;
    InitializeManager* hub = InitializeManager::instance;
    return hub && hub->remoteBoosterConfig ? *hub->remoteBoosterConfig : classic.Get();
}

// ---- counts

int BoosterManager::GetBoosterCount(BoosterTypes type) const { return GetStoredBoosterCount(SaveKeyOf(type)); }
int BoosterManager::GetStoredBoosterCount(int saveKey) const { return IsSaveKey(saveKey) ? boosterCounts[saveKey] : 0; }

void BoosterManager::ChangeCount(BoosterTypes type, int amount) {
    const int key = SaveKeyOf(type);
    if (!IsSaveKey(key)) return;
    const int before = boosterCounts[key];
    boosterCounts[key] = AddCount(before, amount);
    // Stays open until the end of the function, so it spans the saving and the notice to
    // PlayerChanges. BuyBooster and the gifts open one of their own around this.
    SavesTogether saves;
    SaveBoosterData();
    PlayerChanges::Tell(PlayerValue::Boosters, before, boosterCounts[key]);
}

void BoosterManager::AddBooster(BoosterTypes type, int amount) {
    ChangeCount(type, amount);
    // Raised after the new count is stored, so a listener that asks for the count gets the new
    // one.
    OnBoosterUsing.Raise(type);
}

// The version alone can be damaged; what came with it tells as well.
bool BoosterManager::HasSaveSchema() {
    // SaveBoosterData writes both the version and this fourth key, so either of them shows that
    // the new layout has been saved.
    return Preferences::GetInt(BOOSTER_SAVE_SCHEMA_KEY) >= BOOSTER_SAVE_SCHEMA_VERSION ||
           Preferences::HasKey(CountKeys[ClassicPlaces]);
}

void BoosterManager::LoadBoosterData() {
    const std::vector<int> before(std::begin(boosterCounts), std::end(boosterCounts));
    const bool hasSchema = HasSaveSchema();
    // Without the schema just the first three keys are read. The fourth count comes from its older
    // key below, and the last two start at 0.
    for (int key = 0; key < BoosterTypesCount; key++)
        boosterCounts[key] = hasSchema || key < ClassicPlaces ? Preferences::GetInt(CountKeys[key]) : 0;
    if (!hasSchema) boosterCounts[ClassicPlaces] = Preferences::GetInt(FourthCountBeforeSchema);
    for (int& count : boosterCounts) count = std::max(count, 0);        // a damaged save owes nobody anything
    // Listeners hear of a load only when a count differs from before, and then once, whatever the
    // number of changes.
    if (!std::ranges::equal(boosterCounts, before)) OnBoosterUsing.Raise(BoosterTypes::ExtraSlot);  // or any other
}

void BoosterManager::SaveBoosterData() {
    for (int key = 0; key < BoosterTypesCount; key++) Preferences::SetInt(CountKeys[key], boosterCounts[key]);
    // From here on HasSaveSchema holds, so later loads take the fourth count from its new key and
    // leave the older one unread.
    Preferences::SetInt(BOOSTER_SAVE_SCHEMA_KEY, BOOSTER_SAVE_SCHEMA_VERSION);
    SaveOrLog();
}

// ---- prices

int BoosterManager::GetBoosterCost(BoosterTypes type) const {
    if (!IsSaveKey(int(type))) return 0;
    const int place = Catalogue().GetBoosterIndex(type);
    // The price goes with the place in the bar, not the type: at the default prices, whatever
    // stands first costs 100. A type outside the first three places falls back on its own number,
    // and any number but 0 and 1 leads to fillABucketCost.
    const int step = place >= 0 && place < ClassicPlaces ? place : int(type);
    return step == 0 ? extraSlotCost : step == 1 ? moveBlockedBucketCost : fillABucketCost;
}

bool BoosterManager::BuyBooster(BoosterTypes type) {
    GameManager* game = GameManager::instance;
    // All refusals come before the first coin moves, so a purchase that returns false has changed
    // nothing.
    if (!game || game->IsQaReplayActive() || !IsBoosterUnlocked(type)) return false;
    if (type == ExtraSlot && isExtraSlotAnimating) return false;
    const int price = GetBoosterCost(type);
    if (!game->HasMoney(price)) return false;

    SavesTogether saves;
    game->AddMoney(-price, true);
    ReportItem(ItemIAP::Coins, -price, 1, Placement::in_game);
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddSoftCurrencyUsed(price);
    AddBooster(type, 1);
    // Save keys from 3 on have no item in this report; key 1 is reported as the one after
    // booster_1.
    if (const int key = SaveKeyOf(type); key < ClassicPlaces)
        ReportItem(AtPlace(ItemIAP::booster_1, key), 1, price, AtPlace(Placement::buy_booster_1, key));
    return true;
}

void BoosterManager::UpdateIAPPrice() {
    if (!IAPManager::Instance) return LogWarning("IAPManager is null!");
    LogInfo("Manually updating IAP price...");
    IAPManager::Instance->UpdateProductPrice("coin2_zubrik");
}

// ---- unlock levels

void BoosterManager::GetFeatureValuesFromInitializer() {
    const InitializeManager* hub = InitializeManager::instance;
    // Without a hub the levels from the header stay in force.
    if (!hub) return;
    const RemoteFeatureBooster220& classic = hub->remoteFeatureBooster;
    const RemoteBoosterConfig& bar = Catalogue();
    extraSlotUnlockLevel = bar.GetUnlockLevel(ExtraSlot, classic.extraSlotUnlockLevel);
    moveBlockedBucketUnlockLevel = bar.GetUnlockLevel(MoveBlockedBucket, classic.moveBlockedBucketUnlockLevel);
    fillABucketUnlockLevel = bar.GetUnlockLevel(BoosterTypes::FillABucket, classic.fillABucketUnlockLevel);
    // The last three pass their present level as the fallback, so a catalogue that doesn't name
    // them leaves them as they are. The first three fall back on the older remote settings
    // instead.
    shuffleUnlockLevel = bar.GetUnlockLevel(Shuffle, shuffleUnlockLevel);
    stashUnlockLevel = bar.GetUnlockLevel(Stash, stashUnlockLevel);
    maniaUnlockLevel = bar.GetUnlockLevel(Mania, maniaUnlockLevel);
}

int BoosterManager::GetBoosterUnlockLevel(BoosterTypes type) const {
    switch (type) {
        case ExtraSlot: return extraSlotUnlockLevel;
        case MoveBlockedBucket: return moveBlockedBucketUnlockLevel;
        case BoosterTypes::FillABucket: return fillABucketUnlockLevel;
        case Shuffle: return shuffleUnlockLevel;
        case Stash: return stashUnlockLevel;
        case Mania: return maniaUnlockLevel;
    }
    // Reached by a value outside the six types; 999 keeps it locked at any lower level.
    return 999;
}

bool BoosterManager::IsBoosterUnlocked(BoosterTypes type) const {
    const GameManager* game = GameManager::instance;
    // Without a game the level counts as 1, and a replay is judged by the level it replays.
    const int level = !game ? 1 : game->IsQaReplayActive() ? game->QaReplayLevel() : game->level;
    return IsSaveKey(int(type)) && level >= GetBoosterUnlockLevel(type);
}

bool BoosterManager::IsBoosterTutorial() const {
    int place;
    return GameManager::instance && Catalogue().IsTutorialLevel(GameManager::instance->level, place);
}

bool BoosterManager::IsTutorialOf(BoosterTypes type) const {
    int place;
    BoosterTypes taught;
    // The order matters: place has no value until IsTutorialLevel has found one, and taught none
    // until TryGetBoosterAt has.
    return GameManager::instance && Catalogue().IsTutorialLevel(GameManager::instance->level, place) &&
           Catalogue().TryGetBoosterAt(place, taught) && taught == type;
}
bool BoosterManager::IsBoosterExtraSlotTutorial() const { return IsTutorialOf(ExtraSlot); }
bool BoosterManager::IsBoosterMoveBlockedBucketTutorial() const { return IsTutorialOf(MoveBlockedBucket); }
bool BoosterManager::IsBoosterFillABucketTutorial() const { return IsTutorialOf(BoosterTypes::FillABucket); }

// ---- the gift for a new player

void BoosterManager::CheckAndGiveStartingBoosters() {
    if (Preferences::GetInt(GiftKey) != 0) return;
    const InitializeManager* hub = InitializeManager::instance;
    // The remote economy sets the size of the gift; without a hub it is 2 of each.
    const int amount = hub ? hub->baseEconomy.defaultBooster : 2;
    SavesTogether saves;
    const GivenOnce gift(GivenOnce::StartingBoosters);
    int place = 0;
    for (BoosterTypes type : Catalogue().Boosters()) {
        AddBooster(type, amount);
        // A fourth or later booster in the bar is reported with the placement of the first, since
        // only three places are told apart here.
        ReportItem(Catalogue().GetBoosterIAP(type), amount, 0,
            AtPlace(Placement::starting_extra_slot, place < ClassicPlaces ? place : 0));
        place++;
    }
    // Without this mark the next run would give everything again.
    Preferences::SetInt(GiftKey, 1);
    SaveBoosterData();
    PlayerChanges::Tell(PlayerValue::StartingGrants);
    LogInfo("Yeni oyuncuya başlangıç booster'ları verildi!");
}

// Gives without looking at the mark, so each call adds two more to the first three places of the
// bar. It sets the mark too, which keeps the automatic gift from coming on top.
void BoosterManager::GiveStartingBoosters() {
    SavesTogether saves;
    const std::vector<BoosterTypes>& bar = Catalogue().Boosters();
    for (int place = 0; place < std::min(int(bar.size()), ClassicPlaces); place++) {
        AddBooster(bar[size_t(place)], 2);
        ReportItem(AtPlace(ItemIAP::booster_1, place), 2, 0, AtPlace(Placement::give_starting_extra_slot, place));
    }
    Preferences::SetInt(GiftKey, 1);
    SaveOrLog();
    PlayerChanges::Tell(PlayerValue::StartingGrants);
    LogInfo("Başlangıç booster'ları manuel olarak verildi!");
}

void BoosterManager::ResetStartingBoosters() {
    // Only the mark is cleared. The counts stay, so the next gift is added to what is there.
    Preferences::SetInt(GiftKey, 0);
    SaveOrLog();
    PlayerChanges::Tell(PlayerValue::StartingGrants);
    LogInfo("Başlangıç booster'ları sıfırlandı! Bir sonraki oyun başlangıcında tekrar verilecek.");
}
