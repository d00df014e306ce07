/*
 * Keeps the numbers that reports draw on, in two groups. Those of the attempt are plain fields,
 * kept at zero or above by their setters and lost with the run. Those of the installation live in
 * Preferences, where a change is followed by SaveOrLog. OnWake comes first: it settles which
 * instance stays and fills in missing keys, and OnStart then attaches the ads. Some helpers at the
 * end ask other managers and give 0 while these don't exist.
 */
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/ads/AdsManager.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include "game/flow/lives/LifeSystem.h"
#include <algorithm>

TYPE_TABLE(PuzzleAnalytics, Component, FIELD(adBreakCanvas));

PerRun<Ref<PuzzleAnalytics>> PuzzleAnalytics::Instance;

namespace {
constexpr const char* payerKey = "is_payer_user";
constexpr const char* shopOpenKey = "nb_shop_open";
constexpr const char* maxStreakKey = "max_win_streak";
constexpr const char* streakKey = "current_win_streak";
constexpr const char* installKey = "install_unix_ts";
constexpr const char* purchasesKey = "total_iap_purchase_count";
}

void PuzzleAnalytics::OnWake() {
    // The first instance stays. A later one leaves before it reads or writes any stored counter.
    if (Instance) return object->Destroy();
    Instance = this;
    object->KeepAcrossScenes();
    total_iap_purchase = Preferences::GetInt(purchasesKey);
    // Only absent keys get a 0, so the counts of earlier runs survive a start.
    for (const char* key : {payerKey, shopOpenKey, maxStreakKey})
        if (!Preferences::HasKey(key)) Preferences::SetInt(key, 0);
    // Written once, as GetDaysSinceInstall counts from it; writing it at every start would begin
    // that count again.
    if (!Preferences::HasKey(installKey))
        Preferences::SetText(installKey, PersistentDateTimeUtility::FormatUnixSeconds(GetNowUnixSeconds()));
    SaveOrLog();
}

void PuzzleAnalytics::OnStart() {
    // A duplicate that OnWake has turned away isn't Instance, so it can't add a second AdsManager.
    if (Instance.Get() == this) object->AddComponent<AdsManager>()->adBreakCanvas = adBreakCanvas;
}

// ---- the attempt

void PuzzleAnalytics::ResetAttemptValues() {
    // level and numberObjects stay as they are. The balance doesn't go to 0 with the rest, but to
    // the coins that the player has now.
    softCurrencyUsed = objectivesLeft = nbInGameBoostersUsed = egpsUsed = movesUsed = movesLeft = 0;
    booster1_addslot = booster2_moveblockedbox = booster3_fillabox = booster4_used = 0;
    SetCoinBalance(Coins());
}

void PuzzleAnalytics::SetSoftCurrencyUsed(int coins) { softCurrencyUsed = std::max(coins, 0); }
void PuzzleAnalytics::SetObjectivesLeft(int units) { objectivesLeft = std::max(units, 0); }
// The sum is clamped, not the delta, so a negative delta takes uses back: 2 and −5 give 0, and 1
// after that gives 1.
void PuzzleAnalytics::AddEgpsUsed(int delta) { egpsUsed = std::max(egpsUsed + delta, 0); }
void PuzzleAnalytics::SetMovesUsed(int moves) { movesUsed = std::max(moves, 0); }
void PuzzleAnalytics::SetMovesLeft(int moves) { movesLeft = std::max(moves, 0); }
void PuzzleAnalytics::SetMoves(int used, int left) {
    SetMovesUsed(used);
    SetMovesLeft(left);
}
void PuzzleAnalytics::SetCoinBalance(int coins) { coin_balance = std::max(coins, 0); }
// Starts from the player's coins and not from coin_balance, so calls don't add up: at 100 coins,
// 50 and then 20 leave 120. A negative delta counts as 0.
void PuzzleAnalytics::AddCoinBalance(int delta) { SetCoinBalance(Coins() + std::max(delta, 0)); }
// The four setters leave nbInGameBoostersUsed alone; AddNbInGameBoostersUsed brings it up to date.
void PuzzleAnalytics::SetBooster1(int uses) { booster1_addslot = std::max(uses, 0); }
void PuzzleAnalytics::SetBooster2(int uses) { booster2_moveblockedbox = std::max(uses, 0); }
void PuzzleAnalytics::SetBooster3(int uses) { booster3_fillabox = std::max(uses, 0); }
void PuzzleAnalytics::SetBooster4(int uses) { booster4_used = std::max(uses, 0); }

void PuzzleAnalytics::AddBooster(BoosterTypes type) {
    const int place = BoosterManager::Catalogue().GetBoosterIndex(type);
    // The order is that of the catalogue's places: place 0 counts as booster1_addslot, place 3 as
    // booster4_used. If one order changes, the other must follow.
    int* counters[] = {&booster1_addslot, &booster2_moveblockedbox, &booster3_fillabox, &booster4_used};
    if (place < 0 || place >= int(std::size(counters)))
        return LogError("This {0} booster index is not implemented yet!", place);
    CountUses(*counters[place], 1);
}

void PuzzleAnalytics::CountUses(int& counter, int count) {
    counter += std::max(count, 0);
    AddNbInGameBoostersUsed();
}

void PuzzleAnalytics::AddNbInGameBoostersUsed() {
    // Summed anew rather than counted up, so a second call does no harm: uses of 1, 0, 2 and 0
    // give 3.
    nbInGameBoostersUsed = booster1_addslot + booster2_moveblockedbox + booster3_fillabox + booster4_used;
}

// ---- counters of the installation

int PuzzleAnalytics::is_payer_user() const { return Preferences::GetInt(payerKey); }
int PuzzleAnalytics::nb_shop_open() const { return Preferences::GetInt(shopOpenKey); }
int PuzzleAnalytics::max_win_streak() const { return Preferences::GetInt(maxStreakKey); }

void PuzzleAnalytics::MarkUserAsPayerOnce() {
    if (is_payer_user() != 0) return;
    Preferences::SetInt(payerKey, 1);
    SaveOrLog();
}

void PuzzleAnalytics::IncrementShopOpen() {
    Preferences::SetInt(shopOpenKey, nb_shop_open() + 1);
    SaveOrLog();
}

void PuzzleAnalytics::TrySetMaxWinStreak(int wins) {
    // A streak that only equals the highest one causes no write and no save.
    if (wins <= max_win_streak()) return;
    Preferences::SetInt(maxStreakKey, wins);
    SaveOrLog();
}

void PuzzleAnalytics::CountOutcome(bool isWin) {
    // winCount starts at 0 in each run, so the first win after a restart stores a current streak
    // of 1. A loss clears the streak but leaves the highest one.
    winCount = isWin ? AddCount(winCount, 1) : 0;
    Preferences::SetInt(streakKey, winCount);
    TrySetMaxWinStreak(winCount);
    // Needed for the current streak, as TrySetMaxWinStreak returns without saving when there is no
    // new maximum.
    SaveOrLog();
}

void PuzzleAnalytics::CountPurchase() {
    Preferences::SetInt(purchasesKey, total_iap_purchase = AddCount(total_iap_purchase, 1));
    SaveOrLog();
}

int PuzzleAnalytics::GetDaysSinceInstall() {
    int64_t installed = 0;
    // A missing time reads as "0" and counts as unknown, like one that can't be read; both give 0
    // days.
    if (!PersistentDateTimeUtility::TryLoadUnixSeconds(Preferences::GetText(installKey, "0"), installed) ||
        installed <= 0)
        return 0;
    // Full spans of 24 hours, not calendar days: 200000 seconds are 2 days. A device clock set
    // back to before the installation gives 0, not a negative number.
    return int(std::max<int64_t>(GetNowUnixSeconds() - installed, 0) / 86400);
}

int64_t PuzzleAnalytics::GetNowUnixSeconds() { return DateTime::UtcNow().UnixSeconds(); }

// ---- what reports tell about the player

int PuzzleAnalytics::CurrentLevel() { return GameManager::PlayerLevel(); }
int PuzzleAnalytics::Coins() { return GameManager::instance ? GameManager::instance->money : 0; }
int PuzzleAnalytics::Lives() { return LifeSystem::Instance ? LifeSystem::Instance->GetCurrentLives() : 0; }
std::string PuzzleAnalytics::BoosterNames() { return BoosterManager::Catalogue().GetEventBoosters(); }

int PuzzleAnalytics::BoosterBalance(int place) {
    BoosterTypes type{};
    // Without a manager, or at a place that holds no booster, the balance is 0; type is used only
    // after the catalogue has filled it.
    if (!BoosterManager::instance || !BoosterManager::Catalogue().TryGetBoosterAt(place, type)) return 0;
    return BoosterManager::instance->GetBoosterCount(type);
}
